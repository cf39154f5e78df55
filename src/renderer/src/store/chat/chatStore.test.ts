/*
 * Drives the chat store against a core made of proxies: a request stays open until the test
 * settles it, and an event comes when the test announces it. The tests thereby fix the order in
 * which answers and events meet, on which the results depend. Several of them connect through
 * `load`, start a request without awaiting it, and read the project's state between the steps. The
 * last one needs no store and checks the view-state binding with a hand-made page.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createListeners } from '../../../../shared/listeners.ts'
import type {
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatSchedule,
  ChatSnapshot,
} from '../../../../shared/types.ts'
import { inBackground } from '../../lib/inBackground.ts'
import type { ChatApi } from './chats.ts'
import { createChatStore } from './chatStore.ts'
import { EMPTY_CHAT } from './state.ts'
import { bindChatViewState } from './viewState.ts'

const P = 'ferry'

const conversation = (id: string, updatedAt = 0): ChatConversation => ({
  id,
  projectId: P,
  title: '',
  createdAt: 0,
  updatedAt,
  messageCount: 0,
  revision: 0,
})
const message = (id: string, conversationId: string, more: Partial<ChatMessage> = {}): ChatMessage =>
  ({ id, projectId: P, conversationId, sequence: 1, status: 'completed', revision: 0, ...more }) as ChatMessage
const approval = (id: string, conversationId: string | null, more: Partial<ChatApproval> = {}): ChatApproval =>
  ({
    id,
    projectId: P,
    conversationId,
    messageId: 'm',
    status: 'pending',
    createdAt: 0,
    revision: 0,
    ...more,
  }) as ChatApproval
/**
 * The conversation on show is that of the first message, or else the first one listed: with `a`
 * and `b` listed and no messages it is `a`, and with nothing listed it is null. Without `running`,
 * no turn is active.
 */
const snapshot = (
  conversations: readonly ChatConversation[],
  messages: readonly ChatMessage[] = [],
  running?: ChatMessage,
): ChatSnapshot => ({
  conversationId: messages[0]?.conversationId ?? conversations[0]?.id ?? null,
  conversations,
  messages,
  activeMessageId: running?.id ?? null,
  activeConversationId: running?.conversationId ?? null,
})

/** A store whose core answers when the test says so, and announces what the test tells. */
function openStore() {
  // Open requests in the order in which they were made. An entry leaves only when `answer` settles
  // it, so `waiting` tells what was sent and is still unanswered.
  const asked: { readonly request: string; readonly given: readonly unknown[]; settle: (answer: unknown) => void }[] =
    []
  const listeners = new Map<string, ReturnType<typeof createListeners<unknown>>>()
  const listenersOf = (event: string) => {
    // Made at first use by either side, so that subscribing and announcing reach the same
    // listeners whichever comes first.
    const known = listeners.get(event) ?? createListeners<unknown>((error) => expect.fail(String(error)))
    listeners.set(event, known)
    return known
  }
  const chat = new Proxy(
    {},
    {
      // Whatever name is read becomes a request that records its arguments, so no request needs a
      // stub of its own.
      get:
        (_, request: string) =>
        (...given: unknown[]) =>
          new Promise((resolve, reject) => {
            // An `Error` given as the answer makes the request fail; anything else is its result.
            const settle = (answer: unknown): void => (answer instanceof Error ? reject(answer) : resolve(answer))
            asked.push({ request, given, settle })
          }),
    },
  )
  const on = new Proxy({}, { get: (_, event: string) => listenersOf(event).subscribe })
  const store = createChatStore({ chat, on } as ChatApi)
  /** Answers the oldest request of this name. */
  const answer = async (request: string, with_: unknown): Promise<void> => {
    const at = asked.findIndex((one) => one.request === request)
    expect(at, `nobody has asked for ${request}`).not.toBe(-1)
    asked.splice(at, 1)[0]!.settle(with_)
    // A timer fires only after the promise callbacks that are due, so the store has dealt with the
    // answer, and may have asked its next question, before the test goes on.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return {
    store,
    answer,
    waiting: () => asked.map(({ request, given }) => [request, ...given]),
    announce: (event: string, payload: unknown) => listenersOf(event).notify(payload),
    state: () => store.store.getState().projects[P] ?? EMPTY_CHAT,
    /** Connected, with everything loaded. */
    load: async (history: ChatSnapshot, approvals: readonly ChatApproval[] = []) => {
      // The order of the answers is free only as far as the requests exist: `answer` fails for a
      // name that nobody has asked for yet. The connection ends with the test.
      onTestFinished(store.connect(P))
      await answer('history', history)
      await answer('schedules', [])
      await answer('approvals', approvals)
    },
  }
}

