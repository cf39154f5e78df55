import { cutFront } from '../../shared/texts.ts'

/** Sets or resets modes of the terminal, such as the second screen or how a paste is passed on, or resets it all. */
// eslint-disable-next-line no-control-regex
const MODES = /\u001b(?:c|\[\?([\d;]+)([hl]))/g

/** A control sequence whose end is still to come. */
// eslint-disable-next-line no-control-regex
const BEGUN = /\u001b(?:\[[ -?]*|\][^\u0007\u001b]*)?$/

/** More than a control sequence has characters. */
const SEAM = 256

type Modes = Map<string, string>

/**
 * The last `limit` characters of what a terminal has printed, for one that shows it anew: the modes that were set before
 * come first. Pieces are kept as they came and joined only when somebody asks.
 */
export class Scrollback {
  private readonly limit: number
  private pieces: string[] = []
  private length = 0
  /** Pieces before this index have been dropped; the list is compacted now and then. */
  private first = 0
  /** As the dropped pieces have left them. */
  private readonly modes: Modes = new Map()
  /** The end of the dropped pieces, where a control sequence may have begun. */
  private seam = ''

  constructor(limit: number) {
    this.limit = limit
  }

  append(text: string): void {
    this.pieces.push(text)
    this.length += text.length
    for (;;) {
      const oldest = this.pieces[this.first]
      if (oldest === undefined || this.length - oldest.length < this.limit) break
      this.length -= oldest.length
      this.first++
      const dropped = this.seam + oldest
      followModes(this.modes, dropped)
      this.seam = dropped.slice(-SEAM)
    }
    if (this.first > 1000) {
      this.pieces = this.pieces.slice(this.first)
      this.first = 0
    }
  }

  text(): string {
    const all = this.pieces.slice(this.first).join('')
    const kept = cutFront(all, this.limit)
    const before = this.seam + all.slice(0, all.length - kept.length)
    const modes = [...followModes(new Map(this.modes), before)].map(([mode, state]) => `\u001b[?${mode}${state}`)
    const begun = BEGUN.exec(before.slice(-SEAM))?.[0] ?? ''
    return modes.join('') + begun + kept
  }
}

function followModes(modes: Modes, text: string): Modes {
  for (const [, numbers, state] of text.matchAll(MODES)) {
    if (numbers === undefined || state === undefined) modes.clear()
    else for (const mode of numbers.split(';')) modes.set(mode, state)
  }
  return modes
}
