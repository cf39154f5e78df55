/*
 * Runs `cursor-agent` for one request. Options it can't serve are refused first; then the prompt
 * goes to standard input and the rest into arguments. The shared runner gets both, along with the
 * line parser and a closing step, which work on the same parser state.
 */
import type { AgentAdapter, AgentRunOptions } from '../contract.ts'
import type { ParserState } from '../parsers.ts'
import { parseStructured, readableFolderArgs } from '../run.ts'
import { instructedPrompt, refuseUnsupported, runUnguardedProgram } from '../unguardedProgram.ts'
import { parseCursorLine } from './lines.ts'

const READ_ONLY_GUARDRAIL =
  'Read-only run: do NOT modify, create, or delete files and do NOT run mutating shell or git commands (no file writes/edits, git commit, rm, mv, etc.).'

export const cursorAdapter: AgentAdapter = {
  provider: 'cursor',
  run: (options, onEvent) => {
    refuseUnsupported(options)
    const { jsonSchema } = options
    const complete = (state: ParserState): void => {
      // Streamed pieces stand in when no final text has come. This must precede the parsing below,
      // which reads the final text.
      state.finalText ||= state.streamedText
      if (jsonSchema) state.structured = parseStructured(state.finalText)
    }
    const stdin = instructedPrompt(options, READ_ONLY_GUARDRAIL, schemaHint(jsonSchema))
    const tool = {
      provider: 'cursor' as const,
      command: 'cursor-agent',
      args: cursorArgs(options),
      stdin,
      parse: parseCursorLine,
      complete,
    }
    return runUnguardedProgram(tool, options, onEvent)
  },
}

function cursorArgs(options: AgentRunOptions): readonly string[] {
  // The parser relies on this output format, with its partial text. `--mode ask` and `--force`
  // exclude each other. A null or empty session id adds no `--resume`, and an empty server list no
  // `--approve-mcps`.
  return [
    '-p',
    '--output-format',
    'stream-json',
    '--stream-partial-output',
    '--trust',
    '--workspace',
    options.cwd,
    '--model',
    options.model,
    ...(options.readOnly ? ['--mode', 'ask'] : ['--force']),
    ...(options.resumeSessionId ? ['--resume', options.resumeSessionId] : []),
    ...readableFolderArgs(options),
    ...(options.mcpServers?.length ? ['--approve-mcps'] : []),
  ]
}

/** Cursor Agent has no switch for a reply schema. */
function schemaHint(schema: object | undefined): string {
  // The schema travels in the prompt, so the answer is still plain text that `complete` has to
  // parse.
  if (!schema) return ''
  return `Respond with JSON only that matches this JSON Schema (no markdown fences):\n${JSON.stringify(schema)}`
}
