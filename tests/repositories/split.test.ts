/*
 * Follows tasks in a project folder that holds several repositories, from the dispatcher's plan to
 * the workers' results. A plan for one repository turns the task itself into the work there, while
 * a plan for two creates child tasks and completes the parent. The plan is kept on the task, so a
 * restart goes on from it, and some tests store one directly to skip the dispatcher. Other tests
 * stop, steer or block a task at a chosen moment, using marker files and event listeners. The
 * order of the roles played shows which steps ran again and which did not.
 */
import { existsSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { getProject } from '../../src/main/db/projects.ts'
import { createTask, getTask, listTasks, updateTask } from '../../src/main/db/tasks.ts'
import { subscribe } from '../../src/main/events.ts'
import { agentEnters, agentLeaves } from '../../src/main/git/plantedSettings.ts'
import { cancelTask, steerTask } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Task } from '../../src/shared/types.ts'
import type { Rule } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

const settings = { verifyGates: false }

/** A project folder with two repositories, and without one of its own. */
function makeProject(): { readonly folder: string; readonly projectId: string } {
  const folder = makeFolder()
  for (const name of ['api', 'web']) openRepo(folder).git('clone', '--quiet', makeRepo().path, name)
  return { folder, projectId: core.project(folder, settings).id }
}

/**
 * The extra fields are spread last and so replace the defaults, as in assign('web', { review: true
 * }), which asks for a review.
 */
const assign = (repo: string, more: object = {}): object => ({
  repo,
  newRepo: false,
  title: `Change ${repo}`,
  tier: 'light',
  review: false,
  summary: `Do ${repo}`,
  instructions: `Instructions for ${repo}`,
  ...more,
})
const dispatch = (...assignments: readonly object[]): object => ({ summary: 'Both', assignments, question: '' })

const childrenOf = ({ id, projectId }: Task): readonly Task[] =>
  listTasks(projectId).filter(({ parentId }) => parentId === id)

/**
 * Looks up the children once, at the call. The parent has to be settled before that, because its
 * split is what creates them.
 */
async function settledChildren(parent: Task): Promise<readonly Task[]> {
  return Promise.all(childrenOf(parent).map(({ id }) => core.settled(id)))
}

test('a task for two repositories becomes two tasks, and what the user says meanwhile reaches both', async () => {
  const { folder, projectId } = makeProject()
  const steered = join(makeFolder(), 'steered')
  // The first rule serves one run, in which the dispatcher only asks. The second run waits for the
  // marker, which leaves time to steer the parent before its plan is there.
  core.agents.play({
    rules: [
      { when: { role: 'dispatcher' }, times: 1, reply: { question: 'Which ones?' } },
      { when: { role: 'dispatcher' }, do: [{ until: steered }], reply: dispatch(assign('web'), assign('api')) },
    ],
  })
  const parent = createTask({ projectId, title: 'Both', description: 'Change both' })
  await tasks.start(parent.id)
  await core.settled(parent.id)
  await tasks.requestChanges(parent.id, 'All of them')
  // The steering has to come before the split, while no child exists yet that could receive it
  // directly.
  await core.when(parent.id, ({ statusText }) => statusText?.includes('is planning') ?? false)
  await tasks.steer(parent.id, 'Use blue everywhere')
  writeFileSync(steered, '')

  expect(await core.settled(parent.id)).toMatchObject({
    column: 'done',
    runState: 'idle',
    statusText: 'Split into 2 repository tasks: web, api',
  })
  const children = await settledChildren(parent)
  expect(children.map(({ title, repo, column }) => [title, repo, column])).toEqual([
    ['Change api', 'api', 'review'],
    ['Change web', 'web', 'review'],
  ])
  // The children have no orchestrator runs, since the dispatcher's instructions already serve as
  // their plan, and no reviewer runs, since review is false.
  expect(core.played(folder).map(({ role }) => role)).toEqual(['dispatcher', 'dispatcher', 'worker', 'worker'])
  for (const { repo, worktreePath } of children) {
    expect(worktreePath).toContain(join(folder, repo ?? '', '.kivo/worktrees'))
    const [worker] = core.played(worktreePath ?? '')
    expect(worker?.prompt).toContain(`Instructions for ${repo}`)
    expect(worker?.prompt).toContain('Use blue everywhere')
  }

  const [stopped] = children
  // Puts one finished child back to a state in which it is under way but nobody works on it.
  // Starting the parent then has to pick up that child.
  updateTask(stopped!.id, { column: 'in_progress', runState: 'idle' })
  await tasks.start(parent.id)
  expect(await core.settled(parent.id)).toMatchObject({ column: 'done', runState: 'idle' })
  expect((await settledChildren(parent)).map(({ column }) => column)).toEqual(['review', 'review'])
  // Still the two runs from before: one that asked and one that planned. The restart took up the
  // children without a new plan.
  expect(core.played(folder).filter(({ role }) => role === 'dispatcher')).toHaveLength(2)

  core.agents.play({ rules: [{ when: { role: 'dispatcher' }, reply: dispatch(assign('web')) }] })
  // With only one repository in the new plan there is nothing to split, so the parent itself takes
  // on the repository and ends in review.
  await tasks.requestChanges(parent.id, 'Make the web one green')
  expect(await core.settled(parent.id)).toMatchObject({ repo: 'web', column: 'review' })
  const asked = core.played(folder).findLast(({ role }) => role === 'dispatcher')
  expect(asked?.prompt).toContain('Make the web one green')
})

