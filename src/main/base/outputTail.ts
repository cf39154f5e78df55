/** The last bytes of a text, from a whole character on. */
export function outputTail(value: string | Uint8Array, limit = 65_536): string {
  const bytes =
    typeof value === 'string' ? Buffer.from(value) : Buffer.from(value.buffer, value.byteOffset, value.length)
  let start = Math.max(0, bytes.length - limit)
  while (start < bytes.length && (bytes[start]! & 0xc0) === 0x80) start++
  return bytes.toString('utf8', start)
}

/** The end of a stream of output. Old pieces go as new ones come, so that a chatty command costs no more than its limit. */
export class OutputTail {
  private readonly limit: number
  private readonly pieces: Buffer[] = []
  private length = 0
  truncated = false

  constructor(limit: number) {
    this.limit = limit
  }

  append(text: string): void {
    const piece = Buffer.from(text)
    this.pieces.push(piece)
    this.length += piece.length
    while (this.length > this.limit) {
      const excess = this.length - this.limit
      const oldest = this.pieces[0]!
      this.truncated = true
      if (oldest.length <= excess) this.pieces.shift()
      else this.pieces[0] = oldest.subarray(excess)
      this.length -= Math.min(oldest.length, excess)
    }
  }

  text(): string {
    return outputTail(Buffer.concat(this.pieces), this.limit)
  }
}
