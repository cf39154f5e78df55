/*
 * Pins the limit of taskFromPlan from both sides: a text of exactly 90,000 characters goes into
 * the description whole, and one more character swaps it for a pointer to the folder.
 */
import { expect, test } from 'vitest'
import { taskFromPlan } from './taskFromPlan.ts'

test('a plan goes into the task whole, or as a pointer when it is too long', () => {
  const describe = (text: string): string | undefined =>
    taskFromPlan({ path: '/ferry' }, { path: 'docs/plan.md', title: 'Plan' }, text).description
  const longest = '#'.repeat(90_000)
  expect(describe(longest) === `Implement the plan in \`docs/plan.md\`.\n\n${longest}`).toBe(true)
  expect(describe(`${longest}#`)).toBe(
    'Implement the plan in `docs/plan.md`.\n\nRead the full Markdown document in the project folder at `/ferry` before implementing it.',
  )
})
