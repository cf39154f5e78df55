import { basename, dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { LISTED, QUOTED } from '../../../shared/previewMarks.ts'
import { cut, LINE_BREAK_RE, visibleText } from '../../../shared/texts.ts'
import { sha256 } from '../../base/digest.ts'
import { MAX_PREVIEW } from '../../db/chatApprovals.ts'

export interface ApprovalDescription {
  /** What the user reads before deciding. */
  readonly preview: string
  /** Stands for the state that the preview tells of. */
  readonly fingerprint: string
  /** What git must still find in the moment in which it commits or pushes. */
  readonly approved?: string
}

/** A text that stands whole in a preview, or a list that may be shortened. */
type Piece = string | { readonly list: string }

const SHORTENED = 'Shortened: some lists above are too long to be shown whole.'

/** Each build of kIVO lies in a folder of its own. */
const BUILD = basename(dirname(fileURLToPath(import.meta.url)))

/** Fingerprints are compared with those from before a restart: the members of a state always come in the same order. */
export function description(state: object, pieces: readonly Piece[]): ApprovalDescription {
  return { preview: previewOf(pieces), fingerprint: `${sha256(JSON.stringify(state))} ${BUILD}` }
}

/** How the state of an approval differs from today's. Another build of kIVO may put other things into a fingerprint. */
export function differenceOf(approved: string | undefined, now: string): 'none' | 'state' | 'build' {
  const [state, build] = approved?.split(' ') ?? []
  const [stateNow, buildNow] = now.split(' ')
  if (state === stateNow) return 'none'
  return build === buildNow ? 'state' : 'build'
}

/** An agent's own text, told apart from our lines. Many lines alike could move the end of it out of sight. */
export function quoted(text: string): string {
  const runs: { readonly line: string; count: number }[] = []
  for (const written of text.split(LINE_BREAK_RE)) {
    const line = written.trim() === '' ? '' : written
    const last = runs.at(-1)
    if (last?.line === line) last.count += 1
    else runs.push({ line, count: 1 })
  }
  return runs.flatMap(({ line, count }) => quotedRun(line, count)).join('\n')
}

function quotedRun(line: string, count: number): readonly string[] {
  if (line === '') return [count === 1 ? QUOTED : `⋮ ${count} empty lines`]
  const shown = `${QUOTED} ${line}`
  return count <= 3 ? Array.from({ length: count }, () => shown) : [shown, `⋮ the same line ${count - 1} more times`]
}

/** For names that stand within a line of ours. */
export function oneLine(text: string): string {
  return text.replace(LINE_BREAK_RE, '⏎')
}

/** Nobody may approve what they can't see: what defines the action fits, or there is no preview. */
export function previewOf(given: readonly Piece[]): string {
  const pieces = given.map((piece) =>
    typeof piece === 'string' ? visibleText(piece) : { list: visibleText(piece.list).replace(/^(?=.)/gm, LISTED) },
  )
  const whole = pieces.map((piece) => (typeof piece === 'string' ? piece : piece.list)).join('\n')
  if (whole.length <= MAX_PREVIEW) return whole
  const lists = pieces.filter((piece) => typeof piece !== 'string')
  const fixed = whole.length - lists.reduce((sum, { list }) => sum + list.length, 0)
  let room = MAX_PREVIEW - fixed - SHORTENED.length - 1
  if (lists.length === 0 || room < 0) {
    throw new Error('The action is too long for the user to see it whole. Ask for less at once.')
  }
  // What a short list leaves goes to the longer ones.
  const shown = new Map<Piece, string>()
  for (const [position, piece] of lists.toSorted((one, other) => one.list.length - other.list.length).entries()) {
    const text = shorten(piece.list, Math.floor(room / (lists.length - position)))
    room -= text.length
    shown.set(piece, text)
  }
  return [...pieces.map((piece) => (typeof piece === 'string' ? piece : shown.get(piece))), SHORTENED].join('\n')
}

/** Whole lines, as far as there is a whole one. */
function shorten(list: string, max: number): string {
  if (list.length <= max) return list
  const start = list.slice(0, max + 1)
  const end = start.lastIndexOf('\n')
  return end > 0 ? start.slice(0, end) : cut(list, max)
}
