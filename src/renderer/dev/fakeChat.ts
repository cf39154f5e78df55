/*
 * Runs the chat part of KivoApi in memory, starting from the sample records in chat.ts. Each kind
 * of record lives in a table that emits a record whenever it is added or changed; removals are
 * silent there and are announced through separate channels. Requests edit the tables and often
 * answer with a fresh snapshot, while replies and approved actions go on afterwards on timers and
 * reach the listeners as change events. The sample arrays are never altered, because the tables
 * replace records with copies.
 */
import type { KivoApi } from '../../shared/api.ts'
import type { ChatApproval, ChatConversation, ChatMessage, ChatSchedule, ChatSnapshot } from '../../shared/types.ts'
import { channel } from './channel.ts'
import * as invented from './chat.ts'

type ChatEvents = Pick<
  KivoApi['on'],
  | 'chatChanged'
  | 'chatConversationChanged'
  | 'chatConversationRemoved'
  | 'chatScheduleChanged'
  | 'chatScheduleRemoved'
  | 'chatApprovalChanged'
  | 'chatCleared'
  | 'openChat'
>

interface FakeChat {
  readonly requests: KivoApi['chat']
  readonly events: ChatEvents
}

const pause = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))

/** A chat whose agent answers everything alike, and whose approved actions succeed. */
export function createFakeChat(): FakeChat {
  const conversations = table<ChatConversation>(invented.conversations)
  const messages = table<ChatMessage>(invented.messages)
  const approvals = table<ChatApproval>(invented.approvals)
  const schedules = table<ChatSchedule>(invented.schedules)
  const conversationRemoved = channel<{ projectId: string; conversationId: string }>()
  const scheduleRemoved = channel<{ id: string; projectId: string }>()
  const cleared = channel<{ projectId: string; conversationId?: string | null }>()

  const messagesOf = (conversationId: string): readonly ChatMessage[] =>
    messages.all().filter((message) => message.conversationId === conversationId)
  const running = (): ChatMessage | undefined => messages.all().find(({ status }) => status === 'running')
  // Collects what the chat view needs for one project. Without a conversation id the most recently
  // updated conversation is shown; a project without any gets null and no messages.
  const snapshot = (projectId: string, conversationId?: string): ChatSnapshot => {
    const listed = conversations
      .all()
      .filter((conversation) => conversation.projectId === projectId)
      .sort((a, b) => b.updatedAt - a.updatedAt)
    const shown = conversationId ?? listed[0]?.id ?? null
    const active = listed.length > 0 ? running() : undefined
    return {
      conversationId: shown,
      conversations: listed,
      messages: shown === null ? [] : messagesOf(shown),
      activeMessageId: active?.id ?? null,
      activeConversationId: active?.conversationId ?? null,
    }
  }
  const createConversation = (projectId: string, title = ''): ChatConversation =>
    conversations.add({
      id: `conversation${conversations.all().length}`,
      projectId,
      title,
      createdAt: Date.now(),
      updatedAt: Date.now(),
      messageCount: 0,
      revision: 0,
    })
  // Deletes the messages but keeps the approvals, which only lose their link to the conversation.
  // The tables do not announce removals, so the cleared event tells listeners once for all the
  // messages.
  const emptied = (projectId: string, conversationId: string): void => {
    for (const { id } of messagesOf(conversationId)) messages.remove(id)
    for (const approval of approvals.all()) {
      if (approval.conversationId === conversationId) approvals.change(approval.id, { conversationId: null })
    }
    cleared.emit({ projectId, conversationId })
  }

  // Plays the agent's turn: three activity steps and then the answer, with 900 ms before each, so
  // about 3.6 seconds in all.
  const answer = async (id: string): Promise<void> => {
    for (const text of ['Read docs/sailing-rules.md', 'Read api/lib/import/sailings.rb', 'Bash npm test']) {
      await pause(900)
      // Read again after each pause, because the message may have been cancelled meanwhile. If it
      // was removed, get throws, and send logs the error.
      const { status, activity } = messages.get(id)
      if (status !== 'running') return
      messages.change(id, { activity: [...activity, { kind: 'tool', text, ts: Date.now() }] })
    }
    await pause(900)
    if (messages.get(id).status === 'running') {
      messages.change(id, { status: 'completed', content: 'All sailings follow the rules. **Nothing** has to change.' })
    }
  }
  const send = (projectId: string, content: string, conversationId?: string): ChatSnapshot => {
    // Without a conversation a new one is made, titled with the first 60 characters of the
    // message.
    const conversation = conversationId ?? createConversation(projectId, content.slice(0, 60)).id
    messages.add({ ...invented.message(conversation, 'user', 0, content), projectId })
    const reply = messages.add({ ...invented.message(conversation, 'assistant', 0, ''), projectId, status: 'running' })
    // Follows both additions, so the count includes the reply that is still running.
    conversations.change(conversation, { updatedAt: Date.now(), messageCount: messagesOf(conversation).length })
    // Not awaited: the caller gets the snapshot at once, with the reply still running and empty.
    answer(reply.id).catch(console.error)
    return snapshot(projectId, conversation)
  }
  const execute = async (id: string): Promise<void> => {
    await pause(600)
    approvals.change(id, { status: 'running' })
    await pause(1500)
    approvals.change(id, { status: 'succeeded', result: 'Done', finishedAt: Date.now() })
  }

  return {
    requests: {
      conversations: async (projectId) => snapshot(projectId).conversations,
      createConversation: async (projectId, title) => createConversation(projectId, title),
      // Listeners hear that the conversation was cleared before they hear that it is gone. The
      // snapshot then shows the newest one left.
      deleteConversation: async (projectId, conversationId) => {
        emptied(projectId, conversationId)
        conversations.remove(conversationId)
        conversationRemoved.emit({ projectId, conversationId })
        return snapshot(projectId)
      },
      history: async (projectId, conversationId) => snapshot(projectId, conversationId),
      send: async (projectId, content, _images, conversationId) => send(projectId, content, conversationId),
      attachmentData: async () => PICTURE,
      // Without a message id this stops whichever reply is running, and does nothing if none is.
      // The answer loop sees the new status after its next pause and ends.
      cancel: async (_projectId, messageId) => {
        const id = messageId ?? running()?.id
        if (id !== undefined) messages.change(id, { status: 'cancelled', error: 'Stopped by you.' })
      },
      clear: async (projectId, conversationId) => {
        // Resolves a missing id to the conversation the view would show; null means there is
        // nothing to clear.
        const shown = snapshot(projectId, conversationId).conversationId
        if (shown !== null) emptied(projectId, shown)
        return snapshot(projectId, conversationId)
      },
      agentAvailability: async () => ({ available: true }),
      whyNotUndone: async () => null,
      undoTurn: async (id) => messages.change(id, { undoable: false, undoneAt: Date.now() }),
      approvals: async (projectId) => approvals.all().filter((approval) => approval.projectId === projectId),
      approve: async (id) => {
        await pause(300)
        // Starts before the status is set to approved, but waits first, so the order holds:
        // approved after 300 ms, running after 900 and succeeded after 2400.
        execute(id).catch(console.error)
        return approvals.change(id, { status: 'approved', decidedAt: Date.now() })
      },
      reject: async (id, note) =>
        approvals.change(id, { status: 'rejected', decidedAt: Date.now(), result: note ?? null }),
      schedules: async (projectId) => schedules.all().filter((schedule) => schedule.projectId === projectId),
      // The mode defaults to consult here, although the builder's own default is agent.
      createSchedule: async ({ projectId, title, prompt, spec, mode = 'consult' }) =>
        schedules.add({
          ...invented.schedule(`schedule${schedules.all().length}`, title, prompt, { spec, mode }),
          projectId,
          createdAt: Date.now(),
        }),
      updateSchedule: async (id, patch) => schedules.change(id, patch),
      removeSchedule: async (id) => {
        // Read before the removal, as get throws for an id that is no longer there.
        const { projectId } = schedules.get(id)
        schedules.remove(id)
        scheduleRemoved.emit({ id, projectId })
      },
      // Sends the prompt like a typed message and leaves the schedule record unchanged. Without a
      // conversation id each run opens a new conversation.
      runScheduleNow: async (id, conversationId) => {
        const { projectId, prompt } = schedules.get(id)
        return send(projectId, prompt, conversationId)
      },
      setViewState: async () => undefined,
    },
    events: {
      chatChanged: messages.changed,
      chatConversationChanged: conversations.changed,
      chatConversationRemoved: conversationRemoved.subscribe,
      chatScheduleChanged: schedules.changed,
      chatScheduleRemoved: scheduleRemoved.subscribe,
      chatApprovalChanged: approvals.changed,
      chatCleared: cleared.subscribe,
      // This event never fires; subscribing just returns a function that does nothing.
      openChat: () => () => undefined,
    },
  }
}

