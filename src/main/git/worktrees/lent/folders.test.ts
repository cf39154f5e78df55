/*
 * Checks on real folders how what git ignores in a main checkout is lent to a worktree and taken
 * away again. Each test fills a main checkout, lends from it, and compares what lies in the
 * worktree, then what is left after the loan has ended. A loan ends through its own `giveBack`, or
 * through `endDeadLoans` once its process is gone. In both cases the main checkout's files must
 * survive.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder, makeRepo, makeWorktree, type TestRepo } from '../../../../../tests/support/repos.ts'
import { foldersToLend, lendFolders, type FolderLoan } from './folders.ts'
import { endDeadLoans, lentTo } from './loans.ts'

const lend = async (worktree: TestRepo, main: TestRepo): Promise<FolderLoan> =>
  lendFolders(worktree.path, main.path, await foldersToLend(main.path), 60_000)

/**
 * Folders are listed too, so an empty one shows up. Sorted, as the order of reading is not
 * guaranteed.
 */
const allIn = (folder: string): readonly string[] => readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()

test('a folder that git ignores is lent whole, wherever it lies, without what only the user may have', async () => {
  // The exception for ".keep" keeps "tmp" itself from being ignored, so "tmp/pids/" is lent and
  // not all of "tmp".
  const main = makeRepo({ '.gitignore': '.import\ngenerated\ntmp/*\n!tmp/.keep\n', 'tmp/.keep': '' })
  const task = makeWorktree(main)
  main.write({
    '.import/icon.stex': '\0binary',
    '.import/.md5': 'hidden',
    '.import/__pycache__/a.pyc': '',
    '.import/.env.local': 'KEY=1',
    'src/icons/generated/bell.js': 'bell',
    'tmp/pids/server.pid': '1',
    'tmp/pids/secret': 'only mine',
  })
  const imported = join(main.path, '.import')
  mkdirSync(join(imported, 'empty'))
  chmodSync(join(main.path, 'tmp/pids/secret'), 0o600)
  symlinkSync('icon.stex', join(imported, 'inside'))
  symlinkSync(makeFolder({ upload: '' }), join(imported, 'outside'))
  // Stays within the checkout but leaves the lent folder, so it is left out like "outside". Only
  // "inside" comes along.
  symlinkSync('../tmp', join(imported, 'beside'))
  const server = createServer().listen(join(main.path, 'tmp/pids/socket'))
  const { folders, leftOut, giveBack } = await lend(task, main)
  server.close()
  expect([folders, leftOut]).toEqual([['.import/', 'src/icons/generated/', 'tmp/pids/'], []])
  expect(allIn(join(task.path, '.import'))).toEqual(['.md5', 'empty', 'icon.stex', 'inside'])
  expect(readdirSync(join(task.path, 'tmp/pids'))).toEqual([])
  expect(task.read('src/icons/generated/bell.js')).toBe('bell')
  // So that a build makes anew what it can.
  const years = statSync(join(main.path, '.import/.md5')).mtimeMs - statSync(join(task.path, '.import/.md5')).mtimeMs
  // Five leap days make it about 20.01 years of 365 days, which rounding absorbs.
  expect(Math.round(years / (365 * 24 * 3_600_000))).toBe(20)

  // As a check may do.
  rmSync(join(task.path, '.import'), { recursive: true })
  symlinkSync(imported, join(task.path, '.import'))
  rmSync(join(task.path, 'tmp'), { recursive: true })
  // "tmp/pids" now leads into the main checkout: giving back must not delete through this link.
  symlinkSync(join(main.path, 'tmp'), join(task.path, 'tmp'))
  giveBack()
  // "src" is gone as well, though only "generated" deep inside it was lent.
  expect(readdirSync(task.path).sort()).toEqual(['.git', '.gitignore', 'tmp'])
  expect([main.read('.import/.md5'), main.read('tmp/pids/secret')]).toEqual(['hidden', 'only mine'])
})

test('a folder that names its checkout is built anew, and none that names a neighbour', async () => {
  const code = makeFolder()
  const main = makeEmptyRepo(join(code, 'shop'))
  main.commit('Files', { '.gitignore': '_build\ndeps\n' })
  const task = makeWorktree(main)
  // The path starts five bytes before the 1 MiB mark and runs across it, so a search in separate
  // pieces of that size would miss it.
  const far = '\0'.repeat((1 << 20) - 5)
  // The neighbour's path begins with the whole path of this checkout, so finding that text alone
  // must not count.
  main.write({ '_build/app.beam': `${far}${main.path}/lib/shop.ex`, 'deps/cents.txt': `from ${main.path}-cents` })
  const lent = async (): Promise<readonly string[]> => {
    const { folders, giveBack } = await lend(task, main)
    giveBack()
    return folders
  }
  expect([await lent(), await lent()]).toEqual([['deps/'], ['deps/']])
  main.write({ '_build/app.beam': 'elsewhere', 'deps/cents.txt': main.path })
  expect(await lent()).toEqual(['_build/'])
})

test('what a kill has left goes with the next use of the worktree, and what is lent now stays', async () => {
  const main = makeRepo({ '.gitignore': 'deps\nold\n' })
  const task = makeWorktree(main)
  main.write({ 'deps/cents.js': '', 'old/settings.js': '' })
  await lend(task, main)
  // This process still runs, so its loan has to stay.
  endDeadLoans(task.path)
  expect(lentTo(task.path)).toEqual(['deps', 'old'])
  // As if another process had lent it, which is gone.
  const gitDir = task.git('rev-parse', '--absolute-git-dir')
  const [note = ''] = readdirSync(gitDir).filter((name) => name.startsWith('kivo-lent-'))
  renameSync(join(gitDir, note), join(gitDir, `${note}-killed`))
  endDeadLoans(task.path)
  expect(readdirSync(task.path).sort()).toEqual(['.git', '.gitignore'])
  expect(existsSync(join(main.path, 'deps/cents.js'))).toBe(true)
  // The notes may go only after `endDeadLoans` has returned, hence the polling.
  await expect.poll(() => readdirSync(gitDir).filter((name) => name.startsWith('kivo-'))).toEqual([])
})
