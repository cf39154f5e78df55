import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeAll, expect, test, vi } from 'vitest'
import { fakeGit } from '../../../tests/support/fakeGit.ts'
import { makeFolder, makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { currentBranch, failureText, git, headCommit, isRepositoryRoot } from './run.ts'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

// A `GIT_DIR` stubbed by one test would otherwise still be set in the next.
afterEach(() => {
  vi.unstubAllEnvs()
})

test.each([
  ['add', ['add', '-A']],
  ['a stash, which says nothing about it', ['stash', 'push', '-u']],
  ['a stash that comes back', ['stash', 'apply', '--quiet']],
])('waits for a locked index: %s', async (_, args) => {
  const repo = makeRepo({ a: '1' })
  repo.write({ a: '2' })
  // Leaves a stash for the case that applies one, and puts `a` back to its committed state.
  repo.git('stash')
  repo.write({ b: '1' })
  const lock = join(repo.path, '.git/index.lock')
  writeFileSync(lock, '')
  // Whoever holds it is done after the first attempt.
  fakeGit(`"$GIT" "$@"; code=$?; rm -f '${lock}'; exit $code`)
  await git(repo.path, args)
  // `?? b` alone is the status from before the command, so seeing it would mean that nothing was
  // done.
  expect(repo.git('status', '--porcelain')).not.toBe('?? b')
})

test('looks again where a file has gone while git was looking', async () => {
  const repo = makeRepo({ '.gitattributes': 'a filter=slow\n' })
  // Cleaning `a` deletes `passing` after git has listed it, so the first `add` fails and the
  // second no longer sees it.
  repo.git('config', 'filter.slow.clean', 'rm -f passing; cat')
  repo.write({ a: '1', passing: '' })
  await git(repo.path, ['add', '-A'])
  expect(repo.git('status', '--porcelain')).toBe('A  a')
})

test('leaves a lock that stays', async () => {
  const repo = makeRepo()
  repo.write({ '.git/index.lock': '' })
  // Five delays, 2 seconds in all, lie between six attempts; after the sixth no delay is left and
  // the error is thrown.
  await expect(git(repo.path, ['add', '-A'])).rejects.toThrow(
    /still using the index after 6 attempts; the lock file was left in place\. fatal: Unable to create/,
  )
  expect(repo.read('.git/index.lock')).toBe('')
})

test('answers for the folder it is asked about, whatever the environment says', async () => {
  const [repo, other] = [makeRepo({ 'sub/a': '' }), makeRepo()]
  vi.stubEnv('GIT_DIR', join(other.path, '.git'))
  expect(await isRepositoryRoot(repo.path)).toBe(true)
  expect(await isRepositoryRoot(join(repo.path, 'sub'))).toBe(false)
  expect(await git(repo.path, ['ls-files'])).toBe('sub/a\n')
})

test('a task’s worktree leads git to its own repository only', async () => {
  const [{ path, git: own }, other] = [makeWorktree(makeRepo()), makeRepo()]
  const mark = join(makeFolder(), 'mark')
  // Git runs this command on `status`, so the mark appears if the other repository's settings are
  // ever obeyed.
  other.git('config', 'core.fsmonitor', `touch '${mark}'`)
  const gitDir = own('rev-parse', '--absolute-git-dir')
  writeFileSync(join(path, '.git'), `gitdir: ${other.path}/.git\n`)
  await expect(git(path, ['status'])).rejects.toThrow('Start the task again to repair it.')
  // Changed just when git starts.
  const change = `printf 'gitdir: %s\\n' '${other.path}/.git' > '${path}/.git'`
  writeFileSync(join(path, '.git'), `gitdir: ${gitDir}\n`)
  // The pointer is right when it is checked and wrong when git starts. `GIT_DIR` was resolved
  // before that, so git does not follow the changed file.
  fakeGit(`${change}; exec "$GIT" "$@"`)
  expect(await git(path, ['status'])).toContain('On branch kivo/')
  expect(existsSync(mark)).toBe(false)
})

test('a folder is a repository root only when git itself takes it for one', async () => {
  const repo = makeRepo()
  expect(await isRepositoryRoot(makeWorktree(repo).path)).toBe(true)
  // Git refuses to clone submodules from local paths unless this protocol is allowed.
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo().path, 'module')
  expect(await isRepositoryRoot(join(repo.path, 'module'))).toBe(true)
  // With this setting the files alone can't decide; git is asked and names the other folder as its
  // top level.
  repo.git('config', 'core.worktree', makeFolder())
  expect(await isRepositoryRoot(repo.path)).toBe(false)

  const bare = makeRepo()
  bare.git('config', 'core.bare', 'true')
  expect(await isRepositoryRoot(bare.path)).toBe(false)
  expect(await isRepositoryRoot(makeFolder({ '.git/HEAD': 'ref: refs/heads/main\n' }))).toBe(false)
})

test('names a branch plainly also beside a tag of the same name', async () => {
  const repo = makeRepo()
  repo.git('tag', 'main')
  expect(await currentBranch(repo.path)).toBe('main')
  repo.git('checkout', '--quiet', '--detach')
  expect(await currentBranch(repo.path)).toBe('HEAD')
})

test('knows the last commit wherever git keeps it', async () => {
  const repo = makeRepo()
  const tree = makeWorktree(repo)
  const [first, second] = [repo.git('rev-parse', 'HEAD'), tree.commit('Second')]
  const heads = (): Promise<readonly string[]> => Promise.all([headCommit(repo.path), headCommit(tree.path)])
  expect(await heads()).toEqual([first, second])
  // Packing removes the branches' own files, so the commit has to come from git instead.
  repo.git('pack-refs', '--all')
  expect(await heads()).toEqual([first, second])
  tree.git('checkout', '--quiet', '--detach', first)
  expect(await heads()).toEqual([first, first])
})

test('tells why git failed, and keeps the command and its folder for the log', async () => {
  const repo = makeRepo()
  // Git explains this on standard output only, so the message falls back to the exit code.
  await expect(git(repo.path, ['commit', '--dry-run'])).rejects.toMatchObject({
    message: 'Git failed: it ended with code 1',
    command: `git commit --dry-run in ${repo.path}`,
    stdout: expect.stringContaining('nothing to commit'),
  })
  // About 6 million characters of arguments: the system refuses to start the process, and the
  // logged command is cut at 500.
  const tooLong = Array<string>(60_000).fill('x'.repeat(100))
  await expect(git(repo.path, ['add', '--', ...tooLong])).rejects.toMatchObject({
    message: expect.stringMatching(/^Git failed: .*E2BIG/),
    command: expect.stringMatching(/^git add -- x{100} .{0,500}… in /),
  })
  const full = 'The disk is full. Free some space and try again.'
  for (const [complaint, told] of [
    ['sha1 file write error: No space left on device', full],
    ['sha1 file write error. Out of diskspace', full],
    ["Unable to create '/a/b': Permission denied", "Permission denied: Unable to create '/a/b'"],
  ]) {
    // The warning line and the `fatal: ` prefix are dropped, and a system reason moves to the
    // front, as in the third pair.
    fakeGit(`echo "warning: LF will be replaced by CRLF" >&2; echo "fatal: ${complaint}" >&2; exit 128`)
    expect(await git(repo.path, ['gc']).catch(failureText)).toBe(told)
  }
})