test('what was stopped or has failed goes on with its plan, and a rewritten task gets another one', async () => {
  const { folder, projectId } = makeProject()
  const review = { review: false, tier: 'trivial' }
  // The failing rule is used up after two runs, one for each child. Workers after that match no
  // rule here and succeed by default.
  core.agents.play({
    rules: [
      { when: { role: 'dispatcher' }, reply: dispatch(assign('web', review), assign('api', review)) },
      { when: { role: 'worker' }, times: 2, end: 'fail' },
    ],
  })
  const parent = createTask({ projectId, title: 'Both', description: 'Change both' })
  // The first pass plans and has both workers fail; the second starts the parent again and both
  // succeed. That makes one dispatcher and four workers.
  for (let time = 0; time < 2; time += 1) {
    await tasks.start(parent.id)
    await core.settled(parent.id)
    await settledChildren(parent)
  }
  const roles = (): readonly string[] => core.played(folder).map(({ role }) => role)
  expect(roles()).toEqual(['dispatcher', 'worker', 'worker', 'worker', 'worker'])
  expect(childrenOf(parent).map(({ column }) => column)).toEqual(['review', 'review'])

  const { path } = makeRepo()
  // Both failures go to the same task this time: one in the first run and one in the restart,
  // which still follows the first plan.
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 2, end: 'fail' }] })
  const { id } = await core.run(path, 'Mend', settings)
  await tasks.start(id)
  await core.settled(id)
  // A changed description makes the stored plan outdated, so the next start asks the orchestrator
  // again.
  updateTask(id, { description: 'Do something else.' })
  await tasks.start(id)
  expect((await core.settled(id)).column).toBe('review')
  const played = core.played(path).map(({ role }) => role)
  // The first three roles are the plan and its two failed workers. The last three belong to the
  // rewritten task: a new plan, its work and a review.
  expect(played).toEqual(['orchestrator', 'worker', 'worker', 'orchestrator', 'worker', 'reviewer'])
})

test('what is said at the moment of the split reaches the new tasks', async () => {
  const { folder, projectId } = makeProject()
  core.agents.play({ rules: [{ when: { role: 'dispatcher' }, reply: dispatch(assign('web'), assign('api')) }] })
  const parent = createTask({ projectId, title: 'Both', description: 'Change both' })
  // Reacts to the very change that marks the parent as done, when the split has been decided and a
  // message to the parent could easily go astray. The listener removes itself first, so changes
  // that follow from the steering do not call it again.
  const stop = subscribe(({ type, payload }) => {
    if (type !== 'taskChanged' || payload.id !== parent.id || payload.column !== 'done') return
    stop()
    steerTask(parent.id, 'Rather in green')
  })
  await tasks.start(parent.id)
  expect(await core.settled(parent.id)).toMatchObject({ column: 'done', runState: 'idle' })
  await settledChildren(parent)
  const workers = core.played(folder).filter(({ role }) => role === 'worker')
  expect(workers.map(({ prompt }) => prompt.includes('Rather in green'))).toEqual([true, true])

  // Starting a parent that is already split must not create its children a second time.
  await tasks.start(parent.id)
  await core.settled(parent.id)
  expect(childrenOf(parent)).toHaveLength(2)
})

