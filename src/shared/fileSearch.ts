export interface Mention {
  /** Index of the at sign. */
  readonly start: number
  /** What stands between the at sign and the caret. */
  readonly query: string
}

/** The file mention that ends at the caret, if the at sign opens a word. */
export function findMentionAt(text: string, caret: number): Mention | null {
  for (let index = caret - 1; index >= 0; index--) {
    const char = text.charAt(index)
    if (/\s/.test(char)) return null
    if (char === '@') {
      const before = text.charAt(index - 1)
      return before === '' || /[\s([{"'`]/.test(before) ? { start: index, query: text.slice(index + 1, caret) } : null
    }
  }
  return null
}
