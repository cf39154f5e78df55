/*
 * Checks what a phone sends before the core uses it. Small validators return the value in its
 * narrowed type or end in `invalid`, which throws; others take validators and build a bigger one
 * from them, so one call checks a whole nested value and stops at the first fault. Objects are
 * built anew from their checked fields instead of being passed on. The finished validators for
 * pictures and agent settings are put together from these parts.
 */
import { isImageAttachment, MAX_ATTACHMENT_BYTES } from '../../shared/attachmentTypes.ts'
import { AGENT_PROVIDERS, TIERS } from '../../shared/settings.ts'
import type { AgentConfig } from '../../shared/types.ts'
import { invalid } from './errors.ts'
import { type NamedPicture, UploadReference } from './uploads.ts'

/** Gives the value as the core may use it, or fails with a sentence for the phone. A missing value comes as undefined. */
export type Validator<T> = (value: unknown) => T

type Shape = Readonly<Record<string, Validator<unknown>>>

/** Keys whose values may be missing are optional, and then really absent. */
type Fields<S extends Shape> = {
  /**
   * A key is required when its validator can't return undefined. Mapping a key to never drops it
   * from this half, and the other half picks it up as optional.
   */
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
    // Blank text is refused on request only, and the value is returned untrimmed: ' a ' stays ' a
    // '.
    const fits = typeof value === 'string' && value.length <= max && !value.includes('\0')
    return fits && !(notBlank && value.trim() === '') ? value : invalid('Invalid string.')
  }
}

const idText = string(128, { notBlank: true })

export const id: Validator<string> = (value) => {
  // Runs first, so an empty, blank or overlong identifier fails as a string; the pattern then sees
  // 1 to 128 characters.
  const text = idText(value)
  return /^[A-Za-z0-9_-]+$/.test(text) ? text : invalid('Invalid identifier.')
}

export const boolean: Validator<boolean> = (value) =>
  typeof value === 'boolean' ? value : invalid('Expected boolean.')

/**
 * Takes 0 to 2 ** 53 - 1. Number.isSafeInteger converts nothing, so the text '5' is refused.
 */
export const integer: Validator<number> = (value) =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : invalid('Expected a nonnegative integer.')

export const finiteNumber: Validator<number> = (value) =>
  Number.isFinite(value) ? (value as number) : invalid('Expected a number.')

export function optional<T>(validate: Validator<T>): Validator<T | undefined> {
  // null doesn't count as missing: it goes on to the inner validator, and `optional(boolean)`
  // refuses it.
  return (value) => (value === undefined ? undefined : validate(value))
}

export function nullable<T>(validate: Validator<T>): Validator<T | null> {
  return (value) => (value === null ? null : validate(value))
}

export function enumeration<const Value extends string>(values: readonly Value[]): Validator<Value> {
  return (value) => values.find((known) => known === value) ?? invalid('Invalid enum value.')
}

export function array<T>(validate: Validator<T>, max: number): Validator<readonly T[]> {
  // The length is checked before the elements, so an oversized list fails without a look at them.
  return (value) => (Array.isArray(value) && value.length <= max ? value.map(validate) : invalid('Invalid array.'))
}

/** Keys outside the shape are refused before any field is looked at. */
export function object<const S extends Shape>(shape: S): Validator<Fields<S>> {
  return (value) => {
    const sent = plainObject(value)
    // Reflect.ownKeys also finds symbols and non-enumerable keys, which Object.keys would pass
    // over.
    if (Reflect.ownKeys(sent).some((key) => !Object.hasOwn(shape, key))) invalid('Unknown parameter.')
    const fields: [string, unknown][] = []
    for (const [key, validate] of Object.entries(shape)) {
      // An inherited property such as `toString` counts as missing: the validator gets undefined,
      // and `optional` decides whether that may be.
      const field = validate(Object.hasOwn(sent, key) ? sent[key] : undefined)
      // Left out rather than stored as undefined, as `Fields` promises.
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
    // Counted before the loop: with a max of 1, two keys fail whatever they hold.
    if (keys.length > max) invalid('Invalid object.')
    const entries: Record<string, T> = Object.create(null) as Record<string, T>
    for (const key of keys) {
      if (typeof key !== 'string') return invalid('Invalid object.')
      // Plain assignment works even for `__proto__`: without a prototype there is no setter to
      // catch it, so it becomes an own key.
      entries[validateKey(key)] = validateValue(sent[key])
    }
    return entries
  }
}

function plainObject(value: unknown): Readonly<Record<string, unknown>> {
  // Arrays, dates and class instances have another prototype and are refused. Objects from
  // JSON.parse or Object.create(null) pass.
  const prototype: unknown = typeof value === 'object' && value !== null ? Object.getPrototypeOf(value) : undefined
  return prototype === null || prototype === Object.prototype
    ? (value as Readonly<Record<string, unknown>>)
    : invalid('Expected an object.')
}

const upload: Validator<UploadReference> = (value) => {
  const { sha256, size } = plainObject(value)
  const isHash = typeof sha256 === 'string' && /^[A-Za-z0-9_-]{43}$/.test(sha256)
  // A size of 0 fails here as a bad reference; one above the limit gets its own message below.
  if (!isHash || !Number.isSafeInteger(size) || (size as number) <= 0) {
    return invalid('Invalid attachment upload reference.')
  }
  if ((size as number) > MAX_ATTACHMENT_BYTES) return invalid('Attachment is too large.')
  return new UploadReference(sha256, size as number)
}

const named = array(object({ name: string(240, { notBlank: true }), mimeType: string(64), upload }), 10)

/** Phones send the bytes of their pictures apart from the command. */
export const pictures: Validator<readonly NamedPicture[]> = (value) =>
  named(value).map(({ upload: data, ...picture }) => {
    // The guard sees the name and type without the upload, which goes on under the key `data`. An
    // empty type is reported as "unknown".
    if (isImageAttachment(picture)) return { ...picture, data }
    const { name, mimeType } = picture
    return invalid(`${name}: unsupported picture type "${mimeType || 'unknown'}". Use PNG, JPEG, GIF or WebP.`)
  })

export const agentConfig: Validator<AgentConfig> = object({
  provider: enumeration(AGENT_PROVIDERS),
  model: string(256, { notBlank: true }),
  tier: optional(enumeration(TIERS.map((tier) => tier.id))),
  label: optional(string(256)),
})
