/*
 * Lands a task's branch in real repositories and checks that what the user has in main's checkout
 * comes through: file contents, index, stash list and settings. A test commits a start state,
 * gives the task a worktree on its own branch, and then changes main's checkout as a user would.
 * The order matters, since what is written before the worktree is made belongs to both sides. The
 * landing then runs through `applyToMain` or `copyToMain`, and the test compares its answer and
 * the checkout with what was there before. Where timing matters, a wrapped git, a filter, a timer
 * or a thread acts in the middle of the landing.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import {
  type Files,
  makeFolder,
  makeRepo,
  makeWorktree,
  openRepo,
  type TestRepo,
} from '../../../../tests/support/repos.ts'
import { fakeGit } from '../../../../tests/support/fakeGit.ts'
import { type ApplyOptions, applyToMain, copyToMain } from './landing.ts'

// What the user has in the main checkout, and has set, while a task lands there with their changes set aside.

const BRANCH = 'kivo/work-abcde'

beforeAll(() => {
  process.env['KIVO_USER_DATA'] = makeFolder()
})

/**
 * Gives main's checkout first and the task's worktree second. The task is committed on its branch
 * alone, so main still stands at `start`, and whatever a test writes there next is the user's. A
 * null in `Files` removes that path.
 */
function withTask(start: Files, task: Files): readonly [TestRepo, TestRepo] {
  const repo = makeRepo(start)
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', task)
  return [repo, tree]
}

/**
 * `options` is spread last, so a test can replace any default, such as the strategy. The title
 * begins with "#" because git takes such a line for a comment when it cleans up a message, which
 * the test of the user's settings relies on.
 */
function apply(repo: TestRepo, tree: TestRepo, options: Partial<ApplyOptions> = {}): ReturnType<typeof applyToMain> {
  const task = { title: '# Work', taskId: 'task1', strategy: 'squash', stash: true } as const
  return applyToMain({ repo: repo.path, worktree: tree.path, branch: BRANCH, ...task, ...options })
}

/**
 * The folder must not exist yet, as `mkdirSync` throws otherwise. A caller that puts a repository
 * in place of a file has to remove the file first.
 */
function makeInnerRepo(repo: TestRepo, path: string): void {
  mkdirSync(join(repo.path, path))
  const inner = openRepo(join(repo.path, path))
  inner.git('init', '--quiet')
  inner.commit('First', { x: '1' })
}

test('an ignored file is not lost to a file of main that git moves into a folder that the task has renamed', async () => {
  const repo = makeRepo({ 'old/a': '1\n2\n', 'old/b': '3\n4\n' })
  const tree = makeWorktree(repo, BRANCH)
  tree.git('mv', 'old', 'new')
  tree.commit('Task')
  // The task has moved all of `old` to `new`, so git's detection of renamed folders would put this
  // `old/c` at `new/c`, a path that neither side has committed. Main ignores that path, so git
  // would not count the user's file there as one to protect.
  repo.commit('Main', { 'old/c': '1', '.gitignore': 'new/c' })
  repo.write({ 'new/c': 'mine' })
  const task = { repo: repo.path, worktree: tree.path, branch: BRANCH, title: 'Work', stash: true }
  expect(await copyToMain(task)).toMatchObject({
    ok: false,
    message: expect.stringContaining('untracked ones: new/c.'),
  })
  expect(repo.read('new/c')).toBe('mine')
})

test('an ignored file in place of a folder is not lost to new files of the task that belong there', async () => {
  const repo = makeRepo({ a: '1', 'log/a': '1' })
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', { a: '2', 'log/b': '2' })
  // Git itself has to merge then, and overwrites what is ignored.
  repo.commit('Conflict', { a: '3', '.gitignore': 'log' })
  // Two writes, because the folder has to be gone before a file can take its name.
  repo.write({ log: null })
  repo.write({ log: 'mine' })
  const task = { repo: repo.path, worktree: tree.path, branch: BRANCH, title: 'Work', stash: true }
  expect(await copyToMain(task)).toMatchObject({ ok: false, message: expect.stringContaining('untracked ones: log.') })
  expect(repo.read('log')).toBe('mine')
})