// The text is "Where is the key?" when it is sent and "Where is the key? And the" when the answer
// comes. The sent beginning is taken off, and "And the" becomes the draft of `a`.
test('what is written while a message is on its way stays, and moves along into the conversation that it starts', async () => {
  const { store, load, announce, answer, state } = openStore()
  await load(snapshot([]))
  store.draft(P, 'Where is the key?')
  const sent = store.send(P)
  // Resolves although the core has answered nothing: a send that is under way turns the second one
  // away.
  expect(await store.send(P)).toBe(false)
  store.draft(P, 'Where is the key? And the')
  const [question, reply] = [message('m1', 'a'), message('m2', 'a', { sequence: 2, status: 'running' })]
  // These events overtake the answer to `send`. Until it comes, no conversation is shown and the
  // text stays whole.
  announce('chatConversationChanged', conversation('a'))
  announce('chatChanged', question)
  expect(state()).toMatchObject({ activeConversationId: null, draft: 'Where is the key? And the' })
  await answer('send', snapshot([conversation('a')], [question, reply], reply))
  expect(await sent).toBe(true)
  expect(state()).toMatchObject({
    activeConversationId: 'a',
    messages: [question, reply],
    activeMessageId: 'm2',
    draft: 'And the',
    drafts: { a: 'And the' },
    sending: false,
  })
})

test('what is written before the chat is there goes on in the conversation that it shows', async () => {
  const { store, load, state } = openStore()
  store.draft(P, 'Where is the key?')
  await load(snapshot([conversation('a')]))
  expect(state()).toMatchObject({ activeConversationId: 'a', draft: 'Where is the key?', drafts: { a: state().draft } })
})

// Nothing is being sent here, so the announced conversation is shown at once and takes the text
// along. In the first test `sending` holds that back.
test('what is written in an empty chat goes on in the first conversation, whoever begins it', async () => {
  const { store, load, announce, state } = openStore()
  await load(snapshot([]))
  store.draft(P, 'Where is')
  announce('chatConversationChanged', conversation('a'))
  announce('chatChanged', message('m1', 'a'))
  expect(state()).toMatchObject({ activeConversationId: 'a', draft: 'Where is', drafts: { a: 'Where is' } })
})

test('a message that is refused stays in the composer, and each conversation keeps its own text', async () => {
  const { store, load, answer, state } = openStore()
  await load(snapshot([conversation('a', 1), conversation('b')]))
  store.draft(P, 'for a')
  const sent = store.send(P)
  // The refusal arrives while `b` is on show. Its error is seen there, but the text written for
  // `a` must not turn up in the composer of `b`.
  inBackground(store.selectConversation(P, 'b'))
  await answer('send', new Error('Another reply is running.'))
  expect(await sent).toBe(false)
  expect(state()).toMatchObject({ error: 'Another reply is running.', activeConversationId: 'b', draft: '' })
  await answer('history', snapshot([conversation('b')]))
  // The draft is read before this request for history has an answer, so it has to come from the
  // store's own copy.
  inBackground(store.selectConversation(P, 'a'))
  expect(state().draft).toBe('for a')
})

