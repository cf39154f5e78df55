/*
 * Drives the chat store through its own functions and reads the outcome back as messages,
 * published events or raw rows. Nearly every test starts from the project made before it. `say`
 * puts a question with its reply into that project, and the reply stays running until a test
 * closes it, which matters because progress is taken only by a running reply. `eventsOf` collects
 * what is published during a piece of work, and `stored` takes a snapshot of the tables, so a
 * refused step can be shown to have changed nothing.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import type { TaskAttachment } from '../../shared/types.ts'
import { type BusEvent, subscribe } from '../events.ts'
import { getChatAutonomousBudget } from './autonomousTurns.ts'
import { createChatApproval, listChatApprovals, transitionChatApproval } from './chatApprovals.ts'
import {
  clearChatMessages,
  createChatConversation,
  deleteChatConversation,
  listChatConversations,
} from './chatConversations.ts'
import { getChatFailureContext } from './chatFailures.ts'
import {
  addChatAction,
  addChatActivity,
  endChatTurn,
  getChatMessage,
  getChatTurnState,
  listChatMessages,
  markChatTurnUndone,
  recoverStaleChatTurns,
  setChatTurnChanges,
  setChatTurnCheckpoints,
} from './chatMessages.ts'
import {
  createChatSchedule,
  followUpsTo,
  getChatSchedule,
  openChatSchedules,
  reserveAutonomousChatTurn,
  updateChatSchedule,
} from './chatSchedules.ts'
import { type ChatTurnMeta, completeChatTurn, recordChatTurn } from './chatTurns.ts'
import { getDb, sql, transaction } from './open.ts'
import { listTasks } from './tasks.ts'

useDatabase()

const agent = { provider: 'claude', model: 'm' } as const
const file = (name: string): TaskAttachment => ({
  id: name,
  name,
  path: `/${name}`,
  mimeType: 'text/plain',
  size: 1,
  createdAt: 1,
})

let projectId = ''
beforeEach(() => {
  projectId = newProject().id
})

/**
 * Gives the pair of user message and reply, hence the `[, { id }]` in tests that need just the
 * reply. It reads `projectId` when called, so each test writes to its own project.
 */
const say = (content: string, meta?: ChatTurnMeta, attachments?: readonly TaskAttachment[]) =>
  recordChatTurn(projectId, content, agent, meta, attachments)

/**
 * The work has to be synchronous and deal with its own errors: the subscription ends only after it
 * returns. That is why a test that expects an error puts `toThrow` inside the work.
 */
function eventsOf(work: () => void): readonly BusEvent[] {
  const seen: BusEvent[] = []
  const end = subscribe((event) => seen.push(event))
  work()
  end()
  return seen
}

// 80 characters stay whole. The third text has 78 + 1 + 3 = 82, and its title loses the space
// before the ellipsis too. The fourth also has 82 UTF-16 units, two for each emoji, and is cut
// before the first emoji instead of through it. Without text, the name of a single attachment or
// the number of several takes its place.
test.each([
  ['Fix  the\nlogin', [], 'Fix the login'],
  ['a'.repeat(80), [], 'a'.repeat(80)],
  [`${'a'.repeat(78)} bcd`, [], `${'a'.repeat(78)}…`],
  [`${'a'.repeat(78)}😀😀`, [], `${'a'.repeat(78)}…`],
  [' ', [file('my  plan.md')], 'my plan.md'],
  ['', [file('a'), file('b')], '2 attachments'],
])('a conversation is named after its first message: %s', (content, attachments, title) => {
  say(content, {}, attachments)
  // The second message must not rename the conversation; it just adds two more messages to the
  // same one.
  say('Second')
  const [conversation] = listChatConversations(projectId)
  expect(conversation).toMatchObject({ title, messageCount: 4, revision: 1 })
  expect(listChatMessages(projectId, conversation!.id).map(({ sequence, role }) => [sequence, role])).toEqual([
    [1, 'user'],
    [2, 'assistant'],
    [3, 'user'],
    [4, 'assistant'],
  ])
})

