import { chmodSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import {
  type Files,
  makeFolder,
  makeRepo,
  makeWorktree,
  openRepo,
  type TestRepo,
} from '../../../../tests/support/repos.ts'
import { interruptedLanding, noteLanding, type SettledLanding, settleLanding } from './interrupted.ts'
import { moveFiles } from './write.ts'
import { copyOriginals, keepOriginals } from './originals.ts'

const BRANCH = 'kivo/work-abcde'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

type Step = (repo: TestRepo) => void

/** A landing that has written nothing yet. */
async function beginLanding(task: Files, prepare: Step = () => {}): Promise<TestRepo> {
  const repo = makeRepo({ a: '1\n', b: '1\n', d: '1\n', e: '1\r\n', local: '1\n' })
  repo.git('branch', 'side')
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', task)
  repo.commit('Main', { a: '2\n', b: '2\n', e: '2\r\n' })
  prepare(repo)
  await keepOriginals(repo.path, ['a', 'new'], Object.keys(task))
  noteLanding(repo.path, { branch: BRANCH, worktree: tree.path, head: repo.git('rev-parse', 'HEAD') })
  return repo
}

const settle = ({ path }: TestRepo): Promise<SettledLanding> => settleLanding(path, interruptedLanding(path)!)

/** A core that was killed while git merged a task, and what has happened in the main checkout since then, and before. */
async function settleAfter(task: Files, happen: Step, prepare?: Step): Promise<[SettledLanding, TestRepo]> {
  const repo = await beginLanding(task, prepare)
  await copyOriginals(repo.path)
  happen(repo)
  return [await settle(repo), repo]
}

/** Sets everything of the user's aside. */
function stash(repo: TestRepo): void {
  const subject = 'kivo: x'
  repo.git('stash', 'push', '--include-untracked', '--message', subject)
  noteLanding(repo.path, {
    ...interruptedLanding(repo.path)!,
    stash: { commit: repo.git('rev-parse', 'stash'), subject },
  })
}

const squash = (repo: TestRepo): unknown => merge(repo, '--squash', BRANCH)
function merge({ git }: TestRepo, ...args: readonly string[]): unknown {
  try {
    return git('merge', ...args)
  } catch {
    return undefined
  }
}

test.each<readonly [string, Files]>([
  ['staged changes', { c: '1\n' }],
  ['conflicts', { a: '3\n' }],
  ['a folder in place of a file', { d: null, 'd/x': '1\n' }],
  ['files for which other rules hold since', { b: '3\n', '.gitattributes': '* text eol=crlf\n' }],
  ['conflicts whose line ends git converts', { e: '3\r\n', '.gitattributes': 'e text eol=crlf\n' }],
])('takes back %s that nobody has touched', async (_, task) => {
  const [settled, repo] = await settleAfter(task, squash, (main) => {
    main.write({ '*announced': 'mine\n' })
    main.git('add', '--intent-to-add', '.')
  })
  expect(settled).toEqual({ stashKept: false })
  expect(repo.git('status', '--porcelain')).toBe(' A *announced')
  expect(['a', 'b', 'd', 'e'].map(repo.read)).toEqual(['2\n', '2\n', '1\n', '2\r\n'])
})

test('takes back the very files that others have replaced', async () => {
  const modeOf = ({ path }: TestRepo): number => statSync(join(path, 'd')).mode & 0o777
  const repo = await beginLanding({ d: '2\n' }, (main) => {
    chmodSync(join(main.path, 'd'), 0o600)
    // Git has to look at the file again.
    main.git('update-index', '--refresh')
  })
  await moveFiles(repo.path, 'HEAD', repo.git('merge-tree', '--write-tree', 'HEAD', BRANCH))
  expect([repo.read('d'), modeOf(repo)]).not.toEqual(['1\n', 0o600])
  expect(await settle(repo)).toEqual({ stashKept: false })
  expect([repo.read('d'), modeOf(repo), repo.git('status', '--porcelain')]).toEqual(['1\n', 0o600, ''])
})

test.each<readonly [string, Files, (repo: TestRepo) => void]>([
  ['has resolved the conflicts by hand', { a: '3\n' }, squash],
  ['is in the middle of a merge of their own', { c: '1\n' }, (repo) => merge(repo, 'other')],
])('leaves everything as it is when the user %s', async (_, task, begin) => {
  const [, repo] = await settleAfter(task, (main) => {
    main.git('checkout', '--quiet', '-b', 'other', 'side')
    main.commit('Other', { a: '4\n', b: '4\n' })
    main.git('checkout', '--quiet', 'main')
    begin(main)
    main.write({ a: 'by hand\n' })
  })
  expect(repo.read('a')).toBe('by hand\n')
  expect(repo.git('ls-files', '--unmerged')).not.toBe('')
})

test('takes back a file that git was told to skip, unless the user has changed it', async () => {
  const [settled, repo] = await settleAfter(
    { d: '2\n', local: '2\n' },
    (main) => main.write({ d: '2\n', local: 'mine\n' }),
    (main) => main.git('update-index', '--skip-worktree', 'd', 'local'),
  )
  expect(settled).toEqual({ stashKept: false })
  expect([repo.read('d'), repo.read('local')]).toEqual(['1\n', 'mine\n'])
  expect(repo.git('ls-files', '-t', 'd', 'local')).toBe('S d\nS local')
})

test.each([
  ['landed whole', {}, true],
  ['has changed since it landed', { late: '1\n' }, false],
] as const)('tells of a task that %s', async (_, late, whole) => {
  const [{ commit }] = await settleAfter({ c: '1\n' }, (repo) => {
    squash(repo)
    repo.commit(`Task\n\nApplied from kivo task task1 (${BRANCH})`)
    openRepo(`${repo.path}/.kivo/worktrees/work-abcde`).write(late)
  })
  expect(commit !== undefined).toBe(whole)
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
  const [{ commit }, repo] = await settleAfter({ c: '1\n' }, (main) => {
    main.git('config', 'gpg.program', program)
    main.git('config', 'commit.gpgSign', 'true')
    main.git('config', 'log.showSignature', 'true')
    squash(main)
    main.commit(`Task\n\nApplied from kivo task task1 (${BRANCH})`)
  })
  expect(repo.git('log', '-1', '--format=%h')).toContain('Good signature')
  expect(commit).toBe(repo.git('rev-parse', '--short', 'HEAD'))
})

test('forgets a merge that was committed', async () => {
  const [{ commit }, repo] = await settleAfter({ c: '1\n' }, (main) => {
    merge(main, '--no-ff', '--message', `Task\n\nApplied from kivo task task1 (${BRANCH})`, BRANCH)
    main.write({ '.git/MERGE_HEAD': `${main.git('rev-parse', BRANCH)}\n` })
  })
  expect(commit).toBe(repo.git('rev-parse', '--short', 'HEAD'))
  expect(repo.read('.git/MERGE_HEAD')).toBeNull()
})

test('takes back a merge of which git knows nothing yet', async () => {
  const [, repo] = await settleAfter({ c: '1\n' }, (main) => {
    squash(main)
    main.write({ '.git/MERGE_HEAD': '' })
  })
  expect([repo.git('status', '--porcelain'), repo.read('.git/MERGE_HEAD')]).toEqual(['', null])
})

test('drops a stash that was brought back already', async () => {
  const [settled, repo] = await settleAfter(
    { c: '1\n' },
    (main) => {
      stash(main)
      squash(main)
      main.commit(`Task\n\nApplied from kivo task task1 (${BRANCH})`)
      main.git('stash', 'apply')
    },
    (main) => main.write({ a: 'mine\n', new: 'x\n' }),
  )
  expect(settled.stashKept).toBe(false)
  expect(repo.git('stash', 'list')).toBe('')
  expect(repo.git('status', '--porcelain')).toBe(' M a\n?? new')
})

test('takes back a copy that was complete, and nothing that the user saves afterwards', async () => {
  const [settled, repo] = await settleAfter(
    { a: '3\n2\n', c: '1\n' },
    (main) => {
      stash(main)
      squash(main)
      main.write({ a: 'mine\n' })
      main.git('stash', 'drop')
    },
    (main) => main.write({ a: 'mine\n' }),
  )
  expect(settled).toEqual({ stashKept: false })
  expect([repo.git('status', '--porcelain'), repo.read('a')]).toEqual([' M a', 'mine\n'])
  // Killed again before the note was gone.
  repo.write({ a: 'newer\n' })
  expect(await settle(repo)).toEqual({ stashKept: false })
  expect([repo.git('status', '--porcelain'), repo.read('a')]).toEqual([' M a', 'newer\n'])
})

test('leaves alone what an earlier landing has stashed', async () => {
  const [settled, repo] = await settleAfter({ c: '1\n' }, (main) => {
    main.write({ a: 'old\n' })
    stash(main)
    // Killed before its own one was in the list.
    main.write({ b: 'new\n' })
    const unlisted = { commit: main.git('stash', 'create'), subject: 'kivo: x' }
    main.write({ b: '2\n' })
    noteLanding(main.path, { ...interruptedLanding(main.path)!, stash: unlisted })
  })
  expect(settled).toEqual({ stashKept: false })
  expect([repo.read('a'), repo.git('stash', 'list')]).toEqual(['2\n', 'stash@{0}: On main: kivo: x'])
})

test('brings back what was only half set aside, and what git was just replacing', async () => {
  const [settled, repo] = await settleAfter(
    { c: '1\n' },
    (main) => {
      stash(main)
      main.write({ a: null, c: '1\n', new: 'x\n' })
    },
    (main) => main.write({ a: 'mine\n', new: 'x\n' }),
  )
  expect(settled).toEqual({ stashKept: false })
  expect([repo.read('a'), repo.read('c'), repo.read('new')]).toEqual(['mine\n', null, 'x\n'])
  expect([repo.git('status', '--porcelain'), repo.git('stash', 'list')]).toEqual([' M a\n?? new', ''])
})

test('merges into a file that git takes for changed because its line ends are converted', async () => {
  const [settled, repo] = await settleAfter(
    { c: '1\n' },
    (main) => {
      stash(main)
      main.git('config', 'core.autocrlf', 'input')
      main.write({ a: '2\r\n' })
      main.git('add', 'a')
      main.write({ a: '2\n' })
    },
    (main) => main.write({ a: 'mine\n' }),
  )
  expect(settled).toEqual({ stashKept: false })
  expect(repo.read('a')).toBe('mine\n')
})
