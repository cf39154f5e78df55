/*
 * Plays random scenes between the real chat store and a small simulated core, and expects both to
 * agree once everything has arrived. The core changes its own data at once, but its events and
 * answers travel through one ordered line, and answers may be held back before they enter it. One
 * seeded source drives the steps, the delays and the failures, so a failing seed can be played
 * again. A scene runs its steps, connects if need be, drains the line, retries what failed to
 * load, and then compares the window's state with the core's.
 */
import { expect, test } from 'vitest'
import { createListeners } from '../../../../shared/listeners.ts'
import type {
  ApprovalStatus,
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatSnapshot,
} from '../../../../shared/types.ts'
import type { ChatApi } from './chats.ts'
import { createChatStore } from './chatStore.ts'
import { EMPTY_CHAT, type ChatProjectState } from './state.ts'

const PROJECT = 'ferry'

/** The same numbers for the same seed. */
function numbers(seed: number): () => number {
  // The sum wraps to 32 bits at each call, and the last line turns the mixed bits into a fraction
  // from 0 up to, but not including, 1. That keeps `Math.floor(random() * n)` within 0 to n - 1.
  let state = seed * 2_654_435_761
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296
  }
}

/**
 * Equal times fall back on the id, so the order is fixed and the final comparison of lists can't
 * fail on a tie.
 */
const byAge = (a: ChatApproval, b: ChatApproval): number => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1)

/**
 * As much of the core as its chat needs, and the line to the window: all that is sent arrives in this order, but an
 * answer may be sent long after it was put together.
 */
