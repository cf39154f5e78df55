import { asRecord, isRecord, type JsonRecord } from '../../shared/json.ts'
import { cut } from '../../shared/texts.ts'

const REDACTED = '[redacted]'
const MAX_REASON = 500
/** A shorter text that the user wrote can't be cut out of a message without taking half of its words with it. */
const MIN_REPLACED = 4
/** Fields with texts of the user or the model, of which even the shortest is private. */
const PRIVATE_FIELDS: ReadonlySet<string> = new Set(['text', 'content', 'arguments', 'description', 'url', 'image_url'])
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
  return secrets.some((secret) => code.includes(secret)) ? '' : redact(code)
}

function withoutTexts(message: string, secrets: readonly string[]): string {
  let left = message
  for (const secret of secrets) {
    // Also keeps long texts from being written as JSON for nothing.
    if (secret.length > left.length) continue
    if (secret.length < MIN_REPLACED) {
      if (left.includes(secret)) return ''
      continue
    }
    left = left.replaceAll(secret, REDACTED).replaceAll(JSON.stringify(secret).slice(1, -1), REDACTED)
  }
  return left
}

/** The texts in a part of the request, depth first. */
function* textsOf(value: unknown, isPrivate: boolean): Generator<string> {
  if (typeof value === 'string') {
    if (value !== '' && (isPrivate || value.length >= MIN_REPLACED)) yield value
  } else if (Array.isArray(value)) {
    for (const entry of value) yield* textsOf(entry, isPrivate)
  } else if (isRecord(value)) {
    for (const [field, entry] of Object.entries(value)) yield* textsOf(entry, PRIVATE_FIELDS.has(field))
  }
}
