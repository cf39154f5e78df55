import { expect, test } from 'vitest'
import { MAX_OUTPUT, NOTHING_PRINTED, print, printedText, wholeText, type PrintedText } from './printedText.ts'

const printAll = (chunks: readonly string[]): PrintedText => chunks.reduce(print, NOTHING_PRINTED)

test('keeps exactly the last part of a long text, and changes only its ends', () => {
  const chunks = Array.from({ length: 90_000 }, (_, at) => `line ${at} ${'·'.repeat(at % 40)}\n`)
  const printed = printAll(chunks)
  expect(wholeText(printed) === chunks.join('').slice(-MAX_OUTPUT)).toBe(true)
  expect(printed.length).toBe(MAX_OUTPUT)

  const grown = print(printed, 'more\n')
  expect(grown.pieces.slice(1, -1)).toEqual(printed.pieces.slice(1, -1))
  expect(grown.pieces.slice(1, -1).every((piece, at) => piece === printed.pieces[at + 1])).toBe(true)
  expect(printed.pieces.slice(0, -1).every(({ text }) => text.endsWith('\n'))).toBe(true)
})

test('a line without end and characters of two halves do no harm', () => {
  const printed = printAll(['😀'.repeat(MAX_OUTPUT / 2), 'x'])
  expect(wholeText(printed)).toBe(`${'😀'.repeat(MAX_OUTPUT / 2 - 1)}x`)
  expect(printAll(Array.from({ length: 2000 }, () => '.'.repeat(100))).pieces.length).toBeGreaterThan(2)
  expect(wholeText(printedText(''))).toBe('')
})