test('a turn goes to its own conversation, and without it only those of the chat itself find another', () => {
  const mine = createChatConversation(projectId, ' My   topic ')
  const [gone] = say('x', { conversationId: createChatConversation(projectId).id })
  deleteChatConversation(projectId, gone.conversationId)
  // A turn of the user fails when its conversation is gone, so that the message doesn't turn up in
  // a topic the user didn't choose.
  expect(() => say('x', { conversationId: gone.conversationId })).toThrow('Conversation not found.')
  expect(() => say('x', { source: 'schedule' })).toThrow('Autonomous turns require a stable trigger key')
  // The same missing conversation is no obstacle to a scheduled turn, which moves to the one the
  // project still has.
  const [late] = say('x', { conversationId: gone.conversationId, source: 'schedule', triggerKey: 'k' })
  expect(late.conversationId).toBe(mine.id)
  // Two messages, those of the scheduled turn: the refused calls have left none here. The given
  // title stays, as the conversation already had a name.
  expect(listChatConversations(projectId)).toMatchObject([{ title: 'My topic', messageCount: 2 }])
  expect(listChatConversations(newProject('/other').id)).toEqual([])
})

test('a reply collects progress while it runs and is closed once, together with its tasks', () => {
  const [, { id }] = say('Do it')
  for (let i = 0; i <= 100; i++) addChatActivity(id, { kind: 'tool', text: `step ${i}`, ts: i })
  const acted = addChatAction(id, { ts: 1, tool: 'create', ok: true, summary: 'x'.repeat(600) })
  // Steps 0 to 100 are 101 entries and 100 are kept, so step 0 has dropped out. The revision
  // counts every write: 101 activities and one action make 102.
  expect(acted).toMatchObject({ revision: 102, activity: { length: 100, 0: { text: 'step 1' } } })
  expect(acted!.actions).toEqual([{ ts: 1, tool: 'create', ok: true, summary: 'x'.repeat(500) }])

  // Silences the error that the failed copy below logs, and lets the test count it.
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const requests = ['with files', 'without', 'broken'].map((title) => ({ title, description: '' }))
  const events = eventsOf(() =>
    completeChatTurn(id, 'Done', requests, ({ title }) => {
      // A failed copy must not cost the task: it is still created and published, and the failure
      // becomes the last activity of the reply.
      if (title === 'broken') throw new Error('disk full')
      return title === 'without' ? [] : [file('a')]
    }),
  )
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
  expect(events).toMatchObject([
    { type: 'taskChanged', payload: { title: 'with files', attachments: [{ id: 'a' }] } },
    { type: 'taskChanged', payload: { title: 'without' } },
    { type: 'taskChanged', payload: { title: 'broken' } },
  ])
  const done = getChatMessage(id)!
  expect(done).toMatchObject({ status: 'completed', content: 'Done', createdTaskIds: { length: 3 } })
  expect(done.activity.at(-1)).toMatchObject({
    kind: 'error',
    text: 'Could not copy attachments to task "broken": disk full',
  })

  // Whatever comes after the end is refused. Comparing the whole message with `done` covers its
  // revision and times as well, and three tasks in the list show that the repeated requests
  // created none.
  expect(completeChatTurn(id, 'Again', requests)).toBeUndefined()
  expect(endChatTurn(id, 'failed', 'late')).toBeUndefined()
  expect(addChatActivity(id, { kind: 'tool', text: 'late', ts: 0 })).toBeUndefined()
  expect(getChatMessage(id)).toEqual(done)
  expect(listTasks(projectId)).toHaveLength(3)

  const [, cut] = say('And this')
  // Does what a restart would do. Of the two replies in this conversation just the second is still
  // running, so it is the one to be interrupted.
  recoverStaleChatTurns()
  expect(getChatMessage(cut.id)).toMatchObject({
    status: 'interrupted',
    error: 'Interrupted: the app closed before this reply finished.',
    revision: 1,
  })
})

