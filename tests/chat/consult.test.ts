/*
 * Sends chat messages to one core that all these tests share, scripts what the agents answer with
 * core.agents.play, and checks the messages, tasks and files that come of it. Each test makes a
 * project of its own, so histories and locks stay apart. chat.send resolves while the reply is
 * still open, so a test first waits with replyTo, whenMessage or chatsEnded and then looks at the
 * outcome.
 */
import { existsSync, readFileSync } from 'node:fs'
import { afterAll, expect, test, vi } from 'vitest'
import { withChatProjectLock } from '../../src/main/chat/turns/projectLock.ts'
import { cancelChat, chatsEnded } from '../../src/main/chat/turns/service.ts'
import { configureChatRuntime } from '../../src/main/chat/turns/runtime.ts'
import { operationContext } from '../../src/main/base/operationContext.ts'
import { createTask, listTasks } from '../../src/main/db/tasks.ts'
import { subscribe } from '../../src/main/events.ts'
import { chat } from '../../src/main/services/chat.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Project } from '../../src/shared/types.ts'
import { replyTo, whenMessage } from '../support/chat.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)

const newProject = (): Project => core.project(makeRepo().path)
const upload = (name: string, text: string) => ({ name, mimeType: '', data: new TextEncoder().encode(text) })

test('a message with files becomes a reply and tasks that have the files, too', async () => {
  const project = newProject()
  const tasks = ['One', 'Two'].map((title) => ({ title, description: `Do ${title}.` }))
  // The blanks around the reply, and those around the message below, must be gone from what is
  // stored.
  core.agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: ' Both are on the board. ', tasks } }] })
  const told: string[] = []
  const unsubscribe = subscribe(({ type, payload }) => {
    if (type === 'chatChanged') told.push(`${payload.role} ${payload.status}`)
    else if (type === 'chatConversationChanged') told.push(payload.title)
  })
  const files = [upload('a.png', 'A'), upload('b.txt', 'B'), upload('c.md', 'C')]
  const snapshot = await chat.send(project.id, ' Create two tasks ', files)
  // By the time send resolves, three events have been told in this order: the conversation with
  // its title, taken from the trimmed message, then the user's message, then the open reply.
  expect(told).toEqual(['Create two tasks', 'user completed', 'assistant running'])
  // No agent has run yet: send answers before the work begins, and the reply exists as an empty
  // message whose id is the active one.
  expect(core.played(project.path)).toEqual([])
  expect(snapshot.messages.map(({ content }) => content)).toEqual(['Create two tasks', ''])
  expect(snapshot.activeMessageId).toBe(snapshot.messages[1]!.id)

  const reply = await replyTo(snapshot)
  unsubscribe()
  expect(reply).toMatchObject({ status: 'completed', content: 'Both are on the board.' })
  expect(chat.history(project.id)).toMatchObject({ activeMessageId: null, messages: [{}, reply] })

  const created = listTasks(project.id)
  // Both sides are sorted because the order of the ids doesn't matter here, just that the reply
  // names the tasks that were really created.
  expect(created.map(({ id }) => id).toSorted()).toEqual(reply.createdTaskIds.toSorted())
  for (const { column, attachments } of created) {
    expect(column).toBe('backlog')
    // Every task gets all three files in the order they were sent, not a share of them.
    expect(attachments.map(({ path }) => readFileSync(path, 'utf8'))).toEqual(['A', 'B', 'C'])
  }
  const sent = snapshot.messages[0]!.attachments
  const [run] = core.played(project.path)
  expect(run!.prompt).toContain(`- ${sent[0]!.path}`)

  // Clearing the chat deletes the files of its messages. Those of a task must outlive that, so
  // they have to lie at paths of their own.
  chat.clear(project.id)
  expect(sent.map(({ path }) => existsSync(path))).toEqual([false, false, false])
  expect(created[0]!.attachments.every(({ path }) => existsSync(path))).toBe(true)
})

test('of two messages sent at once one is answered', async () => {
  const project = newProject()
  core.agents.play({})
  // One of the two is meant to reject, and allSettled keeps both outcomes where Promise.all would
  // give up at the first rejection.
  const answers = await Promise.allSettled([
    chat.send(project.id, 'First', [upload('a.txt', 'A')]),
    chat.send(project.id, 'Second', [upload('b.txt', 'B')]),
  ])
  const refused = answers.flatMap((answer) => (answer.status === 'rejected' ? [(answer.reason as Error).message] : []))
  // Either message may win. A list with exactly one refusal shows that the other was taken.
  expect(refused).toEqual(['This project already has a running chat. Stop it or wait for the reply.'])
  await chatsEnded()
  expect(core.played(project.path)).toHaveLength(1)
  // One question and its reply. The refused message leaves nothing in the history.
  expect(chat.history(project.id).messages).toHaveLength(2)
})

test('Undo names the task that it has to wait for', async () => {
  const project = newProject()
  // The chat gets the default answer. The second rule has no condition, so it catches the agent of
  // the task and keeps it at work until the task is cancelled.
  core.agents.play({ rules: [{ when: { role: 'chat' } }, { do: [{ hang: true }] }] })
  const { id } = await replyTo(await chat.send(project.id, 'Hello'))
  const task = createTask({ projectId: project.id, title: 'Paint the door', description: 'Red.' })
  await tasks.start(task.id)
  await expect(chat.undoTurn(id)).rejects.toThrow('Agents are at work on "Paint the door".')
  await tasks.cancel(task.id)
  await core.settled(task.id)
  // Once the task has settled, the refusal is a different one, which shows that the task no longer
  // stands in the way: this turn simply changed no files.
  await expect(chat.undoTurn(id)).rejects.toThrow('This turn has no file changes to undo.')
})

