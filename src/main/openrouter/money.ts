/** All money is counted in whole nanodollars. */
export const UNITS_PER_USD = 1_000_000_000
const UNIT_DECIMALS = 9
const UNITS_PER_CENT = UNITS_PER_USD / 100
const MAX_LIMIT_USD = 1_000_000

const DECIMAL = /^(\d+)(?:\.(\d+))?(?:[eE]([+-]?\d+))?$/
const MAX_DECIMAL_LENGTH = 100
/** A larger power of ten is no price, only much work. */
const MAX_EXPONENT = 100

/** What `count` of something cost when `divisor` of it cost the amount in US dollars: exact, then rounded up. */
export function usdUnits(amount: unknown, count = 1, divisor = 1): number {
  const text = typeof amount === 'number' && Number.isFinite(amount) ? String(amount) : amount
  const parts = typeof text === 'string' && text.length <= MAX_DECIMAL_LENGTH ? DECIMAL.exec(text) : null
  if (!parts || !Number.isSafeInteger(count) || count < 0 || !Number.isSafeInteger(divisor) || divisor < 1) {
    throw new Error('Unavailable OpenRouter pricing.')
  }
  const [, whole = '', fraction = '', written = '0'] = parts
  const exponent = Number(written) - fraction.length + UNIT_DECIMALS
  if (Math.abs(exponent) > MAX_EXPONENT) throw new Error('Unavailable OpenRouter pricing.')

  const scale = 10n ** BigInt(Math.abs(exponent))
  const numerator = BigInt(whole + fraction) * BigInt(count) * (exponent >= 0 ? scale : 1n)
  const denominator = BigInt(divisor) * (exponent >= 0 ? 1n : scale)
  const units = (numerator + denominator - 1n) / denominator
  if (units > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error('OpenRouter amount exceeds the supported range.')
  return Number(units)
}

/** A weekly limit as the user gives it, in units; null means unlimited. */
export function validateLimit(value: unknown): number | null {
  if (value === null) return null
  const isAmount =
    typeof value === 'number' && value >= 0 && value <= MAX_LIMIT_USD && value === Math.round(value * 100) / 100
  if (!isAmount) {
    throw new Error('Weekly limit must be null (unlimited) or USD 0–1,000,000 with at most two decimal places.')
  }
  return Math.round(value * 100) * UNITS_PER_CENT
}
