/*
 * Holds the short class table of `cn` against the library's full one. It collects class names from
 * the .tsx files under the parent folder, pairs them up and expects both mergers to give the same
 * string.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { extendTailwindMerge } from 'tailwind-merge'
import { expect, it } from 'vitest'
import { cn } from './cn.ts'

const VIEWS = join(import.meta.dirname, '..')

/** Knows all utilities there are, and here our theme too. */
const complete = extendTailwindMerge({
  extend: {
    theme: {
      text: ['cap', 'mono'],
      'font-weight': ['text', 'ui', 'title'],
      shadow: ['card', 'pop', 'dialog', 'drag'],
      tracking: ['cap'],
      ease: ['snap'],
      animate: ['beat', 'travel', 'shimmer'],
    },
  },
})

it('knows which of the classes in the views replace each other', () => {
  const words = readdirSync(VIEWS, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.tsx'))
    .flatMap((file) => readFileSync(join(VIEWS, file), 'utf8').match(/(?<=['"` ])[a-z@-][^\s'"`]*(?=['"` ])/g) ?? [])
  // A variant goes first: "hover:p-2" becomes "p-2", while a colon within brackets stays. A name
  // the full table knows collapses when doubled; an ordinary word stays twice and drops out.
  const classes = words
    .map((word) => word.replace(/^.*:(?![^[(]*[\])])/, ''))
    .filter((name) => complete(`${name} ${name}`) === name)
  // One of each kind is enough: "p-2" for "p-3".
  const kinds = [...new Map(classes.map((name) => [name.replace(/\d+(\.\d+)?/g, '0'), name])).values()]
  // Both orders count, as replacing can be one-sided: "px-3 p-2" becomes "p-2", but "p-2 px-3"
  // stays whole.
  const pairs = kinds.flatMap((first) => kinds.filter((name) => name !== first).map((second) => `${first} ${second}`))
  expect(pairs.filter((both) => cn(both) !== complete(both))).toEqual([])
})
