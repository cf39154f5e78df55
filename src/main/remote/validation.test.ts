/*
 * Feeds values to the validators and checks what comes back: a table of refused inputs, each with
 * the sentence it fails with, then a test of accepted ones. The second test is mostly about keys,
 * since an absent field and one set to undefined, or an own key and an inherited one, are easily
 * confused.
 */
import { expect, test } from 'vitest'
import {
  agentConfig,
  array,
  boolean,
  enumeration,
  finiteNumber,
  id,
  integer,
  nullable,
  object,
  optional,
  pictures,
  record,
  string,
  type Validator,
} from './validation.ts'

const shape = object({ name: string(5), more: optional(boolean) })
/**
 * The default reference passes: 43 characters fit the hash pattern. Fields given in `upload`
 * replace single parts of it, so a row can break just one.
 */
const picture = (fields: object, upload: object = {}): object => ({
  name: 'a.png',
  mimeType: 'image/png',
  upload: { sha256: 'x'.repeat(43), size: 3, ...upload },
  ...fields,
})

// The messages show the order of checks: `{ name: 7, other: 1 }` fails for its extra key, not for
// the 7. JSON.parse makes `__proto__` an own key, where a literal would set the prototype. 2 ** 53
// is one above the largest safe integer.
test.each<[Validator<unknown>, unknown, string]>([
  [string(3), 'four', 'Invalid string.'],
  [string(3), 'a\0', 'Invalid string.'],
  [string(3, { notBlank: true }), '  ', 'Invalid string.'],
  [id, 'a b', 'Invalid identifier.'],
  [id, '', 'Invalid string.'],
  [boolean, 1, 'Expected boolean.'],
  [integer, -1, 'Expected a nonnegative integer.'],
  [integer, 2 ** 53, 'Expected a nonnegative integer.'],
  [finiteNumber, Infinity, 'Expected a number.'],
  [optional(boolean), null, 'Expected boolean.'],
  [enumeration(['a']), 'b', 'Invalid enum value.'],
  [array(boolean, 1), [true, true], 'Invalid array.'],
  [shape, null, 'Expected an object.'],
  [shape, [], 'Expected an object.'],
  [shape, new Date(), 'Expected an object.'],
  [shape, { name: 7, other: 1 }, 'Unknown parameter.'],
  [shape, JSON.parse('{"name":"a","__proto__":{"more":true}}'), 'Unknown parameter.'],
  [shape, {}, 'Invalid string.'],
  [record(boolean, string(9), 1), { a: true, b: true }, 'Invalid object.'],
  [pictures, [picture({}, { sha256: 'x' })], 'Invalid attachment upload reference.'],
  [pictures, [picture({}, { size: 0 })], 'Invalid attachment upload reference.'],
  [pictures, [picture({}, { size: 10_485_761 })], 'Attachment is too large.'],
  [
    pictures,
    [picture({ name: 'a.heic', mimeType: 'image/heic' })],
    'a.heic: unsupported picture type "image/heic". Use PNG, JPEG, GIF or WebP.',
  ],
  [pictures, Array(11).fill(picture({})), 'Invalid array.'],
])('%s refuses %s', (validate, value, message) => {
  expect(() => validate(value)).toThrow(message)
})

test('what is missing stays missing, and keys are only keys', () => {
  // Compares the keys because toEqual would let `more: undefined` pass.
  expect(Object.keys(shape({ name: ' a ' }))).toEqual(['name'])
  expect(agentConfig({ provider: 'claude', model: 'm' })).toEqual({ provider: 'claude', model: 'm' })
  expect(nullable(boolean)(null)).toBeNull()
  const map = record(string(9), string(99), 3)(JSON.parse('{"__proto__":"a","constructor":"b"}'))
  expect(Object.entries(map)).toEqual([
    ['__proto__', 'a'],
    ['constructor', 'b'],
  ])
  expect(map['toString']).toBeUndefined()
})
