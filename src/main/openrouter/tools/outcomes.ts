import { type ToolOutcome, truncateToolOutput } from '../toolOutcome.ts'

export function answer(output: string): ToolOutcome {
  return { output: truncateToolOutput(output), isError: false }
}

export function failure(output: string): ToolOutcome {
  return { output: truncateToolOutput(output), isError: true }
}
