import { cutFront } from '../../../../shared/texts.ts'
import { plainOutput, splitBegun, steersTerminal, withoutControl } from '../../lib/plainOutput.ts'

export const MAX_OUTPUT = 1_048_576
const PIECE = 16_384

/** A growing text in pieces, so that what is added draws its end only. A piece ends with a line, unless lines are endless. */
export interface PrintedText {
  readonly pieces: readonly Piece[]
  readonly length: number
  /** The beginning of what can only be read with the next text. */
  readonly begun: string
}

export interface Piece {
  readonly id: number
  readonly text: string
}

export const NOTHING_PRINTED: PrintedText = { pieces: [], length: 0, begun: '' }

export function printedText(output: string): PrintedText {
  const text = plainOutput(output)
  return text === '' ? NOTHING_PRINTED : { pieces: [{ id: 0, text }], length: text.length, begun: '' }
}

/** Adds to the end; of a text that grows beyond the limit the beginning goes. */
export function print({ pieces, length, begun }: PrintedText, added: string): PrintedText {
  const last = pieces.at(-1) ?? { id: 0, text: '' }
  const [whole, rest] = splitBegun(begun + added)
  const text = steersTerminal(whole) ? withLineDrawnAnew(last.text, whole) : last.text + whole
  const lineEnd = text.length < PIECE ? 0 : text.lastIndexOf('\n') + 1
  const end = lineEnd || (text.length < 4 * PIECE ? 0 : text.length)
  const grown =
    end === 0
      ? [{ id: last.id, text }]
      : [
          { id: last.id, text: text.slice(0, end) },
          { id: last.id + 1, text: text.slice(end) },
        ]
  const excess = length - last.text.length + text.length - MAX_OUTPUT
  return { ...withoutBeginning([...pieces.slice(0, -1), ...grown], excess), begun: rest }
}

function withLineDrawnAnew(text: string, added: string): string {
  const lineStart = text.lastIndexOf('\n') + 1
  return text.slice(0, lineStart) + withoutControl(text.slice(lineStart) + added)
}

function withoutBeginning(pieces: readonly Piece[], excess: number): Omit<PrintedText, 'begun'> {
  let first = 0
  let rest = Math.max(0, excess)
  while (rest >= (pieces[first]?.text.length ?? Infinity)) rest -= pieces[first++]?.text.length ?? 0
  const kept = pieces.slice(first).map((piece, at) => (at === 0 && rest > 0 ? cutPiece(piece, rest) : piece))
  return { pieces: kept, length: kept.reduce((sum, { text }) => sum + text.length, 0) }
}

function cutPiece({ id, text }: Piece, start: number): Piece {
  return { id, text: cutFront(text, text.length - start) }
}

export function wholeText({ pieces }: PrintedText): string {
  return pieces.map(({ text }) => text).join('')
}
