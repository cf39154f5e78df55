import { expect, test } from 'vitest'
import { decode, encode, type CoreMessage } from './wire.ts'

function cross(value: unknown): unknown {
  const message: CoreMessage = ['answer', 1, value]
  const text = encode(message, (bytes) => Buffer.from(bytes).toString('base64'))
  return (decode(text, (base64) => new Uint8Array(Buffer.from(base64, 'base64'))) as CoreMessage)[2]
}

test.each([
  ['absent', undefined],
  ['null', null],
  ['absent arguments between others', ['id', undefined, null, undefined]],
  ['bytes', { name: 'a.png', data: new Uint8Array([0, 1, 254, 255]) }],
  ['numbers that JSON lacks', [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]],
  ['texts that look like marked values', ['\0', '\0u', '\0bAAAA', '\0s\0', '\\u0000', 'a\0b']],
])('%s cross as they are', (_name, value) => {
  expect(cross(value)).toEqual(value)
})

test('a buffer arrives as plain bytes, and an absent field stays absent', () => {
  expect(cross({ data: Buffer.from('hi'), label: undefined })).toStrictEqual({ data: new Uint8Array([104, 105]) })
})
