import { setImmediate as nextLoop } from 'node:timers/promises'
import { cut, errorText } from '../../../shared/texts.ts'
import type {
  AttachmentUpload,
  ChatMessage,
  ChatMode,
  ChatSnapshot,
  Project,
  TaskAttachment,
} from '../../../shared/types.ts'
import { removeAttachmentFile, saveAttachments, validateAttachments } from '../../attachments.ts'
import { onceThereIsRoom } from '../../base/diskRoom.ts'
import { ServiceError } from '../../base/errors.ts'
import { authorizeOperation, checkpointOperation } from '../../base/operationContext.ts'
import { restoreCheckpoint } from '../../checkpoints/restore.ts'
import { chatApprovalsIn } from '../../db/chatApprovals.ts'
import { getChatConversation, listChatConversations } from '../../db/chatConversations.ts'
import { endChatTurn, getChatMessage } from '../../db/chatMessages.ts'
import { reserveAutonomousChatTurn, type ScheduleReservation } from '../../db/chatSchedules.ts'
import { recordChatTurn } from '../../db/chatTurns.ts'
import { getProject } from '../../db/projects.ts'
import { listTasks } from '../../db/tasks.ts'
import { emit } from '../../events.ts'
import { isRunning } from '../../orchestration/control.ts'
import { addProgress } from './activity.ts'
import {
  type ActiveChatTurn,
  activeTurn,
  activeTurns,
  enterTurn,
  leaveTurn,
  stopTurn,
  type TurnOrigin,
} from './activeTurns.ts'
import { tellUntoldChanges } from './agentTurn.ts'
import { chatAgent } from './availability.ts'
import { leaveToCards } from './cardFiles.ts'
import { executeTurn } from './execute.ts'
import { withChatProjectLock } from './projectLock.ts'
import { chatRuntime } from './runtime.ts'

const MAX_CONTENT = 32_000
const MAX_DEPTH = 5

/** The folder of the project's chat among the attachments. */
export function chatFolder(projectId: string): string {
  return `chat-${projectId}`
}

/** The files of messages that are gone, or never came to be. One that can't be removed is left. */
export function removeFiles(attachments: readonly TaskAttachment[]): void {
  for (const { path } of attachments) {
    try {
      removeAttachmentFile(path)
    } catch (error) {
      console.warn('Could not remove an attachment of the chat', error)
    }
  }
}

// Start

/** Takes a message of the user. Answers before the agent starts. */
export async function sendChat(
  projectId: string,
  content: string,
  uploads: readonly AttachmentUpload[] = [],
  conversationId?: string,
): Promise<ChatSnapshot> {
  authorizeOperation()
  const origin = { source: 'user', depth: 0, ...(conversationId === undefined ? {} : { conversationId }) } as const
  if (!Array.isArray(uploads)) throw new ServiceError('invalid_request', 'Invalid attachments.')
  checkContent(content, uploads.length > 0)
  checkUploads(uploads)
  // Refusals come before the files are written, and once more after that: another message may have come first.
  admit(projectId, origin)
  const attachments = uploads.length > 0 ? await saveAttachments(chatFolder(projectId), uploads, 'chat') : []
  return startTurn({ projectId, content, origin, attachments })
}

/**
 * Starts a turn that nobody has typed. From the check that the project is free to the stored record nothing waits, and
 * nothing may: two turns would pass it.
 */
export function startChatTurn(
  projectId: string,
  content: string,
  origin: TurnOrigin,
  reservation?: ScheduleReservation,
): ChatSnapshot {
  return startTurn({ projectId, content, origin, reservation, attachments: [] })
}

interface TurnRequest {
  readonly projectId: string
  readonly content: string
  readonly origin: TurnOrigin
  readonly reservation?: ScheduleReservation | undefined
  /** Saved already; removed when the turn is refused. */
  readonly attachments: readonly TaskAttachment[]
}

function startTurn(request: TurnRequest): ChatSnapshot {
  const { project, turn, question, reply } = recordTurn(request)
  try {
    checkpointOperation({ projectId: project.id, messageId: reply.id })
  } catch (error) {
    // Both messages are stored: the reply has to end, or the window would wait for it.
    leaveTurn(turn)
    const ended = endChatTurn(reply.id, 'failed', errorText(error))
    publishTurn(question, ended ?? reply)
    throw error
  }
  publishTurn(question, reply)
  turn.ended = runTurn(project, turn)
  return {
    conversationId: turn.conversationId,
    conversations: listChatConversations(project.id),
    messages: [question, reply],
    activeMessageId: reply.id,
    activeConversationId: turn.conversationId,
  }
}

