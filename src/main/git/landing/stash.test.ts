import { chmodSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { fakeGit } from '../../../../tests/support/fakeGit.ts'
import { type Files, makeFolder, makeRepo, type TestRepo } from '../../../../tests/support/repos.ts'
import { changesInTheWay } from '../mainCheckout.ts'
import { keepOriginals } from './originals.ts'
import { clearStashed, makeStash, restoreStash, type StashEntry } from './stash.ts'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

const START: Files = { edited: '1', chosen: '1', unlisted: '1', deleted: '1', 'old name': 'a\nb\nc\n', run: '' }

/** A checkout in which the user has left changes of all kinds. */
function busyRepo(): TestRepo {
  const repo = makeRepo(START)
  repo.write({ edited: 'staged', chosen: 'staged', added: 'staged', deleted: null })
  repo.git('add', 'edited', 'chosen', 'added')
  repo.git('rm', '--quiet', '--cached', 'unlisted')
  repo.git('mv', 'old name', 'new name')
  repo.git('update-index', '--chmod=+x', 'run')
  repo.write({ edited: 'edited', chosen: '1', added: 'edited', unlisted: 'kept', 'own\nfile': 'untracked' })
  chmodSync(join(repo.path, 'own\nfile'), 0o600)
  return repo
}

async function stashAll({ path }: TestRepo): Promise<StashEntry> {
  const { files } = await changesInTheWay(path)
  await keepOriginals(path, files)
  const entry = await makeStash(path, 'mine', files)
  await clearStashed(path, entry, files)
  return entry
}

const state = ({ path, git, read }: TestRepo): unknown => [
  git('status', '--porcelain').split('\n'),
  git('ls-files', '--stage').split('\n'),
  ['edited', 'chosen', 'added', 'unlisted', 'own\nfile'].map(read),
  statSync(join(path, 'own\nfile'), { throwIfNoEntry: false })?.mode,
  git('stash', 'list'),
]

test('the user’s changes come back as they were, beside what has been staged meanwhile', async () => {
  const repo = busyRepo()
  repo.write({ landed: '1' })
  repo.git('add', 'landed')
  const expected = state(repo)
  repo.git('rm', '--quiet', '--force', 'landed')
  // Some have a branch or tag of this name.
  repo.git('tag', 'stash')

  const entry = await stashAll(repo)
  expect(repo.git('status', '--porcelain')).toBe('?? "own\\nfile"')
  repo.write({ landed: '1' })
  repo.git('add', 'landed')
  await restoreStash(repo.path, entry)
  expect(state(repo)).toEqual(expected)
})

test('the user’s changes come back although the first commit was amended meanwhile', async () => {
  const repo = busyRepo()
  const before = state(repo)
  const entry = await stashAll(repo)
  repo.git('commit', '--quiet', '--amend', '-m', 'Amended')
  await restoreStash(repo.path, entry)
  expect(state(repo)).toEqual(before)
})

test('what is staged stays so beside a staged change that does not go with what has landed', async () => {
  const repo = busyRepo()
  repo.write({ unlisted: '1' })
  const entry = await stashAll(repo)
  repo.commit('Landed', { unlisted: 'landed' })
  await restoreStash(repo.path, entry)
  const staged = repo.git('diff', '--cached', '--name-only', '--no-renames').split('\n')
  expect(staged).toEqual(['added', 'chosen', 'edited', 'new name', 'old name', 'run'])
})

test('a stash that fails after it has cleared the checkout is taken back', async () => {
  const repo = busyRepo()
  const before = state(repo)
  fakeGit('"$GIT" "$@" || exit; case "$*" in *"checkout-index --index"*) : > edited; echo Disk full >&2; exit 1; esac')
  await expect(stashAll(repo)).rejects.toThrow('Disk full')
  expect(state(repo)).toEqual(before)
})

test.each<readonly [string, (repo: TestRepo) => void]>([
  ['something else stands where git knows the file run', (repo) => repo.write({ run: null, 'run/fast': '1' })],
  [
    'something else stands where git knows the file module',
    (repo) => {
      repo.git('-C', 'module', 'commit', '--quiet', '--allow-empty', '-m', 'Newer')
      repo.git('add', 'module')
    },
  ],
])('refuses what git can’t stash: %s', async (message, change) => {
  const repo = makeRepo(START)
  repo.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo().path, 'module')
  repo.commit('Submodule')
  change(repo)
  const before = state(repo)
  await expect(stashAll(repo)).rejects.toThrow(message)
  expect(state(repo)).toEqual(before)
})