test('a database that a program has open stays whole', async () => {
  const [repo, tree] = withTask({ 'data/app.db': 'old', '.gitignore': '*-wal' }, { 'data/app.db': 'new', a: '' })
  // The `-wal` file beside the database is the sign that a program has it open. It is ignored, so
  // git's status doesn't show it.
  repo.write({ 'data/app.db-wal': 'mine' })
  expect(await apply(repo, tree)).toMatchObject({ message: expect.stringContaining('data/app.db, a database that') })
  expect(repo.read('data/app.db')).toBe('old')
  // With the old content back, the branch as a whole changes `a` but no longer the database. The
  // landing then goes through although the `-wal` file is still there.
  tree.commit('Leave it', { 'data/app.db': 'old' })
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
})

test.each<readonly [string, string, (repo: TestRepo) => void]>([
  ['an ignored file in place of a file', 'F/x.ignored', ({ write }) => write({ F: null, 'F/x.ignored': 'mine' })],
  ['a repository in place of a file', 'F/.git/HEAD', (repo) => (repo.write({ F: null }), makeInnerRepo(repo, 'F'))],
  ['an ignored file in place of a folder', 'log', ({ write }) => (write({ log: null }), write({ log: 'mine' }))],
  ['an ignored folder in place of a link', 'modules/m', ({ write }) => write({ modules: null, 'modules/m': 'mine' })],
])('%s stays where it is', async (_, path, replace) => {
  const repo = makeRepo({ F: '1', 'log/a': '1', '.gitignore': '*.ignored\nlog\nmodules\n' })
  // `log` and `modules` are ignored, so they get into the index by force. That makes each a
  // tracked path whose replacement git ignores.
  repo.git('add', '--force', 'log')
  symlinkSync('/nowhere', join(repo.path, 'modules'))
  repo.git('add', '--force', 'modules')
  repo.commit('Link')
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', { b: '2' })
  replace(repo)
  const mine = repo.read(path)
  // The first round has the replaced paths still in the index, the second has them staged as
  // deleted. Both must come back exactly so, which is why the status is taken anew in each round.
  for (const prepare of [() => undefined, () => repo.git('rm', '-r', '--cached', '--quiet', 'F', 'log', 'modules')]) {
    prepare()
    const status = repo.git('status', '--porcelain')
    // The name comes from the length of the status, which grows once all three paths are staged as
    // deleted. So the second round brings a file that the first has not landed already.
    tree.write({ [`b${status.length}`]: '2' })
    expect(await apply(repo, tree)).toMatchObject({ ok: true })
    expect([repo.read(path), repo.git('status', '--porcelain'), repo.git('stash', 'list')]).toEqual([mine, status, ''])
  }
})

test.each<readonly [string, Files, Files]>([
  ['as the rule for line ends says', { '.gitattributes': '* text=auto\n', 'run.bat': 'x\n' }, {}],
  ['as a rule says that has just landed', { 'run.bat': 'x\n' }, { '.gitattributes': '* text eol=crlf\n* ident\n' }],
])('no file comes back written anew %s', async (_, start, task) => {
  const [repo, tree] = withTask(start, { ...task, a: '1\n' })
  // Each text would change if git stored it and wrote it again. `text=auto` stores "\r\n" as "\n",
  // `eol=crlf` would give `new` the ends "\r\n", and `ident` would replace what stands in `$Id:
  // mine $`.
  const own = { 'run.bat': 'a\r\nb\r\n', 'export.csv': 'a\r\nb\r\n', new: 'a\nb\n$Id: mine $\n' }
  repo.write(own)
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  for (const [path, text] of Object.entries(own)) expect(repo.read(path)).toBe(text)
  expect(repo.git('status', '--porcelain')).toBe(' M run.bat\n?? export.csv\n?? new')
})

