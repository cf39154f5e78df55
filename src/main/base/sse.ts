const MAX_FRAME = 16_777_216
const LINE_END = /\r\n?|\n/g

/** Cuts a stream of server-sent events into frames and tells the data of each. The text may come in any pieces. */
export class SseDecoder {
  readonly #onFrame: (data: string) => void
  /** Of a line without its end. Pieces are joined once, or a long line would be copied with every piece. */
  #pieces: string[] = []
  #lines: string[] = []
  /** Characters of the frame so far. */
  #size = 0
  #endedInReturn = false

  constructor(onFrame: (data: string) => void) {
    this.#onFrame = onFrame
  }

  /** `final` ends the stream, and with it a last frame that has no blank line behind it. */
  push(text: string, final = false): void {
    // The second half of a line end whose first half came with the text before.
    let start = this.#endedInReturn && text.startsWith('\n') ? 1 : 0
    for (const end of text.matchAll(LINE_END)) {
      if (end.index < start) continue
      this.#add(text.slice(start, end.index))
      this.#endLine()
      start = end.index + end[0].length
    }
    this.#add(text.slice(start))
    if (text !== '') this.#endedInReturn = text.endsWith('\r')
    if (final) {
      this.#endLine()
      this.#endFrame()
    }
  }

  #add(piece: string): void {
    if (piece === '') return
    this.#size += piece.length
    if (this.#size > MAX_FRAME) throw new Error('OpenRouter SSE frame exceeds the supported size.')
    this.#pieces.push(piece)
  }

  #endLine(): void {
    if (this.#pieces.length === 0) return this.#endFrame()
    this.#lines.push(this.#pieces.length === 1 ? this.#pieces[0]! : this.#pieces.join(''))
    this.#pieces = []
  }

  #endFrame(): void {
    if (this.#lines.length === 0) return
    const data = this.#lines.flatMap((line) => {
      if (line === 'data') return ['']
      return line.startsWith('data:') ? [line.slice(line[5] === ' ' ? 6 : 5)] : []
    })
    this.#lines = []
    this.#size = 0
    this.#onFrame(data.join('\n'))
  }
}
