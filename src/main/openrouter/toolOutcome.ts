/** What a tool answers to the model. A tool that fails gives an outcome, too. */
export interface ToolOutcome {
  readonly output: string
  readonly isError: boolean
  /** Pictures as data URLs; absent when there are none. */
  readonly images?: readonly string[]
}

/** The most that a tool of ours answers, in bytes. */
export const MAX_TOOL_OUTPUT_BYTES = 32_768

/** The beginning of a text that is too long, with a note of what is missing. Never cuts a character in half. */
export function truncateToolOutput(text: string, limit = MAX_TOOL_OUTPUT_BYTES): string {
  // No character takes more than three bytes for each of its units.
  if (text.length * 3 <= limit) return text
  const bytes = Buffer.from(text)
  if (bytes.length <= limit) return text
  let end = limit
  while (end > 0 && (bytes[end]! & 0xc0) === 0x80) end--
  return `${bytes.toString('utf8', 0, end)}\n… (truncated ${bytes.length - end} bytes)`
}