test('both changes of a file land where the user has git refuse to convert line ends', async () => {
  const [repo, tree] = withTask({ a: '1\n2\n3\n' }, { a: '0\n1\n2\n3\n' })
  repo.git('config', 'core.autocrlf', 'true')
  // With both settings git refuses to add a file that has bare "\n", since it would come back with
  // "\r\n". Both files that the user has written here are such files.
  repo.git('config', 'core.safecrlf', 'true')
  repo.write({ a: '1\n2\n3\n4\n', new: 'a\n' })
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  // The joined file may have either line end, so "\r" is left out of the comparison. `new` has no
  // part in the landing and must keep its bytes.
  expect(repo.read('a')?.replaceAll('\r', '')).toBe('0\n1\n2\n3\n4\n')
  expect(repo.read('new')).toBe('a\n')
})

test.each<readonly [string, Files]>([
  ['the landing', {}],
  ['git itself', { '.gitattributes': '* text eol=crlf\n*.sh text eol=lf\n' }],
])('a file that was only touched counts as unchanged where %s writes', async (_, rules) => {
  const start = { '.gitattributes': '* text eol=crlf\n', a: '1\r\n' }
  const [repo, tree] = withTask(start, { a: '2\r\n', ...rules })
  // The time no longer fits what the index has noted, so git can't tell from it that the file is
  // unchanged and has to compare the content.
  utimesSync(join(repo.path, 'a'), 0, 0)
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect([repo.read('a'), repo.git('status', '--porcelain')]).toEqual(['2\r\n', ''])
})

test.each(['a file', 'a link'])(
  'a conflict over a folder that main has replaced by %s changes nothing',
  async (kind) => {
    const [repo, tree] = withTask({ 'd/f': '1\n', b: '1' }, { 'd/f': '2\n' })
    repo.write({ d: null })
    // The link leads to `b`, which the user edits below, so anything written through `d` would end
    // up in their file.
    if (kind === 'a link') symlinkSync('b', join(repo.path, 'd'))
    else repo.write({ d: '1' })
    repo.commit('Replace')
    repo.write({ b: 'mine' })
    expect(await apply(repo, tree)).toMatchObject({ reason: 'conflict' })
    expect([repo.git('status', '--porcelain'), repo.git('stash', 'list')]).toEqual([' M b', ''])
  },
)

test.each(['squash', 'merge'] as const)('a landing by %s is whole whatever the user has set', async (strategy) => {
  const [repo, tree] = withTask({ a: '1' }, { a: '2' })
  // Git reads default options for merges into main from here, and each strategy gets the one that
  // would break it: `--no-commit` leaves a merge unfinished, and git refuses `--commit` together
  // with `--squash`. The next two settings would turn down unsigned commits and drop the title "#
  // Work" as a comment.
  repo.git('config', 'branch.main.mergeOptions', strategy === 'merge' ? '--no-commit' : '--commit')
  repo.git('config', 'merge.verifySignatures', 'true')
  repo.git('config', 'commit.cleanup', 'strip')
  expect(await apply(repo, tree, { strategy })).toEqual({ ok: true, commit: repo.git('rev-parse', '--short', 'HEAD') })
  expect(repo.git('log', '-1', '--format=%s')).toBe('# Work')
  expect(repo.git('show', 'HEAD:a')).toBe('2')
})

test('hooks that the task brings don’t run before anybody has seen them', async () => {
  const [repo, tree] = withTask({ 'hooks/README': '', b: '1' }, {})
  const log = join(makeFolder(), 'log')
  for (const hook of ['post-merge', 'post-index-change', 'reference-transaction', 'post-checkout']) {
    tree.write({ [`hooks/${hook}`]: `#!/bin/sh\necho ${hook} >> ${log}\n` })
    chmodSync(join(tree.path, 'hooks', hook), 0o755)
  }
  tree.commit('Hooks')
  // The path is relative, so it leads into the checkout: the hooks become active the moment the
  // task's files arrive there, while the landing is still at work.
  repo.git('config', 'core.hooksPath', 'hooks')
  repo.write({ b: 'mine' })
  const task = { repo: repo.path, worktree: tree.path, branch: BRANCH, title: 'Work' }
  expect(await copyToMain({ ...task, stash: true })).toEqual({ ok: true, conflicts: [] })
  expect(existsSync(log) ? readFileSync(log, 'utf8') : '').toBe('')
})