test('a repository that does not exist yet is made when the assistant is done, listed and filled', async () => {
  const { folder, projectId } = makeProject()
  const fresh = assign('new-app', { newRepo: true })
  core.agents.play({ rules: [{ when: { role: 'dispatcher' }, reply: dispatch(fresh) }] })
  const { id } = createTask({ projectId, title: 'Start an app', description: 'A new one' })
  // Marks the assistant as at work in the folder, along with the repositories it found there.
  // Until it leaves, the task may not create a repository.
  agentEnters(
    folder,
    ['api', 'web'].map((name) => join(folder, name)),
  )
  await tasks.start(id)
  await core.when(id, ({ statusText }) => statusText?.includes('Waiting for the assistant') ?? false)
  // Checked while the task is waiting: the folder must not appear before the assistant has left.
  expect(existsSync(join(folder, 'new-app'))).toBe(false)
  agentLeaves(folder, [])
  expect(await core.settled(id)).toMatchObject({ repo: 'new-app', column: 'review' })
  expect(openRepo(join(folder, 'new-app')).git('log', '--format=%s')).toBe('Initial commit')
  // The new repository is listed in the project's settings among the existing ones, in
  // alphabetical order.
  expect(getProject(projectId).settings.repos).toEqual(['api', 'new-app', 'web'])
  expect(core.played(join(folder, 'new-app'))[0]?.prompt).toContain('New repository just created')
  expect(core.timeline(id)[0]?.notes).toContain('Prepared new repository new-app (local only, no remote)')
})

test('a task waits for the assistant when its repository was cloned during the reply', async () => {
  const { folder, projectId } = makeProject()
  core.agents.play({ rules: [{ when: { role: 'dispatcher' }, reply: dispatch(assign('cloned')) }] })
  const known = ['api', 'web'].map((name) => join(folder, name))
  agentEnters(folder, known)
  // The clone appears after the assistant has entered and is not among the known repositories. The
  // task therefore has to wait, although the folder it needs is already there.
  openRepo(folder).git('clone', '--quiet', makeRepo().path, 'cloned')
  const { id } = createTask({ projectId, title: 'Change it', description: 'x' })
  await tasks.start(id)
  await core.when(id, ({ statusText }) => statusText?.includes('Waiting for the assistant') ?? false)
  agentLeaves(folder, known)
  expect(await core.settled(id)).toMatchObject({ repo: 'cloned', column: 'review' })
})

test('a stop while repositories are being made leaves the next ones unmade', async () => {
  const { folder, projectId } = makeProject()
  const { id } = createTask({ projectId, title: 'Two apps', description: 'x' })
  // The stored plan takes the place of a dispatcher run, so the start goes straight to making the
  // repositories.
  updateTask(id, { dispatchPlan: dispatch(assign('one', { newRepo: true }), assign('two', { newRepo: true })) })
  // The first projectChanged event comes once the first repository has been made. Cancelling
  // inside the listener thus falls between the two, which leaves 'one' in place and 'two' unmade.
  const stop = subscribe(({ type }) => {
    if (type !== 'projectChanged') return
    stop()
    cancelTask(id)
  })
  await tasks.start(id)
  expect(await core.settled(id)).toMatchObject({ runState: 'idle', statusText: 'Stopped' })
  expect(['one', 'two'].map((name) => existsSync(join(folder, name)))).toEqual([true, false])
})

test('a folder that was taken since the plan was made is a question for the user', async () => {
  const { folder, projectId } = makeProject()
  // The plan wants a new repository where the user already has a file. That file must survive, so
  // the folder may not be reused or emptied.
  openRepo(folder).write({ 'taken/file': 'mine' })
  const { id } = createTask({ projectId, title: 'Replay', description: 'x' })
  updateTask(id, { dispatchPlan: dispatch(assign('taken', { newRepo: true })) })
  await tasks.start(id)
  const asking = await core.settled(id)
  // The plan is dropped together with the question; if it were kept, a restart would run into the
  // same folder again.
  expect(asking).toMatchObject({ runState: 'needs_input', dispatchPlan: null })
  // The pattern [^\n]* stays within the first line, so the question has to begin on the line right
  // after the error.
  expect(asking.statusText).toMatch(/Target folder contains files;[^\n]*\nWhich different folder name/)
  expect(openRepo(folder).read('taken/file')).toBe('mine')
  expect(core.played(folder)).toEqual([])
})

