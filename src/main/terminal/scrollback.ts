import { cutFront } from '../../shared/texts.ts'

/** The last `limit` characters of a stream of text. Pieces are kept as they came and joined only when somebody asks. */
export class Scrollback {
  private readonly limit: number
  private pieces: string[] = []
  private length = 0
  /** Pieces before this index have been dropped; the list is compacted now and then. */
  private first = 0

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
    }
    if (this.first > 1000) {
      this.pieces = this.pieces.slice(this.first)
      this.first = 0
    }
  }

  text(): string {
    return cutFront(this.pieces.slice(this.first).join(''), this.limit)
  }
}