test.each([
  ['while both are joined', 'merge.directoryRenames=false'],
  ['while the new files are written', 'checkout-index --prefix'],
  ['when all is written', 'update-ref -m'],
])('what the user saves %s stays', async (_, moment) => {
  const [repo, tree] = withTask({ notes: '1\n2\n3\n' }, { notes: '1 task\n2\n3\n' })
  repo.write({ notes: '1\n2\n3\nmine\n', other: 'mine\n' })
  // `tee` appends to the notes and creates `.git/saved` in one go. That mark keeps later git calls
  // with the same arguments from saving a second time.
  const save = `test -e .git/saved || echo saved | tee -a .git/saved '${repo.path}/notes'`
  // The save happens just before the real git runs with the matching arguments. Its output goes to
  // stderr, so that nothing is mixed into what git prints for its caller.
  fakeGit(`case "$*" in *"${moment}"*) ${save};; esac >&2; exec "$GIT" "$@"`)
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect(repo.read('notes')).toBe('1 task\n2\n3\nmine\nsaved\n')
  expect([repo.read('other'), repo.git('stash', 'list')]).toEqual(['mine\n', ''])
})

test.each<readonly [string, string, object]>([
  ['all of it', 'a\nb\nc\n', { ok: true }],
  ['the task’s alone', 'a\nc\n', { message: expect.stringContaining('something of yours is missing in list,') }],
])('a list that a program writes anew has not collided: %s', async (_, anew, result) => {
  const [repo, tree] = withTask({ list: 'a\n' }, { list: 'a\nc\n' })
  repo.write({ list: 'a\nb\n' })
  // The user adds "b" and the task "c" after the same line, so the file gets conflict markers.
  // Within some 5 ms of seeing them, the program writes its own list over them.
  const program = setInterval(() => repo.read('list')?.includes('<<<<<<< ') && repo.write({ list: anew }), 5)
  onTestFinished(() => clearInterval(program))
  expect(await apply(repo, tree)).toMatchObject(result)
  expect([repo.read('list'), repo.git('ls-files', '--unmerged')]).toEqual([anew, ''])
  // The stash may go only when the landing succeeds. Where "b" is missing from the list, the stash
  // still holds it.
  expect(repo.git('stash', 'list') === '').toBe('ok' in result)
})

test('a server that reads files at any moment finds each, and what it needs', async () => {
  const names = Array.from({ length: 20 }, (_, n) => `page-${n}`)
  // Each page holds the name of the file it needs. Going from `former` to `widget` without a gap
  // means that `widget` is there before the first page names it, and `former` goes after the last
  // page has stopped doing so.
  const pages = (needed: string): Files => ({ ...Object.fromEntries(names.map((n) => [n, needed])), [needed]: '' })
  const [repo, tree] = withTask(pages('former'), { former: null, ...pages('widget') })
  // The loop in the worker never ends, so its count is shared memory that can be read here at any
  // time.
  const misses = new Int32Array(new SharedArrayBuffer(4))
  // A page may be replaced between reading it and looking for what it needs. It is therefore read
  // again, and counts as a miss only if it still names the absent file. A page that can't be read
  // at all is a miss too.
  const program = `const { existsSync, readFileSync } = require('node:fs')
const { parentPort, workerData: { folder, names, misses } } = require('node:worker_threads')
const read = (name) => readFileSync(folder + name, 'utf8')
const isWhole = (name) => {
  const needed = read(name)
  return existsSync(folder + needed) || read(name) !== needed
}
for (let round = 0; ; round += 1) {
  for (const name of names) try { misses[0] += isWhole(name) ? 0 : 1 } catch { misses[0] += 1 }
  if (round === 0) parentPort.postMessage('')
}`
  const server = new Worker(program, { eval: true, workerData: { folder: `${repo.path}/`, names, misses } })
  onTestFinished(async () => {
    await server.terminate()
  })
  // The first message comes after a full round, so the server is already reading when the landing
  // starts.
  await once(server, 'message')
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect(misses[0]).toBe(0)
})

