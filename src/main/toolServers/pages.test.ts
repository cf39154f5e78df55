/*
 * Follows paging from the first page to the last, and checks that foreign cursors are refused. The
 * reading loop hands `next.cursor` back to `page` until `next` is null, then compares the joined
 * slices with the body. The cursor table expects a throw in each case, so a bad cursor can't pass
 * for a first page.
 */
import { expect, test } from 'vitest'
import { encodeCursor, page } from './pages.ts'

/**
 * The emoji is two units long, so a budget counted in units can fall between its halves.
 */
const body = Array.from({ length: 300 }, (_, line) => `line ${line} 😀`).join('\n')

test('following the cursors gives every character once, each page within its budget', () => {
  const slices: string[] = []
  let cursor: string | undefined
  do {
    const result = page('notes', body, cursor, { budget: 700, omissions: ['hidden files'], nextLineFor: () => 7 })
    const { text } = result.content[0]!
    const { content, next, ...paging } = result.structuredContent
    expect(text.length).toBeLessThanOrEqual(700)
    expect(text).toBe(`notes\n\n${content}\n\n<paging>${JSON.stringify({ ...paging, next })}</paging>`)
    // Half a pair would come back from UTF-8 as U+FFFD and break this equality.
    expect(Buffer.from(content).toString()).toBe(content)
    expect(paging.omissions).toEqual(
      next
        ? ['hidden files', `remaining ${body.length - next.position} characters; continue with cursor (or offset=7)`]
        : ['hidden files'],
    )
    slices.push(content)
    cursor = next?.cursor
  } while (cursor)
  expect(slices.length).toBeGreaterThan(5)
  expect(slices.join('')).toBe(body)
})

test('a page ends where the caller wants it to, and says what the caller adds', () => {
  const { structuredContent } = page('r', 'abcdef', undefined, {
    start: 1,
    end: 3,
    extraFor: (start, end) => ({ start, end }),
  })
  expect(structuredContent).toMatchObject({ content: 'bc', end: 3, complete: false, extra: { start: 1, end: 3 } })
  expect(page('r', '').structuredContent).toMatchObject({ content: '', complete: true, next: null })
  // Even a single character exceeds 50 once the trailer surrounds it.
  expect(() => page('r', body, undefined, { budget: 50 })).toThrow('Paging metadata exceeds output budget')
})

// Only undefined means "no cursor", so null is refused. Position 3 equals the length of "abc", and
// a cursor must lie below it.
test.each([
  ['', 'Invalid continuation cursor'],
  [null, 'Invalid continuation cursor'],
  ['x'.repeat(1001), 'Invalid continuation cursor'],
  [7, 'Invalid continuation cursor'],
  ['bm90IGpzb24', 'Invalid continuation cursor'],
  [encodeCursor('other', 'abc', 1), 'Stale or cross-resource continuation cursor'],
  [encodeCursor('r', 'abd', 1), 'Stale or cross-resource continuation cursor'],
  [encodeCursor('r', 'abc', 3), 'Stale or cross-resource continuation cursor'],
])('the cursor %j opens nothing', (cursor, message) => {
  expect(() => page('r', 'abc', cursor)).toThrow(message)
})
