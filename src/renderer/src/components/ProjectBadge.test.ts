import { expect, test } from 'vitest'
import { hue, initials } from './ProjectBadge.tsx'

test.each([
  ['my-app', 'MA'],
  ['foo.bar_baz', 'FB'],
  ['backend', 'BA'],
  ['x', 'X'],
  ['--', '?'],
  ['', '?'],
])('the initials of "%s" are %s', (name, text) => {
  expect(initials(name)).toBe(text)
})

test('a project keeps its colour', () => {
  expect(hue('abc')).toBe(234)
})
