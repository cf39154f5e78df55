import { expect, test } from 'vitest'
import {
  agentConfig,
  array,
  attachments,
  boolean,
  enumeration,
  finiteNumber,
  id,
  integer,
  nullable,
  object,
  optional,
  record,
  string,
  type Validator,
} from './validation.ts'

const shape = object({ name: string(5), more: optional(boolean) })
const file = (fields: object): unknown => [{ name: 'a.png', mimeType: 'image/png', data: new Uint8Array(3), ...fields }]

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
  [attachments, file({ data: 'AAAA' }), 'Attachment data must be decoded bytes.'],
  [attachments, file({ data: new Uint8Array(10_485_761) }), 'Attachment is too large.'],
  [attachments, file({ data: new Uint8Array() }), 'a.png: the file is empty.'],
  [attachments, Array(11).fill((file({}) as unknown[])[0]), 'Invalid array.'],
])('%s refuses %s', (validate, value, message) => {
  expect(() => validate(value)).toThrow(message)
})

test('what is missing stays missing, and keys are only keys', () => {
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

test('the core keeps bytes of its own', () => {
  const data = new Uint8Array([1, 2, 3])
  const [copy] = attachments(file({ data }))
  data[0] = 9
  expect([...copy!.data]).toEqual([1, 2, 3])
})