interface RecordedTurn {
  readonly project: Project
  readonly turn: ActiveChatTurn
  readonly question: ChatMessage
  readonly reply: ChatMessage
}

function recordTurn({ projectId, content, origin, reservation, attachments }: TurnRequest): RecordedTurn {
  let turn: ActiveChatTurn | undefined
  try {
    authorizeOperation()
    checkContent(content, attachments.length > 0)
    const { project, mode } = admit(projectId, origin)
    const text = content.trim()
    turn = {
      projectId,
      messageId: '',
      conversationId: origin.conversationId ?? '',
      content: text,
      mode,
      origin,
      finalizing: false,
      counters: new Map(),
      ended: Promise.resolve(),
    }
    enterTurn(turn)
    const agent = chatAgent(project)
    const meta = { ...origin, mode }
    const messages =
      origin.source === 'user'
        ? recordChatTurn(projectId, text, agent, meta, attachments)
        : reserveAutonomousChatTurn(projectId, text, agent, meta, reservation)
    if (!messages) {
      throw new ServiceError('conflict', 'Autonomous trigger was already reserved or its budget is exhausted.')
    }
    const [question, reply] = messages
    turn.messageId = reply.id
    turn.conversationId = reply.conversationId
    return { project, turn, question, reply }
  } catch (error) {
    if (turn) leaveTurn(turn)
    removeFiles(attachments)
    throw error
  }
}

/** In this order: the window puts a message into a conversation that it knows. */
function publishTurn(question: ChatMessage, reply: ChatMessage): void {
  const conversation = getChatConversation(reply.conversationId)
  if (conversation) emit.chatConversationChanged(conversation)
  emit.chatChanged(question)
  emit.chatChanged(reply)
}

/** Keeps the caller's rights: a phone that loses them ends what it has started. */
async function runTurn(project: Project, turn: ActiveChatTurn): Promise<void> {
  try {
    await nextLoop()
    await executeInTurn(project, turn)
    const reply = getChatMessage(turn.messageId)
    if (reply) await onceThereIsRoom(() => chatRuntime().settled?.(reply))
  } catch (error) {
    console.error('Chat finalization or settled callback failed', error)
  }
  chatRuntime().freed?.()
}

/** Waits until no approved action is under way. A reply that is stopped meanwhile ends at once. */
async function executeInTurn(project: Project, turn: ActiveChatTurn): Promise<void> {
  let execution: Promise<void> | undefined
  const execute = (): Promise<void> => (execution ??= executeTurn(project, turn))
  // A deployment may never end, and a reader can't disturb it.
  const isDeploying = chatApprovalsIn('running', project.id).some(({ action }) => action.kind === 'repo_deploy')
  if (turn.stopping !== undefined || (turn.mode === 'consult' && isDeploying)) return execute()
  const stopped = new Promise<void>((resolve) => (turn.stopped = resolve))
  const inTurn = withChatProjectLock(project.id, execute)
  await nextLoop()
  if (!execution) tellOfWait(turn)
  await Promise.race([inTurn, stopped.then(execute)])
}

function tellOfWait({ projectId, messageId }: ActiveChatTurn): void {
  const [action] = [...chatApprovalsIn('running', projectId), ...chatApprovalsIn('approved', projectId)]
  if (action) addProgress(messageId, `Waiting for the approved action to end: ${action.title}`)
}

function checkContent(content: unknown, hasFiles: boolean): void {
  if (typeof content !== 'string' || (content.trim() === '' && !hasFiles)) {
    throw new ServiceError('invalid_request', 'Enter a message to send.')
  }
  if (content.length > MAX_CONTENT) {
    throw new ServiceError('invalid_request', 'Messages must be at most 32,000 characters.')
  }
}

function checkUploads(uploads: readonly AttachmentUpload[]): void {
  try {
    validateAttachments(uploads)
  } catch (error) {
    throw new ServiceError('invalid_request', errorText(error) || 'Invalid attachments.')
  }
}

