// `npm test`: everything from a fresh clone to the last test. Further arguments choose tests.
import { checkNode } from './node.mjs'

checkNode()
const { leaveNpm } = await import('./environment.mjs')
const { preparePackages, prepareApplication, run } = await import('./prepare.mjs')
const { needTools } = await import('./tools.mjs')
leaveNpm()
needTools('start', 'test')
await preparePackages()

const { check } = await import('./check.mjs')
const failures = await check()
if (failures > 0) {
  console.log(`0 passed, ${failures} failed, 0 skipped`)
  process.exit(1)
}
await prepareApplication()
run(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)])
