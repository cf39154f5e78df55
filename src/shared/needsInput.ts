import type { NeedsInputKind } from './types.ts'

export interface NeedsInput {
  readonly question: string
  readonly kind: NeedsInputKind
}

/** The element in which an agent puts what it must ask the user. */
export const NEEDS_INPUT_TAG = 'needs_input'

export const PERMISSION_ALLOW_ANSWER = 'Yes, I allow it'

const MAX_PERMISSION_QUESTION = 400

const LOOSE_TAG_RE = /<needs_input(?:\s[^>]*)?>|<\/needs_input>/gi

const PERMISSION_ATTRIBUTE_RE =
  /(?:^|\s)(?:(?:kind|type)\s*=\s*(?:"permission"|'permission'|permission(?!\S))|permission\s*=\s*(?:"true"|'true'|true(?!\S)))/i

const PERMISSION_STEM_RE = new RegExp(
  `^(?:${[
    '(?:can|may|could) i',
    'do i have (?:your )?permission to',
    'do you allow me to',
    'is it (?:ok|okay|alright|all right) (?:if i|for me to)',
    'would you (?:allow|permit) me to',
  ]
    .join('|')
    .replaceAll(' ', '\\s+')})\\b`,
  'i',
)

const MARKDOWN_STRUCTURE_RE = /^#{1,6}\s|^\s*(?:[-*+]|\d+[.)])\s|```/m
const OPEN_CHOICE_RE = /\b(?:which|what|prefer|or|choose\s+between)\b|\boption\s*\d/i
const WEB_ADDRESS_RE = /https?:\/\/\S*/gi

export function hasPermissionNeedsInputAttr(attributes: string | undefined): boolean {
  return PERMISSION_ATTRIBUTE_RE.test(attributes ?? '')
}

interface Block {
  readonly start: number
  readonly end: number
  readonly attributes: string
  readonly body: string
}

/**
 * The complete blocks of a text. No single pattern: it would look for the end of each tag anew, and a long text with
 * thousands of them that are never closed would keep it busy for minutes.
 */
function* blocksOf(text: string): Generator<Block> {
  const openings = /<needs_input(?=[\s>])/gi
  const closings = /<\/needs_input>/gi
  for (let opening = openings.exec(text); opening; opening = openings.exec(text)) {
    const tagEnd = text.indexOf('>', openings.lastIndex)
    closings.lastIndex = tagEnd + 1
    const closing = tagEnd === -1 ? null : closings.exec(text)
    // What has no end here has none further on.
    if (!closing) return
    yield {
      start: opening.index,
      end: closings.lastIndex,
      attributes: text.slice(openings.lastIndex, tagEnd),
      body: text.slice(tagEnd + 1, closing.index),
    }
    openings.lastIndex = closings.lastIndex
  }
}

/** The text as the user reads it: questions stay, their tags go. */
export function stripNeedsInputTags(text: string): string {
  let stripped = ''
  let end = 0
  for (const block of blocksOf(text)) {
    stripped += text.slice(end, block.start) + block.body.trim()
    end = block.end
  }
  stripped += text.slice(end)
  // Behind the last ">" no tag ends, and nothing needs to be looked for.
  const tagsEnd = stripped.lastIndexOf('>') + 1
  return stripped.slice(0, tagsEnd).replace(LOOSE_TAG_RE, '') + stripped.slice(tagsEnd)
}

/** Whether a question can be answered with one "yes": a single, short, clear request for leave to do something. */
export function isPermissionQuestionText(text: string): boolean {
  const question = stripNeedsInputTags(text.replaceAll('\r\n', '\n')).trim()
  if (question === '' || question.length > MAX_PERMISSION_QUESTION) return false
  if (MARKDOWN_STRUCTURE_RE.test(question)) return false
  const words = question.replace(WEB_ADDRESS_RE, '')
  if (words.split('?').length !== 2) return false
  if (!/\?["'”)*_]*\s*$/.test(words)) return false
  return PERMISSION_STEM_RE.test(question.replace(/^[*_]+\s*/, '')) && !OPEN_CHOICE_RE.test(question)
}

/** The last question in an agent's text. */
export function extractNeedsInput(text: string): NeedsInput | null {
  let last: NeedsInput | null = null
  for (const { attributes, body } of blocksOf(text)) {
    const question = body.replaceAll('\r\n', '\n').trim()
    if (question === '') continue
    const permission = hasPermissionNeedsInputAttr(attributes) || isPermissionQuestionText(question)
    last = { question, kind: permission ? 'permission' : 'question' }
  }
  return last
}