test('a reply that is stopped while it waits for its turn never starts an agent', async () => {
  const project = newProject()
  let release = (): void => undefined
  // Holds the project's lock so that the reply has to queue behind it. The executor of the promise
  // hands its resolve to release, which does nothing until the callback has run.
  const held = withChatProjectLock(project.id, () => new Promise<void>((resolve) => (release = resolve)))
  const snapshot = await chat.send(project.id, 'Hello')
  // Lets pending promise work run first, so that release is the real one and the reply has come as
  // far as it can without the lock.
  await new Promise(setImmediate)
  // Two stops in a row, the first with a text of its own. The reply must still end with "Stopped
  // by you."
  cancelChat(project.id, 'another message')
  cancelChat(project.id)
  release()
  await held
  expect(await replyTo(snapshot)).toMatchObject({ status: 'cancelled', error: 'Stopped by you.' })
  expect(core.played(project.path)).toEqual([])
  expect(core.leftovers()).toEqual([])
})

test('a stop ends the agent at work, and the project takes the next message', async () => {
  const project = newProject()
  // The rule counts for one run. The message "Again" therefore meets no hanging agent and gets the
  // default answer "Done."
  core.agents.play({ rules: [{ times: 1, do: [{ say: 'Hm' }, { hang: true }] }] })
  const snapshot = await chat.send(project.id, 'Think')
  // Waits for a sign of the agent in the activity. A stop sent earlier could hit a reply that has
  // no agent yet, which is the case of the test above.
  await whenMessage(snapshot.activeMessageId!, ({ activity }) =>
    activity.some(({ text }) => text === 'Preparing reply…'),
  )
  // clear throws at once instead of returning a promise, hence the function around it.
  expect(() => chat.clear(project.id)).toThrow('Stop the running reply before clearing chat history.')
  chat.cancel(project.id)
  expect(await replyTo(snapshot)).toMatchObject({ status: 'cancelled', error: 'Stopped by you.' })
  expect(await replyTo(await chat.send(project.id, 'Again'))).toMatchObject({ status: 'completed', content: 'Done.' })
})

test('another agent answers when the first one is out of usage', async () => {
  const project = newProject()
  core.agents.play({ rules: [{ when: { tool: 'claude' }, end: 'quota' }] })
  const reply = await replyTo(await chat.send(project.id, 'Hello'))
  expect(reply).toMatchObject({ status: 'completed', content: 'Done.', provider: 'codex', model: 'gpt-6.1-sol' })
  // Comparing the whole filtered list proves that the switch is reported once, with a name on both
  // sides of the sentence.
  expect(reply.activity.filter(({ text }) => text.includes('switching'))).toEqual([
    expect.objectContaining({
      kind: 'progress',
      text: expect.stringMatching(/^\S.* hit its usage limit - switching to \S/),
    }),
  ])
})

// The first answer is plain text. In the second the reply itself is fine, but a task whose title
// is blank spoils the whole answer, so no task is created from it.
test.each([
  ['no object at all', 'The agent returned an invalid chat response. No tasks were created. Please try again.'],
  [
    { reply: 'Done', tasks: [{ title: ' ', description: '' }] },
    'The agent returned an invalid task request. No tasks were created. Please try again.',
  ],
])('an answer that can not be used fails the reply: %j', async (answer, error) => {
  const project = newProject()
  core.agents.play({ rules: [{ when: { role: 'chat' }, reply: answer }] })
  expect(await replyTo(await chat.send(project.id, 'Hello'))).toMatchObject({ status: 'failed', error })
  expect(listTasks(project.id)).toEqual([])
})

test('a turn that is stored but can not go on ends its reply and keeps its files', async () => {
  const project = newProject()
  // Runs inside send by way of the operation context, at a point where both messages are already
  // stored.
  const checkpoint = (): never => {
    throw new Error('Disk full')
  }
  const sent = operationContext.run({ checkpoint }, () => chat.send(project.id, 'Hello', [upload('a.txt', 'A')]))
  await expect(sent).rejects.toThrow('Disk full')
  const { messages, activeMessageId } = chat.history(project.id)
  // The error reaches the caller, but the project must not stay busy: no reply is active, the
  // user's message stands as completed with its file, and the reply is failed.
  expect(activeMessageId).toBeNull()
  expect(messages.map(({ status }) => status)).toEqual(['completed', 'failed'])
  expect(existsSync(messages[0]!.attachments[0]!.path)).toBe(true)
})

test('what stands behind the chat hears of created tasks and of every end', async () => {
  const project = newProject()
  core.agents.play({ rules: [{ reply: { reply: 'Done', tasks: [{ title: 'One', description: '' }] } }] })
  const heard = vi.fn()
  configureChatRuntime({
    settled: ({ status }) => void heard('settled', status),
    watchChatTask: (_message, task) => void heard('task', task),
    clearChatOrigin: () => void heard('origin'),
  })
  const reply = await replyTo(await chat.send(project.id, 'Hello'))
  await chatsEnded()
  // The hooks may be called a little after the chat has ended, so the test waits for the third
  // call.
  await vi.waitUntil(() => heard.mock.calls.length === 3, PATIENCE)
  // The hooks belong to the whole module. They are taken out before the check, so that a failing
  // check doesn't leave them to whatever runs next.
  configureChatRuntime({})
  // The order counts: the created task is handed over first, then its origin is cleared, and the
  // end of the reply is told last.
  expect(heard.mock.calls).toEqual([['task', reply.createdTaskIds[0]], ['origin'], ['settled', 'completed']])
})
