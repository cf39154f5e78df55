// `npm start`. Needs nothing but Node, for it runs before the packages are there.
import { runScript } from './node.mjs'

runScript(async () => {
  const { startUnlessRunning } = await import('./application.mjs')
  await startUnlessRunning()
})