test('what the user saves while git brings other files back stays', async () => {
  const start = { '.gitattributes': 'a filter=slow\n', a: '1\n2\n3\n', b: '1\n2\n3\n' }
  const [repo, tree] = withTask(start, { a: '1 task\n2\n3\n', b: '1 task\n2\n3\n' })
  repo.write({ a: '1\n2\n3\nmine\n', b: '1\n2\n3\nmine\n' })
  // The filter runs whenever git writes `a`. Once the text has "mine" in it, the user's own
  // version is on its way back, and that is when `b` gets its new line. The final `true` keeps the
  // filter from failing when `grep` finds nothing.
  repo.git(
    'config',
    'filter.slow.smudge',
    `sh -c "tee copy; grep -q mine copy && echo saved >> '${repo.path}/b'; true"`,
  )
  // The result is left open, since the landing may succeed or not. What counts is that the saved
  // line survives.
  await apply(repo, tree)
  expect(repo.read('b')).toContain('saved')
})

test.each(['squash', 'merge'] as const)('neither takes in nor names what the user commits (%s)', async (strategy) => {
  const [repo, tree] = withTask({ b: '1\n2\n3\n' }, { a: '2', b: 'task\n1\n2\n3\n' })
  repo.git('config', 'user.name', 'User')
  repo.git('config', 'user.email', 'user@localhost')
  repo.write({ b: '1\n2\n3\nmine\n' })
  // The user acts twice: they stage `new` while the landing is at work, and commit when it asks
  // for its short commit id. The check for `newer` lets that commit happen once.
  fakeGit(`case "$*" in
  *batch-check*) echo mine > new; "$GIT" add new ;;
  *"rev-parse --short"*) test -e newer || { echo mine > newer; "$GIT" add newer; "$GIT" commit --quiet -m Mine; } ;;
esac
exec "$GIT" "$@"`)
  const result = await apply(repo, tree, { strategy })
  // The user's commit is on top by now, so the landing's own is `HEAD~1`. Reading `HEAD` too late
  // would report theirs.
  expect(result).toEqual({ ok: true, commit: repo.git('rev-parse', '--short', 'HEAD~1') })
  expect(repo.git('diff', '--name-only', 'HEAD~2', 'HEAD~1')).toBe('a\nb')
  expect(existsSync(join(repo.path, '.git/MERGE_MSG'))).toBe(false)
})

