/*
 * Puts raw agent errors through `refineErrorMessage` and compares the whole text: a message of
 * nothing but npm warnings survives trimmed, and a hint already there isn't added twice.
 */
import { expect, it } from 'vitest'
import { NETWORK_HINT, refineErrorMessage } from './diagnostics.ts'

it.each([
  ['npm warn Unknown env config "x"\nBoom\n', 'Boom'],
  ['npm WARN config x\n', 'npm WARN config x'],
  ['connect ECONNREFUSED ::1', `connect ECONNREFUSED ::1\n${NETWORK_HINT}`],
  ['Network access is disabled', `Network access is disabled\n${NETWORK_HINT}`],
  [`ENOTFOUND\n${NETWORK_HINT}`, `ENOTFOUND\n${NETWORK_HINT}`],
])('refines %j', (message, expected) => {
  expect(refineErrorMessage(message)).toBe(expected)
})
