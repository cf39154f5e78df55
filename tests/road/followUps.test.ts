import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { createTask } from '../../src/main/db/tasks.ts'
import { isRunning } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { DEFAULT_SETTINGS } from '../../src/shared/settings.ts'
import type { Task } from '../../src/shared/types.ts'
import type { Rule, Step } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/**
 * What a round plays when the orchestrator is skipped.
 */
const ROUND = ['worker', 'reviewer']

/** Agent programs delete old sessions, and then refuse to resume them. */
const FORGETFUL = `#!/bin/sh
case "$*" in *--resume*) echo "No conversation found with session ID" >&2; exit 1;; esac
PATH="\${PATH#*:}"
exec claude "$@"
`

/**
 * Sends a follow-up while claude refuses to resume any session, so that the words have to reach a
 * fresh one through its prompt.
 */
async function sayToForgetful(taskId: string, comment: string): Promise<Task> {
  const forgetful = makeFolder({ claude: FORGETFUL })
  chmodSync(join(forgetful, 'claude'), 0o755)
  const path = process.env['PATH']
  process.env['PATH'] = `${forgetful}:${path}`
  await tasks.requestChanges(taskId, comment)
  const task = await core.settled(taskId)
  // Only after the task has settled, because the worker is looked up in PATH while the round is
  // running.
  process.env['PATH'] = path
  return task
}

test('the answer to a question goes to the worker that asked, in its session', async () => {
  const repo = makeRepo()
  // The kind in the tag becomes needsInputKind, and the text inside it becomes the status that the
  // user sees.
  const question = '<needs_input kind="permission">Can I delete the old parser?</needs_input>'
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, reply: question }] })
  const asking = await core.run(repo.path, 'Ask')
  expect(asking).toMatchObject({
    column: 'in_progress',
    runState: 'needs_input',
    needsInputKind: 'permission',
    statusText: 'Can I delete the old parser?',
  })

  // An answer takes the same way as a follow-up; that the task was waiting for input is what makes
  // it an answer.
  await tasks.requestChanges(asking.id, 'Yes, I allow it')
  expect((await core.settled(asking.id)).statusText).toBe('Reviewer approved: Looks good')
  const runs = core.played(repo.path)
  // The question ended the first round without a review, and the answer brings no new planning:
  // the second worker run follows directly on the first.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  expect(runs[2]?.session).toBe(runs[1]?.session)
  const answer = 'You asked:\nCan I delete the old parser?\n\nThe user answered:\nYes, I allow it'
  expect(runs[2]?.prompt).toMatch(/^User follow-up:/)
  expect(runs[2]?.prompt).toContain(answer)
})

test('an orchestrator that asks again still knows the first answer, and what was said while it asked', async () => {
  const repo = makeRepo()
  const steered = join(makeFolder(), 'steered')
  // Each rule serves once, so three of them in a row give three questions in this order. The
  // fourth orchestrator finds no rule left and plans as usual.
  const ask = (question: string, ...steps: readonly Step[]): Rule => ({
    when: { role: 'orchestrator' },
    times: 1,
    do: steps,
    reply: { question },
  })
  // The third question is held back until the file exists, which leaves time to steer the
  // orchestrator while it is still running.
  core.agents.play({ rules: [ask('Tabs?'), ask('How wide?'), ask('Which colour?', { until: steered })] })
  const { id } = await core.run(repo.path, 'Ask')
  await tasks.requestChanges(id, 'Tabs, please')
  expect(await core.settled(id)).toMatchObject({ runState: 'needs_input' })
  await tasks.requestChanges(id, 'Four')
  // Without this wait the steering could arrive before the orchestrator has started, and would
  // then test something else. The status can be null, hence the fallback to false.
  await core.when(id, ({ statusText }) => statusText?.includes('is planning') ?? false)
  await tasks.steer(id, 'Anything dark')
  // Lets the orchestrator go on to its question, now that a word from the user is already there.
  writeFileSync(steered, '')
  await core.when(id, ({ runState }) => runState === 'waiting')
  await core.settled(id)
  const last = core.played(repo.path).findLast(({ role }) => role === 'orchestrator')
  // The last prompt must hold three questions and three replies, the last of which was given
  // before its question had been put.
  for (const said of ['Tabs?', 'Tabs, please', 'How wide?', 'Four', 'Which colour?', 'Anything dark']) {
    expect(last?.prompt).toContain(said)
  }
})

