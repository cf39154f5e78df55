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
  scrollback.append('😀ab')
  expect(scrollback.text()).toBe('ab')
})