/** Whether the project can take this turn now. */
function admit(projectId: string, origin: TurnOrigin): { readonly project: Project; readonly mode: ChatMode } {
  const project = getProject(projectId)
  if (chatBusy(projectId)) {
    throw new ServiceError('busy', 'This project already has a running chat. Stop it or wait for the reply.')
  }
  const { source, depth = 0, conversationId } = origin
  const { chatMode = 'consult' } = project.settings
  const mode = origin.mode ?? (source === 'watch' || source === 'follow_up' ? 'agent' : chatMode)
  if (!Number.isInteger(depth) || depth < 0 || depth > MAX_DEPTH) {
    throw new ServiceError('invalid_request', 'Invalid chat turn metadata.')
  }
  if (mode === 'agent' && chatMode !== 'agent') {
    throw new ServiceError('forbidden', 'Agent mode requires project opt-in. The automatic trigger was not run.')
  }
  if (source === 'user' && conversationId && getChatConversation(conversationId)?.projectId !== projectId) {
    throw new ServiceError('not_found', 'Conversation not found.')
  }
  return { project, mode }
}

// Stop

/** Asks the project's running reply to stop, or only the named one. */
export function cancelChat(projectId: string, messageId?: string): void {
  const turn = activeTurn(projectId)
  if (turn && (messageId === undefined || messageId === turn.messageId)) stopTurn(turn, 'user')
}

export function cancelAllChats(): void {
  for (const turn of activeTurns()) stopTurn(turn, 'user')
}

/** Resolves when every reply is final and no Undo is at work. */
export async function chatsEnded(): Promise<void> {
  await Promise.allSettled([...activeTurns().map(({ ended }) => ended), ...undoing.values()])
}

// Undo

const undoing = new Map<string, Promise<ChatMessage>>()

/** Whether the project's chat can take no new turn. */
export function chatBusy(projectId: string): boolean {
  return activeTurn(projectId) !== undefined || undoing.has(projectId)
}

export function isUndoing(projectId: string): boolean {
  return undoing.has(projectId)
}

/** Brings back every file that a turn has changed. */
export async function undoChatTurn(messageId: string): Promise<ChatMessage> {
  const projectId = getChatMessage(messageId)?.projectId
  if (projectId === undefined) throw new ServiceError('not_found', 'Chat turn not found.')
  if (undoing.has(projectId)) throw new ServiceError('busy', 'An Undo operation is already running.')
  const assertCanRestore = (): void => assertNobodyWorks(projectId)
  assertCanRestore()
  // Counts as busy from here on, also while it waits for its turn.
  const undo = withChatProjectLock(projectId, () => restore(messageId, assertCanRestore))
  undoing.set(projectId, undo)
  try {
    return await undo
  } finally {
    undoing.delete(projectId)
  }
}

/** Why a turn can't be undone, nor will be later; null when it can. For whoever is about to ask for it. */
export async function whyNotUndone(messageId: string): Promise<string | null> {
  const projectId = getChatMessage(messageId)?.projectId
  if (projectId === undefined || chatBusy(projectId)) return null
  try {
    await withChatProjectLock(projectId, () => tellUntoldChanges(messageId))
  } catch (error) {
    return errorText(error)
  }
  const result = await restoreCheckpoint(messageId, { isTrial: true })
  return result.ok || result.reason === 'busy' ? null : result.error
}

async function restore(messageId: string, assertCanRestore: () => void): Promise<ChatMessage> {
  assertCanRestore()
  await tellUntoldChanges(messageId)
  await leaveToCards(messageId)
  const result = await restoreCheckpoint(messageId, { assertCanRestore })
  if (result.ok) return result.message
  throw new ServiceError(result.reason === 'busy' || result.reason === 'running' ? 'busy' : 'conflict', result.error)
}

function assertNobodyWorks(projectId: string): void {
  authorizeOperation()
  if (activeTurn(projectId) !== undefined || chatApprovalsIn('running', projectId).length > 0) {
    throw new ServiceError('busy', 'Wait for the running chat or approval executor before Undo.')
  }
  const atWork = listTasks(projectId).filter(({ id }) => isRunning(id))
  if (atWork.length === 0) return
  const names = atWork.map(({ title }) => `"${cut(title, 80)}"`).join(', ')
  throw new ServiceError('busy', `Agents are at work on ${names}. Wait for them, or stop them, before Undo.`)
}
