/*
 * Runs shell commands as a project's checks in real worktrees, and tests that `besideRepository`
 * undoes what they do to files, index, commits, stashes and folders. Most tests make a repository,
 * edit it, record its state, run commands through `check` and compare the state afterwards. Edits
 * from before have to survive with their exact bytes and their place in index or worktree, and so
 * do files that were ignored before the check began.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { checks } from '../../../../tests/support/beside.ts'
import { type Files, makeFolder, makeRepo, makeWorktree, type TestRepo } from '../../../../tests/support/repos.ts'
import { resolveGitDir } from '../run.ts'
import { besideRepository } from './besideRepository.ts'

function worktreeOf(files: Files): TestRepo {
  return makeWorktree(makeRepo(files))
}

/**
 * Untracked files are asked for by name, as the first test turns them off in the settings, and
 * `all` lists files where git would otherwise name only their folder.
 */
const statusOf = (repo: TestRepo): string => repo.git('status', '--porcelain', '--untracked-files=all')

/**
 * All commands share one call, so each finds what the one before it left, and things are set right
 * once, after the last. A command that exits with an error throws, and the call rejects.
 */
function check({ path }: TestRepo, ...commands: readonly string[]): Promise<void> {
  return besideRepository(checks(path), async () => {
    for (const command of commands) execFileSync('sh', ['-c', command], { cwd: path, stdio: 'pipe' })
  })
}

test('checks leave the worktree as it was, whatever they write', async () => {
  const worktree = worktreeOf({ 'code.js': 'let a=1\n', 'gone.txt': 'x\n', '.gitignore': 'cache/\n' })
  worktree.write({ 'notes.txt': 'untracked before\n' })
  worktree.git('config', 'status.showUntrackedFiles', 'no')
  const [status, head] = [statusOf(worktree), worktree.git('rev-parse', 'HEAD')]
  // The second command ignores `out/` by a rule of its own, which must not save the report. The
  // brackets in "moved [1].js" would be a pattern if git took the name for a pathspec. The 3000
  // names of about 65 characters come to nearly 200,000.
  const commands = [
    'echo "let a = 1" > code.js; rm gone.txt; echo rewritten > notes.txt',
    'mkdir -p out/deep cache; echo report > out/deep/report.xml; echo kept > cache/x; echo "out/" > .gitignore',
    'echo new > staged.txt; git add -A; git mv code.js "moved [1].js"',
    'i=0; while [ $i -lt 3000 ]; do : > "generated file with a long name that fills a command line $i.txt"; i=$((i+1)); done; git add -A',
  ]
  await check(worktree, ...commands)

  expect(statusOf(worktree)).toBe(status)
  expect(worktree.git('rev-parse', 'HEAD')).toBe(head)
  expect(worktree.read('code.js')).toBe('let a=1\n')
  expect(worktree.read('notes.txt')).toBe('untracked before\n')
  // `cache/` was ignored before the check, so what is written there stays, as a tool's cache
  // would.
  expect(worktree.read('cache/x')).toBe('kept\n')
})

test.each([false, true])('what a check commits and stashes is taken back (edits before: %s)', async (edited) => {
  const main = makeRepo({ 'a.txt': 'a\n' })
  const worktree = makeWorktree(main)
  for (const name of ['name', 'email']) main.git('config', `user.${name}`, 'dev')
  main.write({ 'a.txt': 'kept' })
  // The main checkout and the worktree share one list of stashes, so those of the check land on
  // top of this one and have to go without it.
  main.git('stash', 'push', '--quiet', '-m', 'The user’s')
  if (edited) worktree.write({ 'a.txt': 'edited\n', new: 'new\n' })
  const state = (): readonly string[] =>
    [
      ['status', '--porcelain'],
      ['log', '--all', '--format=%s %D'],
      ['stash', 'list'],
      ['branch', '--list'],
    ].map((args) => worktree.git(...args))
  const before = state()
  // A commit on the task's branch, two stashes, then a commit on no branch. With edits before, the
  // first also commits the untracked `new`, which must be untracked again afterwards.
  const commands = [
    'echo x > a.txt; echo x > b.txt; git add -A; git commit -qm check',
    'echo y > a.txt; git stash -q; echo y > a.txt; git stash push -q -m check',
    'git checkout -q --detach; git commit -q --allow-empty -m check',
  ]
  await check(worktree, ...commands)
  expect(state()).toEqual(before)
  expect(worktree.read('a.txt')).toBe(edited ? 'edited\n' : 'a\n')
})

test('the empty folders that a check has made go, and no others', async () => {
  const worktree = worktreeOf({ 'src/a.txt': 'a\n', '.gitignore': 'cache/\n' })
  for (const folder of ['own/empty', 'src/own']) mkdirSync(join(worktree.path, folder), { recursive: true })
  // Git knows nothing of empty folders, so its status could not show a difference here.
  const folders = (): readonly string[] =>
    execFileSync('find', ['.', '-type', 'd'], { cwd: worktree.path, encoding: 'utf8' }).split('\n').sort()
  const before = folders()
  const made = 'out/x src/gen/deep bare/er'
  await check(worktree, `mkdir -p ${made}; echo z | tee out/x/z src/gen/z`)
  expect(folders()).toEqual(before)
  // `lib/cache/kept` is ignored and stays, and with it the two folders above it. Only the empty
  // `lib/x` goes.
  await check(worktree, 'mkdir -p lib/cache lib/x; touch lib/cache/kept')
  expect(folders()).toEqual([...before, './lib', './lib/cache'].sort())
})

/**
 * Bytes that are not valid UTF-8, a CRLF and spaces at a line's end: decoding the file as text or
 * tidying its whitespace would change it.
 */
const latin1 = Buffer.from('caf\xe9\r\nna\xefve  \n', 'latin1')

