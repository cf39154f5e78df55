/*
 * Lands tasks whose results git ignores or cannot merge, and checks that they arrive without
 * costing the user a file. Most workers here are played as one shell command that makes files in
 * the worktree; the diff summary then tells what would come along, and tasks.apply or
 * tasks.copyToMain brings it into the user's checkout. What is replaced there goes to a folder
 * under .kivo/undone, and what may not replace anything goes to .kivo/results. The tests compare
 * both places with the checkout afterwards.
 */
import { lstatSync, readdirSync, statSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Task } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/**
 * A rule with a slash at its end matches folders alone, so a link called data is not ignored,
 * while one called disk is.
 */
const RULES = 'models/\n*.png\n.cache/\ndata/\ndisk\nnode_modules/\n'

/** A card whose worker runs this and then names its results. */
function make(repo: TestRepo, command: string, ...results: readonly string[]): Promise<Task> {
  // The results are named one to a line between the tags, with or without a list mark, backticks
  // or a final slash.
  const reply = `Trained.\n<result_files>\n${results.join('\n')}\n</result_files>`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: command }], reply }] })
  return core.run(repo.path, 'Train')
}

const inodeOf = (...path: readonly string[]): number => statSync(join(...path)).ino

test('results that git ignores come along, and nothing else that lies beside them', async () => {
  const repo = makeRepo({ '.gitignore': RULES })
  const { id, worktreePath } = await make(
    repo,
    [
      'echo code > train.py',
      'mkdir -p models figures/.cache node_modules/x',
      'echo weights > models/best.bin; echo no > models/other.bin; chmod 755 models/best.bin',
      'for name in a b .cache/c; do echo $name > figures/$name.png; done; echo all > figures/index.md',
      'ln -s /etc/hostname figures/host.png; echo x > node_modules/x/x.js',
    ].join('\n'),
    '- `models/best.bin`',
    'figures/',
    'train.py',
    'node_modules',
    'models/forgotten.bin',
  )
  // The two files in figures are a.png and b.png. index.md and train.py are not ignored, so they
  // come with the commit and are not named here.
  const results = [
    { path: 'models/best.bin' },
    { path: 'figures', files: 2 },
    { path: 'figures/host.png', left: 'a link' },
    { path: 'figures/.cache', left: 'hidden' },
    { path: 'node_modules', left: 'installed packages' },
    { path: 'models/forgotten.bin', left: 'not there' },
  ]
  const told = async (): Promise<unknown> => (await tasks.diffSummary(id)).results
  expect(await told()).toEqual(results)
  // Taken before the landing, to show below that the very same file arrives.
  const inode = inodeOf(worktreePath!, 'models/best.bin')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(await told()).toEqual(results)
  // The same inode means that no bytes were copied, and a link count of 1 that no second name is
  // left in the worktree. The mode has gone from 755 to 644.
  expect(lstatSync(join(repo.path, 'models/best.bin'))).toMatchObject({ ino: inode, mode: 0o100644, nlink: 1 })
  // Without an exclude option, git lists ignored files here as well, so models/other.bin would
  // show up if it had come along.
  expect(repo.git('ls-files', '--others').split('\n')).toEqual([
    '.kivo/.gitignore',
    'figures/a.png',
    'figures/b.png',
    'models/best.bin',
  ])
})

test('a new build takes the place of the one with which the task began, and each file of that is kept', async () => {
  // The icon is in git and the rest of the build is ignored, so the worktree begins with a build
  // folder that holds the icon alone.
  const repo = makeRepo({ '.gitignore': 'build/*\n!build/icon.svg\n', 'build/icon.svg': 'icon' })
  repo.write({ 'build/index.html': 'a-1.js', 'build/old/a-1.js': '1', 'build/.nojekyll': '' })
  const build = 'mkdir build/new; echo 2 > build/new/a-2.js; echo a-2.js > build/index.html'
  const { id } = await make(repo, build, 'build')
  const [result] = (await tasks.diffSummary(id)).results!
  // The two files are index.html and new/a-2.js; former names the place where the replaced build
  // is kept.
  expect(result).toEqual({ path: 'build', files: 2, former: expect.stringMatching(/^\.kivo\/undone\/.+\/build$/) })
  // Asking for the summary has not touched the user's build yet.
  expect(repo.read('build/index.html')).toBe('a-1.js')
  // The second time it is there already.
  for (const land of [tasks.copyToMain, tasks.apply]) {
    expect(await land(id)).toMatchObject({ ok: true })
    expect((await tasks.diffSummary(id)).results).toEqual([result])
    // Files of the old build that the new one lacks stay where they are. The recursive listing
    // names folders, too.
    const built = new Set(['.nojekyll', 'icon.svg', 'index.html', 'new', 'new/a-2.js', 'old', 'old/a-1.js'])
    expect(new Set(readdirSync(join(repo.path, 'build'), { recursive: true, encoding: 'utf8' }))).toEqual(built)
    expect(repo.read('build/index.html')).toBe('a-2.js\n')
  }
  // The second landing must not put the new build over the kept one, which would lose a-1.js for
  // good.
  expect(repo.read(`${result!.former}/index.html`)).toBe('a-1.js')
})

