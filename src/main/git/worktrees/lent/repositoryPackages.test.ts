/*
 * Checks on real repositories what a worktree holds after borrowing from the main checkout, and
 * what is left once the returned function has run. Composer packages are copies that stay, while
 * node packages and settings go away again. A second worktree can lend as well, and its settings
 * come first.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, lstatSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder, makeRepo, makeWorktree } from '../../../../../tests/support/repos.ts'
import { foldersToLend } from './folders.ts'
import { borrowAllDependencies } from './repositoryPackages.ts'

test('a worktree gets copies of the PHP packages, until somebody installs others there', async () => {
  const main = makeRepo({ '.gitignore': 'vendor/\n', 'api/composer.json': '{}' })
  const worktree = makeWorktree(main)
  const install = (repo: typeof main, version: string): void =>
    repo.write({ 'api/vendor/composer/installed.json': version, 'api/vendor/acme/money.php': version })
  // Borrows and gives back at once. The copy can still be read afterwards, because the returned
  // function undoes other loans but leaves copied vendor folders alone.
  const borrowed = async (): Promise<string | null> => {
    await (
      await borrowAllDependencies(worktree.path, main.path, 60_000)
    )()
    return worktree.read('api/vendor/acme/money.php')
  }
  install(main, 'one')
  expect(await borrowed()).toBe('one')
  expect(lstatSync(join(worktree.path, 'api/vendor/acme')).isDirectory()).toBe(true)
  install(main, 'two')
  expect(await borrowed()).toBe('two')

  // Nothing is left of a copy that fails: it may have filled the disk.
  const pipe = join(main.path, 'api/vendor/pipe')
  // A named pipe can't be copied like a file, so the copying fails. The copy of 'two' that stood
  // in the worktree goes as well.
  execFileSync('mkfifo', [pipe])
  install(main, 'three')
  expect(await borrowed()).toBeNull()
  expect(existsSync(join(worktree.path, 'api/vendor'))).toBe(false)
  rmSync(pipe)
  install(main, 'two')
  expect(await borrowed()).toBe('two')

  // A copy that was cut short.
  worktree.write({ 'api/vendor/composer/installed.json': null, 'api/vendor/acme/money.php': 'tw' })
  // Without installed.json the folder doesn't pass for a finished install, and is copied anew.
  expect(await borrowed()).toBe('two')
  // Its installed.json now differs from what was lent last, so the main checkout's 'two' must not
  // replace it.
  install(worktree, 'the task’s own')
  expect(await borrowed()).toBe('the task’s own')
  expect(worktree.git('status', '--porcelain')).toBe('')
})

test('a worktree is lent what a project is set up with, and what is missing in the main checkout from another worktree', async () => {
  const ignored = 'node_modules\n.venv\n*.local\n.env\nlocal_settings.py\n*.info\n'
  const main = makeRepo({ '.gitignore': ignored, 'package.json': '{}', '.env.example': '', 'web/tsconfig.json': '{}' })
  const [place, task] = [makeWorktree(main, 'kivo/place'), makeWorktree(main, 'kivo/task')]
  main.write({
    'local_settings.py': 'DEBUG = 1',
    '.env': 'TOKEN=the user’s',
    'paths.local': `made in ${main.path}`,
    'web/tsconfig.info': 'built already',
  })
  task.write({
    'local_settings.py': 'DEBUG = 2',
    '.env': 'TOKEN=none',
    'node_modules/tool/index.js': '',
    '.venv/bin/python3': '',
  })
  // Sessions of a server, for example, and what a container has written.
  for (let at = 0; at < 200; at += 1) main.write({ [`web/${at}.local`]: '' })
  main.write({ 'container.local': '' })
  chmodSync(join(main.path, 'container.local'), 0)
  const files = [
    'local_settings.py',
    '.env',
    'paths.local',
    'web/tsconfig.info',
    'web/7.local',
    'node_modules/tool/index.js',
  ]
  const present = (): readonly (string | null)[] => [...files, '.venv/bin/python3'].map(place.read)
  const fromMain = await borrowAllDependencies(place.path, main.path, 60_000)
  // A null means that the file is missing. Left out are the user's token, the file that names the
  // main checkout's path, what was built already and one of the 200 files in web. The last two are
  // null because the main checkout has neither node_modules nor .venv.
  expect(present()).toEqual(['DEBUG = 1', null, null, null, null, null, null])
  await fromMain()
  const fromBoth = await borrowAllDependencies(place.path, main.path, 60_000, task.path)
  // The task's DEBUG = 2 wins, since lendSettings takes from the other worktree before the main
  // checkout.
  expect(present()).toEqual(['DEBUG = 2', 'TOKEN=none', null, null, null, '', ''])
  await fromBoth()
  expect(present()).toEqual(files.map(() => null).concat(null))
  // Giving back must not reach through to the lender's own files.
  expect([task.read('.env'), task.read('.venv/bin/python3')]).toEqual(['TOKEN=none', ''])
})

test('a place without the task has the folders that the task has built, as the user has built them, and its links to data', async () => {
  const main = makeRepo({ '.gitignore': 'build\ncache\nother\nnode_modules\n', 'web/package.json': '{}' })
  const [place, task] = [makeWorktree(main, 'kivo/place'), makeWorktree(main, 'kivo/task')]
  const tool = 'web/node_modules/tool'
  const files = [
    'web/build/assets/app.js',
    'web/cache/settings',
    'web/other/app.js',
    `${tool}/index.js`,
    'data/cache/x',
  ]
  main.write({ [files[0]!]: 'before', [files[1]!]: `made in ${main.path}`, [files[2]!]: 'before', [files[3]!]: 'lent' })
  main.write({ [files[4]!]: 'data' })
  task.write({
    [files[0]!]: 'after',
    [files[1]!]: 'after',
    [files[3]!]: 'installed',
    [files[4]!]: 'data',
    'model/x': '',
  })
  task.write({ 'model/other/activate': `cd ${task.path}`, 'build/notes': '' })
  const links = {
    'model/data': makeFolder(),
    'build/package': makeFolder(),
    'model/other/python': makeFolder(),
    latest: join(task.path, 'web/build'),
  }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(task.path, name))
  const built = await foldersToLend(task.path)
  const giveBack = await borrowAllDependencies(place.path, main.path, 60_000, task.path, undefined, built)
  // existsSync follows links, and all four targets exist, so a name drops out only if its link
  // wasn't made. The one called latest leads back into the task's worktree, and model/other holds
  // a file that names the task's path.
  const present = Object.keys(links).filter((name) => existsSync(join(place.path, name)))
  expect(present).toEqual(['model/data', 'build/package'])
  // In order: the main checkout's build instead of 'after', nothing of the cache that names its
  // path, nothing of web/other, which the task hasn't built, and its tool instead of 'installed'.
  expect(files.map(place.read)).toEqual(['before', null, null, 'lent', 'data'])
  // A copy of packages lacks their programs.
  expect(lstatSync(join(place.path, tool)).isSymbolicLink()).toBe(true)
  await giveBack()
})

test('packages that lie beside the repository are lent their own', async () => {
  const code = makeFolder({ 'money/node_modules/cents/index.js': 'cents', 'money/index.js': '' })
  const orders = makeEmptyRepo(join(code, 'orders'))
  orders.commit('Files', { '.gitignore': 'node_modules\n', 'package.json': '{}' })
  mkdirSync(join(orders.path, 'node_modules'))
  symlinkSync('../../money', join(orders.path, 'node_modules/money'))
  const worktree = makeWorktree(orders)
  // Plays the lent copy of money. From orders the original is ../money, and the same path from the
  // worktree leads here. neighboursOf passes over a neighbour that has no such folder.
  worktree.write({ '../money/index.js': '' })
  const giveBack = await borrowAllDependencies(worktree.path, orders.path, 60_000)
  expect(worktree.read('node_modules/money/node_modules/cents/index.js')).toBe('cents')
  await giveBack()
  // The node_modules lent to the copy is gone, and the copy itself stays.
  expect(readdirSync(join(worktree.path, '../money'))).toEqual(['index.js'])
})
