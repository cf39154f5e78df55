/*
 * Checks writesSign with layouts handed in as small maps, so neither a browser nor a Mac keyboard
 * has a part in it.
 */
import { expect, test } from 'vitest'
import { writesSign } from './optionKey.ts'

const american = new Map([
  ['KeyL', 'l'],
  ['KeyN', 'n'],
  ['Period', '.'],
  ['BracketLeft', '['],
])
/**
 * The later BracketLeft replaces the earlier one, so no key here writes "[" alone. That alone
 * makes the Dead accent count here and not in America.
 */
const german = new Map([...american, ['BracketLeft', 'ü']])

test.each([
  ['@ in Germany', german, 'KeyL', '@', true],
  ['the accent ~ in Germany', german, 'KeyN', 'Dead', true],
  ['a letter in Germany', german, 'KeyB', '∫', false],
  ['the accent ~ in America', american, 'KeyN', 'Dead', false],
  ['a letter in America', american, 'KeyL', '¬', false],
  ['# in Britain', american, 'Digit3', '#', true],
  ['a layout in which Option changes nothing', american, 'Period', '.', false],
  ['an arrow', german, 'ArrowLeft', 'ArrowLeft', false],
])('%s', (_name, keys, code, key, writes) => {
  expect(writesSign({ code, key }, keys)).toBe(writes)
})
