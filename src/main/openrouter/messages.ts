import { asRecord, isRecord, type JsonRecord, listOf, parseJson } from '../../shared/json.ts'
import type { Answer } from './answer.ts'
import type { ToolCall } from './toolCalls.ts'

/** One message of a conversation, as the provider wants it. A stored one can hold anything. */
export type ChatMessage = JsonRecord

/** A text, or a list of parts. */
export type UserContent = string | readonly JsonRecord[]

export const systemMessage = (content: string): ChatMessage => ({ role: 'system', content })
export const userMessage = (content: UserContent): ChatMessage => ({ role: 'user', content })
export const toolMessage = (id: string, content: string): ChatMessage => ({ role: 'tool', tool_call_id: id, content })

export const textPart = (text: string): JsonRecord => ({ type: 'text', text })
export const imagePart = (url: string): JsonRecord => ({ type: 'image_url', image_url: { url } })

/** An answer as it goes back with the next request. */
export function assistantMessage({ content, reasoning, reasoningDetails, toolCalls }: Answer): ChatMessage {
  return {
    role: 'assistant',
    content: content === '' && toolCalls.length > 0 ? null : content,
    ...(reasoning === '' ? {} : { reasoning }),
    ...(reasoningDetails ? { reasoning_details: reasoningDetails } : {}),
    ...(toolCalls.length > 0 ? { tool_calls: toolCalls.map(repeatable) } : {}),
  }
}

/** Models write what no provider takes back: arguments that are no JSON object, or a name that no tool can have. */
function repeatable({ id, type, function: called }: ToolCall): ToolCall {
  const name = called.name.replace(/[^\w-]/g, '_').slice(0, 64)
  return { id, type, function: { name, arguments: isRecord(parseJson(called.arguments)) ? called.arguments : '{}' } }
}

const MAX_IMAGES = 10
/** Leaves room for the texts in the largest request that is allowed. */
const MAX_IMAGE_CHARS = 14 * 1_048_576

/** The conversation with its newest images only; a note stands for each of the others. */
export function enforceCumulativeImageLimit(
  messages: readonly ChatMessage[],
  limit = MAX_IMAGES,
): readonly ChatMessage[] {
  const images = messages.flatMap(imagesOf)
  return withoutImages(messages, images.slice(0, Math.max(0, images.length - limit)), EARLIER_IMAGE)
}

/** Also leaves out what would make the request too large, the oldest first. */
export function makeRoomForImages(messages: readonly ChatMessage[]): readonly ChatMessage[] {
  let chars = 0
  const surplus = messages
    .flatMap(imagesOf)
    .toReversed()
    .filter((image) => (chars += imageChars(image)) > MAX_IMAGE_CHARS)
  return enforceCumulativeImageLimit(withoutImages(messages, surplus, EARLIER_IMAGE))
}

const EARLIER_IMAGE = '[earlier image omitted to stay within 10-image limit]'

export function imagesOf({ content }: ChatMessage): readonly JsonRecord[] {
  return listOf(content).filter((part): part is JsonRecord => isRecord(part) && part['type'] === 'image_url')
}

/** How much of a request an image takes. */
export function imageChars(image: JsonRecord): number {
  const { url } = asRecord(image['image_url'])
  return typeof url === 'string' ? url.length : 0
}

export function withoutImages(
  messages: readonly ChatMessage[],
  images: readonly JsonRecord[],
  note: string,
): readonly ChatMessage[] {
  if (images.length === 0) return messages
  const omitted = new Set<unknown>(images)
  return messages.map((message) => {
    if (!imagesOf(message).some((image) => omitted.has(image))) return message
    const parts = listOf(message['content']).map((part) => (omitted.has(part) ? textPart(note) : part))
    return { ...message, content: parts }
  })
}

/** The conversation in a form that providers take: each tool call with one result, and no result without its call. */
export function sanitizeMessagesForChat(messages: readonly unknown[]): readonly ChatMessage[] {
  const sound: ChatMessage[] = []
  let at = 0
  while (at < messages.length) {
    const message = messages[at]
    at += 1
    if (!isRecord(message) || message['role'] === 'tool') continue
    const calls = message['role'] === 'assistant' ? listOf(message['tool_calls']) : []
    if (calls.length === 0) {
      sound.push(message)
      continue
    }
    const results: ChatMessage[] = []
    for (let next = messages[at]; isRecord(next) && next['role'] === 'tool'; next = messages[at]) {
      results.push(next)
      at += 1
    }
    sound.push(...answered(message, calls, results))
  }
  return sound
}

function answered(
  message: ChatMessage,
  calls: readonly unknown[],
  results: readonly ChatMessage[],
): readonly ChatMessage[] {
  const ids = calls.flatMap((call) =>
    isRecord(call) && typeof call['id'] === 'string' && call['id'] ? [call['id']] : [],
  )
  const open = new Set(ids)
  const taken = results.filter((result) => open.delete(String(result['tool_call_id'])))
  if (taken.length > 0) {
    return [
      message,
      ...taken,
      ...[...open].map((id) => toolMessage(id, 'Tool execution was interrupted before completion.')),
    ]
  }
  const { tool_calls: _calls, ...rest } = message
  return typeof rest['content'] === 'string' && rest['content'].trim() !== '' ? [rest] : []
}
