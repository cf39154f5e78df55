// `npm start`. Needs nothing but Node, for it runs before the packages are there.
import { checkNode } from './node.mjs'

checkNode()
const { leaveNpm } = await import('./environment.mjs')
const { startUnlessRunning } = await import('./application.mjs')
leaveNpm()
await startUnlessRunning()
