/*
 * Renders a system event to static markup and looks for the class text-failed: one failed check
 * colours the whole note, wherever it stands among the others.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { EventRow } from './EventRow.tsx'

test.each([
  ['✗ npm test (exit 1) · ✓ npm run lint (3s)', true],
  ['✓ npm run lint (3s) · ✗ npm test (exit 1)', true],
  ['✓ npm run lint (3s) · ✓ npm test (11s)', false],
])('the checks %s: failed is %s', (checks, failed) => {
  const row = renderToStaticMarkup(<EventRow event={{ type: 'system', text: `Verification: ${checks}` }} />)
  expect(row.includes('text-failed')).toBe(failed)
})
