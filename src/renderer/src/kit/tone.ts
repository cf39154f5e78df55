/** Colours that carry a meaning: states, selection, tiers. */
export type Tone = 'running' | 'waiting' | 'failed' | 'success' | 'accent' | 'accent-2' | 'pink' | 'muted'

export const TONE_TEXT: Readonly<Record<Tone, string>> = {
  running: 'text-running',
  waiting: 'text-waiting',
  failed: 'text-failed',
  success: 'text-success',
  accent: 'text-accent',
  'accent-2': 'text-accent-2',
  pink: 'text-pink',
  muted: 'text-muted',
}
