/*
 * Stops, steers, moves and discards tasks at chosen moments, and checks what becomes of their
 * processes, worktrees, branches and messages. Agents that hang and checks that write `begun` and
 * then sleep hold a task at such a moment; a test waits for that sign, acts, and usually lets
 * core.settled return before it looks at the outcome. One core serves all the tests, so journal
 * entries are narrowed down to a test's own folder by `here`.
 */
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { createTask } from '../../src/main/db/tasks.ts'
import { subscribe } from '../../src/main/events.ts'
import { steerTask } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Project, Task } from '../../src/shared/types.ts'
import type { PlayedRun, Rule, Step } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { isAlive } from '../support/processes.ts'
import { makeRepo, openRepo, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/** A worker that has done half of its work and will never do the rest. */
const STUCK: Rule = {
  when: { role: 'worker' },
  times: 1,
  do: [{ write: { path: 'half.txt', text: 'half\n' } }, { leave: 'sleep 600' }, { hang: true }],
}

/**
 * Returns only once the agent hangs, so callers can act on a worker that is surely in the middle
 * of its work. A rule passed in needs both a `leave` and, after it, a `hang`: without the hang the
 * wait runs out, without the leave there is no child to return.
 */
async function startStuck(rule: Rule = STUCK): Promise<{ task: Task; project: Project; processes: readonly number[] }> {
  const repo = makeRepo()
  core.agents.play({ rules: [rule] })
  const project = core.project(repo.path)
  const task = createTask({ projectId: project.id, title: 'Stuck', description: 'Do it.' })
  await tasks.start(task.id)
  const hung = await vi.waitUntil(() => here(repo.path).find(({ event }) => event === 'hang'), PATIENCE)
  // The child was started before the hang, so its entry is already in the journal here and needs
  // no wait of its own.
  const child = here(repo.path).find(({ event }) => event === 'child')?.child
  return { task, project, processes: [hung.pid, child!] }
}

/** The agent is gone, and soon so is what it had started, which has been killed together with it. */
async function expectEnded([agent, child]: readonly number[]): Promise<void> {
  // Looked at once, without polling: the caller must first have awaited something that lasts until
  // the agent has ended. Only the child is given more time.
  expect(isAlive(agent!)).toBe(false)
  await expect.poll(() => isAlive(child!)).toBe(false)
}

/** The entries of one folder's worker; entries other than "start" name only the process. */
function here(folder: string): readonly PlayedRun[] {
  // Not narrowed by role, so a reviewer that hangs in this folder is found as well. The tests that
  // stop a review count on it.
  const pids = core.played(folder).map(({ pid }) => pid)
  return core.agents.journal().filter(({ pid }) => pids.includes(pid))
}

test('steering a worker ends its process, keeps its work, and goes on in the same session', async () => {
  const { task, project, processes } = await startStuck()
  expect(await tasks.steer(task.id, 'Use tabs')).toMatchObject({ runState: 'running' })
  const settled = await core.settled(task.id)

  await expectEnded(processes)
  expect(settled.statusText).toBe('Reviewer approved: Looks good')
  const runs = core.played(project.path)
  // STUCK applies once. The first worker entry is the one that was interrupted, the second no
  // longer matches the rule and can finish.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  expect(runs[2]?.session).toBe(runs[1]?.session)
  expect(runs[2]?.prompt).toContain('<user_steering>\n1. Use tabs\n</user_steering>')
  // The interrupted agent may never have read what it was to do.
  expect(runs[2]?.prompt).toContain('Title: Stuck')
  // `HEAD~1` is the commit below the tip: the half-done work must have been committed before what
  // the second worker added.
  expect(openRepo(settled.worktreePath!).git('show', '--format=%s', '--name-only', 'HEAD~1')).toContain('half.txt')
  expect(core.timeline(task.id)[1]?.notes).toContain('You (steering): Use tabs')
})

test('what is said while a worker starts reaches it at once, however quickly one word follows the other', async () => {
  const repo = makeRepo()
  // The rule for "Third" has to stand first. A worker whose prompt lacks that word falls through
  // to the second rule and hangs until it is steered away.
  core.agents.play({
    rules: [{ when: { role: 'worker', text: 'Third' } }, { when: { role: 'worker' }, do: [{ hang: true }] }],
  })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Hurry', description: 'Do it.' })
  await tasks.start(id)
  const words = ['First', 'Second', 'Third']
  for (const [turn, word] of words.entries()) {
    const workers = (): number => core.timeline(id).filter(({ role }) => role === 'worker').length
    // With turn 0 this waits for one worker run in the timeline, with turn 2 for three. Asking
    // every millisecond lets the word arrive as soon as the run is listed, without waiting until
    // its process hangs.
    await vi.waitUntil(() => workers() > turn, { ...PATIENCE, interval: 1 })
    await tasks.steer(id, word)
  }
  expect((await core.settled(id)).statusText).toBe('Worker finished without changing any files.')
  const worker = core.played(repo.path).findLast(({ role }) => role === 'worker')
  // The last prompt must carry all three words: the runs that were told "First" and "Second" were
  // cut short, so nothing shows that they acted on them.
  for (const word of words) expect(worker?.prompt).toContain(word)
})

test('a stopped agent that ignores the request is killed with what it started', async () => {
  // The step that ignores the request goes in front, since none after the hang would be reached.
  const { task, processes } = await startStuck({ ...STUCK, do: [{ ignoreTerm: true }, ...STUCK.do!] })
  const stoppedAt = performance.now()
  await tasks.cancel(task.id)
  const refusal = { ok: false, message: 'The agents are still stopping. Try again in a moment.' }
  // Has to come before core.settled: cancel returns while the deaf agent is still alive, and only
  // in this gap is landing refused with this message.
  expect(await tasks.apply(task.id)).toMatchObject(refusal)
  expect(await core.settled(task.id)).toMatchObject({ column: 'in_progress', runState: 'idle', statusText: 'Stopped' })
  expect((await tasks.diffSummary(task.id)).unchecked).toBe('no check has run on the latest work')
  await expectEnded(processes)
  // The time runs from before the cancel until both processes are gone, so it includes the wait
  // for an agent that does not listen.
  expect(performance.now() - stoppedAt).toBeLessThan(PATIENCE.timeout)
})

test.each(['requestChanges', 'steer'] as const)(
  'a task goes on with what is said right after Stop (%s)',
  async (say) => {
    const { task, project, processes } = await startStuck({ ...STUCK, do: [{ ignoreTerm: true }, ...STUCK.do!] })
    await expect(tasks.start(task.id)).rejects.toThrow('Agents are already working on this task. Stop them first.')
    // Both calls are made before either is awaited, so the words arrive while the old agent is
    // still being stopped. They must start a new run and not get lost with the stopped one.
    await Promise.all([tasks.cancel(task.id), tasks[say](task.id, 'Use tabs')])
    await expectEnded(processes)
    expect((await core.settled(task.id)).statusText).toBe('Reviewer approved: Looks good')
    expect(core.played(project.path).findLast(({ role }) => role === 'worker')?.prompt).toContain('Use tabs')
  },
)

test('a task can be stopped while its checks run without it', async () => {
  // Fails at once, except in a folder whose name ends in `-base`: there it leaves `begun` one
  // level up and sleeps. Once `.kivo/worktrees/begun` exists, the check is therefore running
  // outside the task's own worktree, and that is when the task is discarded.
  const repo = makeRepo({ 'check.sh': 'case "$PWD" in *-base) touch ../begun; sleep 600;; esac; exit 1' })
  core.agents.play({})
  const project = core.project(repo.path, { verifyCommands: { '.': 'sh check.sh' } })
  const { id } = createTask({ projectId: project.id, title: 'Slow', description: 'Do it.' })
  await tasks.start(id)
  await vi.waitUntil(() => existsSync(join(repo.path, '.kivo/worktrees/begun')), PATIENCE)
  await tasks.discard(id)
  await core.settled(id)
  // The one line left is the user's own checkout, so neither the task's worktree nor any other is
  // still registered.
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)
  expect(repo.git('branch', '--format=%(refname:short)')).toBe('main')
})

