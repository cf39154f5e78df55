import { randomUUID } from 'node:crypto'
import type {
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatSchedule,
  KeepAwakeState,
  LiveRunEvent,
  Project,
  Run,
  Task,
} from '../shared/types.ts'
import type { KivoApi, OpenChat } from '../shared/api.ts'
import type { Payload } from '../shared/channels.ts'
import { createListeners } from '../shared/listeners.ts'
import { operationContext } from './base/operationContext.ts'

type WindowEvents = { readonly [Type in keyof KivoApi['on']]: Payload<'on', Type> }

/** What each kind of event carries. Windows hear of all but the projects' own. */
interface EventPayloads extends WindowEvents {
  readonly projectChanged: Project
  readonly projectRemoved: { readonly id: string }
}

type EventType = keyof EventPayloads

export type BusEvent = {
  readonly [Type in EventType]: {
    /** Position among all events of this process, from 1. */
    readonly seq: number
    readonly type: Type
    readonly payload: EventPayloads[Type]
    /** The project the event belongs to. */
    readonly projectId?: string
    /** Never replayed and never sent to phones. */
    readonly localOnly: boolean
  }
}[EventType]

type EventReplay =
  | { readonly epoch: string; readonly seq: number; readonly gap: true }
  | { readonly epoch: string; readonly seq: number; readonly gap: false; readonly events: readonly BusEvent[] }

const REPLAY_LIMIT = 2000

/** Names this run of the bus: numbers start again in every process. */
export const epoch = randomUUID()

let seq = 0
const replay: BusEvent[] = []
/** Number of the newest event that has left the replay buffer. */
let evicted = 0
const listeners = createListeners<BusEvent>((error) => console.error('Event listener failed', error))
let held: (() => void)[] | undefined

/** Calls the listener for every event, with a copy of its own, until the returned function is called. */
export function subscribe(listener: (event: BusEvent) => void): () => void {
  return listeners.subscribe((event) => listener(copyData(event)))
}

export function currentSeq(): number {
  return seq
}

/** Every listener has seen the event when this returns. */
export function publish<Type extends EventType>(
  type: Type,
  payload: EventPayloads[Type],
  projectId?: string,
  localOnly = false,
): void {
  if (held) held.push(() => deliver(type, payload, projectId, localOnly))
  else deliver(type, payload, projectId, localOnly)
}

/**
 * Holds back what is published while `fn` runs, and publishes it in order once the outermost `fn` has succeeded.
 * The store wraps its transactions in this: nobody hears of what was rolled back.
 */
export function holdEvents<T>(fn: () => T): T {
  if (held) return holdInner(held, fn)
  const waiting: (() => void)[] = []
  held = waiting
  let result: T
  try {
    result = fn()
  } finally {
    held = undefined
  }
  for (const publication of waiting) publication()
  return result
}

/** The outer unit of work can go on after an inner one has failed: only the inner one's events are dropped. */
function holdInner<T>(waiting: (() => void)[], fn: () => T): T {
  const before = waiting.length
  try {
    return fn()
  } catch (error) {
    waiting.length = before
    throw error
  }
}

/** What a listener has missed since a number, or that it can't be told any more. */
export function eventsSince(sinceSeq: unknown, sessionId: string = epoch): EventReplay {
  const known =
    sessionId === epoch && typeof sinceSeq === 'number' && Number.isSafeInteger(sinceSeq) && sinceSeq >= evicted
  if (!known || sinceSeq > seq) return { epoch, seq, gap: true }
  return { epoch, seq, gap: false, events: copyData(replay.filter((event) => event.seq > sinceSeq)) }
}

export const emit = {
  projectChanged: (project: Project) => publish('projectChanged', project, project.id),
  projectRemoved: (id: string) => publish('projectRemoved', { id }, id),
  chatChanged: (message: ChatMessage) => publish('chatChanged', message, message.projectId),
  chatConversationChanged: (conversation: ChatConversation) =>
    publish('chatConversationChanged', conversation, conversation.projectId),
  chatConversationRemoved: (projectId: string, conversationId: string) =>
    publish('chatConversationRemoved', { projectId, conversationId }, projectId),
  chatScheduleChanged: (schedule: ChatSchedule) => publish('chatScheduleChanged', schedule, schedule.projectId, true),
  chatScheduleRemoved: (id: string, projectId: string) =>
    publish('chatScheduleRemoved', { id, projectId }, projectId, true),
  chatApprovalChanged: (approval: ChatApproval) => publish('chatApprovalChanged', approval, approval.projectId),
  openChat: (chat: OpenChat) => publish('openChat', chat, chat.projectId, true),
  chatCleared: (projectId: string, conversationId?: string | null) =>
    publish('chatCleared', { projectId, ...(conversationId === undefined ? {} : { conversationId }) }, projectId),
  taskChanged: (task: Task) => publish('taskChanged', task, task.projectId),
  taskRemoved: (id: string, projectId: string) => publish('taskRemoved', { id, projectId }, projectId),
  /** The project is that of the run's task; absent when the task is gone. */
  runEvent: (event: LiveRunEvent, projectId: string | undefined) => publish('runEvent', event, projectId),
  runChanged: (run: Run, projectId: string | undefined) => publish('runChanged', run, projectId),
  terminalData: (id: string, data: string) => publish('terminalData', { id, data }, undefined, true),
  deployOutput: (projectId: string, repoPath: string, data: string) =>
    publish('deployOutput', { projectId, repoPath, data }, undefined, true),
  terminalExit: (id: string, code: number) => publish('terminalExit', { id, code }, undefined, true),
  keepAwakeChanged: (state: KeepAwakeState) => publish('keepAwakeChanged', state, undefined, true),
}

function deliver<Type extends EventType>(
  type: Type,
  payload: EventPayloads[Type],
  projectId: string | undefined,
  localOnly: boolean,
): void {
  const event = {
    seq: ++seq,
    type,
    payload,
    ...(projectId === undefined ? {} : { projectId }),
    localOnly,
  } as BusEvent
  if (!localOnly) remember(event)
  // Whatever a listener begins is its own doing: it must not run with the rights of whoever has caused the event.
  operationContext.runOutside(() => listeners.notify(event))
}

function remember(event: BusEvent): void {
  replay.push(copyData(event))
  if (replay.length > REPLAY_LIMIT) evicted = replay.shift()!.seq
}

/** Events carry plain data, for which this takes a tenth of the time of `structuredClone`, and texts are shared. */
function copyData<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(copyData) as T
  const copy: Record<string, unknown> = {}
  for (const key of Object.keys(value)) copy[key] = copyData((value as Record<string, unknown>)[key])
  return copy as T
}