test('an edit made in the same moment as the last commit outlives the checks', async () => {
  const worktree = worktreeOf({ 'version.txt': '1' })
  // `utimesSync` can't set the ctime, which would otherwise give the edit away.
  worktree.git('config', 'core.trustctime', 'false')
  const file = join(worktree.path, 'version.txt')
  utimesSync(file, 1e9, 1e9)
  worktree.git('update-index', '--refresh')
  worktree.write({ 'version.txt': '2' })
  // "1" and "2" have the same size and now the same mtime. Git compares the contents only because
  // the index is no newer than the file; a copy of the index with a later time would hide the
  // edit.
  for (const path of [file, join(resolveGitDir(worktree.path), 'index')]) utimesSync(path, 1e9, 1e9)
  await check(worktree, 'echo formatted > version.txt')
  expect(worktree.read('version.txt')).toBe('2')
})

test('edits outlive the checks byte by byte, whatever the user has set for patches', async () => {
  const worktree = worktreeOf({ 'staged.txt': 'one\ntwo\nthree\nfour\n', 'both.txt': 'one\n', 'old.txt': 'old\n' })
  // Each would spoil a patch that is made or applied with the user's settings: no a/ and b/ before
  // paths, colour codes in the text, no lines of context, trailing spaces removed.
  const settings = { 'diff.noprefix': 'true', 'color.ui': 'always', 'diff.context': '0', 'apply.whitespace': 'fix' }
  for (const [name, value] of Object.entries(settings)) worktree.git('config', name, value)
  writeFileSync(join(worktree.path, 'staged.txt'), latin1)
  worktree.write({ 'both.txt': 'index\n', 'new.txt': 'new\n', 'old.txt': null, '.gitignore': 'secret.txt\n' })
  worktree.git('add', '-A')
  // `both.txt` now differs in commit, index and worktree, and `secret.txt` is ignored only by a
  // `.gitignore` that isn't committed.
  worktree.write({ 'both.txt': 'worktree\n', 'secret.txt': 'ignored by an edit only\n' })
  const status = statusOf(worktree)
  await check(worktree, 'for f in staged.txt both.txt new.txt old.txt; do echo formatted > $f; done; git add -A')

  expect(statusOf(worktree)).toBe(status)
  expect(readFileSync(join(worktree.path, 'staged.txt'))).toEqual(latin1)
  expect(worktree.git('show', ':both.txt')).toBe('index')
  expect(worktree.read('both.txt')).toBe('worktree\n')
  expect(worktree.read('new.txt')).toBe('new\n')
  expect(worktree.read('secret.txt')).toBe('ignored by an edit only\n')
  expect(readdirSync(resolveGitDir(worktree.path)).filter((name) => name.startsWith('kivo'))).toEqual([])
})

test.each([
  ['a new file that only the index knows of', 'echo mine > new.txt; git add -N new.txt'],
  ['a file taken out of the index', 'git rm -q --cached a.txt'],
  ['a folder in place of a file', 'rm a.txt; mkdir a.txt; echo mine > a.txt/x'],
])('%s outlives the checks', async (_, edit) => {
  const worktree = worktreeOf({ 'a.txt': 'a\n', 'b.txt': 'b\n' })
  execFileSync('sh', ['-c', edit], { cwd: worktree.path })
  // `grep -r` reads `a.txt` whether it is a file or, as in the last case, a folder.
  const [status, files] = [statusOf(worktree), execFileSync('grep', ['-r', '', 'a.txt'], { cwd: worktree.path })]
  await check(worktree, 'rm -r *; mkdir new.txt; touch new.txt/x')
  expect(statusOf(worktree)).toBe(status)
  expect(execFileSync('grep', ['-r', '', 'a.txt'], { cwd: worktree.path })).toEqual(files)
})

test('the worktree’s own git folder counts, whatever a check puts in its place', async () => {
  const worktree = worktreeOf({ 'a.txt': 'a\n' })
  const mark = join(makeFolder(), 'ran')
  // Git would run the `core.fsmonitor` command of the new repository. The mark is removed last, so
  // if it exists afterwards, git was run with those settings while things were set right.
  await check(
    worktree,
    `rm .git; git init -q; git config core.fsmonitor "touch ${mark};:"; echo b > a.txt; git add a.txt; rm -f ${mark}`,
  )
  expect(existsSync(mark)).toBe(false)
  expect(statusOf(worktree)).toBe('')
})

test('edits that can’t be brought back are kept, and told where', async () => {
  const worktree = worktreeOf({ 'a.txt': 'a\n' })
  worktree.write({ 'new.txt': 'precious\n' })
  // Git can't write the index while `index.lock` exists, so bringing back the edits fails.
  const run = check(worktree, 'rm new.txt; touch "$(git rev-parse --git-dir)/index.lock"')
  const message = await run.then(String, (error: Error) => error.message)
  rmSync(join(resolveGitDir(worktree.path), 'index.lock'))
  worktree.write({ 'new.txt': null })
  // The message names a command between backticks that brings the edits back once the lock is
  // gone. Without one, nothing runs and the file stays missing.
  execFileSync('sh', ['-c', /run `(.+?)`/.exec(message)?.[1] ?? ''], { cwd: worktree.path })
  expect(worktree.read('new.txt')).toBe('precious\n')
})

test('a worker that removes its own worktree has worked, and nothing is left to set right', async () => {
  const notes: unknown[] = []
  const beside = { ...checks(worktreeOf({}).path), note: (note: unknown) => void notes.push(note) }
  await besideRepository(beside, async () => rmSync(beside.worktree, { recursive: true }))
  // The first note tells how things stood before; `undefined` comes last, when nothing is left for
  // the next start.
  expect(notes.at(-1)).toBeUndefined()
})
