import { chmodSync, existsSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { fakeGit } from '../../../../tests/support/fakeGit.ts'
import {
  type Files,
  makeFolder,
  makeRepo,
  makeWorktree,
  openRepo,
  type TestRepo,
} from '../../../../tests/support/repos.ts'
import { type SettledLanding, settleLanding } from './interrupted.ts'
import { type ApplyOptions, applyToMain, copyToMain } from './landing.ts'
import { interruptedLanding } from './note.ts'

const BRANCH = 'kivo/work-abcde'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

type Step = (repo: TestRepo) => void
interface Case {
  readonly task?: Files
  readonly main?: Files
  readonly prepare?: Step
  readonly strategy?: ApplyOptions['strategy'] | 'copy'
}

/** The moments of a landing, each by the git command that follows on it and without which nothing goes on. */
const WRITTEN = '"read-tree -i -m --no-recurse-submodules "*" "'
const STAGED = '"update-ref -m"'

/** What a core leaves that is killed at this moment, or before it has recorded the result. */
async function killedAt(moment: string | undefined, { task, main, prepare, strategy }: Case): Promise<TestRepo> {
  const repo = makeRepo({ a: '1\n', b: '1\n', d: '1\n', local: '1\n' })
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', task ?? { a: '0\n1\n', new: '1\n' })
  repo.commit('Main', main ?? { b: '2\n' })
  prepare?.(repo)
  const left = join(makeFolder(), 'left')
  const copy = `test -e '${left}' || cp -a '${repo.path}' '${left}'`
  if (moment) fakeGit(`case "$*" in *${moment}*) ${copy};; esac; exec "$GIT" "$@"`)
  const options = { repo: repo.path, worktree: tree.path, branch: BRANCH, title: 'Work', stash: true }
  await (strategy === 'copy'
    ? copyToMain(options)
    : applyToMain({ ...options, taskId: 'task1', strategy: strategy ?? 'squash' }))
  if (moment) {
    rmSync(repo.path, { recursive: true })
    renameSync(left, repo.path)
  }
  return repo
}

const settle = ({ path }: TestRepo): Promise<SettledLanding> => settleLanding(path, interruptedLanding(path)!)
const modeOf = ({ path }: TestRepo, file: string): number => statSync(join(path, file)).mode & 0o777

/** All that the user could miss. */
const stateOf = (repo: TestRepo): unknown => [
  repo.git('status', '--porcelain', '--untracked-files=all'),
  ['a', 'b', 'own', 'added'].map(repo.read),
  modeOf(repo, 'a'),
  repo.git('stash', 'list'),
  existsSync(join(repo.path, '.git/index.lock')),
]

test.each<readonly [string, Case]>([
  ['files', {}],
  ['a merge', { strategy: 'merge' }],
  ['a copy', { strategy: 'copy' }],
  ['a copy with conflicts', { strategy: 'copy', main: { a: '3\n' } }],
  ['what collides with the user’s own', { task: { a: '2\n' } }],
  ['what the task deletes and the user has changed', { task: { a: null, new: 'task\n' }, strategy: 'merge' }],
  ['a folder in place of a file', { task: { a: '0\n1\n', d: null, 'd/x': '1\n' } }],
  [
    'files for which other rules hold since',
    { task: { a: '0\n1\n', '.gitattributes': '* text eol=crlf\n' }, main: {} },
  ],
])('takes %s back, and the user’s own are as they were', async (_, landing) => {
  for (const moment of [WRITTEN, landing.strategy === 'copy' ? undefined : STAGED]) {
    const before: unknown[] = []
    const prepare: Step = (repo) => {
      repo.write({ a: `${repo.read('a')!}mine\n`, own: 'mine\n', added: 'mine\n', 'announced*': 'mine\n' })
      chmodSync(join(repo.path, 'a'), 0o600)
      repo.git('add', 'added')
      repo.git('add', '--intent-to-add', 'announced*')
      before.push(stateOf(repo))
    }
    const repo = await killedAt(moment, { ...landing, prepare })
    expect(stateOf(repo)).not.toEqual(before[0])
    expect(await settle(repo)).toEqual({ stashKept: false })
    expect(stateOf(repo)).toEqual(before[0])
    // Killed again before the note was gone.
    repo.write({ a: 'newer\n' })
    expect(await settle(repo)).toEqual({ stashKept: false })
    expect(repo.read('a')).toBe('newer\n')
  }
})

test('takes back nothing that the user has saved since', async () => {
  const repo = await killedAt(STAGED, { task: { a: '2\n', d: '2\n' } })
  repo.write({ a: 'mine\n' })
  expect(await settle(repo)).toEqual({ stashKept: false })
  expect([repo.read('a'), repo.read('d')]).toEqual(['mine\n', '1\n'])
})

test.each<readonly [string, Case, Step]>([
  [
    'has resolved the conflicts of a copy by hand',
    { strategy: 'copy', main: { a: '3\n' } },
    (repo) => repo.git('add', 'a'),
  ],
  [
    'is in the middle of a merge of their own',
    { strategy: 'copy', main: { a: '3\n' } },
    (repo) => repo.write({ '.git/MERGE_HEAD': `${repo.git('rev-parse', 'HEAD~1')}\n` }),
  ],
])('leaves everything as it is when the user %s', async (_, landing, goOn) => {
  const repo = await killedAt(undefined, landing)
  repo.write({ a: 'by hand\n' })
  goOn(repo)
  const state = stateOf(repo)
  await settle(repo)
  expect(stateOf(repo)).toEqual(state)
})

test('takes back a file that git was told to skip, unless the user has changed it', async () => {
  const prepare: Step = (repo) => repo.git('update-index', '--skip-worktree', 'd', 'local')
  const repo = await killedAt(STAGED, { task: { d: '2\n', local: '2\n' }, prepare })
  repo.write({ d: '2\n', local: 'mine\n' })
  expect(await settle(repo)).toEqual({ stashKept: false })
  expect([repo.read('d'), repo.read('local')]).toEqual(['1\n', 'mine\n'])
  expect(repo.git('ls-files', '-t', 'd', 'local')).toBe('S d\nS local')
})

test('restores what git had taken off a sparse checkout', async () => {
  const prepare: Step = (repo) => {
    repo.git('sparse-checkout', 'set', '--no-cone', '/a')
    repo.write({ d: '0\n1\nmine\n' })
  }
  const repo = await killedAt('"checkout-index --ignore"', { task: { d: '0\n1\n' }, prepare })
  expect(repo.read('d')).toBe(null)
  expect(await settle(repo)).toEqual({ stashKept: false })
  expect(repo.read('d')).toBe('0\n1\nmine\n')
})

test.each<readonly [string, Files, boolean]>([
  ['landed whole', {}, true],
  ['has changed since it landed', { late: '1\n' }, false],
])('tells of a task that %s', async (_, late, whole) => {
  const repo = await killedAt(undefined, {})
  openRepo(`${repo.path}/.kivo/worktrees/work-abcde`).write(late)
  const { commit } = await settle(repo)
  expect(commit).toBe(whole ? repo.git('rev-parse', '--short', 'HEAD') : undefined)
})

test('tells of a copy in the stash where the user’s own has collided with what landed', async () => {
  const prepare: Step = (repo) => repo.write({ a: 'mine\n' })
  const repo = await killedAt(undefined, { prepare })
  expect(await settle(repo)).toMatchObject({ commit: expect.any(String), stashKept: true })
  expect([repo.git('status', '--porcelain'), repo.git('show', 'stash:a')]).toEqual(['UU a', 'mine'])
})

test('names the commit of a user who signs, and has git show all signatures', async () => {
  // Git fails when it can't write all of the commit.
  const gpg = `#!/bin/sh
cat > /dev/null
case "$*" in
  *--verify*) printf '\\n[GNUPG:] GOODSIG 1 User\\n'; echo 'gpg: Good signature' >&2 ;;
  *) printf '\\n[GNUPG:] SIG_CREATED \\n' >&2; printf -- '-----BEGIN PGP SIGNATURE-----\\n\\n-----END PGP SIGNATURE-----\\n' ;;
esac`
  const program = join(makeFolder(), 'gpg')
  writeFileSync(program, gpg, { mode: 0o755 })
  const repo = await killedAt(undefined, {
    prepare: (main) => {
      main.git('config', 'gpg.program', program)
      main.git('config', 'commit.gpgSign', 'true')
      main.git('config', 'log.showSignature', 'true')
    },
  })
  expect(repo.git('log', '-1', '--format=%h')).toContain('Good signature')
  expect((await settle(repo)).commit).toBe(repo.git('rev-parse', '--short', 'HEAD'))
})

test('forgets a merge that was committed', async () => {
  const repo = await killedAt(undefined, { strategy: 'merge' })
  repo.write({ '.git/MERGE_HEAD': `${repo.git('rev-parse', BRANCH)}\n` })
  expect((await settle(repo)).commit).toBe(repo.git('rev-parse', '--short', 'HEAD'))
  expect(repo.read('.git/MERGE_HEAD')).toBeNull()
})
