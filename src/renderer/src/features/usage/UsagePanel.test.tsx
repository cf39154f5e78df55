/*
 * Renders the usage views to static markup and compares the words a reader would see, so no DOM is
 * needed. Each case lays a few changed fields over a complete base object, which keeps the table
 * down to what matters for it.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { OpenRouterBudget } from '../../../../shared/openrouterViews.ts'
import type { SubscriptionUsage } from '../../../../shared/types.ts'
import { UsageBudget } from './UsageBudget.tsx'
import { resetText, UsageProvider } from './UsageProvider.tsx'

/**
 * Both windows are null, so a case with status ok shows a dash for each unless it brings its own.
 */
const usage: SubscriptionUsage = { provider: 'cursor', status: 'ok', fiveHour: null, weekly: null, fetchedAt: 0 }
/**
 * A reset time of 0 is long past, which is why the expected texts say "now".
 */
const budget: OpenRouterBudget = {
  limitUsd: 10,
  spentUsd: 5,
  reservedUsd: 0,
  remainingUsd: 5,
  weekStartsAt: 0,
  resetsAt: 0,
  pendingRequests: 0,
  priorReservedUsd: 0,
}

/** What stands there, in reading order. */
function words(html: string): string {
  // Tags turn into spaces and not into nothing, or neighbouring elements would run together:
  // "Cursor" and "Max" would read "CursorMax". The runs of spaces this leaves are then folded into
  // one.
  return html
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
}

test.each<[Partial<SubscriptionUsage>, string]>([
  [{ message: 'No limits' }, 'Cursor 5h — Week — No limits'],
  [{ status: 'error' }, 'Cursor Unavailable'],
  [{ status: 'unavailable', message: 'Not logged in', source: 'stream' }, 'Cursor Not logged in'],
  [{ source: 'session-log', plan: 'Max' }, 'Cursor Max from last session 5h — Week —'],
])('a subscription with %j', (more, text) => {
  expect(words(renderToStaticMarkup(<UsageProvider name="Cursor" usage={{ ...usage, ...more }} />))).toBe(text)
})

test('the meter takes its colour from the exact value', () => {
  // The label rounds 69.6 to 70%, but the meter is handed 69.6 itself, and the colour has to
  // follow that.
  const window = { usedPercent: 69.6, resetsAt: null }
  const html = renderToStaticMarkup(<UsageProvider name="Codex" usage={{ ...usage, fiveHour: window }} />)
  expect(html).toContain('70%')
  expect(html).toContain('bg-accent')
})

// The last two cases are exhausted in different ways. With a limit of 0 the meter is expected to
// be full; with 5 spent and 5 reserved of 10 it stays at 50%, as reserved money is not drawn as
// spent.
test.each<[Partial<OpenRouterBudget>, string]>([
  [{}, 'OpenRouter billed USD Week 50% now $5.00 spent of $10.00'],
  [{ limitUsd: null, remainingUsd: null }, 'OpenRouter billed USD Week ∞ now $5.00 spent'],
  [
    { limitUsd: 0, spentUsd: 0.0042, remainingUsd: 0 },
    'OpenRouter billed USD Week 100% now $0.0042 spent of $0.00 Budget exhausted',
  ],
  [
    { reservedUsd: 5, remainingUsd: 0 },
    'OpenRouter billed USD Week 50% now $5.00 spent of $10.00 · $5.00 reserved Budget exhausted',
  ],
])('a budget with %j', (more, text) => {
  expect(words(renderToStaticMarkup(<UsageBudget budget={{ ...budget, ...more }} />))).toBe(text)
})

test('banked resets are told in one sentence', () => {
  // Without usableNow nothing is said about it; only an explicit false adds the remark, as in the
  // second case.
  expect(resetText('codex', { available: 2, expiresAt: null })).toBe(
    '2 usage limit resets available — redeem via /usage in Codex',
  )
  expect(resetText('cursor', { available: 1, usableNow: false, expiresAt: null })).toBe(
    '1 usage limit reset available (not usable yet)',
  )
})
