/*
 * Replays streams of reasoning pieces and compares the blocks they build up with the expected
 * list. Each row gives the pieces in order of arrival and the blocks that must come out. One array
 * lives through a whole row, so the outcome depends on that order.
 */
import { expect, test } from 'vitest'
import { mergeReasoningDetails } from './reasoningDetails.ts'

const text = { type: 'reasoning.text' }
const encrypted = { type: 'reasoning.encrypted' }

// In the second row the signature "s" closes the first block, so the text "b" opens a new one
// despite the same index 0. In the third, "b" stays apart from "a" because encrypted blocks came
// between them.
test.each<[what: string, pieces: readonly object[], blocks: readonly object[]]>([
  [
    'pieces of one block, its signature last',
    [
      { ...text, index: 0, text: 'a' },
      { ...text, index: 0, text: 'b' },
      { ...text, index: 0, signature: 's' },
    ],
    [{ ...text, index: 0, text: 'ab', signature: 's' }],
  ],
  [
    'signed blocks that share an index',
    [
      { ...text, index: 0, text: 'a' },
      { ...text, index: 0, signature: 's' },
      { ...text, index: 0, text: 'b' },
      { ...text, index: 0, signature: 't' },
    ],
    [
      { ...text, index: 0, text: 'a', signature: 's' },
      { ...text, index: 0, text: 'b', signature: 't' },
    ],
  ],
  [
    'encrypted blocks with ids of their own, and a text after them',
    [
      { ...text, index: 0, text: 'a' },
      { ...encrypted, index: 0, id: '1', data: 'x' },
      { ...encrypted, index: 0, id: '2', data: 'y' },
      { ...text, index: 0, text: 'b' },
    ],
    [
      { ...text, index: 0, text: 'a' },
      { ...encrypted, index: 0, id: '1', data: 'x' },
      { ...encrypted, index: 0, id: '2', data: 'y' },
      { ...text, index: 0, text: 'b' },
    ],
  ],
  [
    'blocks without an index',
    [
      { ...text, text: 'a' },
      { ...text, text: 'b', format: 'f' },
      { ...encrypted, data: 'x' },
      { ...encrypted, data: 'y' },
    ],
    [
      { ...text, text: 'ab', format: 'f' },
      { ...encrypted, data: 'x' },
      { ...encrypted, data: 'y' },
    ],
  ],
])('%s', (_what, pieces, expected) => {
  const blocks: Record<string, unknown>[] = []
  // One call for each piece, as in a stream. The string beside it must leave no trace in the
  // blocks.
  for (const piece of pieces) mergeReasoningDetails(blocks, [piece, 'nothing'])
  expect(blocks).toEqual(expected)
})
