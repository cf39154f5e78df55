/*
 * Checks the messages of a chat request before they go out, and strips the markers that would cost
 * extra. Control goes from the list to each message by its role, and from there to its content
 * parts, tool calls and reasoning details. A failed check throws a refusal, so nothing has to be
 * passed back but the number of images. The messages are changed in place, so callers must hand in
 * a copy.
 */
import { isRecord } from '../../shared/json.ts'
import { FLAT_NAME, refuse } from './chatTools.ts'

/** A part of a copied request, which is brought into shape in place. */
export type Draft = Record<string, unknown>

/**
 * Anchored at both ends, so only data that lies in the request itself can match; an address to be
 * fetched can't.
 */
const IMAGE_URL = /^data:image\/(?:png|jpeg|gif|webp);base64,[A-Za-z0-9+/=]+$/
const MAX_IMAGES = 10

/** Refuses messages that we could not price or that could make the provider fetch something. Gives the number of images. */
export function checkMessages(messages: unknown): number {
  if (!Array.isArray(messages) || messages.length === 0) refuse('Invalid Chat Completions messages.')
  let images = 0
  // One counter goes through all messages, so the limit holds for the request: 6 images in one
  // message and 5 in the next are refused at the eleventh.
  const countImage = (): void => {
    images += 1
    if (images > MAX_IMAGES) refuse('At most 10 images are supported per request.')
  }
  for (const message of messages as readonly unknown[]) checkMessage(message, countImage)
  return images
}

function checkMessage(message: unknown, countImage: () => void): void {
  if (!isDraft(message)) refuse('Invalid message role.')
  removeCacheMarkers(message)
  const { role, content } = message
  switch (role) {
    case 'system':
      // Without a counter, an image part in here is refused. The same holds for assistant and tool
      // messages.
      if (!isContent(content)) refuse('Invalid system message content.')
      return
    case 'user':
      if (!isContent(content, countImage)) refuse('Invalid user message content.')
      return
    case 'assistant':
      // An assistant message that only calls tools may come without content, or with null.
      if (content !== undefined && content !== null && !isContent(content)) {
        refuse('Invalid assistant message content.')
      }
      return checkAssistantFields(message)
    case 'tool':
      if (!isFilledText(message['tool_call_id'])) refuse('Invalid tool message tool_call_id.')
      if (!isContent(content)) refuse('Tool results must be text.')
      return
    default:
      refuse('Invalid message role.')
  }
}

function checkAssistantFields(message: Draft): void {
  const { tool_calls: calls, reasoning_details: details } = message
  if (calls !== undefined && !Array.isArray(calls)) refuse('Invalid assistant tool_calls.')
  if (!(calls ?? []).every(isToolCall)) refuse('Invalid assistant tool call.')
  // Null counts as absent here, as the empty text takes its place.
  for (const field of ['reasoning', 'reasoning_content']) {
    const value = message[field] ?? ''
    if (typeof value !== 'string') refuse(`Invalid assistant ${field}.`)
  }
  if (details === undefined) return
  if (!Array.isArray(details)) refuse('Invalid assistant reasoning_details.')
  for (const entry of details as readonly unknown[]) {
    if (!isDraft(entry)) refuse('Invalid assistant reasoning_details entry.')
    removeCacheMarkers(entry)
  }
}

/**
 * The arguments need only be text: whether they are valid JSON is not looked at.
 */
function isToolCall(call: unknown): boolean {
  if (!isRecord(call) || call['type'] !== 'function' || !isFilledText(call['id'])) return false
  const called = call['function']
  return (
    isRecord(called) &&
    typeof called['name'] === 'string' &&
    FLAT_NAME.test(called['name']) &&
    typeof called['arguments'] === 'string'
  )
}

/** A text, or a list of parts that are all fine. Images are refused unless somebody counts them. */
function isContent(content: unknown, countImage?: () => void): boolean {
  if (typeof content === 'string') return true
  if (!Array.isArray(content)) return false
  // A bad part throws its own, more exact refusal. False therefore means only that the content is
  // neither a text nor a list.
  for (const part of content as readonly unknown[]) checkPart(part, countImage)
  return true
}

function checkPart(part: unknown, countImage: (() => void) | undefined): void {
  if (!isDraft(part)) refuseModality()
  removeCacheMarkers(part)
  const { type, text, image_url: image } = part
  if (type === 'text') {
    if (typeof text !== 'string') refuse('Invalid text content part.')
    return
  }
  // The kind is checked before the place: audio in a system message is reported as an unsupported
  // modality, not as a misplaced image.
  if (type !== 'image_url') refuseModality()
  if (!countImage) refuse('Image inputs are only supported in user messages.')
  const url = isRecord(image) ? image['url'] : undefined
  if (typeof url !== 'string' || !IMAGE_URL.test(url)) {
    refuse('OpenRouter image input requires an attached PNG, JPEG, GIF or WebP. Remote image URLs are disabled.')
  }
  countImage()
}

/**
 * The return type `never` lets the compiler narrow the values after each call.
 */
function refuseModality(): never {
  refuse('Unsupported input modality. Audio, video, files and paid tools are disabled.')
}

/** Writing to the provider's cache costs extra. */
function removeCacheMarkers(part: Draft): void {
  delete part['cache_control']
  delete part['prompt_cache_breakpoint']
}

function isDraft(value: unknown): value is Draft {
  return isRecord(value)
}

function isFilledText(value: unknown): boolean {
  return typeof value === 'string' && value !== ''
}
