/*
 * Puts real git repositories into awkward states, runs the repository actions on them and compares
 * the outcome with what git itself then reports. Each test makes its own repositories, so the
 * tests share nothing but the data folder that is set up first. Committing, pushing, discarding
 * and deploying answer a refusal with `ok: false` and a message, whereas staging and reading a
 * diff reject. Where a refusal must leave things as they were, the status is taken before and
 * after.
 */
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, describe, expect, test } from 'vitest'
import { type Files, makeEmptyRepo, makeFolder, makeRepo, type TestRepo } from '../../../tests/support/repos.ts'
import { readStatuses } from './readStatuses.ts'
import { commit, deploy, discard, fileDiff, push, stage, unstage } from './repoActions.ts'
import { repoStatus } from './repos.ts'

beforeAll(() => {
  // The imports above have been evaluated before this hook runs, so only code that reads the
  // variable later sees this folder.
  process.env['KIVO_USER_DATA'] = makeFolder()
})

/**
 * Two letters, the index first and the working tree second, then the path. "-uall" names the files
 * within untracked folders and overrules a configured "no". A clean repository would split into
 * one empty string, which the filter drops to give an empty list.
 */
const status = ({ git }: TestRepo): readonly string[] =>
  git('status', '--porcelain', '-uall').split('\n').filter(Boolean)

test('staging everything leaves registered nested repositories out, ignored or not', async () => {
  const repo = makeRepo({ '.gitignore': 'ignored\n', a: '1' })
  // Both get a commit, since git can't add a repository without one. The brackets would also be a
  // pattern if the name reached git as such.
  for (const name of ['ignored', 'nested [1]']) makeEmptyRepo(join(repo.path, name)).commit('First')
  // As a pattern, "b*" would match "bc" too. Staging and unstaging it must each leave "bc" as it
  // is, so paths have to be taken literally.
  repo.write({ a: null, 'b*': '', bc: '' })
  await stage(repo.path, ['b*'])
  expect(status(repo)).toEqual([' D a', 'A  b*', '?? bc', '?? "nested [1]/"'])
  await stage(repo.path, 'all', ['ignored', 'nested [1]'])
  expect(status(repo)).toEqual(['D  a', 'A  b*', 'A  bc', '?? "nested [1]/"'])
  await unstage(repo.path, ['b*', 'a'])
  expect(status(repo)).toEqual([' D a', 'A  bc', '?? b*', '?? "nested [1]/"'])
  await expect(stage(join(repo.path, 'none'), 'all')).rejects.toThrow('not a git repository root.')
})

test('a conflict is committed only when somebody has resolved it, or has staged the file by itself', async () => {
  // The text has conflict markers of its own, also once it is resolved. Markers alone therefore
  // can't tell whether somebody is done with this file.
  const page = (now: string): string => `${now}\nConflicts look so:\n<<<<<<< main\n=======\n>>>>>>> side\n`
  // The zero byte makes "photo" binary, so git writes no markers into it and its conflict can't be
  // recognised by its text.
  const versions = (now: string): Files => ({ page: page(now), photo: `${now}\0`, text: `${now}\n`, done: `${now}\n` })
  const repo = makeRepo({ ...versions('1'), gone: '1\n' })
  repo.git('checkout', '--quiet', '-b', 'side')
  repo.commit('Side', { ...versions('2'), gone: '2\n' })
  repo.git('checkout', '--quiet', 'main')
  // "gone" is deleted here but changed on the side branch, which git reports as "DU".
  repo.commit('Main', { ...versions('3'), gone: null })
  expect(() => repo.git('merge', 'side')).toThrow()
  // "done" no longer has markers and may be staged with all else. "page" is resolved as well but
  // still looks like a conflict, so it has to be staged by name.
  repo.write({ page: page('2 and 3'), done: '2 and 3\n', other: '' })

  // The rejection comes after the staging: "done" and "other" are in the index by now, and the
  // four doubtful files are still unmerged.
  await expect(stage(repo.path, 'all')).rejects.toThrow('All else is staged. Resolve them in an editor.')
  expect(status(repo)).toEqual(['M  done', 'DU gone', 'A  other', 'UU page', 'UU photo', 'UU text'])
  // Each round first shows that the commit is refused because of this path, then settles it. The
  // first three are staged by name just as they stand; "text" loses its markers first, and then
  // "all" accepts it.
  for (const path of ['gone', 'page', 'photo', 'text']) {
    const { ok, message } = await commit(repo.path, 'Merge')
    expect([ok, message]).toEqual([false, expect.stringContaining(path)])
    if (path === 'text') repo.write({ text: '2 and 3\n' })
    await stage(repo.path, path === 'text' ? 'all' : [path])
  }
  expect(await commit(repo.path, 'Merge')).toMatchObject({ ok: true })
  expect([repo.read('page'), status(repo)]).toEqual([page('2 and 3'), []])
})

