/*
 * Checks the pure list functions behind a card drag: `hold` while the card is over something,
 * `drop` when it is let go, and `catchUp` for cards that came or went meanwhile. All tables but
 * the last start from the same four columns.
 */
import { expect, test } from 'vitest'
import { catchUp, drop, hold, type Columns } from './columns.ts'

const columns: Columns = { backlog: ['a', 'b'], in_progress: [], review: ['r', 's'], done: ['x', 'y', 'z'] }

// The last entry names only the columns that change; `{}` means that all stay as they were.
test.each([
  ['another card: takes its place', 'a', 's', { backlog: ['b'], review: ['r', 'a', 's'] }],
  ['an empty column', 'a', 'in_progress', { backlog: ['b'], in_progress: ['a'] }],
  ['a column: goes to its end', 'a', 'review', { backlog: ['b'], review: ['r', 's', 'a'] }],
  ['the middle of Done: goes to the top', 'r', 'y', { review: ['s'], done: ['r', 'x', 'y', 'z'] }],
  ['its own column', 'a', 'b', {}],
  ['nothing known', 'a', 'gone', {}],
])('a card held over %s', (_what, card, over, changed) => {
  expect(hold(columns, card, over)).toEqual({ ...columns, ...changed })
})

// Cards from another column go through `hold` first, as in a real drag, because `drop` only sorts
// the column the card is already in. In the last row review is held as a, r, s; a is taken out and
// put back at index 2, where s was, which gives r, s, a.
test.each([
  ['within a column', columns, 'a', 'b', 'backlog', ['b', 'a']],
  ['up within Done', columns, 'z', 'x', 'done', ['z', 'x', 'y']],
  ['from Review onto the middle of Done', hold(columns, 'r', 'y'), 'r', 'y', 'review', ['r', 'x', 'y', 'z']],
  ['on the column itself', hold(columns, 'a', 'review'), 'a', 'review', 'backlog', ['r', 's', 'a']],
  ['further down in the new column', hold(columns, 'a', 'r'), 'a', 's', 'backlog', ['r', 's', 'a']],
] as const)('a card dropped %s', (_what, held, card, over, origin, order) => {
  expect(drop(held, card, over, origin)).toEqual(order)
})

// A newcomer goes right below the card above it in the current list, or to the top if there is
// none.
test.each([
  ['came to the top', ['a', 'card', 'b'], ['new', 'a', 'b'], ['new', 'a', 'card', 'b']],
  ['came below a card', ['card', 'a', 'b'], ['a', 'new', 'b'], ['card', 'a', 'new', 'b']],
  ['left', ['a', 'card', 'b'], ['b'], ['card', 'b']],
  ['came one after the other', ['card'], ['new', 'newer'], ['new', 'newer', 'card']],
])('an order made before others %s', (_what, order, now, caughtUp) => {
  expect(catchUp(order, now, 'card')).toEqual(caughtUp)
})
