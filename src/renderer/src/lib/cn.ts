/*
 * Joins class names and drops those that a later one overrides, using a small hand-written table
 * in place of the library's own. `classGroups` sorts each name into a group by its prefix and
 * value, and of one group the last name under the same variants stays. `conflictingClassGroups`
 * adds the one-way cases, where a broad utility also removes earlier narrow ones. A name that fits
 * no group passes through untouched and replaces nothing, so a utility new to the views needs its
 * place in the table, or two of its kind both stay and the order of the stylesheet decides.
 */
import { clsx, type ClassValue } from 'clsx'
import { createTailwindMerge } from 'tailwind-merge'

/**
 * Takes whatever follows a prefix, so a group that uses it must come after the narrower groups of
 * the same prefix: the first group whose test passes gets the class. "text-[13px]" passes
 * `measure` and is a font size; "text-accent" fails it and falls through to `color`. With `color`
 * listed first, "text-[13px]" would count as a colour and remove an earlier "text-accent".
 */
const any = (): boolean => true
/** "2", "[1.5px]" or "px": no colour. */
const measure = (value: string): boolean => /^(\[?[\d.]|px$)/.test(value)

/** Utilities whose name alone says which property they set. */
const PLAIN = `
  p px py pt pr pb pl m mx my mt mr mb ml gap gap-x gap-y size w h min-w min-h max-w max-h
  inset inset-x inset-y top right bottom left z grow shrink basis grid-cols
  justify justify-items justify-self content items self place-content place-items
  overflow overflow-x overflow-y rounded rounded-t rounded-r rounded-b rounded-l rounded-tl shadow opacity
  leading tracking whitespace line-clamp list object cursor select resize
  mask-b-from transition duration ease animate translate translate-x translate-y scale rotate outline-offset`
  .trim()
  .split(/\s+/)

/** Utilities that set a width with a number, and else a colour. */
const LINES = ['border', 'border-x', 'border-y', 'border-t', 'border-r', 'border-b', 'border-l', 'ring', 'inset-ring']

/** The ones that the views use. With its own table of all there are, the library would hold up the window's first picture. */
const merge = createTailwindMerge(() => ({
  cacheSize: 500,
  theme: {},
  classGroups: {
    display: ['block', 'inline-block', 'inline', 'flex', 'inline-flex', 'grid', 'inline-grid', 'contents', 'hidden'],
    position: ['static', 'fixed', 'absolute', 'relative', 'sticky'],
    direction: ['flex-row', 'flex-col'],
    wrap: ['flex-wrap', 'flex-nowrap'],
    truncate: ['truncate'],
    unseen: ['sr-only'],
    container: ['@container', '@container-size'],
    namedContainer: [(name: string) => name.startsWith('@container/')],
    flex: [{ flex: [any] }],
    ringInset: ['ring-inset'],
    case: ['uppercase', 'lowercase', 'capitalize', 'normal-case'],
    visibility: ['visible', 'invisible'],
    align: ['text-left', 'text-center', 'text-right'],
    clip: ['text-clip', 'text-ellipsis'],
    breaks: ['text-wrap', 'text-nowrap', 'text-balance', 'text-pretty'],
    fontSize: [{ text: ['cap', 'sm', 'base', 'lg', 'xl', 'mono', measure] }],
    color: [{ text: [any] }],
    family: ['font-sans', 'font-mono'],
    weight: [{ font: [any] }],
    borderStyle: ['border-solid', 'border-dashed'],
    ...Object.fromEntries(
      LINES.flatMap((name) => [
        [name, [{ [name]: ['', measure] }]],
        [`${name}-color`, [{ [name]: [any] }]],
      ]),
    ),
    backgroundImage: [{ bg: [(value: string) => /^(linear-to-|\[linear-gradient|\(image:)/.test(value)] }],
    backgroundSize: [{ 'bg-size': [any] }],
    background: [{ bg: [any] }],
    ...Object.fromEntries(PLAIN.map((name) => [name, [{ [name]: ['', any] }]])),
  },
  conflictingClassGroups: {
    unseen: [
      'position',
      'size',
      'w',
      'h',
      'p',
      'px',
      'py',
      'pt',
      'pr',
      'pb',
      'pl',
      'm',
      'mx',
      'my',
      'mt',
      'mr',
      'mb',
      'ml',
      'overflow',
      'overflow-x',
      'overflow-y',
      'whitespace',
    ],
    namedContainer: ['container'],
    p: ['px', 'py', 'pt', 'pr', 'pb', 'pl'],
    px: ['pr', 'pl'],
    py: ['pt', 'pb'],
    m: ['mx', 'my', 'mt', 'mr', 'mb', 'ml'],
    mx: ['mr', 'ml'],
    my: ['mt', 'mb'],
    size: ['w', 'h'],
    gap: ['gap-x', 'gap-y'],
    inset: ['inset-x', 'inset-y', 'top', 'right', 'bottom', 'left'],
    'inset-x': ['right', 'left'],
    'inset-y': ['top', 'bottom'],
    flex: ['basis', 'grow', 'shrink'],
    'place-content': ['content', 'justify'],
    'place-items': ['items', 'justify-items'],
    overflow: ['overflow-x', 'overflow-y'],
    fontSize: ['leading'],
    'line-clamp': ['display', 'overflow'],
    truncate: ['clip', 'overflow', 'overflow-x', 'overflow-y', 'whitespace'],
    rounded: ['rounded-t', 'rounded-r', 'rounded-b', 'rounded-l', 'rounded-tl'],
    'rounded-t': ['rounded-tl'],
    'rounded-l': ['rounded-tl'],
    border: ['border-x', 'border-y', 'border-t', 'border-r', 'border-b', 'border-l'],
    'border-color': ['border-t-color', 'border-r-color', 'border-b-color', 'border-l-color'],
    'border-x': ['border-r', 'border-l'],
    'border-y': ['border-t', 'border-b'],
  },
  conflictingClassGroupModifiers: {},
  // Elsewhere a "/" only adds to what the class says.
  postfixLookupClassGroups: ['container'],
  orderSensitiveModifiers: ['*', '**', 'after', 'before', 'file', 'marker', 'placeholder', 'selection'],
}))

/** Joins class names; of two that set the same property the later one wins. */
export function cn(...classes: readonly ClassValue[]): string {
  // `clsx` flattens nested arrays and leaves out false, null and undefined, so callers can write
  // `checked && 'bg-ink'`. Order matters in the merge: 'px-2 p-3' gives "p-3", while 'p-3 px-2'
  // keeps both. A caller's `className` therefore goes last to win over the defaults.
  return merge(clsx(classes))
}