test('what the user has git hide is neither shown nor staged', async () => {
  const home = makeRepo({ '.bashrc': '1' })
  home.git('config', 'status.showUntrackedFiles', 'no')
  home.write({ '.bashrc': '2', '.ssh/id': 'secret' })
  // With "no" configured, the shell condition in `readStatuses` fails for this folder, so `known`
  // is undefined here.
  const [known] = await readStatuses([home.path, makeRepo().path])
  expect((await repoStatus(home.path, '.', [], known)).files.map(({ path }) => path)).toEqual(['.bashrc'])
  makeEmptyRepo(join(home.path, 'notes')).commit('First')
  await stage(home.path, 'all', ['notes'])
  // "all" has taken the change to the tracked file only. The others appear because the helper asks
  // for untracked files expressly.
  expect(status(home)).toEqual(['M  .bashrc', '?? .ssh/id', '?? notes/'])
})

test('unstaging before the first commit keeps the files', async () => {
  const repo = makeEmptyRepo()
  repo.write({ a: '', 'd/b': '' })
  await stage(repo.path, 'all')
  await unstage(repo.path, 'all')
  // The second time nothing is staged, and there is still no commit to compare with; this must not
  // fail either.
  await unstage(repo.path, 'all')
  expect(status(repo)).toEqual(['?? a', '?? d/b'])
})

describe('discarding', () => {
  test('takes every kind of change back, or nothing when one path has none', async () => {
    const repo = makeRepo({ changed: '1', 'old name': '1\n2\n3\n', deleted: '1', same: '1' })
    repo.git('mv', 'old name', 'new name')
    repo.write({ changed: '2', deleted: null, added: '1', 'd/untracked é': '1', kept: '1' })
    repo.git('add', 'added', 'changed')
    // "changed" now differs twice, with "2" in the index and "3" in the working tree. Discarding
    // has to undo both.
    repo.write({ changed: '3' })
    const before = status(repo)
    const paths = ['changed', 'new name', 'deleted', 'added', 'd/untracked é']
    // One path without changes refuses the whole call, so the five valid ones before it must be
    // untouched.
    expect(await discard(repo.path, [...paths, 'same'])).toEqual({
      ok: false,
      message: 'No changes to discard in same.',
    })
    expect(status(repo)).toEqual(before)
    // The rename counts as one file although it touches two paths. "kept" was not named and stays.
    expect(await discard(repo.path, paths)).toEqual({ ok: true, message: 'Discarded changes in 5 file(s).' })
    expect(status(repo)).toEqual(['?? kept'])
  })

  test('works before the first commit', async () => {
    const repo = makeEmptyRepo()
    repo.write({ staged: '', untracked: '' })
    repo.git('add', 'staged')
    expect(await discard(repo.path, ['staged', 'untracked'])).toMatchObject({ ok: true })
    expect([repo.read('staged'), repo.read('untracked')]).toEqual([null, null])
  })

  // Title, what is done to the repository, the paths to discard and the exact refusal. No row may
  // change the status.
  test.each<readonly [string, (repo: TestRepo) => void, readonly string[], string]>([
    [
      'a folder with files stands in the way',
      ({ write }) => write({ a: null, 'a/mine': '1' }),
      ['a'],
      'Cannot restore a: other files are in the way.',
    ],
    [
      'a link stands where a folder was',
      ({ path, write }) => {
        // The path "d/b" now leads through the link to a file outside the repository, which
        // restoring would overwrite.
        write({ d: null })
        symlinkSync(makeFolder({ b: 'outside' }), join(path, 'd'))
      },
      ['d/b'],
      'Cannot restore d/b: other files are in the way.',
    ],
    [
      'something new has the old name of a renamed file',
      ({ git, write }) => {
        // Discarding "z" means bringing "a" back, where an unrelated file now lies. That is why
        // the message names "a", though only "z" was asked for.
        git('mv', 'a', 'z')
        write({ a: 'mine' })
      },
      ['z'],
      'Cannot restore a: other files are in the way.',
    ],
    [
      'the path is a repository',
      ({ path }) => makeEmptyRepo(join(path, 'other')),
      ['other/'],
      'Cannot discard the nested repository other/.',
    ],
    [
      'a file came out of a registered repository',
      ({ git }) => git('mv', 'nested/c', 'c'),
      ['c'],
      'Cannot discard c: it was renamed from the protected path nested/c.',
    ],
  ])('is refused when %s', async (_, change, paths, message) => {
    // "nested" is an ordinary tracked folder here. Only its being passed to `discard` as
    // registered makes it protected.
    const repo = makeRepo({ a: '1\n2\n', 'd/b': '1', 'nested/c': '3\n4\n' })
    change(repo)
    const before = status(repo)
    expect(await discard(repo.path, paths, ['nested'])).toEqual({ ok: false, message })
    expect(status(repo)).toEqual(before)
  })

  test('is not stopped by empty folders, nor by a link that is discarded too', async () => {
    const repo = makeRepo({ a: '1', 'd/b': '1' })
    repo.write({ a: null, d: null })
    // Git doesn't track empty folders, so clearing this one away for the file "a" loses nothing.
    mkdirSync(join(repo.path, 'a/empty'), { recursive: true })
    const outside = makeFolder({ b: 'outside' })
    symlinkSync(outside, join(repo.path, 'd'))
    // Unlike in the table above, the link "d" is itself among the paths. It has to go before "d/b"
    // is restored, or the file would be written through it into the other folder.
    expect(await discard(repo.path, ['a', 'd', 'd/b'])).toMatchObject({ ok: true })
    expect(status(repo)).toEqual([])
    expect(repo.read('d/b')).toBe('1')
  })
})

