/*
 * Feeds output to the printed text in chunks of many sizes and compares the result with what
 * should remain: the newest part within the limit, without control sequences.
 */
import { expect, test } from 'vitest'
import { MAX_OUTPUT, NOTHING_PRINTED, print, printedText, wholeText, type PrintedText } from './printedText.ts'

const printAll = (chunks: readonly string[]): PrintedText => chunks.reduce(print, NOTHING_PRINTED)

test('keeps exactly the last part of a long text, and changes only its ends', () => {
  const chunks = Array.from({ length: 90_000 }, (_, at) => `line ${at} ${'·'.repeat(at % 40)}\n`)
  const printed = printAll(chunks)
  // Compared outside `expect`, so a failure reports a boolean and not two huge texts.
  expect(wholeText(printed) === chunks.join('').slice(-MAX_OUTPUT)).toBe(true)
  expect(printed.length).toBe(MAX_OUTPUT)

  const grown = print(printed, 'more\n')
  expect(grown.pieces.slice(1, -1)).toEqual(printed.pieces.slice(1, -1))
  // `toEqual` would accept copies; this asks for the very same objects in the middle.
  expect(grown.pieces.slice(1, -1).every((piece, at) => piece === printed.pieces[at + 1])).toBe(true)
  expect(printed.pieces.slice(0, -1).every(({ text }) => text.endsWith('\n'))).toBe(true)
})

test('a line without end and characters of two halves do no harm', () => {
  // Each emoji takes two code units, so these fill the limit exactly. The `x` pushes out one unit,
  // and the whole first emoji has to go, not half of it.
  const printed = printAll(['😀'.repeat(MAX_OUTPUT / 2), 'x'])
  expect(wholeText(printed)).toBe(`${'😀'.repeat(MAX_OUTPUT / 2 - 1)}x`)
  expect(printAll(Array.from({ length: 2000 }, () => '.'.repeat(100))).pieces.length).toBeGreaterThan(2)
  expect(wholeText(printedText(''))).toBe('')
})

test.each([
  ['colours', '\x1b[1;32mstep 1\x1b[0m done\n', 'step 1 done\n'],
  ['a title and a bell', '\x1b]0;deploy\x07go\x07\n', 'go\n'],
  ['a line that may be drawn anew', 'got 5%\rgot 50%\r', 'got 50%'],
  ['a line that is drawn anew', 'got 5%\rgot 50%\r\x1b[Kgot all\r\nnext\r\n', 'got all\nnext\n'],
])('%s leave the text that a terminal would show, however it arrives', (_, output, shown) => {
  expect(wholeText(printedText(output))).toBe(shown)
  // One character at a time splits every escape sequence and `\r\n` across calls.
  expect(wholeText(printAll(output.split('')))).toBe(shown)
})
