import { PROGRAMS, AGENT_RUNTIMES } from '../../../shared/programs/index.ts'
import type { AgentRuntime } from '../../../shared/programs/program.ts'

export function providerColour(provider: string): string {
  const { colour } = (AGENT_RUNTIMES as Readonly<Record<string, AgentRuntime | undefined>>)[provider] ?? PROGRAMS.codex
  return colour
}
