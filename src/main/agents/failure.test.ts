/*
 * Sends error texts of Codex through `toldFailure` into a failed result, then reads back the kind
 * with `failureOf` and the user's text with `failureReason`.
 */
import { expect, it } from 'vitest'
import type { AgentFailure } from '../../shared/fallback.ts'
import type { AgentResult } from './contract.ts'
import { failureOf, failureReason, toldFailure } from './failure.ts'

const NOT_LOGGED_IN = 'Not logged in — log in in Settings → Subscriptions'

// A row without a third value expects its text unchanged. The 401 row holds the order of the word
// lists: `quota` alone would make it a usage limit, so Codex's own words must be tried before the
// general ones.
it.each<[string, AgentFailure['kind'] | undefined, string?]>([
  [
    'Failed to start codex: spawn codex ENOENT',
    'not installed',
    '`codex` was not found. Install an agent tool, log in to it, and try again.',
  ],
  ['Failed to start codex: spawn codex EACCES', 'unavailable'],
  ['codex is out of date. Update it, then try again.', 'out of date'],
  ['Not logged in · Please run /login', 'no login', NOT_LOGGED_IN],
  [
    'unexpected status 401 Unauthorized: quota',
    'no login',
    `${NOT_LOGGED_IN}\nunexpected status 401 Unauthorized: quota`,
  ],
  ['Failed to refresh token: 429 Too Many Requests', 'unavailable'],
  ['error sending request for url (https://auth.openai.com/oauth/token)', 'unavailable'],
  ['error sending request for url (https://chatgpt.com/backend-api/codex/responses)', undefined],
  ['Codex ran out of room in the model’s context window.', 'session full'],
  ['', undefined, 'unknown error'],
])('takes "%s" for "%s"', (errorMessage, kind, told = errorMessage) => {
  const run = { exitCode: 1, sessionId: null, finalText: '', structured: null, cancelled: false }
  // The spread brings in `refusal`; without it or `isError`, `failureOf` gives null.
  const result: AgentResult = { ...run, isError: true, ...toldFailure('codex', errorMessage) }
  expect(failureOf(result)?.kind).toBe(kind)
  expect(failureReason(result)).toBe(told)
})
