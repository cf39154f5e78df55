/** The first characters of a text, at most `max` UTF-16 units. A character of two units is never cut in half. */
export function cut(text: string, max: number): string {
  return text.length <= max ? text : text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '')
}

/** The sentence of a failure. */
export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** The text on one line, with an ellipsis where it had to be cut. */
export function truncateTitle(text: string, max = 80): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length <= max ? line : `${cut(line, max - 1).trimEnd()}…`
}