test('a small follow-up goes to the warm session; when the agent has forgotten it, a fresh one is told everything', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Grow')
  await tasks.requestChanges(id, 'Also fix the typo')
  await core.settled(id)
  // The holes skip the orchestrator and the reviewer of the first run, so these are the first
  // worker and the one that took the follow-up.
  const [, first, , second] = core.played(repo.path)
  expect(second).toMatchObject({ role: 'worker', session: first?.session })
  // The first run fills the indexes 0 to 2 of the timeline, so 3 is the follow-up's worker.
  expect(core.timeline(id)[3]?.notes[0]).toBe(
    'You: Also fix the typo\nFollow-up sent to warm session · Sonnet 5.5 (orchestrator skipped)',
  )

  expect((await sayToForgetful(id, 'And the other typo')).statusText).toBe('Reviewer approved: Looks good')
  // The single worker between the rounds is the attempt to resume that was refused; the full round
  // after it is the fresh session with its review.
  expect(core.timeline(id).map(({ role }) => role)).toEqual(['orchestrator', ...ROUND, ...ROUND, 'worker', ...ROUND])
  const fresh = core.played(repo.path).findLast(({ role }) => role === 'worker')
  expect(fresh?.session).not.toBe(first?.session)
  expect(fresh?.prompt).toContain('Title: Grow')
  // The fresh session has no memory of the first follow-up. It gets that one marked as earlier and
  // the new one as the request.
  expect(fresh?.prompt).toContain('<earlier>\nAlso fix the typo\n</earlier>')
  expect(fresh?.prompt).toContain('And the other typo')
})

test('a worker that was stopped goes on in its session, and is not told that it starts fresh', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Knit')
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, do: [{ hang: true }] }] })
  await tasks.requestChanges(id, 'Longer')
  // The stop has to hit a worker that is already at work in its session, so the test waits until
  // the last thing in the journal is the hang.
  await vi.waitUntil(() => core.agents.journal().at(-1)?.event === 'hang', PATIENCE)
  await tasks.cancel(id)
  await core.settled(id)
  await tasks.start(id)
  await core.settled(id)
  // The first worker run made the session; the last two are the one that was stopped and the one
  // started after it.
  const [stopped, resumed] = core
    .played(repo.path)
    .filter(({ role }) => role === 'worker')
    .slice(-2)
  expect(resumed?.session).toBe(stopped?.session)
  expect(resumed?.prompt).toContain('Longer')
  expect(resumed?.prompt).not.toContain('you start fresh')
})

test('a follow-up that failed is done when the task runs again, and is not forgotten over a question', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Paint')
  // Both rules match the same role and serve once each: the worker first fails, then asks. From
  // the third time on it works as usual.
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, end: 'fail', message: 'Server error' },
      { when: { role: 'worker' }, times: 1, reply: '<needs_input>Light or dark?</needs_input>' },
    ],
  })
  await tasks.requestChanges(id, 'Make it blue')
  expect((await core.settled(id)).statusText).toBe('Worker · Sonnet 5.5 failed: Server error')
  // Nothing new is said here, so the worker can know of the follow-up only because the failed one
  // was kept.
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Light or dark?')
  // A resumed session would remember the earlier words by itself. With a fresh one they have to be
  // in the prompt, or the expectations below fail.
  await sayToForgetful(id, 'Dark')
  const [worker, reviewer] = core.played(repo.path).slice(-2)
  for (const said of ['Make it blue', 'Light or dark?', 'Dark']) {
    expect(worker?.prompt).toContain(said)
    expect(reviewer?.prompt).toContain(said)
  }

  // The next reviewer finds the blue in the change, and must know that it was wanted.
  await tasks.requestChanges(id, 'Also the frame')
  await core.settled(id)
  const [framer, next] = core.played(repo.path).slice(-2)
  expect(framer?.prompt).not.toContain('Make it blue')
  expect(next?.prompt).toContain('Make it blue')
})

test('a follow-up that failed is still to be done after main was merged into the worktree', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Paint')
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, end: 'fail' }] })
  await tasks.requestChanges(id, 'Make it blue')
  await core.settled(id)
  // Gives main a commit that the worktree lacks, in a file of its own, so that the merge has
  // something to bring in but no conflict.
  repo.commit('Meanwhile', { 'other.txt': 'other\n' })
  await tasks.resolveConflicts(id, 'agent')
  // The status sounds finished although the follow-up has not been done. It must not be taken for
  // settled on account of the merge.
  expect((await core.settled(id)).statusText).toBe('Main merged cleanly. Ready to apply.')
  // Moving the card to in_progress starts the task again without a word from the user.
  await tasks.move(id, 'in_progress', [id])
  await core.settled(id)
  const worker = core.played(repo.path).findLast(({ role }) => role === 'worker')
  expect(worker?.prompt).toContain('\n\nMake it blue\n')
})

