import type { PagedToolResult } from '../pages.ts'

interface PlainToolResult {
  readonly content: readonly { readonly type: 'text'; readonly text: string }[]
  readonly isError?: true
}

/** What a tool answers, in the form of the protocol. */
export type ToolResult = PlainToolResult | PagedToolResult

export function text(body: string): ToolResult {
  return { content: [{ type: 'text', text: body }] }
}

/** A refusal that the agent reads and can act on. */
export function fail(message: string): ToolResult {
  return { ...text(message), isError: true }
}