function createCore(random: () => number, failures: number) {
  // One counter serves as clock and as source of ids. The first conversation takes 1 as its time
  // and c00002 as its id. The padding to five digits makes ids compare as strings in the order
  // they were made.
  let serial = 0
  const id = (kind: string): string => `${kind}${String(++serial).padStart(5, '0')}`
  const conversations = new Map<string, ChatConversation>()
  const messages = new Map<string, ChatMessage>()
  const approvals = new Map<string, ChatApproval>()
  let turn: ChatMessage | null = null

  // `line` holds what is already sent and keeps its order. `late` holds work and answers that are
  // still counting down and may overtake one another.
  const line: (() => void)[] = []
  const late: { ticks: number; readonly send: () => void }[] = []
  const announcer = <Value>() => {
    const { subscribe, notify } = createListeners<Value>((error) => {
      throw error
    })
    // The value is fixed when it is told, while the listeners hear it when the line gets there. By
    // then the core may have moved on.
    return { subscribe, tell: (value: Value) => line.push(() => notify(value)) }
  }
  const events = {
    chatChanged: announcer<ChatMessage>(),
    chatConversationChanged: announcer<ChatConversation>(),
    chatConversationRemoved: announcer<{ projectId: string; conversationId: string }>(),
    chatApprovalChanged: announcer<ChatApproval>(),
    chatCleared: announcer<{ projectId: string; conversationId?: string | null }>(),
  }
  const silent = () => () => undefined

  /** Carries a request out now or later, and answers later still. Now and then only the failure arrives. */
  const request = <Result>(work: () => Result): Promise<Result> =>
    new Promise((resolve, reject) => {
      // The wait is 0 to 5 ticks. With 0 the work is done at the next tick, with 5 at the sixth.
      const wait = (send: () => void): void => void late.push({ ticks: Math.floor(random() * 6), send })
      wait(() => {
        // The work takes effect and its events enter the line here, before the answer starts its
        // own wait. Events told during that second wait also get ahead of the answer, which by
        // then describes an older state.
        const outcome = attempt(work)
        // A cut concerns the answer alone: the core has already done the work. The window sees an
        // error for a deletion that took place and has to learn of it from the event.
        const cut = random() < failures
        wait(() =>
          line.push(() => {
            if (cut) reject(new Error('The line was cut.'))
            else if ('error' in outcome) reject(outcome.error)
            else resolve(outcome.result)
          }),
        )
      })
    })

  const putConversation = (conversation: ChatConversation): void => {
    conversations.set(conversation.id, conversation)
    events.chatConversationChanged.tell(conversation)
  }
  const putMessage = (message: ChatMessage): ChatMessage => {
    // Setting an id that is already there keeps its place in the Map, so messagesOf goes on giving
    // messages in the order they were first made.
    messages.set(message.id, message)
    // `turn` follows the running message through its revisions, and is emptied when that same
    // message arrives with another status. Changes to other messages, such as an undo, leave it
    // alone.
    if (message.status === 'running') turn = message
    else if (turn?.id === message.id) turn = null
    events.chatChanged.tell(message)
    return message
  }
  // The conversation isn't stored with the approval but looked up through its message on sending.
  // Once a clear or removal has deleted the message, the approval remains and its conversation is
  // null.
  const attached = (approval: ChatApproval): ChatApproval => ({
    ...approval,
    conversationId: messages.get(approval.messageId)?.conversationId ?? null,
  })
  const putApproval = (approval: ChatApproval): ChatApproval => {
    approvals.set(approval.id, approval)
    events.chatApprovalChanged.tell(attached(approval))
    return attached(approval)
  }
  const listed = (): readonly ChatConversation[] =>
    [...conversations.values()].sort(
      (a, b) => b.updatedAt - a.updatedAt || b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1),
    )
  const messagesOf = (conversationId: string | undefined): readonly ChatMessage[] =>
    [...messages.values()].filter((message) => message.conversationId === conversationId)
  const need = (conversationId: string): ChatConversation => {
    const conversation = conversations.get(conversationId)
    // This text matters: isConversationMissing recognises it, so the store removes the
    // conversation instead of showing an ordinary error.
    if (!conversation) throw new Error('Conversation not found.')
    return conversation
  }

  const chat = {
    create(title = ''): ChatConversation {
      const at = ++serial
      const conversation = { id: id('c'), projectId: PROJECT, title, createdAt: at, updatedAt: at, messageCount: 0 }
      putConversation({ ...conversation, revision: 0 })
      return { ...conversation, revision: 0 }
    },
    history(wanted?: string): ChatSnapshot {
      if (wanted !== undefined) need(wanted)
      // Without a wish, the conversation of the running reply comes first, then the one updated
      // last. With no conversations the result is null and an empty list of messages.
      const shown = wanted ?? turn?.conversationId ?? listed()[0]?.id
      return {
        conversationId: shown ?? null,
        conversations: listed(),
        messages: messagesOf(shown),
        activeMessageId: turn?.id ?? null,
        activeConversationId: turn?.conversationId ?? null,
      }
    },
    send(content: string, wanted?: string): ChatSnapshot {
      // Holds for the whole project, not just for one conversation: there is a single `turn`.
      if (turn) throw new Error('Another reply is running.')
      const conversation = wanted === undefined ? chat.create(content) : need(wanted)
      const count = messagesOf(conversation.id).length
      const revision = conversation.revision + 1
      // The conversation is announced before its messages. With 4 messages present it already
      // counts 6, and the pair that follows gets the sequences 5 and 6.
      putConversation({ ...conversation, updatedAt: ++serial, messageCount: count + 2, revision })
      const said = (role: ChatMessage['role'], status: ChatMessage['status'], sequence: number): ChatMessage =>
        putMessage({
          id: id('m'),
          projectId: PROJECT,
          conversationId: conversation.id,
          sequence,
          role,
          status,
          content,
          revision: 0,
          undoable: false,
          undoneAt: null,
        } as unknown as ChatMessage)
      const pair = [said('user', 'completed', count + 1), said('assistant', 'running', count + 2)]
      // The answer carries just the new pair, not the whole conversation, so the store has to
      // merge it with the messages it holds.
      return { ...chat.history(conversation.id), messages: pair }
    },
    clear(conversationId: string): ChatSnapshot {
      const conversation = need(conversationId)
      if (turn?.conversationId === conversationId) throw new Error('Stop the running reply first.')
      // Deleted before the announcements, so approvals read from now on have already lost their
      // conversation.
      for (const { id: gone } of messagesOf(conversationId)) messages.delete(gone)
      events.chatCleared.tell({ projectId: PROJECT, conversationId })
      const revision = conversation.revision + 1
      putConversation({ ...conversation, title: '', messageCount: 0, updatedAt: ++serial, revision })
      return chat.history(conversationId)
    },
    // Approvals stay in the core after this, without a conversation. The window has to detach its
    // own, or the final comparison of approvals fails.
    remove(conversationId: string): ChatSnapshot {
      need(conversationId)
      if (turn?.conversationId === conversationId) throw new Error('Stop the running reply first.')
      for (const { id: gone } of messagesOf(conversationId)) messages.delete(gone)
      conversations.delete(conversationId)
      events.chatConversationRemoved.tell({ projectId: PROJECT, conversationId })
      // Asked without a wish, so the snapshot offers another conversation to show, or null when
      // none is left.
      return chat.history()
    },
    progress(status: ChatMessage['status'] = 'running'): void {
      // With no running reply nothing happens, which also makes a cancellation that comes too late
      // harmless.
      if (!turn) return
      const undoable = status === 'completed'
      // Each step adds a dot and raises the revision, so a stale copy left in the window differs
      // from the core's. A status other than running ends the turn in putMessage.
      putMessage({ ...turn, status, undoable, content: `${turn.content}.`, revision: turn.revision + 1 })
    },
    undo(messageId: string): ChatMessage {
      const message = messages.get(messageId)
      // Refused as well while a reply is running, and a second time for the same message, since
      // the first undo takes `undoable` away.
      if (!message?.undoable || turn) throw new Error('This turn can no longer be undone.')
      return putMessage({ ...message, undoable: false, undoneAt: ++serial, revision: message.revision + 1 })
    },
    ask(): void {
      if (!turn) return
      const approval = { id: id('a'), projectId: PROJECT, messageId: turn.id, createdAt: ++serial }
      putApproval({ ...approval, status: 'pending', revision: 0 } as unknown as ChatApproval)
    },
    decide(approvalId: string, status: ApprovalStatus): ChatApproval {
      const approval = approvals.get(approvalId)
      if (!approval) throw new Error('Approval not found.')
      // The first decision stands. A later one gets the approval as it is, with no new revision
      // and no event, as when the window approves what has expired.
      if (approval.status !== 'pending') return attached(approval)
      return putApproval({ ...approval, status, revision: approval.revision + 1 })
    },
    approvals: (): readonly ChatApproval[] => [...approvals.values()].map(attached).sort(byAge),
  }

  const api = {
    chat: {
      history: (_project: string, wanted?: string) => request(() => chat.history(wanted)),
      approvals: () => request(chat.approvals),
      // Schedules stay empty and their events silent, so these scenes say nothing about them.
      schedules: () => request(() => []),
      createConversation: (_project: string, title?: string) => request(() => chat.create(title)),
      deleteConversation: (_project: string, wanted: string) => request(() => chat.remove(wanted)),
      send: (_project: string, content: string, _files: unknown, wanted?: string) =>
        request(() => chat.send(content, wanted)),
      clear: (_project: string, wanted: string) => request(() => chat.clear(wanted)),
      cancel: () => request(() => chat.progress('cancelled')),
      undoTurn: (messageId: string) => request(() => chat.undo(messageId)),
      approve: (approvalId: string) => request(() => chat.decide(approvalId, 'approved')),
      reject: (approvalId: string) => request(() => chat.decide(approvalId, 'rejected')),
    },
    on: {
      ...Object.fromEntries(Object.entries(events).map(([name, { subscribe }]) => [name, subscribe])),
      chatScheduleChanged: silent,
      chatScheduleRemoved: silent,
      openChat: silent,
    },
  } as unknown as ChatApi

  return {
    api,
    chat,
    listed,
    messagesOf,
    // A function, because `turn` is reassigned as replies start and end.
    turn: () => turn,
    /** Time goes on: the core works, and the line brings some of what was sent. */
    async tick(arriving: number): Promise<void> {
      // `splice` empties the list first, so what is put back or added in this loop waits for the
      // next tick.
      for (const answer of late.splice(0)) {
        if (answer.ticks-- > 0) late.push(answer)
        else answer.send()
      }
      // Takes at most `arriving` entries from the front and leaves the rest in order. The empty
      // awaits after each one let the store's promise handlers run before the next arrival.
      for (const arrive of line.splice(0, arriving)) {
        arrive()
        // In the page each arrival is a task of its own.
        for (let turns = 0; turns < 8; turns++) await Promise.resolve()
      }
    },
    isQuiet: () => line.length === 0 && late.length === 0,
  }
}

