/*
 * Feeds streams to the decoder in pieces and compares the frames it hands out. The last push in
 * `framesOf` is empty but final, which brings out a frame without a blank line behind it.
 */
import { expect, test } from 'vitest'
import { SseDecoder } from './sse.ts'

function framesOf(pieces: readonly string[]): readonly string[] {
  const frames: string[] = []
  const decoder = new SseDecoder((data) => frames.push(data))
  for (const piece of pieces) decoder.push(piece)
  decoder.push('', true)
  return frames
}

const STREAMS: readonly (readonly [stream: string, frames: readonly string[]])[] = [
  ['data: a\n\ndata:b\r\rdata:  c\r\n\r\n', ['a', 'b', ' c']],
  ['data: a\r\ndata: b\r\n\r\n', ['a\nb']],
  ['data\n\n: waiting\n\nevent: x\nid: 1\ndata: y', ['', '', 'y']],
  ['data: last\r', ['last']],
]

test.each(STREAMS)('%j gives the same frames wherever it is cut', (stream, frames) => {
  expect(framesOf(stream.split(''))).toEqual(frames)
  for (let at = 0; at <= stream.length; at += 1) {
    expect(framesOf([stream.slice(0, at), stream.slice(at)]), `cut at ${at}`).toEqual(frames)
  }
})

test('a frame that never ends is given up', () => {
  const decoder = new SseDecoder(() => undefined)
  // Counts 1048582 characters without its line end, so the 16th push makes 16777312 and passes the
  // limit of 16777216.
  const line = `data: ${'x'.repeat(1_048_576)}\n`
  expect(() => {
    for (let i = 0; i < 17; i += 1) decoder.push(line)
  }).toThrow('OpenRouter SSE frame exceeds the supported size.')
})
