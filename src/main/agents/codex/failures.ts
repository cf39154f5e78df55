import type { FailureWords } from '../failure.ts'

/** Apostrophes may be typographic. */
export const codexFailures: FailureWords = [
  [/selected model is at capacity/i, { kind: 'busy', ofModel: true }],
  [/currently experiencing high demand/i, { kind: 'busy', ofModel: true }],
  // The login may be good: its service, or the way there, is out of order. One that is not good is named further down.
  [/^failed to refresh token: |^error sending request for url \(\S+\/oauth\/token\)/i, { kind: 'unavailable' }],
  // A used up subscription says so itself.
  [/exceeded retry limit, last status: 429/i, { kind: 'busy' }],
  [/unexpected status 5\d\d/i, { kind: 'busy' }],
  [/unexpected status 401/i, { kind: 'no login' }],
  // A region that is not served, or a page that wants a browser: no new login would help.
  [/unexpected status 403/i, { kind: 'unavailable' }],
  [/please log out and sign in again/i, { kind: 'no login' }],
  [/to use codex with your chatgpt plan/i, { kind: 'unavailable' }],
  [/^bwrap:/i, { kind: 'unavailable' }],
  [/ran out of room in the model['’]s context window/i, { kind: 'session full' }],
]