test('loose files are changed in place, and the list of them must be honest', async () => {
  const { folder, projectId } = makeProject()
  // This repository lies two levels down, so it is found only if the search goes deeper than the
  // direct subfolders.
  makeEmptyRepo(join(folder, '2026/anna'))
  // The link itself lies among the loose files, but its target is inside api. A change through it
  // would be a change to that repository.
  symlinkSync(join(folder, 'api/README.md'), join(folder, 'link.md'))
  // Builds a rule for a single run, in which the worker writes notes.md but reports the given
  // path. The report can thus differ from what was really changed.
  const report = (path: string): object => ({
    when: { role: 'worker' },
    times: 1,
    do: [{ write: { path: 'notes.md', text: 'x' } }],
    reply: `<changed_files>["${path}"]</changed_files>`,
  })
  // The first task uses up the report of link.md and fails. The second one reports notes.md, is
  // sent back once by the reviewer, answers through the rule for requested changes and is then
  // approved by default.
  core.agents.play({
    rules: [
      { when: { role: 'dispatcher' }, reply: dispatch(assign('@workspace', { review: true })) },
      report('link.md'),
      report('notes.md'),
      { when: { role: 'worker', text: 'requested changes' }, reply: '<changed_files>["notes.md"]</changed_files>' },
      { when: { role: 'reviewer' }, times: 1, reply: { verdict: 'changes', summary: 'Nearly', comments: ['More'] } },
    ],
  })
  const run = async (): Promise<Task> => {
    const { id } = createTask({ projectId, title: 'Notes', description: 'x' })
    await tasks.start(id)
    return core.settled(id)
  }
  expect(await run()).toMatchObject({
    runState: 'failed',
    statusText: 'Workspace report crosses a repository boundary: link.md',
  })
  expect(await run()).toMatchObject({
    column: 'done',
    repo: '@workspace',
    statusText: 'Workspace changes are already in place. Reviewer approved: Looks good',
  })
  const fixing = core.played(folder).findLast(({ role }) => role === 'worker')
  // The pattern [^]* also spans line breaks. The request to fix has to ask for the list of changed
  // files again, since the worker reports anew.
  expect(fixing?.prompt).toMatch(/Reviewer requested changes:[^]*<changed_files>/)
  const [first] = core.played(folder).filter(({ role }) => role === 'worker')
  expect(first?.prompt).toContain('Forbidden repository folders (including hidden): 2026/anna, api, web.')
})

test('a word said before loose files were ever changed does not take the place of the task', async () => {
  const { folder, projectId } = makeProject()
  openRepo(folder).write({ 'notes.md': 'x' })
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, end: 'fail' }] })
  const { id } = createTask({ projectId, title: 'Notes', description: 'x' })
  // Setting the repository beforehand makes this a task for loose files without asking a
  // dispatcher.
  updateTask(id, { repo: '@workspace' })
  // The user's word arrives before any worker has run, and the first worker then fails. There is
  // no earlier result that the word could be a follow-up to.
  await tasks.requestChanges(id, 'Rewrite them in green')
  expect((await core.settled(id)).runState).toBe('failed')
  await tasks.start(id)
  await core.settled(id)
  const planners = core.played(folder).filter(({ role }) => role === 'orchestrator')
  // The list has exactly one entry: the orchestrator ran once over both starts, and it was not
  // told to plan for the follow-up alone.
  expect(planners.map(({ prompt }) => prompt.includes('plan only <user_followup>'))).toEqual([false])
})

test('cards go on after the user has made a repository of the project folder', async () => {
  const { folder, projectId } = makeProject()
  const add = (path: string): Rule => ({ when: { role: 'worker' }, do: [{ run: `echo x > ${path}` }] })
  // Runs one task to its end in the given place, where its worker writes page.md, and returns the
  // id so that the task can be continued later.
  const begin = async (repo: string): Promise<string> => {
    core.agents.play({ rules: [{ when: { role: 'dispatcher' }, reply: dispatch(assign(repo)) }, add('page.md')] })
    const { id } = createTask({ projectId, title: 'Page', description: 'x' })
    await tasks.start(id)
    await core.settled(id)
    return id
  }
  const loose = await begin('@workspace')
  const inApi = await begin('api')
  const repo = openRepo(folder)
  // The project folder is now a repository without a commit. A branch for the task has nothing to
  // start from yet, so the user is asked to make a first commit.
  repo.git('init', '-q', '-b', 'main')
  core.agents.play({ rules: [add('green.md')] })
  await tasks.requestChanges(loose, 'Make it green')
  expect((await core.settled(loose)).statusText).toContain('Make a first commit')

  // Ignoring both folders keeps the nested repositories out of the commit, which then takes in the
  // loose page.md.
  writeFileSync(join(folder, '.gitignore'), 'api\nweb\n')
  repo.commit('All')
  await tasks.start(loose)
  // The task has moved from the loose files to the repository of the folder itself, so its changes
  // now go through review and have to be applied.
  expect(await core.settled(loose)).toMatchObject({ column: 'review', repo: '.' })
  expect(core.played(folder).at(-1)?.prompt).toContain('already on main')
  expect(await tasks.apply(loose)).toMatchObject({ ok: true })
  // Only the new file is in the commit, because page.md had already come to main with the user's
  // own.
  expect(repo.git('show', '--name-only', '--format=', 'HEAD')).toBe('green.md')
  // The task in api keeps its repository, even though the folder around it has become one too.
  await tasks.requestChanges(inApi, 'Make it green')
  expect(await core.settled(inApi)).toMatchObject({ column: 'review', repo: 'api' })
  expect(await tasks.apply(inApi)).toMatchObject({ ok: true })
})