test('a turn can be undone while all its checkpoints last, and once', () => {
  const [, { id }] = say('Change files')
  // 50 more than the 200 a message shows. The message is shortened and says so, while the state
  // that Undo reads keeps all 250.
  const changes = Array.from({ length: 250 }, (_, i) => ({ repo: '.', path: `f${i}`, status: 'added' }) as const)
  // `ref` is a field the store knows nothing of; it has to come back unchanged. Both expire a
  // minute from now, so the turn starts out undoable.
  const checkpoints = ['a', 'b'].map((name) => ({ id: name, expiresAt: Date.now() + 60_000, ref: name }))
  expect(setChatTurnChanges(id, changes, checkpoints)).toMatchObject({
    changes: { length: 200 },
    changesTruncated: true,
    undoable: true,
  })
  expect(getChatTurnState(id)).toEqual({ changes, checkpoints, undoneAt: null })
  // The checkpoint left out is not dropped but moved behind the kept one with an expiry of 0. One
  // expired checkpoint is enough to rule out Undo.
  expect(setChatTurnCheckpoints(id, [checkpoints[1]!])).toMatchObject({ undoable: false })
  expect(getChatTurnState(id)!.checkpoints).toEqual([checkpoints[1], { ...checkpoints[0], expiresAt: 0 }])
  // Brings both checkpoints back, so that it is the mark below, not an expired checkpoint, that
  // ends Undo.
  setChatTurnChanges(id, changes, checkpoints)
  expect(markChatTurnUndone(id, 5)).toMatchObject({ undoneAt: 5, undoable: false })
  expect(markChatTurnUndone(id, 6)).toBeUndefined()
})

test('clearing and deleting a conversation give back its files and leave its schedules', () => {
  const [{ conversationId }, reply] = say('x', {}, [file('a')])
  const approval = { projectId, messageId: reply.id, title: '', reason: '', action: { kind: 'push' }, fingerprint: 'f' }
  createChatApproval({ ...approval, preview: '' })
  const spec = { kind: 'once', at: 1 } as const
  const schedule = createChatSchedule({ projectId, title: '', prompt: '', spec, parentMessageId: reply.id })
  expect(schedule.conversationId).toBe(conversationId)
  expect(listChatApprovals(projectId)).toMatchObject([{ conversationId }])
  expect(clearChatMessages(projectId, conversationId)).toMatchObject({
    conversation: { title: '', messageCount: 0 },
    removedAttachments: [{ id: 'a' }],
  })
  // An approval finds its conversation through the message that asked for it. With the message
  // gone the approval remains, but without a conversation.
  expect(listChatApprovals(projectId)).toMatchObject([{ conversationId: null }])
  expect(deleteChatConversation(newProject('/other').id, conversationId).deleted).toBe(false)
  // No attachments this time, since clearing has already handed them over.
  expect(deleteChatConversation(projectId, conversationId)).toEqual({ deleted: true, removedAttachments: [] })
  // Losing its conversation doesn't raise the schedule's revision, so whoever holds revision 0 is
  // still up to date.
  expect(getChatSchedule(schedule.id)).toMatchObject({ conversationId: null, revision: 0 })
})

const HOUR = 3_600_000
const NOW = 1_900_000_000_000

/** Turns of before, as [source, age, task]. */
type Past = readonly (readonly ['schedule' | 'watch', number, string?])[]

