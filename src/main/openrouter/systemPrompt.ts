/*
 * Puts together the first instructions for a model: a role text chosen by the kind of run, then
 * the caller's addition, then what the MCP servers say.
 */
import type { AgentRunOptions } from '../agents/contract.ts'

/** What a model is told before anything else. */
export function buildSystemPrompt(
  { profile, readOnly, cwd, systemAppend = '' }: AgentRunOptions,
  mcpInstructions: readonly string[],
): string {
  const parts = [roleText(profile === 'title', readOnly === true, cwd), systemAppend.trim(), mcpInstructions.join('\n')]
  // Without this filter an empty part would leave stray blank lines.
  return parts.filter((part) => part !== '').join('\n\n')
}

function roleText(isTitle: boolean, readOnly: boolean, cwd: string): string {
  // Comes first, so a title run gets this text even when it is read-only.
  if (isTitle) return 'Respond concisely according to the user prompt.'
  if (readOnly) {
    return `You are running in a read-only workspace (${cwd}). Use the provided tools to inspect files as needed. Do not claim to have edited files.`
  }
  return `You are a coding agent working in ${cwd}. Use the provided tools (Read, Glob, Grep, Write, Edit, Bash, and any MCP tools) to inspect, edit, and verify your work.`
}