/** Records that tell of their changes, as the core's do. */
function table<Item extends { readonly id: string; readonly revision: number }>(first: readonly Item[]) {
  const items = new Map(first.map((item) => [item.id, item]))
  const changed = channel<Item>()
  const get = (id: string): Item => {
    const item = items.get(id)
    if (!item) throw new Error(`${id} not found`)
    return item
  }
  // Also stores changed records. Setting an existing key keeps its place in the Map, so a changed
  // message stays where it was in the conversation.
  const add = (item: Item): Item => {
    items.set(item.id, item)
    changed.emit(item)
    return item
  }
  return {
    all: () => [...items.values()],
    get,
    add,
    // Makes a copy and leaves the old object as it was. The revision comes last, so it rises by
    // one whatever the patch contains.
    change: (id: string, patch: Partial<Item>) => {
      const item = get(id)
      return add({ ...item, ...patch, revision: item.revision + 1 })
    },
    remove: (id: string) => items.delete(id),
    changed: changed.subscribe,
  }
}

/**
 * Returned for every attachment, whatever its type. The encoding is needed because a bare # in the
 * colours would end the data URL early.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 56 56"><rect width="56" height="56" fill="#31405c"/><path d="M8 36h40l-6 9H14zM20 20h16v14H20z" fill="#cbd6ee"/></svg>',
)}`