test('images that a plan asks for are made before the worker starts', async () => {
  const repo = makeRepo()
  // The third path leads into a .git folder and is left out before the painter is asked. Of the
  // other two, the painter writes only the sun, so that both a made and a missing image are
  // reported.
  const images = ['art/sun.png', 'art/moon.png', 'x/.git/a.png'].map((path) => ({ path, prompt: 'Round' }))
  core.agents.play({
    rules: [
      { when: { role: 'orchestrator' }, reply: { ...assign('.'), images, question: '' } },
      { when: { role: 'image' }, do: [{ write: { path: 'art/sun.png', text: 'sun' } }] },
    ],
  })
  const task = await core.run(repo.path, 'Paint', settings)
  // The log is newest first, so the images were committed before the worker's change. The range
  // main.. leaves out what main already has.
  expect(openRepo(task.worktreePath ?? '').git('log', '--format=%s', 'main..')).toBe(
    'kivo: Paint\nkivo: generate images for Paint',
  )
  const [, painter, worker] = core.played(repo.path)
  expect(painter?.prompt).not.toContain('.git/a.png')
  // The worker learns which images are there, so it does not make them again, and which are
  // missing, so it does not rely on them.
  expect(worker?.prompt).toMatch(/regenerate them:\n- art\/sun\.png\nMissing [^\n]*:\n- art\/moon\.png\n<\/generated/)
  expect(getTask(task.id).column).toBe('review')
})

test('a part that needs another one, which has not landed yet, is sent back once and not held against it', async () => {
  const folder = makeFolder()
  for (const name of ['money', 'invoices'])
    makeEmptyRepo(join(folder, name)).commit('Files', { 'use.sh': 'cat ../money/plain\n' })
  const review = { review: true }
  core.agents.play({
    rules: [
      { when: { role: 'dispatcher' }, reply: dispatch(assign('money', review), assign('invoices', review)) },
      { when: { role: 'worker', text: 'Instructions for money' }, do: [{ run: 'echo 1 > plain' }] },
      { when: { role: 'worker' }, do: [{ run: 'echo "cat ../money/plain" >> check.sh' }] },
    ],
  })
  // The check passes as long as check.sh does not exist. Once the worker has written it, the
  // script reads a file that so far exists only in the unapplied work on money, and fails.
  const verifyCommands = { invoices: 'test ! -f check.sh || sh check.sh' }
  const { id: projectId } = core.project(folder, { verifyCommands, crossFamilyReview: false })
  const parent = createTask({ projectId, title: 'Both', description: 'Add plain and use it' })
  await tasks.start(parent.id)
  await core.settled(parent.id)
  const invoices = (await settledChildren(parent)).find(({ repo }) => repo === 'invoices')
  const runs = core.played(join(folder, 'invoices'))
  // The failed check sends the worker back once. It fails again for the same reason, but then the
  // work goes on to the reviewer instead of round in circles.
  expect(runs.map(({ role }) => role)).toEqual(['worker', 'worker', 'reviewer'])
  const note = "may need this task's part in money, which has not landed yet"
  // Both the second worker and the reviewer are told the likely cause. A missing run would give
  // undefined here and fail the comparison.
  expect([runs[1]?.prompt, runs[2]?.prompt].map((prompt) => prompt?.includes(note))).toEqual([true, true])
  // The reviewer stays free to approve, as the failed check does not force a verdict of changes.
  expect(runs[2]?.prompt).not.toContain('must be "changes"')
  expect(invoices?.statusText).toContain(note)
})
