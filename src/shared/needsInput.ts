import type { NeedsInputKind } from './types.ts'

export interface NeedsInput {
  readonly question: string
  readonly kind: NeedsInputKind
}

/** The element in which an agent puts what it must ask the user. */
export const NEEDS_INPUT_TAG = 'needs_input'

export const PERMISSION_ALLOW_ANSWER = 'Yes, I allow it'

const MAX_PERMISSION_QUESTION = 400

const BLOCK_RE = /<needs_input(\s[^>]*)?>([\s\S]*?)<\/needs_input>/gi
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

/** The text as the user reads it: questions stay, their tags go. */
export function stripNeedsInputTags(text: string): string {
  return text
    .replace(BLOCK_RE, (_block, _attributes: string | undefined, body: string) => body.trim())
    .replace(LOOSE_TAG_RE, '')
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
  for (const [, attributes, body = ''] of text.matchAll(BLOCK_RE)) {
    const question = body.replaceAll('\r\n', '\n').trim()
    if (question === '') continue
    const permission = hasPermissionNeedsInputAttr(attributes) || isPermissionQuestionText(question)
    last = { question, kind: permission ? 'permission' : 'question' }
  }
  return last
}