test('a follow-up that was stopped before any agent began reaches the worker with the next one', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Paint')
  await tasks.requestChanges(id, 'Make it blue')
  // The stop follows at once, with no wait for an agent as in the tests that stop a hanging one.
  await tasks.cancel(id)
  await core.settled(id)
  await tasks.requestChanges(id, 'Fix the hinge')
  await core.settled(id)
  const worker = core.played(repo.path).findLast(({ role }) => role === 'worker')
  // The session is that of the first run, which never heard of the blue. Both requests must
  // therefore be in the prompt, the older one first.
  expect(worker?.args).toContain('--resume')
  expect(worker?.prompt).toContain('Make it blue\n\nFix the hinge\n')
})

test('what was said to a task before it was stopped still counts when all of it is done again', async () => {
  const repo = makeRepo()
  // Only the first orchestrator hangs, so the restart below can run through to the review.
  core.agents.play({ rules: [{ when: { role: 'orchestrator' }, times: 1, do: [{ hang: true }] }] })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Stop', description: 'Do it.' })
  await tasks.start(id)
  await vi.waitUntil(() => core.agents.journal().at(-1)?.event === 'hang', PATIENCE)
  await tasks.steer(id, 'Use tabs')
  await tasks.cancel(id)
  await core.settled(id)
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  // The hole skips the orchestrator that was stopped.
  const [, orchestrator, worker] = core.played(repo.path)
  expect(orchestrator?.prompt).toContain('<user_followup>\nUse tabs\n</user_followup>')
  // Nothing of the task has been done yet, so the steering is added to the whole task. Planning
  // for it alone would lose the description.
  expect(orchestrator?.prompt).not.toContain('plan only <user_followup>')
  expect(worker?.prompt).toContain('Use tabs')
})

test('a word about a task whose first attempt has failed does not take the place of the task', async () => {
  const repo = makeRepo()
  // The worker fails once, so the first run ends with the task itself undone.
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, end: 'fail' }] })
  const { id } = await core.run(repo.path, 'Grow')
  await tasks.requestChanges(id, 'Rewrite the colours as well')
  await core.settled(id)
  await tasks.requestChanges(id, 'Rewrite them once more')
  await core.settled(id)
  const planners = core.played(repo.path).filter(({ role }) => role === 'orchestrator')
  // The first planner gets the task. The second gets the whole task again in spite of the
  // follow-up, because the first attempt failed. Only the third, after a round that succeeded,
  // plans the follow-up alone.
  expect(planners.map(({ prompt }) => prompt.includes('plan only <user_followup>'))).toEqual([false, false, true])
})

test('the worker that was picked by hand starts, as the roster shows it', async () => {
  const repo = makeRepo()
  core.agents.play({})
  // The project names a single worker, yet index 2 is used below: the roster goes on behind the
  // configured ones, and the index counts through all of it.
  const workers = [{ provider: 'claude', model: 'claude-haiku-5-5' }] as const
  const project = core.project(repo.path, { agents: { ...DEFAULT_SETTINGS.agents, workers } })
  const { id } = createTask({ projectId: project.id, title: 'Pick', description: '' })
  await tasks.start(id, { workerIndex: 2 })
  await core.settled(id)
  // No orchestrator is played, since there is nothing to choose once the worker has been picked.
  // The model name among the arguments shows who was started.
  expect(core.played(repo.path).map(({ role, args }) => [role, args.includes('gpt-6.1-terra')])).toEqual([
    ['worker', true],
    ['reviewer', false],
  ])

  // Also to do what another one has failed to do.
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, end: 'fail' }] })
  await tasks.requestChanges(id, 'One more thing')
  await core.settled(id)
  // Another entry of the roster, and no comment: the failed follow-up has to go along to the newly
  // picked worker.
  await tasks.start(id, { workerIndex: 3 })
  await core.settled(id)
  const worker = core.played(repo.path).findLast(({ role }) => role === 'worker')
  expect(worker).toMatchObject({ tool: 'claude', prompt: expect.stringContaining('One more thing') as string })
})

