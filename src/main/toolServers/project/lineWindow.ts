import { cursorPosition, page } from '../pages.ts'
import { fail, type ToolResult } from './results.ts'

const DEFAULT_LINES = 120
const MAX_LINES = 5000

interface LineWindow {
  readonly resource: string
  /** Names the text, in the header and in messages. */
  readonly title: string
  readonly body: string
  readonly offset: unknown
  readonly limit: unknown
  readonly cursor: unknown
  /** Stands above the header. */
  readonly preface?: string
}

/** Some whole lines of a text, from a line or from where the previous page has ended. */
export function pageOfLines({ resource, title, body, cursor, preface, ...wanted }: LineWindow): ToolResult {
  const { offset = 1, limit = DEFAULT_LINES } = wanted
  if (!isCount(offset, Number.MAX_SAFE_INTEGER)) return wrongCount('offset', Number.MAX_SAFE_INTEGER)
  if (!isCount(limit, MAX_LINES)) return wrongCount('limit', MAX_LINES)

  const starts = lineStarts(body)
  const total = starts.length
  const continued = cursorPosition(cursor, resource, body)
  const start = continued ?? starts[offset - 1]
  if (start === undefined) {
    return fail(`"${title}" has only ${total} lines; offset ${offset} is past the end.`)
  }
  const atLineStart = (position: number): boolean => position === 0 || body[position - 1] === '\n'
  const lines = (from: number, to: number): { readonly first: number; readonly last: number } => {
    const first = lineAt(starts, from)
    return { first, last: to > from ? lineAt(starts, to - 1) : first }
  }
  // A page that begins inside a line counts the rest of it as a line.
  const end = starts[lineAt(starts, start) - 1 + limit] ?? body.length
  return page(resource, body, undefined, {
    start,
    end,
    header: (from, to) => {
      const { first, last } = lines(from, to)
      return `${preface ? `${preface}\n\n` : ''}${title} (lines ${first}-${last} of ${total})`
    },
    nextLineFor: (position) => (atLineStart(position) ? lineAt(starts, position) : undefined),
    extraFor: (from, to, complete) => {
      const { first, last } = lines(from, to)
      const withinLine = !complete && !atLineStart(to)
      return { startLine: first, endLine: last, totalLines: total, ...(withinLine ? { withinLine } : {}) }
    },
  })
}

function isCount(value: unknown, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= max
}

function wrongCount(name: string, max: number): ToolResult {
  return fail(`${name} must be an integer between 1 and ${max}.`)
}

/** Where each line begins. A line break at the very end opens no further line; an empty text has one line. */
function lineStarts(body: string): readonly number[] {
  const starts = [0]
  for (let end = body.indexOf('\n'); end !== -1 && end < body.length - 1; end = body.indexOf('\n', end + 1)) {
    starts.push(end + 1)
  }
  return starts
}

/** The number of the line that holds a position, counted from 1. */
function lineAt(starts: readonly number[], position: number): number {
  let low = 0
  let high = starts.length
  while (low < high) {
    const middle = (low + high) >>> 1
    if ((starts[middle] ?? Infinity) <= position) low = middle + 1
    else high = middle
  }
  return low
}