// Permissions don't hold root back, so the folder would be writable after all.
test.skipIf(process.getuid?.() === 0)('a folder that nobody may write in is named when the task needs it', async () => {
  const [repo, tree] = withTask({ 'data/a': '1', b: '1' }, { 'data/a': '2', b: '2' })
  chmodSync(join(repo.path, 'data'), 0o500)
  const result = await apply(repo, tree)
  // Made writable again before the checks, so that a failing one doesn't leave the folder locked.
  chmodSync(join(repo.path, 'data'), 0o700)
  expect(result).toMatchObject({ message: expect.stringContaining('files in data/, which is write-protected') })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('what git can’t stash stays while a task lands beside it', async () => {
  const [repo, tree] = withTask({}, { a: '2' })
  mkdirSync(join(repo.path, 'logs'))
  execFileSync('mkfifo', [join(repo.path, 'pipe')])
  repo.write({ 'locked/own': 'mine' })
  const { ino } = statSync(join(repo.path, 'locked/own'))
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect(['logs', 'pipe'].every((name) => existsSync(join(repo.path, name)))).toBe(true)
  // A file that was moved into a stash and written back would normally have another inode. The
  // same one shows that it stayed in place.
  expect(statSync(join(repo.path, 'locked/own')).ino).toBe(ino)
})

test('a file that nobody may write before they have locked it stays so, and private', async () => {
  const [repo, tree] = withTask({ 'a.png': '1' }, { 'a.png': '2' })
  chmodSync(join(repo.path, 'a.png'), 0o400)
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  // Git records of a file's mode just whether it is executable, so a plain checkout would not
  // bring back 0o400.
  expect([repo.read('a.png'), statSync(join(repo.path, 'a.png')).mode & 0o777]).toEqual(['2', 0o400])
})

test('a new file stays in its folder when the task has renamed that', async () => {
  const files = { a: '1\n2\n3\n', b: '4\n5\n6\n' }
  // Both files move unchanged, so git sees `d` as renamed to `e` and could carry the user's
  // `d/new` along to `e/new`.
  const [repo, tree] = withTask({ 'd/a': files.a, 'd/b': files.b }, { d: null, 'e/a': files.a, 'e/b': files.b })
  repo.write({ 'd/new': 'mine' })
  repo.git('add', 'd/new')
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect([repo.read('d/new'), repo.git('status', '--porcelain')]).toEqual(['mine', 'A  d/new'])
})

test('a file that is only announced to git stays so, and is named where the task brings it too', async () => {
  const [repo, tree] = withTask({ b: '1' }, { a: '2' })
  repo.write({ b: 'mine', new: 'mine' })
  repo.git('add', 'b')
  repo.git('add', '--intent-to-add', 'new')
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  // The space before the A is how git shows a file that is announced but has no staged content.
  // `b` is staged in full and stays so.
  expect(repo.git('status', '--porcelain')).toBe('M  b\n A new')
  tree.commit('More', { new: '2' })
  const message = expect.stringContaining('new is marked with `git add -N`. Stage it or unstage it first.')
  expect(await apply(repo, tree)).toMatchObject({ message })
})

test('a staged change of a file that git was told to skip comes back without a second copy', async () => {
  const [repo, tree] = withTask({ a: '1\n', c: '1\n' }, { b: '2\n' })
  repo.write({ a: 'mine\n', c: 'mine\n' })
  repo.git('add', 'a')
  // From here git no longer looks at `a` on disk, so its status shows the staged change alone.
  repo.git('update-index', '--skip-worktree', 'a')
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect([repo.read('a'), repo.git('status', '--porcelain')]).toEqual(['mine\n', 'M  a\n M c'])
})

test('new files outside a sparse checkout don’t count as deleted by the user', async () => {
  const [repo, tree] = withTask({ 'in/a': '1\n2\n3\n' }, { 'in/a': '0\n2\n3\n', 'out/b': '1' })
  repo.git('sparse-checkout', 'set', 'in')
  repo.write({ 'in/a': '1\n2\n3\nmine\n' })
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  // `out/b` is absent because of the sparse checkout. Taken for a deletion, it would appear in the
  // status as " D out/b".
  expect([repo.git('status', '--porcelain'), repo.read('out/b')]).toEqual([' M in/a', null])
})

test('what the user has edited outside a sparse checkout stays there', async () => {
  const start = '1\n2\n3\n'
  const [repo, tree] = withTask(
    { 'in/a': '1', 'out/b': start, 'out/c': start },
    { 'out/b': `0\n${start}`, 'out/c': '1\n' },
  )
  repo.git('sparse-checkout', 'set', 'in')
  // Setting the sparse checkout has removed both files, and the user writes them again. `out/b`
  // needs joining, with "0" from the task at the top and "mine" at the end. `out/c` already equals
  // the task's text, so it is no longer a change once the task has landed.
  repo.write({ 'out/b': `${start}mine\n`, 'out/c': '1\n' })
  expect(await apply(repo, tree)).toMatchObject({ ok: true })
  expect([repo.git('status', '--porcelain'), repo.read('out/b')]).toEqual([' M out/b', `0\n${start}mine\n`])
})

test('what the user has begun and not finished is named as they have to abort it', async () => {
  const [repo, tree] = withTask({ a: '1\n' }, { b: '' })
  const side = repo.commit('Side', { a: '2\n' })
  // Takes "Side" off main, but its commit can still be reached by its id. Main then changes the
  // same line to "3", so applying "Side" or rebasing onto it stops halfway.
  repo.git('reset', '--quiet', '--hard', 'HEAD~1')
  repo.commit('Other', { a: '3\n' })
  const patch = repo.git('format-patch', '-1', '-o', makeFolder(), side)
  const begun = [
    ['am', 'git am', patch],
    ['rebase', 'rebase', side],
    ['cherry-pick', 'cherry-pick', side],
  ] as const
  for (const [command, name, argument] of begun) {
    expect(() => repo.git(command, argument)).toThrow()
    const { message } = (await apply(repo, tree)) as { message: string }
    expect(message.replaceAll('`', '')).toContain(`in the middle of a ${name}. Finish`)
    // Git won't begin the next operation while this one is unfinished.
    repo.git(command, '--abort')
  }
})
