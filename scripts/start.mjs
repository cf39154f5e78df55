// `npm start`. Needs nothing but Node, for it runs before the packages are there.
import { startUnlessRunning } from './application.mjs'

await startUnlessRunning()