test('a worker that has finished need not work again when its checks or its review were stopped', async () => {
  // The first check creates `begun` beside the worktree and sleeps. Later ones find the file and
  // pass at once, so the task can get as far as its review.
  const repo = makeRepo({ 'check.sh': 'test -e ../begun || { touch ../begun; sleep 600; }' })
  core.agents.play({ rules: [{ when: { role: 'reviewer' }, times: 1, do: [{ hang: true }] }] })
  const project = core.project(repo.path, { verifyCommands: { '.': 'sh check.sh' } })
  const { id } = createTask({ projectId: project.id, title: 'Slow', description: 'Do it.' })
  const stages = [
    () => existsSync(join(repo.path, '.kivo/worktrees/begun')),
    () => here(repo.path).some(({ event }) => event === 'hang'),
  ]
  // The first round is stopped in the check. In the second the check passes and the reviewer,
  // whose rule applies once, hangs and is stopped there. The start after the loop meets neither
  // obstacle.
  for (const isReached of stages) {
    await tasks.start(id)
    await vi.waitUntil(isReached, PATIENCE)
    await tasks.cancel(id)
    await core.settled(id)
  }
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const roles = core.played(repo.path).map(({ role }) => role)
  // Three starts, but one orchestrator and one worker: only the review is repeated, as the first
  // reviewer was stopped before it had answered.
  expect(roles).toEqual(['orchestrator', 'worker', 'reviewer', 'reviewer'])
})