test('a result replaces nothing that has come since, also where it is all that the task has made', async () => {
  const repo = makeRepo({ '.gitignore': RULES })
  const disk = makeFolder()
  repo.write({ 'models/old.bin': 'mine' })
  // A result written to disk/table.csv would leave the repository through this link.
  symlinkSync(disk, join(repo.path, 'disk'))
  const { id, statusText } = await make(
    repo,
    'mkdir -p models disk; echo new > models/best.bin; echo 1 > models/new.bin; echo 1 > disk/table.csv',
    'models',
    'disk/table.csv',
  )
  expect(statusText).toBe('Worker finished with results that git ignores.')
  // Its own date is older than the task, as after unpacking.
  repo.write({ 'models/best.bin': 'mine' })
  utimesSync(join(repo.path, 'models/best.bin'), 1, 1)
  // One clash, best.bin, sends the whole of models here, new.bin included, so that the results
  // stay together.
  const place = `.kivo/results/${id}`
  const results = [
    { path: 'models', files: 2, place: `${place}/models` },
    { path: 'disk/table.csv', place: `${place}/disk/table.csv` },
  ]
  expect(await tasks.copyToMain(id)).toMatchObject({ ok: true })
  expect(repo.read(`${place}/models/new.bin`)).toBe('1\n')
  // They are there already.
  expect(await tasks.diffSummary(id)).toMatchObject({ hasChanges: true, files: [], results })
  // There is nothing for git to commit, hence the empty commit and the count of 1 below.
  expect(await tasks.apply(id)).toEqual({ ok: true, commit: '' })
  expect([repo.read('models/best.bin'), repo.read(`${place}/models/best.bin`)]).toEqual(['mine', 'new\n'])
  expect(readdirSync(join(repo.path, 'models')).sort()).toEqual(['best.bin', 'old.bin'])
  // The linked folder is still empty, and landing twice has made one results folder, not two.
  expect([readdirSync(disk), readdirSync(join(repo.path, '.kivo/results'))]).toEqual([[], [id]])
  expect(repo.git('rev-list', '--count', 'HEAD')).toBe('1')
})

test('an agent’s link to the user’s data is no part of the task', async () => {
  const repo = makeRepo({ '.gitignore': RULES })
  repo.write({ 'data/table.csv': '1', 'model/data/input.csv': '1', 'runs/notes': '' })
  // On another disk, and git's rule is for folders alone.
  symlinkSync(makeFolder({ result: '1' }), join(repo.path, 'runs/data'))
  // The worker commits everything itself, the links included, so they have to be taken out of a
  // commit that is already made.
  const commit = 'git add -A; git -c user.name=a -c user.email=a commit -qm Mine'
  const link = `mkdir model runs; for data in data model/data runs/data; do ln -s ${repo.path}/$data $data; done`
  // The link from b to a stays within the task's own files and is therefore part of its work,
  // unlike the three to the user's data.
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: `${link}; ln -s a b; echo > a; ${commit}` }] }] })
  // The checks read through the links, so they pass only if the links are still there while they
  // run.
  const checks = { verifyCommands: { '.': 'cat data/table.csv model/data/input.csv runs/data/result' } }
  const { id, worktreePath, statusText } = await core.run(repo.path, 'Read', checks)
  expect(statusText).toBe('Reviewer approved: Looks good')
  expect((await tasks.diffSummary(id)).files.map(({ path }) => path)).toEqual(['a', 'b'])
  // The next turn needs it, too.
  expect(lstatSync(join(worktreePath!, 'data')).isSymbolicLink()).toBe(true)
  expect(await tasks.apply(id, { stash: true })).toMatchObject({ ok: true })
  // runs/ was untracked before the task and still is; the data is as it was.
  expect([repo.read('data/table.csv'), repo.git('status', '--porcelain')]).toEqual(['1', '?? runs/'])
})