test('a list that could not be loaded holds nothing back, and can be had later', async () => {
  const { store, answer, announce, state } = openStore()
  onTestFinished(store.connect(P))
  await answer('history', snapshot([conversation('a')]))
  // Announced while both lists are still awaited. The failed requests must not take away what the
  // events have brought.
  announce('chatApprovalChanged', approval('early', 'a'))
  announce('chatScheduleChanged', { id: 's1', projectId: P, createdAt: 0, revision: 0 } as ChatSchedule)
  await answer('approvals', new Error('No approvals'))
  await answer('schedules', new Error('No schedules'))
  announce('chatApprovalChanged', approval('late', 'a'))
  expect(state()).toMatchObject({
    approvals: [{ id: 'early' }, { id: 'late' }],
    schedules: [{ id: 's1' }],
    approvalsError: 'No approvals',
    schedulesError: 'No schedules',
    approvalsSyncedEpoch: 0,
  })
  // The answer holds only `all`, yet `early` and `late` stay, since a list is merged into what is
  // known: three in the end. The synced epoch goes from 0 to 1, that of the only connection.
  inBackground(store.refreshApprovals(P))
  await answer('approvals', [approval('all', 'a')])
  expect(state()).toMatchObject({ approvalsError: null, approvalsSyncedEpoch: 1, approvals: { length: 3 } })
})

test('a decision whose fate is unknown is not sent again before the approval was looked at', async () => {
  const { store, load, answer, waiting, announce, state } = openStore()
  await load(snapshot([conversation('a')]), [approval('x', 'a'), approval('y', 'a')])
  const decide = (id: string): void => inBackground(store.approve(P, id, { secret: 'token' }))
  // The second call finds the lock that the first has set before its request was answered, so only
  // one `approve` goes out.
  decide('x')
  decide('x')
  expect(waiting()).toEqual([['approve', 'x', { secret: 'token' }]])
  await answer('approve', new Error('The line is dead'))
  // The failed decision may have been taken all the same. Its lock is now uncertain and stops a
  // rejection as well as another approval.
  decide('x')
  inBackground(store.reject(P, 'x'))
  expect(waiting()).toEqual([])
  expect(state().approvalActions).toEqual({
    x: { kind: 'approve', submitting: false, uncertain: true, error: 'The line is dead' },
  })
  // The input goes out with the request and must not stay behind in the lock or anywhere else in
  // the state.
  expect(JSON.stringify(store.store.getState())).not.toContain('token')

  // Naming the approval releases its lock once the list has come, so the next `decide` sends a
  // request again.
  inBackground(store.refreshApprovals(P, 'x'))
  await answer('approvals', [approval('x', 'a'), approval('y', 'a')])
  expect(state().approvalActions).toEqual({})
  decide('x')
  await answer('approve', new Error('Dead again'))
  // The other way out of an uncertain lock: news that the approval is decided removes it without a
  // refresh.
  announce('chatApprovalChanged', approval('x', 'a', { status: 'approved', revision: 1 }))
  expect(state().approvalActions).toEqual({})
})

test('a clicked notice waits for the chat, and a finished request leaves a newer one alone', async () => {
  const { store, answer, announce, waiting, state } = openStore()
  const navigate = vi.fn()
  onTestFinished(store.bindOpenChat(navigate))
  // The chat is not connected yet. The view is sent to the project at once, while the conversation
  // waits and is named in the first request for history.
  announce('openChat', { projectId: P, conversationId: 'b', approvalId: 'x' })
  expect(navigate).toHaveBeenCalledWith(P)
  expect(store.store.getState().focusApproval).toEqual({
    projectId: P,
    approvalId: 'x',
    conversationId: 'b',
    nonce: 1,
  })
  onTestFinished(store.connect(P))
  expect(waiting()[0]).toEqual(['history', P, 'b'])
  // `b` cannot be had, so history is asked for a second time. The chat then shows `a`, and the
  // first failure leaves no error behind.
  await answer('history', new Error('Conversation not found.'))
  await answer('history', snapshot([conversation('a')]))
  expect(state()).toMatchObject({ activeConversationId: 'a', error: null })

  store.focusApproval(P, 'y')
  // The nonce tells the requests apart: 1 belongs to the earlier one, so the focus on `y`, which
  // has 2, stays until 2 is cleared.
  store.clearFocusApproval(1)
  expect(store.store.getState().focusApproval).toMatchObject({ approvalId: 'y', nonce: 2 })
  store.clearFocusApproval(2)
  expect(store.store.getState().focusApproval).toBeNull()
})