// Each row gives the earlier turns, what differs from the default scheduled turn, and whether one
// more is accepted. The edges are exact: a turn aged a day less 1 ms counts, one aged a full day
// doesn't, so 49 + 1 old leaves room for a 50th. The turns for a task are two hours old, past the
// hourly limit, so that the limit per task decides. An occasion is remembered even after 90 days.
test.each<[string, Past, ChatTurnMeta, boolean]>([
  ['50 in a day are enough', Array(50).fill(['schedule', 24 * HOUR - 1]), {}, false],
  [
    'a turn of exactly a day ago no longer counts',
    [...Array(49).fill(['schedule', 0]), ['schedule', 24 * HOUR]],
    {},
    true,
  ],
  ['6 watch turns in an hour are enough', Array(6).fill(['watch', HOUR - 1]), { source: 'watch' }, false],
  ['a watch turn of exactly an hour ago no longer counts', Array(6).fill(['watch', HOUR]), { source: 'watch' }, true],
  ['watch turns do not hold up a schedule', Array(6).fill(['watch', 0]), {}, true],
  ['3 watch turns for a task are enough', Array(3).fill(['watch', 2 * HOUR, 't']), { source: 'watch' }, false],
  ['another task has its own three', Array(3).fill(['watch', 2 * HOUR, 'other']), { source: 'watch' }, true],
  ['an occasion has one turn', [['schedule', 90 * 24 * HOUR]], { triggerKey: 'past 0' }, false],
  ['a failure has one watch turn', [], { source: 'watch', watchFailureKey: 'known' }, false],
  ['a new failure has its turn', [], { source: 'watch', watchFailureKey: 'new' }, true],
])('autonomous turns: %s', (_name, past, meta, accepted) => {
  // The clock stands still, so `NOW - age` hits the limits to the millisecond. Timers stay real.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] })
  try {
    // The user's own turn takes nothing from the budget: beside 49 recent runs there is still room
    // for one.
    say('x')
    // Numbered keys keep the runs apart; `past 0` is the one that a row above asks for again.
    past.forEach(([source, age, task], i) =>
      sql('INSERT INTO chat_autonomous_runs VALUES (?, ?, ?, ?, ?, ?, ?)').run(
        `${i}`,
        projectId,
        'm',
        source,
        `past ${i}`,
        JSON.stringify(task ? [task] : []),
        NOW - age,
      ),
    )
    // Marks the failure `known` as answered in this project; `new` has no such mark.
    sql("INSERT INTO app_settings VALUES ('chat:watchFailure:' || ? || ':known', '1')").run(projectId)
    const spec = { kind: 'interval', everyMinutes: 5 } as const
    const { id: scheduleId, revision } = createChatSchedule({ projectId, title: '', prompt: '', spec })
    // Taken once the history and the schedule are in place, so any difference comes from the
    // reservation.
    const before = stored()
    const turn = reserveAutonomousChatTurn(
      projectId,
      'again',
      agent,
      { source: 'schedule', triggerKey: 'now', triggerTaskIds: ['t', 't'], scheduleId, ...meta },
      { revision, patch: { nextRunAt: 7 } },
    )
    expect(turn !== undefined).toBe(accepted)
    // A refusal must also leave the schedule alone, including the `nextRunAt` it was given.
    if (!turn) {
      expect(stored()).toBe(before)
      return
    }
    // The patch and the link to the new reply arrive as one change, hence revision 1.
    expect(getChatSchedule(scheduleId)).toMatchObject({
      nextRunAt: 7,
      revision: 1,
      lastMessageId: turn[1].id,
      lastStatus: 'running',
    })
    expect(getChatFailureContext(turn[1].id)).toEqual(meta.watchFailureKey ? ['new'] : [])
    // `t` was named twice as a trigger but counts once, and just for watch turns.
    expect(getChatAutonomousBudget(projectId).watchTaskTurns.get('t')).toBe(meta.source === 'watch' ? 1 : undefined)
  } finally {
    // Runs after a failed expectation and the early return too; otherwise later tests would
    // inherit the frozen clock.
    vi.useRealTimers()
  }
})

/**
 * Text instead of rows, so that two snapshots can be compared with `toBe`.
 */
function stored(): string {
  const tables = ['chat_conversations', 'chat_messages', 'chat_schedules', 'chat_autonomous_runs', 'app_settings']
  return JSON.stringify(tables.map((name) => getDb().prepare(`SELECT * FROM ${name}`).all()))
}

test('what can still run is found apart, and a follow-up that is over beside what it followed', () => {
  const spec = { kind: 'once', at: 1 } as const
  const add = (input: Partial<Parameters<typeof createChatSchedule>[0]>): string =>
    createChatSchedule({ projectId, title: '', prompt: '', spec, ...input }).id
  const [followUp, finished] = [{ purpose: 'follow_up' }, { status: 'finished' }] as const
  // Neither open nor a follow-up, so it must appear in none of the lists below.
  add(finished)
  const paused = add({ ...followUp, status: 'paused', approvalId: 'a' })
  const over = add({ ...followUp, ...finished, approvalId: 'a' })
  const settled = add({ ...followUp, ...finished, spec: { kind: 'onTaskSettled', taskId: 't', startedAt: 1 } })
  const ids = (schedules: readonly { readonly id: string }[]): readonly string[] => schedules.map(({ id }) => id)
  // A paused schedule still counts as open. Follow-ups are found whatever their status, by the
  // approval they name or by the task in their spec.
  expect(ids(openChatSchedules(projectId))).toEqual([paused])
  expect(ids(followUpsTo(projectId, 'a'))).toEqual([paused, over])
  expect(ids(followUpsTo(projectId, 't'))).toEqual([settled])
})

