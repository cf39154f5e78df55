import { chmodSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { makeFolder, makeRepo, makeWorktree } from '../../../../tests/support/repos.ts'
import { prepareForChecks } from './place.ts'

const INSTALLED = 'vendor/composer/installed.json'
const NOTES = 'vendor/composer/autoload_classmap.php'

test('the checks of a PHP project find the classes that a task has added', async () => {
  // It lists `inc` below the folder it is started in, so `api` yields "cart.php" and "tax.php".
  const composer = makeFolder({ composer: `#!/bin/sh\n[ "$1" = dump-autoload ] && ls inc > ${NOTES}\n` })
  chmodSync(`${composer}/composer`, 0o755)
  vi.stubEnv('PATH', `${composer}:${process.env['PATH']}`)
  const main = makeRepo({
    '.gitignore': '/api/vendor\n',
    'api/composer.json': '{}',
    'api/inc/cart.php': '',
    'old/composer.json': '{}',
    'old/inc/cart.php': '',
    [`old/${INSTALLED}`]: '{}',
    [`old/${NOTES}`]: 'committed',
  })
  main.write({ [`api/${INSTALLED}`]: '{}', [`api/${NOTES}`]: 'cart.php\n' })
  const task = makeWorktree(main)
  task.write({ 'api/inc/tax.php': '' })
  for (const [guarded, notes] of [
    [true, 'cart.php\n'],
    [false, 'cart.php\ntax.php\n'],
  ] as const) {
    await (
      await prepareForChecks(main.path, task.path, guarded)
    )()
    expect(task.read(`api/${NOTES}`)).toBe(notes)
  }
  // These packages are committed, so `git check-ignore` leaves them out. Otherwise the script
  // would have written "cart.php" here.
  expect(task.read(`old/${NOTES}`)).toBe('committed')
})
