import { asRecord, isRecord, type JsonRecord } from '../../shared/json.ts'
import { cut } from '../../shared/texts.ts'

const REDACTED = '[redacted]'
const MAX_REASON = 500
/** A shorter text that the user wrote can't be cut out of a message without taking half of its words with it. */
const MIN_REPLACED = 4
/** Fields with texts of the user or the model, of which even the shortest is private. */
const PRIVATE_FIELDS: ReadonlySet<string> = new Set(['text', 'content', 'arguments', 'description', 'url', 'image_url'])
const WORD = /^[a-z]+$/i
// eslint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001F\u007F-\u009F]/g
const TEXT_CODE = /^[\w.-]{1,80}$/

/** What the provider says about a failure, without anything of the request that it quotes. */
export function errorReason(reply: unknown, request: JsonRecord, redact: (text: string) => string): string {
  const { error } = asRecord(reply)
  if (!isRecord(error)) return ''
  const secrets = [...textsOf(request['messages'], true), ...textsOf(request['tools'], false)]
  const said = typeof error['message'] === 'string' ? withoutTexts(error['message'], secrets) : ''
  const message = cut(redact(said).replace(CONTROL, ' ').replace(/\s+/g, ' ').trim(), MAX_REASON)
  const code = errorCode(error['code'], secrets, redact)
  if (code === '') return message
  return message === '' ? `code: ${code}` : `${message} (code: ${code})`
}

function errorCode(code: unknown, secrets: readonly string[], redact: (text: string) => string): string {
  if (Number.isSafeInteger(code)) return String(code)
  if (typeof code !== 'string' || !TEXT_CODE.test(code)) return ''
  return secrets.some((secret) => withoutText(code, secret) !== code) ? '' : redact(code)
}

function withoutTexts(message: string, secrets: readonly string[]): string {
  let left = message
  for (const secret of secrets) {
    const rest = withoutText(left, secret)
    if (secret.length < MIN_REPLACED && rest !== left) return ''
    left = rest
  }
  return left
}

function withoutText(message: string, text: string): string {
  // Also keeps long texts from being written as JSON for nothing.
  if (text.length > message.length) return message
  if (!WORD.test(text) && !/^\d{1,3}$/.test(text)) {
    return message.replaceAll(text, REDACTED).replaceAll(JSON.stringify(text).slice(1, -1), REDACTED)
  }
  // A word only by itself, or "ok" would be found in "token". The "n" of a line break written as JSON belongs to no word.
  const alone = new RegExp(String.raw`(?:(?<![A-Za-z\d])|(?<=\\[bfnrt]))${text}(?![A-Za-z\d])`, 'g')
  return message.replace(alone, REDACTED)
}

/** The texts in a part of the request, depth first. */
function* textsOf(value: unknown, isPrivate: boolean): Generator<string> {
  if (typeof value === 'string') {
    if (isTelling(value, isPrivate)) yield value
  } else if (Array.isArray(value)) {
    for (const entry of value) yield* textsOf(entry, isPrivate)
  } else if (isRecord(value)) {
    for (const [field, entry] of Object.entries(value)) yield* textsOf(entry, PRIVATE_FIELDS.has(field))
  }
}

/** A lone sign stands in every message, and outside the private fields a single word is one of the protocol's: "user". */
function isTelling(value: string, isPrivate: boolean): boolean {
  if (value.length < MIN_REPLACED) return isPrivate && /[\p{L}\p{N}]/u.test(value)
  return value.trim() !== '' && (isPrivate || !WORD.test(value))
}
