import { GUARD_UNAVAILABLE_MESSAGE } from '../agentGuard/admission.ts'
import type { SubscriptionProvider } from '../../shared/types.ts'
import type { AgentListener, AgentProcess, AgentRunOptions } from './contract.ts'
import { toldFailure } from './failure.ts'
import { type LineParser, parserState, type ParserState } from './parsers.ts'
import { type Command, inReadOnlySandbox, missingProgramText } from './readOnlySandbox.ts'
import { errorMessage, refuseForeignSession, runProgram, safeListener, withInstructions } from './run.ts'

/** What tells Antigravity and Cursor Agent apart. Neither has a hook that could check a tool call before it runs. */
interface UnguardedProgram extends Command {
  readonly provider: SubscriptionProvider
  readonly stdin: string
  readonly parse: LineParser
  /** Completes what the output told, once it has ended. */
  readonly complete?: (state: ParserState) => void
  /** Whether the error output says that the program refused its own tool calls. */
  readonly wasDenied?: (stderr: string) => boolean
}

export function refuseUnsupported(options: AgentRunOptions): void {
  refuseForeignSession(options)
  if (options.guard) throw new Error(GUARD_UNAVAILABLE_MESSAGE)
}

/** The prompt under its instructions; a read-only run is told first that it is one. */
export function instructedPrompt(
  { readOnly, systemAppend = '', prompt }: AgentRunOptions,
  readOnlyRule: string,
  ...more: readonly string[]
): string {
  return withInstructions([readOnly ? readOnlyRule : '', systemAppend.trim(), ...more], prompt)
}

export function runUnguardedProgram(
  { provider, command, args, stdin, parse, complete, wasDenied = () => false }: UnguardedProgram,
  options: AgentRunOptions,
  onEvent: AgentListener,
): AgentProcess {
  const state = parserState(options.resumeSessionId)
  const program = { command, args }
  const launch = options.readOnly ? inReadOnlySandbox(program, options.cwd) : program
  return runProgram({ ...launch, name: command, cwd: options.cwd, stdin, parse, state }, onEvent, (end) => {
    const { exitCode, cancelled, stderr, lastWords } = end
    complete?.(state)
    const { sessionId, finalText, structured, resultEmitted } = state
    const denied = wasDenied(stderr)
    const saidNothing = !resultEmitted && finalText === '' && structured === null && stderr.trim() !== ''
    const isError = end.failed || denied || saidNothing
    if (!resultEmitted) safeListener(onEvent)({ type: 'result', text: finalText, isError })

    const reported = denied ? [stderr, state.errorMessage] : [state.errorMessage]
    const missing = missingProgramText(command, stderr) ?? ''
    return {
      exitCode,
      sessionId,
      finalText,
      structured,
      isError,
      cancelled,
      ...(isError ? toldFailure(provider, errorMessage(missing, ...reported, lastWords)) : {}),
    }
  })
}
