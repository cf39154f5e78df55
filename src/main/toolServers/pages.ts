import { asRecord, type JsonRecord } from '../../shared/json.ts'
import { sha256 } from '../base/digest.ts'

// The tool servers import this module: nothing here may reach the store, the bus or the settings.

const DEFAULT_BUDGET = 40_000
const MAX_CURSOR = 1_000

interface PageSettings {
  /** The most characters of the rendered page, its header and trailer included. */
  readonly budget?: number
  /** Where the page begins when there is no cursor. */
  readonly start?: number
  /** Where the page should end at the latest. */
  readonly end?: number
  /** Absent: the resource. */
  readonly header?: string | ((start: number, end: number) => string)
  readonly omissions?: readonly string[]
  /** The number of the line that begins at a position. */
  readonly nextLineFor?: (position: number) => number | undefined
  readonly extraFor?: (start: number, end: number, complete: boolean) => object | undefined
}

/** What a page says of itself. Its members keep this order: agents get it as text. */
interface Paging {
  readonly resource: string
  readonly start: number
  readonly end: number
  readonly totalChars: number
  readonly complete: boolean
  readonly omissions: readonly string[]
  readonly next: { readonly position: number; readonly cursor: string; readonly line?: number } | null
  readonly extra?: object
}

export interface PagedToolResult {
  readonly content: readonly { readonly type: 'text'; readonly text: string }[]
  readonly structuredContent: Paging & { readonly content: string }
}

let latest = { body: '', digest: sha256('') }

/** A long text is read page by page: its digest is made once. */
function digestOf(body: string): string {
  if (latest.body !== body) latest = { body, digest: sha256(body) }
  return latest.digest
}

/** Names a position in one body of one resource. For anything else the cursor is worthless. */
export function encodeCursor(resource: string, body: string, position: number): string {
  return cursorText(sha256(resource), digestOf(body), position)
}

export function cursorPosition(cursor: unknown, resource: string, body: string): number | undefined {
  if (cursor === undefined) return undefined
  const named = decodeCursor(cursor)
  const position = named['position']
  if (
    named['resource'] !== sha256(resource) ||
    named['version'] !== digestOf(body) ||
    !Number.isSafeInteger(position) ||
    (position as number) < 0 ||
    (position as number) >= body.length
  ) {
    throw new Error('Stale or cross-resource continuation cursor')
  }
  return position as number
}

/** Cuts a page from a body, so that the page as the agent reads it fits the budget. */
export function page(resource: string, body: string, cursor?: unknown, settings: PageSettings = {}): PagedToolResult {
  const { budget = DEFAULT_BUDGET } = settings
  const start = cursorPosition(cursor, resource, body) ?? settings.start ?? 0
  const requestedEnd = Math.min(body.length, Math.max(start, settings.end ?? body.length))
  const render = renderer(resource, body, start, settings)

  let end = requestedEnd
  let rendered = render(end)
  if (rendered.text.length > budget) {
    const overhead = rendered.text.length - rendered.slice.length
    end = Math.min(requestedEnd, start + Math.max(1, budget - overhead))
    rendered = render(end)
  }
  while (rendered.text.length > budget && end > start + 1) {
    end = Math.max(start + 1, end - (rendered.text.length - budget))
    rendered = render(end)
  }
  if (rendered.text.length > budget) throw new Error('Paging metadata exceeds output budget')
  return {
    content: [{ type: 'text', text: rendered.text }],
    structuredContent: { ...rendered.paging, content: rendered.slice },
  }
}

interface RenderedPage {
  readonly text: string
  readonly slice: string
  readonly paging: Paging
}

function renderer(
  resource: string,
  body: string,
  start: number,
  { header = resource, omissions = [], nextLineFor, extraFor }: PageSettings,
): (end: number) => RenderedPage {
  const resourceHash = sha256(resource)
  const version = digestOf(body)
  return (wantedEnd) => {
    const end = wholeCharacterEnd(body, start, wantedEnd)
    const complete = end >= body.length
    const line = complete ? undefined : nextLineFor?.(end)
    const extra = extraFor?.(start, end, complete)
    const paging: Paging = {
      resource,
      start,
      end,
      totalChars: body.length,
      complete,
      omissions: complete ? omissions : [...omissions, remainder(body.length - end, line)],
      next: complete
        ? null
        : {
            position: end,
            cursor: cursorText(resourceHash, version, end),
            ...(line === undefined ? {} : { line }),
          },
      ...(extra === undefined ? {} : { extra }),
    }
    const slice = body.slice(start, end)
    const title = typeof header === 'string' ? header : header(start, end)
    return { text: `${title}\n\n${slice}\n\n<paging>${JSON.stringify(paging)}</paging>`, slice, paging }
  }
}

function remainder(characters: number, line: number | undefined): string {
  const offset = line === undefined ? '' : ` (or offset=${line})`
  return `remaining ${characters} characters; continue with cursor${offset}`
}

/** A character outside the basic plane is two units long; a page holds both or none. */
function wholeCharacterEnd(body: string, start: number, end: number): number {
  const split = end > start && end < body.length && (body.codePointAt(end - 1) ?? 0) > 0xffff
  if (!split) return end
  return end - 1 > start ? end - 1 : end + 1
}

function cursorText(resource: string, version: string, position: number): string {
  return Buffer.from(JSON.stringify({ resource, version, position })).toString('base64url')
}

function decodeCursor(cursor: unknown): JsonRecord {
  const invalid = new Error('Invalid continuation cursor')
  if (typeof cursor !== 'string' || cursor === '' || cursor.length > MAX_CURSOR) throw invalid
  let value: unknown
  try {
    value = JSON.parse(Buffer.from(cursor, 'base64url').toString('utf8'))
  } catch {
    throw invalid
  }
  return asRecord(value)
}
