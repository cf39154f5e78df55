/*
 * Turns a tool's answer into one text and, where the model may see them, a list of data URLs.
 * Blocks are read in order; notes on omitted images come after all other text, so an answer of
 * nothing but unusable images still says so.
 */
import { asRecord, isRecord, listOf } from '../../shared/json.ts'
import type { ToolOutcome } from './toolOutcome.ts'

const ALLOWED_IMAGE_MIMES: readonly string[] = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** What the answer of an MCP tool says to the model. */
export function formatMcpCallResult(result: unknown, allowImages: boolean): ToolOutcome {
  const { content, isError } = asRecord(result)
  const texts: string[] = []
  const images: string[] = []
  let omitted = 0
  for (const block of listOf(content).filter(isRecord)) {
    const { type, text, data, mimeType } = block
    if (type === 'text' && typeof text === 'string') texts.push(text)
    if (type === 'resource') {
      const { text: resource } = asRecord(block['resource'])
      if (typeof resource === 'string') texts.push(resource)
    }
    if (type === 'image' && typeof data === 'string' && typeof mimeType === 'string') {
      // "IMAGE/PNG; x=1" becomes "image/png", the form in which the list is written.
      const mime = mimeType.split(';', 1)[0]!.trim().toLowerCase()
      const base64 = data.replaceAll(/\s+/g, '')
      // Empty data fails the pattern as well and counts as omitted.
      if (allowImages && ALLOWED_IMAGE_MIMES.includes(mime) && /^[A-Za-z\d+/=]+$/.test(base64)) {
        images.push(`data:${mime};base64,${base64}`)
        texts.push(`[Image returned (${mime})]`)
      } else omitted++
    }
  }
  if (omitted === 1) texts.push('[Image omitted: selected model does not support this image input]')
  if (omitted > 1) texts.push(`[${omitted} images omitted: selected model does not support image input]`)
  // JSON.stringify gives undefined for an undefined result, hence the empty string.
  return {
    isError: isError === true,
    output: texts.length > 0 ? texts.join('\n') : (JSON.stringify(result) ?? ''),
    ...(images.length > 0 ? { images } : {}),
  }
}
