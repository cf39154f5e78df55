import { type ToolOutcome, truncateToolOutput } from '../toolOutcome.ts'

/** What a search has found, or that it has found nothing, and whether there may be more. */
export function searchAnswer(found: readonly string[], nothing: string, isCapped: boolean): ToolOutcome {
  const lines = found.length > 0 ? found : [nothing]
  return answer([...lines, ...(isCapped ? ['… (result limit reached)'] : [])].join('\n'))
}

export function answer(output: string): ToolOutcome {
  return { output: truncateToolOutput(output), isError: false }
}

export function failure(output: string): ToolOutcome {
  return { output: truncateToolOutput(output), isError: true }
}
