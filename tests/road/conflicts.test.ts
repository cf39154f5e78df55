/*
 * Provokes git conflicts between a task and main, or inside the task's own worktree, and checks
 * when its work may land. Scripted workers leave, hide or decide the conflicts with shell
 * commands; `resolve` plays such a worker and waits for the card to settle. `tasks.apply` has to
 * refuse with `conflict` while something is undecided, and afterwards the files and commits of the
 * main checkout show which side was taken.
 */
import { afterAll, afterEach, expect, test } from 'vitest'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Task } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { makeRepo, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/** Changes every file in which two branches can contradict each other. */
const change = (side: 'task' | 'main', ...others: readonly string[]): string =>
  [
    `echo ${side} > text; echo ${side} > locked; echo ${side} > added; printf 'a\\0${side}' > held.jpg`,
    `ln -sf ${side} link; mv moved 'moved by ${side}'; echo '#!' > tool`,
    `mkdir -p module; git update-index --add --cacheinfo 160000,$(git rev-parse ${side}-module),module`,
    ...others,
  ].join('\n')

/** A card that contradicts main in every way. */
async function clash(): Promise<{ readonly repo: TestRepo; readonly task: Task }> {
  const repo = makeRepo({
    '.gitattributes': 'locked -merge\n',
    '.gitmodules': '[submodule "module"]\n\tpath = module\n\turl = ../module\n',
    text: 'text\n',
    locked: 'locked\n',
    'held.jpg': 'a\0b',
    'page.html': 'page\n',
    'Présentation.html': 'Présentation\n',
    moved: 'moved\n',
    turned: 'turned\n',
  })
  // Three commits of the same tree, told apart by their messages, are enough to serve as submodule
  // commits: `module` is the common start, and `change` points each side to its own.
  for (const name of ['module', 'task-module', 'main-module']) {
    repo.git('tag', name, repo.git('commit-tree', '-m', name, 'HEAD^{tree}'))
  }
  repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.git('rev-parse', 'module')},module`)
  repo.git('commit', '--quiet', '-m', 'Add a module')
  // The task deletes what main edits and edits what main deletes, turns `turned` into a link where
  // main keeps a file, and makes `tool` executable, so that this file differs in its mode alone.
  const run = change('task', "rm page.html; echo task > 'Présentation.html'; rm turned; ln -s x turned; chmod +x tool")
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  const task = await core.run(repo.path, 'Clash')
  // Main moves on only after the task has run, or the task would start from these changes and
  // nothing would clash.
  sh(repo, change('main', "echo main > page.html; rm 'Présentation.html'; echo main > turned"))
  repo.git('add', '-A', '--', '.', ':!module')
  repo.git('commit', '--quiet', '-m', 'Meanwhile')
  return { repo, task }
}

/** In the main checkout, as its user. */
function sh(repo: TestRepo, script: string): void {
  // Git runs an alias that begins with `!` as a shell command from the top of the repository.
  repo.git('-c', `alias.sh=!${script}`, 'sh')
}

async function resolve(task: Task, run: string, reply: string): Promise<Task> {
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }], reply }] })
  await tasks.resolveConflicts(task.id, 'agent')
  return core.settled(task.id)
}

test('an agent that decides no conflict lands none, whatever it tells git, and the card asks for each', async () => {
  const { repo, task } = await clash()
  const main = repo.git('rev-parse', 'HEAD')
  // The agent does nothing, stages everything, or also commits the merge. Once a file is staged,
  // git itself no longer counts it as unmerged, so the list cannot rest on the index alone; the
  // same thirteen lines have to come back each time.
  for (const run of ['true', 'git add -A', 'git add -A; git -c user.name=a -c user.email=a commit -qm Merged']) {
    const { runState, statusText } = await resolve(task, run, 'There are no markers in these files.')
    expect(runState).toBe('needs_input')
    expect(statusText?.match(/^- .*/gm)).toEqual([
      '- added: the task added it, main added it',
      '- text: the task changed it, main changed it',
      '- Présentation.html: the task changed it, main deleted it',
      '- held.jpg: the task changed it, main changed it',
      '- link: the task added it, main added it',
      '- locked: the task changed it, main changed it',
      expect.stringMatching(/^- module: the task changed it to the submodule's commit \w+, main changed it to the/),
      '- moved by main: the task has no such file, main added it',
      '- moved by task: the task added it, main has no such file',
      '- page.html: the task deleted it, main changed it',
      '- tool: the task added it, main added it',
      '- turned: the task added it, main has no such file',
      '- turned~main: the task deleted it, main changed it',
    ])
    expect(await tasks.apply(task.id)).toMatchObject({ ok: false, reason: 'conflict' })
  }
  expect(repo.git('rev-parse', 'HEAD')).toBe(main)
})

test('what an agent decides on conflicts lands, and it is asked again only for the rest', async () => {
  const { repo, task } = await clash()
  // Nine files are decided in the reply and three by the edit below. `held.jpg` is in neither, so
  // it alone is asked for again.
  const decisions = {
    'Présentation.html': 'main',
    link: 'main',
    module: 'main',
    'moved by main': 'main',
    'moved by task': 'main',
    'page.html': 'task',
    tool: 'task',
    turned: 'task',
    'turned~main': 'edited',
  }
  const run = "for file in text added locked; do echo both > $file; done; mv turned~main 'turned on main'"
  const reply = `Done. <resolved_conflicts>${JSON.stringify(decisions)}</resolved_conflicts>`
  expect((await resolve(task, run, reply)).statusText?.match(/^- .*/gm)).toEqual([
    '- held.jpg: the task changed it, main changed it',
  ])

  // Main's picture in its place says enough.
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: 'git show :3:held.jpg > held.jpg' }] }] })
  // In the script above, `:3:` names the merged-in side in the index, so `held.jpg` must still be
  // unmerged in the worktree when this worker starts.
  await tasks.requestChanges(task.id, "Main's")
  expect((await core.settled(task.id)).statusText).toBe('Reviewer approved: Looks good')
  const asked = core.played(repo.path).findLast(({ role }) => role === 'worker')
  expect(asked?.prompt).toContain('with conflicts in:\n- held.jpg\n\n')

  expect(await tasks.apply(task.id)).toMatchObject({ ok: true })
  // Of the other files main's side has stayed.
  expect(repo.git('diff', '--no-renames', '--name-status', 'HEAD~').split('\n')).toEqual([
    'M\tadded',
    'M\tlocked',
    'D\tpage.html',
    'M\ttext',
    'M\ttool',
    'T\tturned',
    'A\tturned on main',
  ])
})

test('what an agent leaves of the old text between the markers does not land, however large the file', async () => {
  // Ten bytes 250,000 times make 2.5 million, all the same on both sides; the conflict is in the
  // first line.
  const rest = 'as before\n'.repeat(250_000)
  const repo = makeRepo({ text: `text\n${rest}` })
  // This style also writes the common ancestor's text, between `|||||||` and `=======`.
  repo.git('config', 'merge.conflictStyle', 'zdiff3')
  core.agents.play({
    rules: [{ when: { role: 'worker' }, do: [{ run: "sed -i.old '1s/text/task/' text; rm text.old" }] }],
  })
  const task = await core.run(repo.path, 'Clash')
  repo.commit('Meanwhile', { text: `main\n${rest}` })
  // Deletes three of the four kinds of markers. The `|||||||` line and the old `text` stay between
  // the two sides, and the second round, `git add -A`, edits nothing.
  const partly = String.raw`sed -i.old -e '/^<<<<<<< /d' -e '/^=======$/d' -e '/^>>>>>>> /d' text; rm text.old`
  for (const run of [partly, 'git add -A']) {
    expect(await resolve(task, run, 'Both sides stay.')).toMatchObject({ runState: 'needs_input' })
    expect(await tasks.apply(task.id)).toMatchObject({ ok: false, reason: 'conflict' })
  }
  await resolve(task, 'echo both > text', 'Both sides stay.')
  expect(await tasks.apply(task.id)).toMatchObject({ ok: true })
  expect(repo.read('text')).toBe('both\n')
})

test.each(['stash pop', 'cherry-pick side'])('what "git %s" leaves in conflict does not land', async (command) => {
  const repo = makeRepo({ text: 'text\n' })
  repo.git('checkout', '--quiet', '-b', 'side')
  repo.commit('Side', { text: 'side\n' })
  repo.git('checkout', '--quiet', 'main')
  const git = 'git -c user.name=a -c user.email=a'
  // `1` is stashed and `2` committed, so both the popped stash and the commit from `side` meet a
  // line that has changed since. The closing `true` hides git's failure from the agent's run.
  const run = `echo 1 > text; ${git} stash; echo 2 > text; ${git} commit -qam Later; ${git} ${command}; true`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  const { id, runState } = await core.run(repo.path, 'Clash')
  expect(runState).toBe('needs_input')
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: 'echo both > text' }] }] })
  await tasks.requestChanges(id, 'Both')
  await core.settled(id)
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.read('text')).toBe('both\n')
})

test.each(['merge', 'cherry-pick'])(
  'a conflict that an agent commits in a %s is given to the next one',
  async (command) => {
    const repo = makeRepo({ text: 'text\n' })
    repo.git('checkout', '--quiet', '-b', 'side')
    repo.commit('Side', { text: 'side\n' })
    repo.git('checkout', '--quiet', 'main')
    const git = 'git -c user.name=a -c user.email=a'
    // The last commit takes the file with its conflict markers, so git has nothing unmerged left
    // to report.
    const run = `echo 1 > text; ${git} commit -qam Work; ${git} ${command} side; ${git} commit -qam Done`
    core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
    const task = await core.run(repo.path, 'Clash')
    expect(await tasks.apply(task.id)).toEqual({ ok: false, reason: 'conflict', files: ['text'] })
    expect(await tasks.resolveConflicts(task.id, 'manual')).toEqual({ conflicts: ['text'] })
    await resolve(task, 'echo both > text', 'Both sides stay.')
    expect(await tasks.apply(task.id)).toMatchObject({ ok: true })
    expect(repo.read('text')).toBe('both\n')
  },
)