test('a view that follows only the running turn changes nothing of what the chat shows', async () => {
  const { store, answer, announce, state } = openStore()
  const onSettled = vi.fn()
  const running = message('m1', 'a', { status: 'running' })
  store.draft(P, 'unsent')
  const end = store.connectTurnStatus(P, onSettled)
  announce('chatChanged', running)
  await answer('history', snapshot([conversation('a')], [running], running))
  // Called after the history has come, though the turn is still running: it tells that the state
  // of the turn is known, not that the turn is over.
  expect(onSettled).toHaveBeenCalledOnce()
  expect(state()).toMatchObject({
    activeMessageId: 'm1',
    runningConversationId: 'a',
    activeConversationId: null,
    draft: 'unsent',
    loading: true,
    loaded: false,
    connectEpoch: 0,
  })
  // The higher revision ends the turn by the event alone, with no further answer from the core.
  announce('chatChanged', { ...running, status: 'completed', revision: 1 })
  expect(state().activeMessageId).toBeNull()
  end()
  // The view has let go, so a new running message no longer changes the turn.
  announce('chatChanged', message('m2', 'a', { status: 'running' }))
  expect(state().activeMessageId).toBeNull()
})

test('schedules are changed one at a time, and run in the conversation on show', async () => {
  const { store, load, answer, waiting, state } = openStore()
  await load(snapshot([conversation('a')]))
  const schedule = { id: 's1', projectId: P, createdAt: 0, revision: 0, status: 'active' } as ChatSchedule
  const pausing = store.updateSchedule(P, 's1', { status: 'paused' })
  // The mark is there as soon as the call is made, and it is what makes the next change fail
  // before it reaches the core.
  expect(state().pendingScheduleIds).toEqual({ s1: 'toggle' })
  await expect(store.updateSchedule(P, 's1', { title: 'Night' })).rejects.toThrow(
    'Schedule update is already in progress.',
  )
  // Resolves without an answer, so no removal was sent: the change under way keeps its place.
  await store.removeSchedule(P, 's1')
  await answer('updateSchedule', { ...schedule, status: 'paused', revision: 1 })
  expect((await pausing).status).toBe('paused')

  // The expectation is attached before the answer is given, so that the rejection finds a handler
  // when it comes.
  const refused = expect(store.runScheduleNow(P, 's1')).rejects.toThrow('Another reply is running.')
  expect(waiting()).toEqual([['runScheduleNow', 's1', 'a']])
  await answer('runScheduleNow', new Error('Another reply is running.'))
  await refused
  // A failed run releases the schedule and leaves its error in the chat, besides rejecting for the
  // caller.
  expect(state()).toMatchObject({ pendingScheduleIds: {}, error: 'Another reply is running.' })
})

test('the core hears of a chat only while the user looks at it', () => {
  const reports: (string | null)[] = []
  const page = { visible: true, focused: true }
  const listeners = createListeners((error) => expect.fail(String(error)))
  // Focus and blur share one set of listeners, so one `notify` reaches both subscriptions. After
  // the first report of `P`, that gives null twice.
  const { dispose } = bindChatViewState(
    (id) => reports.push(id),
    () => P,
    {
      isVisible: () => page.visible,
      hasFocus: () => page.focused,
      onFocus: listeners.subscribe,
      onBlur: listeners.subscribe,
      onVisibilityChange: () => () => undefined,
    },
  )
  page.focused = false
  listeners.notify()
  expect(reports).toEqual([P, null, null])
  // Both subscriptions have to end here, or the next `notify` would add to the three reports.
  dispose()
  listeners.notify()
  expect(reports).toHaveLength(3)
})