test('a renamed file is shown and unstaged as one', async () => {
  const repo = makeRepo({ a: '1\n2\n3\n4\n' })
  repo.git('mv', 'a', 'b')
  // Three of four lines stay the same, which is above the half that git asks for by default to see
  // a rename.
  repo.write({ b: '1\n2\n3\n5\n' })
  repo.git('add', 'b')
  expect(await fileDiff(repo.path, { file: 'b', staged: true })).toMatch(/rename from a\nrename to b\n[^]*\n-4\n\+5\n$/)
  // Only the new name is given, yet the deletion of "a" has to leave the index too. Otherwise the
  // status would begin with "D " rather than " D".
  await unstage(repo.path, ['b'])
  expect(repo.git('status', '--porcelain')).toBe(' D a\n?? b')
})

test('a merge without a difference can be concluded, and a branch pushed that a tag is named after', async () => {
  const repo = makeRepo({ a: '1' })
  repo.git('branch', 'side')
  repo.commit('Same', { a: '2' })
  repo.git('checkout', '--quiet', 'side')
  repo.commit('Same too', { a: '2' })
  // Both sides made the same change, so the index equals the last commit and only the pending
  // merge is left to record. The check for "Nothing is staged." must let this pass.
  repo.git('merge', '--no-commit', '--no-ff', 'main')
  expect(await commit(repo.path, 'Merge')).toMatchObject({ ok: true })
  // From here on the bare name "side" is ambiguous to git as the source of a push.
  repo.git('tag', 'side')
  repo.git('remote', 'add', 'origin', makeEmptyRepo().path)
  expect(await push(repo.path)).toMatchObject({ ok: true })
})

test('a file’s diff is one that the window can read', async () => {
  const repo = makeRepo({ a: '1\n' })
  // These two settings would drop the "a/" and "b/" prefixes and add colour codes to the diff.
  repo.git('config', 'diff.noprefix', 'true')
  repo.git('config', 'color.ui', 'always')
  repo.write({ a: '2\n', 'new é': '1\n' })
  const diff = await fileDiff(repo.path, { file: 'a' })
  expect(diff).toContain('diff --git a/a b/a\n')
  expect(await fileDiff(repo.path, { file: 'a', staged: true })).toBe('')
  repo.git('add', 'a')
  expect(await fileDiff(repo.path, { staged: true })).toBe(diff)
  // Git ends a file name that contains a space with a tab in this line. The "é" must not come out
  // as an escape.
  expect(await fileDiff(repo.path, { file: 'new é', untracked: true })).toContain('+++ b/new é\t\n@@ -0,0 +1 @@\n+1\n')
  await expect(fileDiff(repo.path, { file: 'none', untracked: true })).rejects.toThrow('none')
  // These bytes are not valid UTF-8, yet the letters have to arrive intact.
  writeFileSync(join(repo.path, 'old.php'), Buffer.from('Ölpreis für Größe\n', 'latin1'))
  expect(await fileDiff(repo.path, { file: 'old.php', untracked: true })).toContain('+Ölpreis für Größe\n')
  mkdirSync(join(repo.path, 'folder'))
  symlinkSync('folder', join(repo.path, 'link'))
  // A link is shown by the text of its target, not by what it leads to, which here is a folder.
  expect(await fileDiff(repo.path, { file: 'link', untracked: true })).toContain('+++ b/link\n@@ -0,0 +1 @@\n+folder\n')
  // Showing an untracked file must not add it to the index.
  expect(repo.git('status', '--porcelain')).toContain('?? link')
})