test('a follow-up to a split task reaches an agent, and a plain restart only its waiting children', async () => {
  const folder = makeFolder()
  for (const name of ['api', 'web']) makeEmptyRepo(join(folder, name)).commit('Initial commit', { 'a.txt': 'a\n' })
  const project = core.project(folder)
  const parent = createTask({ projectId: project.id, title: 'Both', description: 'Do it.', column: 'done' })
  // Both children belong to the same parent and repository and differ only in their column, which
  // decides whether a restart takes them along.
  const child = (title: string, column: Task['column']): Task =>
    createTask({ projectId: project.id, title, description: 'Do it.', column, parentId: parent.id, repo: 'api' })
  const [waiting, resting] = [child('Waiting', 'in_progress'), child('Resting', 'backlog')]

  await tasks.start(parent.id)
  expect(await core.settled(parent.id)).toMatchObject({ column: 'done', runState: 'idle' })
  // The parent has settled while the waiting child is still running, so its end is not awaited by
  // the parent.
  expect([isRunning(waiting.id), isRunning(resting.id)]).toEqual([true, false])
  // The child has to be through before the follow-up, so that nothing else is running when the
  // parent is started again.
  await core.settled(waiting.id)

  await tasks.requestChanges(parent.id, 'Now the other one')
  await core.settled(parent.id)
  // This takes the first dispatcher that ran in the project folder. That it already knows the
  // follow-up shows that the plain restart before did not call one.
  const dispatcher = core.played(folder).find(({ role }) => role === 'dispatcher')
  expect(dispatcher?.prompt).toContain('Now the other one')
})

test('what a run has dealt with is not asked for again when the task starts without a word', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id, projectId } = await core.run(repo.path, 'Paint')
  await tasks.requestChanges(id, 'Make it blue')
  await core.settled(id)
  // A start without a word, after the follow-up has been done and reviewed.
  await tasks.move(id, 'in_progress', [id])
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const [orchestrator, worker, reviewer] = core.played(repo.path).slice(-3)
  // Both still hear of the follow-up, but as answered. The tag of an open request must be missing,
  // or the work would be done a second time.
  for (const run of [orchestrator, worker]) {
    expect(run?.prompt).toContain('<answered_followups>\nMake it blue\n</answered_followups>')
    expect(run?.prompt).not.toContain('<user_followup>\n')
  }
  expect(reviewer?.prompt).toContain('Make it blue')
  // The last entry is the reviewer, the one before it the worker; its notes must not quote the
  // user, who has said nothing this time.
  expect(core.timeline(id).at(-2)?.notes.join()).not.toContain('You:')

  // A plan that has answered its revision does not create the same tasks twice.
  const plan = createTask({ projectId, title: 'Think', description: 'Plan it.', mode: 'plan' })
  await tasks.start(plan.id)
  await core.settled(plan.id)
  await tasks.requestChanges(plan.id, 'Now create the tasks')
  await core.settled(plan.id)
  await tasks.move(plan.id, 'in_progress', [plan.id])
  await core.settled(plan.id)
  const planners = core.played(repo.path).filter(({ role }) => role === 'planner')
  // The three are the first plan, the revision and the plain restart. The request shows up in the
  // second alone.
  expect(planners.map(({ prompt }) => prompt.includes('Now create the tasks'))).toEqual([false, true, false])
})

test('after a discard nobody goes on from the work that is gone', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Paint')
  // The first part lands on main, so the discard below can only take away what the second round
  // has made.
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  await tasks.requestChanges(id, 'Rewrite the frame')
  await core.settled(id)
  await tasks.discard(id)
  await tasks.requestChanges(id, 'Fix the hinge')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const [orchestrator, worker] = core.played(repo.path).slice(-3)
  expect(orchestrator?.prompt).toContain('The user discarded everything that was done after that')
  // The old session remembers the discarded frame and would build on it, so the worker must begin
  // a new one.
  expect(worker?.args).not.toContain('--resume')
  expect(worker?.prompt).toContain('Fix the hinge')
  expect(worker?.prompt).not.toMatch(/already applied to main|Rewrite the frame/)
})

test('an edit of the card reaches every agent that starts after it', async () => {
  const repo = makeRepo()
  const edited = join(makeFolder(), 'edited')
  // The first worker is held until the card has been edited, and the first review asks for
  // changes. This gives agents on both sides of the edit, and a second worker among them.
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ run: 'echo shed > shed' }, { until: edited }] },
      { when: { role: 'reviewer' }, times: 1, reply: { verdict: 'changes', summary: 'No fence', comments: ['Fence'] } },
    ],
  })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Paint', description: 'Paint the shed' })
  await tasks.start(id)
  // Two runs mean that the orchestrator and the worker have begun, both with the old text.
  await vi.waitUntil(() => core.played(repo.path).length === 2, PATIENCE)
  await tasks.update(id, { description: 'Paint the shed and the fence' })
  writeFileSync(edited, '')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const told = core.played(repo.path).map(({ role, prompt }) => [role, prompt.includes('and the fence')])
  // The worker that was running during the edit is not told, but the reviewer after it already
  // judges by the new text, and so does the second round.
  expect(told).toEqual([
    ['orchestrator', false],
    ['worker', false],
    ['reviewer', true],
    ['worker', true],
    ['reviewer', true],
  ])
})
