/*
 * Pins down the conversion of dollar amounts into whole units, with its rounding and refusals, and
 * the stricter rule for weekly limits.
 */
import { expect, test } from 'vitest'
import { usdUnits, validateLimit } from './money.ts'

// Part units round up: 0.0000000015 dollars are 1.5 units, so 2.
test.each<[amount: unknown, count: number, divisor: number, units: number]>([
  ['0.0000000001', 1, 1, 1],
  ['0.0000000015', 1, 1, 2],
  ['0', 5, 1, 0],
  ['1.5E2', 1, 1, 150_000_000_000],
  ['3', 1500, 1_000_000, 4_500_000],
  // Doubles would make 0.30000000000000004 of it, and one unit too many.
  ['0.1', 3, 1, 300_000_000],
  [1.5e-7, 1, 1, 150],
])('%s US dollars, %i times, for each %i', (amount, count, divisor, units) => {
  expect(usdUnits(amount, count, divisor)).toBe(units)
})

// The long zero has 101 characters, one too many, and 1e92 needs a power of 92 + 9 = 101.
test.each<[amount: unknown, count?: number, divisor?: number]>([
  ['-1'],
  ['.5'],
  ['0x10'],
  ['1 '],
  [`0.${'0'.repeat(99)}`],
  ['1e92'],
  [undefined],
  [NaN],
  ['1', -1],
  ['1', 1, 0],
])('%s is no amount (count %s, divisor %s)', (amount, count, divisor) => {
  expect(() => usdUnits(amount, count, divisor)).toThrow('Unavailable OpenRouter pricing.')
})

test('an amount that could not be counted exactly is refused', () => {
  expect(usdUnits('9007199.254740991')).toBe(Number.MAX_SAFE_INTEGER)
  // One more digit adds a tenth of a unit, which rounds up past the largest safe integer.
  expect(() => usdUnits('9007199.2547409911')).toThrow('exceeds the supported range')
})

test('a weekly limit is given in whole cents', () => {
  // 0.29 * 100 is slightly below 29 in doubles; rounding to cents first keeps it at 290,000,000.
  expect([null, 0, 12.34, 0.29, 1_000_000].map(validateLimit)).toEqual([null, 0, 12_340_000_000, 290_000_000, 1e15])
  for (const value of [12.345, -1, 1_000_000.01, '5', NaN, undefined]) {
    expect(() => validateLimit(value)).toThrow('Weekly limit must be')
  }
})