test('a commit runs the user’s hooks and passes on what they say', async () => {
  const repo = makeRepo()
  expect(await commit(repo.path, ' ')).toEqual({ ok: false, message: 'Commit message is empty.' })
  expect(await commit(repo.path, 'x')).toEqual({ ok: false, message: 'Nothing is staged.' })
  // The hook's exit code is that of its last command, so it refuses until a file named "allowed"
  // exists.
  repo.write({ a: '1', '.git/hooks/pre-commit': '#!/bin/sh\necho Not today; test -e allowed\n' })
  chmodSync(join(repo.path, '.git/hooks/pre-commit'), 0o755)
  repo.git('add', 'a')
  expect(await commit(repo.path, 'Add a')).toMatchObject({ ok: false, message: expect.stringContaining('Not today') })
  repo.write({ allowed: '' })
  // About 260,000 characters and a zero byte. No command-line argument can hold a zero byte, so
  // the message has to reach git in another way.
  const message = `Add a\n\n${'and say more '.repeat(20_000)}\0`
  // The pattern spans the whole answer: just git's summary line, without what the hook printed.
  expect(await commit(repo.path, message)).toEqual({ ok: true, message: expect.stringMatching(/^\[main \w+\] Add a$/) })
})

test('a push sets the upstream of a new branch and passes on a refusal', async () => {
  const repo = makeEmptyRepo()
  expect(await push(repo.path)).toEqual({ ok: false, message: 'Nothing to push: no commits yet.' })
  repo.commit('First')
  expect((await push(repo.path)).message).toMatch(/^No "origin" remote configured\./)
  const remote = makeFolder()
  repo.git('init', '--quiet', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  expect(await push(repo.path)).toMatchObject({ ok: true })
  expect(repo.git('rev-parse', '--abbrev-ref', '@{upstream}')).toBe('origin/main')

  makeHook(join(remote, 'hooks'), 'pre-receive', 'echo Frozen until Monday; exit 1')
  repo.commit('Second')
  expect(await push(repo.path)).toMatchObject({ ok: false, message: expect.stringContaining('Frozen until Monday') })
  // This acts on the current branch, so it has to come before HEAD is detached.
  repo.git('branch', '--unset-upstream')
  repo.git('checkout', '--quiet', '--detach')
  expect((await push(repo.path)).message).toBe('Detached HEAD: check out a branch before pushing.')
})

test('a pull request from a fork goes back there, also from its main branch', async () => {
  const repo = makeRepo()
  const [origin, fork] = [makeFolder(), makeFolder()]
  for (const server of [origin, fork]) repo.git('clone', '--quiet', '--bare', repo.path, server)
  repo.git('remote', 'add', 'origin', origin)
  repo.git('checkout', '--quiet', '-b', 'pr/7')
  // The remote is a bare location without a name, and the branch there is called differently from
  // the local one. Pushing by the local name or to "origin" would miss it.
  repo.git('config', 'branch.pr/7.remote', fork)
  repo.git('config', 'branch.pr/7.merge', 'refs/heads/main')
  repo.git('config', 'push.default', 'upstream')
  const corrected = repo.commit('Corrected')
  expect(await push(repo.path)).toMatchObject({ ok: true })
  expect([origin, fork].map((server) => repo.git('ls-remote', server, 'main').startsWith(corrected))).toEqual([
    false,
    true,
  ])
})

test('a deployment runs once at a time for each repository', async () => {
  const repo = makeRepo()
  // `pieces` is declared only below, which works because nothing calls `run` before that.
  const run = (path: string, command: string): ReturnType<typeof deploy> =>
    deploy('project', path, repo.path, command, (text) => pieces.push(text))
  const pieces: string[] = []
  expect(await run('.', ' ')).toEqual({ ok: false, message: 'No deploy command configured.' })
  // Not awaited, so that the next call meets a deployment still under way. The first must be noted
  // as running before the second one checks.
  const first = run('.', 'echo shipped')
  expect(await run('.', 'true')).toEqual({ ok: false, message: 'Deployment is already running for this repository.' })
  expect(await first).toEqual({ ok: true, message: 'shipped' })
  expect(pieces.join('')).toBe('shipped\n')
  // The repository is free again once the first has ended. Without any output, a standard sentence
  // takes its place.
  expect(await run('.', 'true')).toEqual({ ok: true, message: 'Deployment completed.' })
  expect((await run('.', 'exit 3')).ok).toBe(false)
})

function makeHook(folder: string, name: string, script: string): void {
  const hooks = makeFolder({ [name]: `#!/bin/sh\n${script}\n` })
  // A link has no permissions of its own that count here: git runs a hook only if the file it
  // leads to is executable.
  chmodSync(join(hooks, name), 0o755)
  mkdirSync(folder, { recursive: true })
  symlinkSync(join(hooks, name), join(folder, name))
}