test('what is said right after a worker has finished reaches it, also when its checks are stopped', async () => {
  const repo = makeRepo({ 'check.sh': 'test -e ../begun || { touch ../begun; sleep 600; }' })
  // Asking for another task gives the test something to listen for: "Other" appears when the
  // worker has replied.
  const reply = 'Done <create_tasks>[{"title":"Other","description":"More"}]</create_tasks>'
  core.agents.play({
    rules: [{ when: { role: 'worker' }, times: 1, do: [{ write: { path: 'a', text: 'a' } }], reply }],
  })
  const project = core.project(repo.path, { verifyCommands: { '.': 'sh check.sh' } })
  const { id } = createTask({ projectId: project.id, title: 'Slow', description: 'Do it.' })
  // Steers from inside the listener, to hit the moment between the worker's reply and the end of
  // the checks. It unsubscribes first, so that later changes of "Other" do not steer again. As the
  // listener uses `unsubscribe`, it must not be called before `subscribe` has returned.
  const unsubscribe = subscribe(({ type, payload }) => {
    if (type !== 'taskChanged' || payload.title !== 'Other') return
    unsubscribe()
    steerTask(id, 'Use tabs')
  })
  await tasks.start(id)
  await vi.waitUntil(() => existsSync(join(repo.path, '.kivo/worktrees/begun')), PATIENCE)
  await tasks.cancel(id)
  await core.settled(id)
  await tasks.start(id)
  await core.settled(id)
  const workers = core.played(repo.path).filter(({ role }) => role === 'worker')
  // The worker was done and its checks were cancelled, yet the next start may not skip the worker
  // this time: the message is still unread.
  expect(workers.at(-1)?.prompt).toContain('Use tabs')
})

test('a card moved out of In Progress stays as it was put, and starts again when it comes back meanwhile', async () => {
  const { task } = await startStuck()
  const moved = await tasks.move(task.id, 'review', [task.id])
  expect(moved).toMatchObject({ runState: 'waiting', statusText: 'Stopped, waiting for you' })
  // The same column and text as right after the move: the end of the stopped run must not write
  // over them.
  expect(await core.settled(task.id)).toMatchObject({ column: 'review', statusText: 'Stopped, waiting for you' })

  const { task: other } = await startStuck()
  await tasks.move(other.id, 'backlog', [other.id])
  // Moved back without waiting for the first stop to settle. Nothing here calls start, so the
  // approval below can only come from the move itself.
  await tasks.move(other.id, 'in_progress', [other.id])
  await core.when(other.id, ({ statusText }) => statusText === 'Reviewer approved: Looks good')
  await core.settled(other.id)
})

test('discarding and removing wait until the agent has left the worktree', async () => {
  const { task, project, processes } = await startStuck({ ...STUCK, do: [{ ignoreTerm: true }, ...STUCK.do!] })
  const repo = openRepo(project.path)
  await tasks.discard(task.id)
  // The agent ignores the request to end and is looked at right after discard returns, so discard
  // itself must have waited for it.
  await expectEnded(processes)
  expect(tasks.list(project.id)).toMatchObject([
    { column: 'in_progress', runState: 'idle', statusText: 'Changes discarded', worktreePath: null, branch: null },
  ])
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)

  // What was thrown away is not remembered either.
  await tasks.requestChanges(task.id, 'Try a smaller change')
  const again = await core.settled(task.id)
  expect(again.statusText).toBe('Reviewer approved: Looks good')
  const worker = core.played(project.path).findLast(({ role }) => role === 'worker')
  // A resumed session would still know of the discarded work, so the new worker has to begin a
  // fresh one.
  expect(worker?.args).not.toContain('--resume')
  expect(worker?.prompt).toContain('<user_followup>\nTry a smaller change\n</user_followup>')

  await tasks.remove(task.id)
  expect(tasks.list(project.id)).toEqual([])
  expect(repo.git('branch', '--list', 'kivo/*')).toBe('')
})

