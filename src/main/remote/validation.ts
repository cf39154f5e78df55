import { MAX_ATTACHMENT_BYTES } from '../../shared/attachmentTypes.ts'
import { AGENT_PROVIDERS, TIERS } from '../../shared/settings.ts'
import type { AgentConfig, AttachmentUpload } from '../../shared/types.ts'
import { validateAttachments } from '../attachments.ts'
import { asInvalid, invalid } from './errors.ts'

/** Gives the value as the core may use it, or fails with a sentence for the phone. A missing value comes as undefined. */
export type Validator<T> = (value: unknown) => T

type Shape = Readonly<Record<string, Validator<unknown>>>

/** Keys whose values may be missing are optional, and then really absent. */
type Fields<S extends Shape> = {
  readonly [Key in keyof S as undefined extends ReturnType<S[Key]> ? never : Key]: ReturnType<S[Key]>
} & {
  readonly [Key in keyof S as undefined extends ReturnType<S[Key]> ? Key : never]?: Exclude<
    ReturnType<S[Key]>,
    undefined
  >
}

/** Lengths count as everywhere in UTF-16 units. */
export function string(max: number, { notBlank = false } = {}): Validator<string> {
  return (value) => {
    const fits = typeof value === 'string' && value.length <= max && !value.includes('\0')
    return fits && !(notBlank && value.trim() === '') ? value : invalid('Invalid string.')
  }
}

const idText = string(128, { notBlank: true })

export const id: Validator<string> = (value) => {
  const text = idText(value)
  return /^[A-Za-z0-9_-]+$/.test(text) ? text : invalid('Invalid identifier.')
}

export const boolean: Validator<boolean> = (value) =>
  typeof value === 'boolean' ? value : invalid('Expected boolean.')

export const integer: Validator<number> = (value) =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : invalid('Expected a nonnegative integer.')

export const finiteNumber: Validator<number> = (value) =>
  Number.isFinite(value) ? (value as number) : invalid('Expected a number.')

export function optional<T>(validate: Validator<T>): Validator<T | undefined> {
  return (value) => (value === undefined ? undefined : validate(value))
}

export function nullable<T>(validate: Validator<T>): Validator<T | null> {
  return (value) => (value === null ? null : validate(value))
}

export function enumeration<const Value extends string>(values: readonly Value[]): Validator<Value> {
  return (value) => values.find((known) => known === value) ?? invalid('Invalid enum value.')
}

export function array<T>(validate: Validator<T>, max: number): Validator<readonly T[]> {
  return (value) => (Array.isArray(value) && value.length <= max ? value.map(validate) : invalid('Invalid array.'))
}

/** Keys outside the shape are refused before any field is looked at. */
export function object<const S extends Shape>(shape: S): Validator<Fields<S>> {
  return (value) => {
    const sent = plainObject(value)
    if (Reflect.ownKeys(sent).some((key) => !Object.hasOwn(shape, key))) invalid('Unknown parameter.')
    const fields: [string, unknown][] = []
    for (const [key, validate] of Object.entries(shape)) {
      const field = validate(Object.hasOwn(sent, key) ? sent[key] : undefined)
      if (field !== undefined) fields.push([key, field])
    }
    return Object.fromEntries(fields) as Fields<S>
  }
}

/** A map with keys of the phone's choice. It has no prototype: "constructor" is a key like any other. */
export function record<T>(
  validateValue: Validator<T>,
  validateKey: Validator<string>,
  max: number,
): Validator<Readonly<Record<string, T>>> {
  return (value) => {
    const sent = plainObject(value)
    const keys = Reflect.ownKeys(sent)
    if (keys.length > max) invalid('Invalid object.')
    const entries: Record<string, T> = Object.create(null) as Record<string, T>
    for (const key of keys) {
      if (typeof key !== 'string') return invalid('Invalid object.')
      entries[validateKey(key)] = validateValue(sent[key])
    }
    return entries
  }
}

function plainObject(value: unknown): Readonly<Record<string, unknown>> {
  const prototype: unknown = typeof value === 'object' && value !== null ? Object.getPrototypeOf(value) : undefined
  return prototype === null || prototype === Object.prototype
    ? (value as Readonly<Record<string, unknown>>)
    : invalid('Expected an object.')
}

const bytes: Validator<Uint8Array> = (value) => {
  if (!(value instanceof Uint8Array)) return invalid('Attachment data must be decoded bytes.')
  return value.byteLength <= MAX_ATTACHMENT_BYTES ? new Uint8Array(value) : invalid('Attachment is too large.')
}

const uploads = array(object({ name: string(240, { notBlank: true }), mimeType: string(64), data: bytes }), 10)

export const attachments: Validator<readonly AttachmentUpload[]> = (value) => {
  const files = uploads(value)
  asInvalid(() => validateAttachments(files), 'Invalid attachment.')
  return files
}

export const agentConfig: Validator<AgentConfig> = object({
  provider: enumeration(AGENT_PROVIDERS),
  model: string(256, { notBlank: true }),
  tier: optional(enumeration(TIERS.map((tier) => tier.id))),
  label: optional(string(256)),
})