/**
 * Turns a synchronous throw into a value. `request` uses it to carry a refusal to the window
 * later, and `play` to go on after a core method has refused a step.
 */
function attempt<Result>(work: () => Result): { readonly result: Result } | { readonly error: unknown } {
  try {
    return { result: work() }
  } catch (error) {
    return { error }
  }
}

test('whatever crosses on the line, the window ends up with what the core has', async () => {
  // Even seeds run without failures, and odd ones lose about one answer in fifty.
  for (let seed = 1; seed <= 200; seed++) await play(seed, seed % 2 === 0 ? 0 : 0.02)
})

async function play(seed: number, failures: number): Promise<void> {
  const random = numbers(seed)
  // The core draws from the same source as the steps, so an added or removed draw changes the
  // whole scene that follows for that seed.
  const core = createCore(random, failures)
  const window = createChatStore(core.api)
  const state = (): ChatProjectState => window.store.getState().projects[PROJECT] ?? EMPTY_CHAT
  // An empty list gives index 0 and so undefined, on which `withSome` does nothing.
  const one = <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(random() * items.length)]
  const withSome = (items: readonly { readonly id: string }[], act: (id: string) => unknown): void => {
    const item = one(items)
    if (item) Promise.resolve(attempt(() => act(item.id))).catch(() => undefined)
  }
  let disconnect: (() => void) | undefined = window.connect(PROJECT)
  let endStatus = (): void => undefined

  // Steps are picked with equal chance, so one listed twice comes up twice as often. They pay no
  // heed to whether they fit the moment: stopping without a reply or connecting twice is part of
  // the test.
  const steps: readonly (() => unknown)[] = [
    // The user in this window
    () => {
      window.draft(PROJECT, `text ${random()}`)
      return window.send(PROJECT)
    },
    () => withSome(state().conversations, (id) => window.selectConversation(PROJECT, id)),
    () => withSome(state().conversations, (id) => window.selectConversation(PROJECT, id)),
    () => withSome(state().conversations, (id) => window.deleteConversation(PROJECT, id)),
    () => withSome(state().conversations, (id) => window.clear(PROJECT, id)),
    () => (random() < 0.3 ? window.createConversation(PROJECT) : undefined),
    () => window.stop(PROJECT, state().activeMessageId ?? ''),
    () => withSome(state().messages, (id) => window.undoTurn(PROJECT, id)),
    () => withSome(state().approvals, (id) => window.approve(PROJECT, id)),
    () => withSome(state().approvals, (id) => window.reject(PROJECT, id)),
    () => withSome(state().approvals, (id) => window.refreshApprovals(PROJECT, id)),
    // To another tab, and back
    () => {
      if (random() > 0.3) return
      disconnect?.()
      disconnect = undefined
    },
    () => {
      // Connects only if there is no connection, so the scene has at most one at a time.
      disconnect ??= window.connect(PROJECT)
    },
    () => {
      endStatus()
      endStatus = random() < 0.5 ? window.connectTurnStatus(PROJECT) : () => undefined
    },
    // The agent, and the user at the phone
    () => core.chat.progress(),
    () => core.chat.progress(),
    () => core.chat.progress('completed'),
    () => core.chat.ask(),
    () => core.chat.send('from the phone', one(core.listed())?.id),
    () => withSome(core.listed(), (id) => core.chat.clear(id)),
    () => withSome(core.listed(), (id) => core.chat.remove(id)),
    () => withSome(core.chat.approvals(), (id) => core.chat.decide(id, 'expired')),
  ]
  for (let step = 0; step < 500; step++) {
    attempt(() => one(steps)?.())
    // Brings 0 to 4 arrivals, so the line can grow faster than it is emptied and events and
    // answers cross the next steps.
    await core.tick(Math.floor(random() * 5))
  }
  // A scene may end while disconnected, and without a connection the window would miss what the
  // core did meanwhile.
  disconnect ??= window.connect(PROJECT)
  const untilQuiet = async (): Promise<void> => {
    // Repeats until both queues are empty, since an arrival can make the store send new requests.
    while (!core.isQuiet()) await core.tick(Infinity)
  }
  await untilQuiet()
  // Scenes without failures skip this, so there the store has to come right without help. The
  // others retry one thing at a time, the chat itself first, because a retry can be cut too and a
  // new connection loads the approvals again.
  while (failures > 0) {
    // The user tries again where something could not be loaded.
    const { loaded, loadedConversations, approvalsError, activeConversationId: shown } = state()
    if (!loaded) {
      disconnect()
      disconnect = window.connect(PROJECT)
    } else if (approvalsError !== null) attempt(() => window.refreshApprovals(PROJECT))
    else if (shown !== null && !loadedConversations[shown]) attempt(() => window.selectConversation(PROJECT, shown))
    else break
    await untilQuiet()
  }

  const chat = state()
  const turn = core.turn()
  // Messages are compared for the shown conversation and for those marked loaded, as a cache
  // without that mark may be incomplete. The flags in `busy`, `marks` and `deciding` must be back
  // at rest, or some path has left the window waiting.
  expect(
    {
      conversations: chat.conversations,
      shownExists:
        chat.activeConversationId === null || core.listed().some(({ id }) => id === chat.activeConversationId),
      messages: chat.messages,
      loaded: Object.fromEntries(
        Object.keys(chat.loadedConversations).map((id) => [id, chat.messagesByConversation[id] ?? []]),
      ),
      approvals: chat.approvals,
      turn: [chat.activeMessageId, chat.runningConversationId],
      busy: [chat.sending, chat.clearing, chat.creatingConversation, chat.switchingConversation, chat.loading],
      marks: [chat.deletingConversationId, chat.undoingMessageId],
      deciding: Object.values(chat.approvalActions).filter(({ submitting }) => submitting),
    },
    `seed ${seed}`,
  ).toEqual({
    conversations: core.listed(),
    shownExists: true,
    messages: core.messagesOf(chat.activeConversationId ?? undefined),
    loaded: Object.fromEntries(Object.keys(chat.loadedConversations).map((id) => [id, core.messagesOf(id)])),
    approvals: core.chat.approvals(),
    turn: [turn?.id ?? null, turn?.conversationId ?? null],
    busy: [false, false, false, false, false],
    marks: [null, null],
    deciding: [],
  })
}