test('a schedule that was changed meanwhile does not start a turn', () => {
  const spec = { kind: 'once', at: 1 } as const
  const { id: scheduleId } = createChatSchedule({ projectId, title: '', prompt: '', spec })
  // Comes after the caller has seen revision 0, which it still names when it asks for the turn.
  updateChatSchedule(scheduleId, { status: 'paused' })
  const meta = { source: 'schedule', triggerKey: 'k', scheduleId } as const
  const before = stored()
  const events = eventsOf(() =>
    expect(reserveAutonomousChatTurn(projectId, 'x', agent, meta, { revision: 0, patch: {} })).toBeUndefined(),
  )
  expect([events, stored()]).toEqual([[], before])
})

test('an approval takes each step once and always shows its whole command', () => {
  const ask = (command: string, preview: string) =>
    createChatApproval({
      projectId,
      messageId: 'm',
      title: '',
      reason: '',
      action: { kind: 'command', command },
      preview,
      fingerprint: 'secret',
    })
  const approval = ask('rm x', 'Removes a file')
  // The preview didn't contain `rm x`, so the command was put in front. There is no message `m`,
  // hence no conversation.
  expect(approval).toMatchObject({ preview: 'rm x\nRemoves a file', status: 'pending', conversationId: null })
  expect(approval).not.toHaveProperty('fingerprint')
  // Both previews already show every line of the command, even behind marks, so nothing is added.
  // Empty lines count as shown.
  for (const [command, shown] of [
    ['rm x', 'run rm x'],
    ['rm x\n\n\nrm y', '│ rm x\n⋮ 2 empty lines\n│ rm y'],
  ] as const) {
    expect(ask(command, shown).preview).toBe(shown)
  }
  // The preview does hold `ls`, but past the 20,000 characters that are kept. The check looks at
  // the shortened text, so the command goes in front.
  expect(ask('ls', `${'a'.repeat(20_000)}ls`).preview).toMatch(/^ls\na+$/)
  // One character over the limit is refused, because a shortened command would hide part of what
  // is agreed to.
  expect(() => ask('x'.repeat(20_001), '')).toThrow('Approved command exceeds preview limit')

  const { id } = approval
  const step = () => transitionChatApproval(id, 'pending', 'approved', { decidedAt: 5 })
  const events = eventsOf(() => {
    expect(step()).toMatchObject({ status: 'approved', decidedAt: 5, revision: 1 })
    expect(step()).toBeUndefined()
  })
  expect(events).toMatchObject([{ type: 'chatApprovalChanged', payload: { status: 'approved' } }])
  // 1 + 35,000 × 2 = 70,001 bytes exceed the 65,536 allowed. The end is kept, which is 32,768
  // letters of two bytes, and the `x` at the start is lost.
  const { result } = transitionChatApproval(id, 'approved', 'failed', { result: `x${'é'.repeat(35_000)}` })!
  expect(result).toBe('é'.repeat(32_768))
  // Null clears the result. `finishedAt` is still null because a transition writes no times of its
  // own, just those in its patch.
  expect(transitionChatApproval(id, 'failed', 'stale', { result: null })).toMatchObject({
    result: null,
    finishedAt: null,
  })

  // The approval is announced inside the transaction, yet subscribers must hear nothing of one
  // that was rolled back.
  const rolledBack = eventsOf(() =>
    expect(() =>
      transaction(() => {
        ask('ls', '')
        throw new Error('refused')
      }),
    ).toThrow('refused'),
  )
  expect(rolledBack).toEqual([])
})
