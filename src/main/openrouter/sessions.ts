import { parseJson } from '../../shared/json.ts'
import { HOSTED_SESSION_PREFIX } from '../agents/run.ts'
import { deleteUnnamedSessions, findHostedSession, writeHostedSession } from '../db/openrouterSessions.ts'
import { type ChatMessage, imageChars, imagesOf, sanitizeMessagesForChat, withoutImages } from './messages.ts'

const MAX_SESSION_BYTES = 4_194_304

export interface ResumedSession {
  /** Without the prefix. */
  readonly rawId: string
  readonly messages: readonly ChatMessage[]
}

/** Fails unless the session can go on with this model. */
export function loadResumedSession(sessionId: string, model: string): ResumedSession {
  if (!sessionId.startsWith(HOSTED_SESSION_PREFIX)) {
    throw new Error('Cannot reuse another provider’s session for OpenRouter. Start a new turn.')
  }
  const rawId = sessionId.slice(HOSTED_SESSION_PREFIX.length)
  const stored = findHostedSession(rawId)
  const history = stored?.model === model ? parseJson(stored.messages ?? '') : undefined
  const messages = Array.isArray(history) ? sanitizeMessagesForChat(history) : []
  if (messages.length === 0) {
    // Nothing here may read as if the model were unavailable: the same one begins a new session.
    throw new Error('This OpenRouter session is gone or belongs to a different model. Start a new turn.')
  }
  return { rawId, messages }
}

export function persistSession(rawId: string, model: string, messages: readonly ChatMessage[]): void {
  writeHostedSession(rawId, { model, messages: compactMessagesForStorage(messages) })
}

/**
 * What a model has read goes with the last run of its conversation: when a task or project is deleted, and after each reply
 * of the chat, which begins anew every time. One that still runs writes its row again.
 */
export const forgetSessions = (): void => deleteUnnamedSessions(HOSTED_SESSION_PREFIX)

/** The conversation as JSON. When it is too long, images go first, and then the oldest messages. */
export function compactMessagesForStorage(messages: readonly ChatMessage[], limit = MAX_SESSION_BYTES): string {
  const sound = sanitizeMessagesForChat(messages)
  const images = sound.flatMap(imagesOf)
  if (images.reduce((sum, image) => sum + imageChars(image), 0) <= limit) {
    const whole = written(sound)
    if (whole.bytes <= limit) return whole.text()
  }

  const plain = withoutImages(sound, images, '[image omitted from saved history]')
  const rest = written(plain)
  const first = plain[0]?.['role'] === 'system' ? 1 : 0
  let { bytes } = rest
  let dropped = 0
  while (bytes > limit) {
    const start = first + dropped
    const next = plain.findIndex(({ role }, at) => at > start && role !== 'tool')
    // The newest message stays, with the results that follow it.
    if (next === -1) break
    bytes -= rest.sizes.slice(start, next).reduce((sum, size) => sum + size, 0)
    dropped = next - first
  }
  return rest.text(first, dropped)
}

interface WrittenMessages {
  /** Of the whole list. */
  readonly bytes: number
  /** Of each message, with its comma. */
  readonly sizes: readonly number[]
  /** The list without so many messages from `start` on. */
  readonly text: (start?: number, dropped?: number) => string
}

/** Each message is written only once, however many have to go. */
function written(messages: readonly ChatMessage[]): WrittenMessages {
  const texts = messages.map((message) => JSON.stringify(message))
  const sizes = texts.map((text) => Buffer.byteLength(text) + 1)
  return {
    bytes: sizes.reduce((sum, size) => sum + size, 1),
    sizes,
    text: (start = 0, dropped = 0) => `[${texts.toSpliced(start, dropped).join(',')}]`,
  }
}