test('a notebook whose results git does not store keeps them, also where a task changes it', async () => {
  // The five equal lines keep a change at the top apart from one at the end, so that git can join
  // the two.
  const cell = (text: string, results = ''): string => `${text}\n${results}${'line\n'.repeat(5)}`
  const outputs = 'OUT 1\n'.repeat(1000)
  const repo = makeRepo({ '.gitattributes': '*.nb filter=strip\n', 'a.nb': cell('1'), 'b.nb': cell('1'), c: '1' })
  // Git stores the notebook without its OUT lines, so a checkout with them counts as unchanged,
  // and a fresh worktree has none.
  repo.git('config', 'filter.strip.clean', 'sed /^OUT/d')
  repo.git('config', 'filter.strip.smudge', 'cat')
  // Run again, and committed so.
  repo.write({ 'a.nb': cell('1', outputs), 'b.nb': cell('1', outputs) })
  repo.git('add', 'b.nb')

  // Plays one worker with this command and gives back what the landing answers, so a refusal can
  // be checked as well.
  const land = async (command: string, stash = false): Promise<unknown> => {
    core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: command }] }] })
    return tasks.apply((await core.run(repo.path, 'Comment')).id, { stash })
  }
  expect(await land('echo 2 > c')).toEqual({ ok: true, commit: expect.any(String) })
  expect([repo.read('a.nb'), repo.read('b.nb')]).toEqual([cell('1', outputs), cell('1', outputs)])

  for (const name of ['a.nb', 'b.nb']) {
    const result = (await land(`echo '# comment' >> ${name}`)) as { note: string }
    expect(result).toMatchObject({ ok: true, note: expect.stringContaining(name) })
    expect(repo.read(name)).toMatch(/# comment\n$/)
    // The note is where the user learns of the kept copy, so the folder is read from there.
    const [folder] = /\.kivo\/undone\/[\w-]+/.exec(result.note)!
    expect(repo.read(`${folder}/${name}`)).toBe(cell('1', outputs))
  }
  expect(repo.git('status', '--porcelain')).toBe('')

  // What the user has changed as well is joined, and all that they had is still there.
  const mine = `${cell('mine', outputs)}# comment\n`
  repo.write({ 'a.nb': mine })
  // Without leave to stash, a change of the user's own in the same file stops the landing.
  expect(await land("echo '# more' >> a.nb")).toMatchObject({ ok: false, reason: 'dirty' })
  const { note } = (await land("echo '# most' >> a.nb", true)) as { note: string }
  // The first line is the user's and the last one the task's; [^] also matches line breaks.
  expect(repo.read('a.nb')).toMatch(/^mine\n[^]*# most\n$/)
  expect(repo.read(`${/\.kivo\/undone\/[\w-]+/.exec(note)![0]}/a.nb`)).toBe(mine)
})

test('a drawn figure that the user has drawn anew as well is the task’s, and theirs is kept', async () => {
  // The zero byte makes git treat the file as binary, which it cannot merge line by line.
  const repo = makeRepo({ 'a.pdf': '%\0old', notes: '1\n2\n3\n' })
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, do: [{ run: "printf '%%\\0task' > a.pdf; sed -i.x s/1/0/ notes; rm notes.x" }] },
    ],
  })
  const { id } = await core.run(repo.path, 'Draw')
  repo.write({ 'a.pdf': '%\0mine', notes: '1\n2\n4\n' })
  const result = await tasks.apply(id, { stash: true })
  expect(result).toMatchObject({ ok: true, note: expect.stringContaining('a.pdf') })
  const [folder] = /\.kivo\/undone\/[\w-]+/.exec((result as { note: string }).note)!
  // The notes are joined from both sides: the task made 1 into 0, the user 3 into 4.
  expect([repo.read('a.pdf'), repo.read(`${folder}/a.pdf`), repo.read('notes')]).toEqual([
    '%\0task',
    '%\0mine',
    '0\n2\n4\n',
  ])
  // The user's line in the notes is left as an uncommitted change, and no stash entry stays
  // behind.
  expect([repo.git('status', '--porcelain'), repo.git('stash', 'list')]).toEqual([' M notes', ''])
})
