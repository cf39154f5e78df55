/*
 * Calls the assistant's tools directly, without an agent or a window, and checks what they change,
 * count, log and refuse. `beginTurn` records a chat turn and returns a `call` bound to its
 * session, so all calls of one turn share the counters and the permission that `stop` withdraws.
 * The tests then compare the tools' answers with the database. The core's agent hangs, so a
 * started task stays running until the end.
 */
import { afterAll, expect, test } from 'vitest'
import { ASSISTANT_TOOL_LIMITS, type AssistantToolName } from '../../src/shared/assistantTools.ts'
import { withTaskLock } from '../../src/main/base/locks.ts'
import { createAssistantToolActions } from '../../src/main/chat/actions/actions.ts'
import { AssistantToolError, type AssistantToolSession } from '../../src/main/chat/turns/assistantTools.ts'
import { endChatTurn, getChatMessage } from '../../src/main/db/chatMessages.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { createTask, getTask, listTasks } from '../../src/main/db/tasks.ts'
import { isGuardedTaskRunning } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore({ rules: [{ do: [{ hang: true }] }] })
afterAll(core.close)

/** A reply that is being written, and the tools of its agent. */
function beginTurn(folder: string) {
  const project = core.project(folder, { chatMode: 'agent' })
  // A turn is recorded as a pair of messages, and the second one is the reply that the tools
  // belong to.
  const [, reply] = recordChatTurn(project.id, 'Go', project.settings.agents.orchestrator, { mode: 'agent' })
  const shown: string[] = []
  let stopped = false
  const session: AssistantToolSession = {
    projectId: project.id,
    messageId: reply.id,
    mode: 'agent',
    depth: 0,
    counters: new Map(),
    // Reads the flag at each check, so a stop also reaches calls that are already under way.
    authorize() {
      if (stopped) throw new AssistantToolError('revoked', 'Agent turn is no longer authorized')
    },
  }
  const dispatch = createAssistantToolActions({
    // `push` returns the new length, which is at least 1, so each notice counts as delivered.
    notify: (_id, text) => shown.push(text) > 0,
    attachments: [],
    warn: () => undefined,
  })
  const call = (tool: AssistantToolName, input: object = {}): Promise<object> => dispatch(session, tool, input)
  return { project, reply, session, shown, call, stop: () => (stopped = true) }
}

test('a created card starts guarded, and every change stands in the log of the turn', async () => {
  const { project, reply, session, call } = beginTurn(makeRepo().path)
  // With `start` one call does the work of two tools, and the counters below charge both of them.
  const made = await call('create_task', { title: 'Mend it', description: 'Now.', start: true })
  const [task] = listTasks(project.id)
  expect(made).toEqual({ taskId: task!.id, runState: 'running', column: 'in_progress' })
  expect(isGuardedTaskRunning(task!.id)).toBe(true)
  expect([...session.counters]).toEqual([
    ['create_task', 1],
    ['start_task', 1],
  ])
  // The query is in capitals and the title isn't, so the search must ignore case.
  expect(await call('list_tasks', { query: 'MEND' })).toMatchObject({ tasks: [{ title: 'Mend it' }] })
  await expect(call('start_task', { taskId: task!.id })).rejects.toMatchObject({ code: 'busy' })
  // The log has exactly these two entries: creating and starting was one call, the refused start
  // is kept with `ok: false`, and `list_tasks` is absent because it changes nothing.
  expect(getChatMessage(reply.id)!.actions).toMatchObject([
    { tool: 'create_task', ok: true, taskId: task!.id },
    { tool: 'start_task', ok: false, taskId: task!.id },
  ])

  // Refused starts count as well. Creating used one and the refusal above a second, so with a
  // limit of 5 the loop makes three more, for `used` 2, 3 and 4. The next call is the sixth and
  // meets the limit instead of the busy task.
  for (let used = 2; used < ASSISTANT_TOOL_LIMITS.start_task; used += 1) {
    await expect(call('start_task', { taskId: task!.id })).rejects.toMatchObject({ code: 'busy' })
  }
  await expect(call('start_task', { taskId: task!.id })).rejects.toThrow('start_task reached its per-turn limit of 5')
})

test('a call that waits for a task changes nothing once its turn has been stopped', async () => {
  const { project, call, stop } = beginTurn(makeFolder())
  const { id } = createTask({ projectId: project.id, title: 'Mine', description: '' })
  let release = (): void => undefined
  // The promise runs its callback at once, so `release` is the real one before the lock is taken.
  const free = new Promise<void>((resolve) => (release = resolve))
  // Takes the lock before the two calls, which then have to queue behind it.
  const held = withTaskLock(id, () => free)
  const update = call('update_task', { taskId: id, title: 'Theirs' })
  const start = call('start_task', { taskId: id })
  // The expectations are attached before the calls can fail, so no rejection goes unhandled in
  // between.
  const refused = Promise.all(
    [update, start].map((answer) => expect(answer).rejects.toMatchObject({ code: 'revoked' })),
  )
  // The stop comes before the release. A tool that checked its permission only on entry, and not
  // again once it holds the lock, would still make its change.
  stop()
  release()
  await Promise.all([held, refused])
  expect(getTask(id)).toMatchObject({ title: 'Mine', agentGuard: false, runState: 'idle' })
})

test('a call reaches nothing beyond its project and its turn', async () => {
  const { project, reply, call, shown } = beginTurn(makeFolder())
  const other = createTask({ projectId: core.project(makeFolder()).id, title: 'Elsewhere', description: '' })
  const mine = createTask({ projectId: project.id, title: 'Mine', description: '' })
  // The task now runs, which is why steering it is `busy` and applying it is a `conflict` in the
  // table below.
  await tasks.start(mine.id)
  const ask = (action: object): object => ({ title: 'May I?', reason: 'Because.', action })
  const refusals: readonly [AssistantToolName, object, string][] = [
    ['get_task', { taskId: other.id }, 'forbidden'],
    ['get_task', { taskId: mine.id, more: true }, 'invalid_request'],
    ['steer_task', { taskId: mine.id, comment: 'Left' }, 'busy'],
    ['pause_schedule', { scheduleId: 'none' }, 'not_found'],
    ['request_approval', ask({ kind: 'command', command: 'ls', cwd: '/tmp' }), 'forbidden'],
    ['request_approval', ask({ kind: 'repo_push', repo: 'api' }), 'not_found'],
    ['request_approval', ask({ kind: 'task_apply', taskId: mine.id }), 'conflict'],
    ['request_approval', ask({ kind: 'task_remove', taskId: other.id }), 'forbidden'],
  ]
  // The tool's name is passed as the message, so a failure tells which row it was.
  for (const [tool, input, code] of refusals) await expect(call(tool, input), tool).rejects.toMatchObject({ code })

  expect(await call('notify_user', { message: 'Done' })).toEqual({ delivered: true })
  // The second notice of a turn is refused and, as the next line shows, doesn't reach the user.
  await expect(call('notify_user', { message: 'Again' })).rejects.toMatchObject({ code: 'limit' })
  expect(shown).toEqual(['Done'])
  // `stop` isn't called here and `authorize` would still agree, so the refusal must come from the
  // stored state of the reply.
  endChatTurn(reply.id, 'completed', null)
  await expect(call('list_tasks')).rejects.toMatchObject({ code: 'revoked' })
})
