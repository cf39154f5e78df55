/*
 * Feeds a Scrollback pieces of many sizes and compares its text with the end of all that was
 * printed, with cuts through characters and control sequences.
 */
import { expect, test } from 'vitest'
import { Scrollback } from './scrollback.ts'

test('keeps the end of the text, however it came', () => {
  const scrollback = new Scrollback(10)
  let all = ''
  for (let i = 0; i < 5000; i++) {
    const piece = 'abcdefghijklmnopqrstuvwxyz'.slice(0, (i * 7) % 23)
    scrollback.append(piece)
    all += piece
    if (i % 97 === 0) expect(scrollback.text()).toBe(all.slice(-10))
  }
  expect(scrollback.text()).toBe(all.slice(-10))
})

test('does not begin with half a character', () => {
  const scrollback = new Scrollback(3)
  // The emoji takes two UTF-16 units, so the last three units would begin with its second half.
  scrollback.append('😀ab')
  expect(scrollback.text()).toBe('ab')
})

test('sets the modes that were set before its text, and begins with no half of a control sequence', () => {
  const printed =
    '\u001b[?1000h\u001bc\u001b[?1049;2004h\u001b[?25lframe\u001b[?2004l\u001b[?2004h\u001b[31mred\u001b]0;title\u0007 end'
  // The full reset, ESC c, clears mode 1000, and 2004 keeps its first place in the map when set
  // again.
  const modes = '\u001b[?1049h\u001b[?2004h\u001b[?25l'
  for (const size of [1, 2, 3, 7, 50, 1000]) {
    const scrollback = new Scrollback(10)
    for (let at = 0; at < printed.length; at += size) scrollback.append(printed.slice(at, at + size))
    // The last ten characters begin at "title", so the opening ESC]0; has to be put back before
    // them.
    expect(scrollback.text()).toBe(`${modes}\u001b]0;title\u0007 end`)
    scrollback.append('\u001b[?25h!')
    scrollback.append('0123456789')
    expect(scrollback.text()).toBe(`${modes.replace('25l', '25h')}0123456789`)
  }
})
