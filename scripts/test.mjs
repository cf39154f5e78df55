// `npm test`: everything from a fresh clone to the last test. Arguments choose tests, and then only those run.
import { runScript } from './node.mjs'

runScript(async () => {
  const { leaveNpm } = await import('./environment.mjs')
  const { preparePackages, prepareApplication, run } = await import('./prepare.mjs')
  const { needTools } = await import('./tools.mjs')
  leaveNpm()
  needTools('start', 'test')
  await preparePackages()

  const chosen = process.argv.slice(2)
  const { check } = await import('./check.mjs')
  const failures = chosen.length > 0 ? 0 : await check()
  if (failures > 0) {
    console.log(`0 passed, ${failures} failed, 0 skipped`)
    process.exit(1)
  }
  await prepareApplication()
  run(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...chosen])
})