test('a task whose worktree folder is gone shows no changes to land, and can be discarded', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const task = await core.run(repo.path, 'Gone')
  // Only the folder goes. Git still lists the worktree and has the branch, and discard must clear
  // away both without the folder.
  rmSync(task.worktreePath!, { recursive: true })
  await expect(tasks.diff(task.id)).rejects.toThrow('Worktree directory is missing.')
  await tasks.discard(task.id)
  expect(tasks.list(task.projectId)).toMatchObject([{ statusText: 'Changes discarded', worktreePath: null }])
  expect(repo.git('branch', '--list', 'kivo/*')).toBe('')
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)
})

const write = (text: string): readonly Step[] => [{ write: { path: 'a.txt', text } }]

/** A task that waits in Review while the user has changed the same file. */
async function clash(): Promise<{ readonly repo: TestRepo; readonly task: Task }> {
  // Both sides start from `one`: the worker turns it into `theirs` and main then into `ours`. The
  // commit on main must come after the run, or the worktree would begin with `ours` and nothing
  // would clash.
  const repo = makeRepo({ 'a.txt': 'one\n' })
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: write('theirs\n') }] })
  const task = await core.run(repo.path, 'Clash')
  repo.commit('Meanwhile', { 'a.txt': 'ours\n' })
  return { repo, task }
}

test('conflicts with main are told, resolved by an agent even when it is steered meanwhile, and the task lands', async () => {
  const { repo, task } = await clash()

  expect(await tasks.conflicts(task.id)).toEqual({ withMain: ['a.txt'], inWorktree: [] })
  expect(await tasks.apply(task.id)).toEqual({ ok: false, reason: 'conflict', files: ['a.txt'] })
  // A landing that is refused leaves the user's file without conflict marks.
  expect(repo.read('a.txt')).toBe('ours\n')

  // The worker that first takes on the conflict hangs and is steered. Only the one after it writes
  // `both`.
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ hang: true }] },
      { when: { role: 'worker' }, do: write('both\n') },
    ],
  })
  await tasks.resolveConflicts(task.id, 'agent')
  await vi.waitUntil(() => here(repo.path).some(({ event }) => event === 'hang'), PATIENCE)
  await tasks.steer(task.id, 'Keep both')
  expect((await core.settled(task.id)).statusText).toBe('Reviewer approved: Looks good')
  // Steering starts another run, and its prompt must name the file again beside the user's words.
  expect(core.played(repo.path).findLast(({ role }) => role === 'worker')?.prompt).toContain('- a.txt')
  expect(await tasks.apply(task.id)).toMatchObject({ ok: true })
  expect(repo.read('a.txt')).toBe('both\n')
})

test('a task that was stopped while an agent resolved its conflicts tells the next one of them', async () => {
  const {
    repo,
    task: { id },
  } = await clash()
  // The second rule applies only to a prompt that lists the conflict. A worker that was not told
  // would not write `both`, and the last expectation would fail.
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ hang: true }] },
      { when: { role: 'worker', text: 'with conflicts in:\n- a.txt' }, do: write('both\n') },
    ],
  })
  await tasks.resolveConflicts(id, 'agent')
  await vi.waitUntil(() => here(repo.path).some(({ event }) => event === 'hang'), PATIENCE)
  await tasks.cancel(id)
  await core.settled(id)
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect(repo.read('a.txt')).toBe('both\n')
})

test('what the user has asked for is still to be done after another agent has only resolved conflicts', async () => {
  const {
    repo,
    task: { id },
  } = await clash()
  // Round one: the worker asked for a door hangs and is stopped. Round two: the worker sent to the
  // conflict finishes, and its reviewer hangs and is stopped. So the last worker to finish has
  // never done what the user asked for.
  core.agents.play({
    rules: [
      { when: { role: 'worker', text: 'Add a door' }, times: 1, do: [{ hang: true }] },
      { when: { role: 'worker', text: '- a.txt' }, do: write('both\n') },
      { when: { role: 'reviewer' }, times: 1, do: [{ hang: true }] },
    ],
  })
  const begin = [() => tasks.requestChanges(id, 'Add a door'), () => tasks.resolveConflicts(id, 'agent')]
  // Hangs add up over the rounds: round 0 waits for more than none, round 1 for more than one, so
  // the old entry does not end the second wait.
  for (const [stops, start] of begin.entries()) {
    await start()
    await vi.waitUntil(() => here(repo.path).filter(({ event }) => event === 'hang').length > stops, PATIENCE)
    await tasks.cancel(id)
    await core.settled(id)
  }
  await tasks.start(id)
  await core.settled(id)
  // The finished worker settled only the conflict, so the start must send out another with the
  // open request.
  expect(core.played(repo.path).findLast(({ role }) => role === 'worker')?.prompt).toContain('Add a door')
})
