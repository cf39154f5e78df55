import { dirname } from 'node:path'
import { requireRuntimeGuardCompatibility } from '../agentGuard/admission.ts'
import type { Env } from '../base/env.ts'
import type { AgentListener, AgentProcess, AgentResult, AgentRunOptions } from './contract.ts'
import { refineErrorMessage } from './diagnostics.ts'
import type { LineParser, ParserState } from './parsers.ts'
import { spawnLines } from './process.ts'

/** Session ids of the hosted-model runtime; no command-line tool knows them. */
const HOSTED_SESSION_PREFIX = 'openrouter:'

export function refuseForeignSession({ resumeSessionId }: AgentRunOptions): void {
  if (resumeSessionId?.startsWith(HOSTED_SESSION_PREFIX)) {
    throw new Error('Cannot resume an OpenRouter session with a subscription adapter.')
  }
}

function isWritingAgentRun({ profile, readOnly }: AgentRunOptions): boolean {
  return profile === 'agent' && readOnly !== true
}

export function isGuardedRun(options: AgentRunOptions): boolean {
  return options.guard !== undefined || isWritingAgentRun(options)
}

/** Starts a run at once, or a guarded one as soon as the installed tool is known to be fit for it. */
export function launchGuarded(
  provider: 'claude' | 'codex',
  options: AgentRunOptions,
  launch: () => AgentProcess,
): AgentProcess {
  if (!isGuardedRun(options)) return launch()
  if (!options.guard) throw new Error('Agent guard is required for writing agent runs')

  let cancelled = false
  let running: AgentProcess | undefined
  const start = async (): Promise<AgentResult> => {
    await requireRuntimeGuardCompatibility(provider, options.profile ?? 'agent')
    if (cancelled) return stoppedBeforeLaunch(options)
    running = launch()
    return running.result
  }
  const result = start()
  // Whoever asks for the result later still gets the refusal.
  result.catch(() => undefined)
  const cancel = (): void => {
    cancelled = true
    running?.cancel()
  }
  return { result, cancel }
}

function stoppedBeforeLaunch({ resumeSessionId = null }: AgentRunOptions): AgentResult {
  return {
    exitCode: null,
    sessionId: resumeSessionId,
    finalText: '',
    structured: null,
    isError: true,
    cancelled: true,
    errorMessage: 'Stopped before the agent was started.',
  }
}

export interface ToolLaunch {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly stdin: string
  readonly env?: Env
  readonly parse: LineParser
  readonly state: ParserState
  /** What of the tool's error output is worth telling, without the last line feed. */
  readonly filterStderr?: (text: string) => string
}

export interface ToolEnd {
  readonly exitCode: number | null
  readonly cancelled: boolean
  /** All error output that was told. */
  readonly stderr: string
  /** Cancelled, a bad exit code, or a failure that the tool reported. */
  readonly failed: boolean
}

/** Runs a command-line agent; `conclude` makes its result when process and output have ended. */
export function runTool(
  { command, args, cwd, stdin, env, parse, state, filterStderr }: ToolLaunch,
  onEvent: AgentListener,
  conclude: (end: ToolEnd) => AgentResult,
): AgentProcess {
  const emit = safeListener(onEvent)
  let stderr = ''
  const onLine = (line: string): void => {
    const parsed = parseJson(line)
    if (!parsed) return emit({ type: 'system', text: line })
    for (const event of parse(parsed.value, state)) emit(event)
  }
  const onStderr = (chunk: string): void => {
    const text = filterStderr ? filterStderr(chunk) : chunk
    if (text === '') return
    stderr += filterStderr ? `${text}\n` : text
    emit({ type: 'stderr', text })
  }
  const running = spawnLines(command, args, { cwd, stdin, ...(env ? { env } : {}) }, onLine, onStderr)
  const result = running.exit.then((exitCode) => {
    const cancelled = running.wasKilled()
    return conclude({ exitCode, cancelled, stderr, failed: cancelled || exitCode !== 0 || state.isError })
  })
  return { result, cancel: running.kill }
}

/** A listener whose failure costs one event, not the run: the run's row may be gone while its agent still speaks. */
export function safeListener(onEvent: AgentListener): AgentListener {
  return (event) => {
    try {
      onEvent(event)
    } catch (error) {
      console.error('Agent event could not be taken', error)
    }
  }
}

function parseJson(line: string): { readonly value: unknown } | undefined {
  try {
    return { value: JSON.parse(line) as unknown }
  } catch {
    return undefined
  }
}

/** The first text that says something, in the form that users see. */
export function errorMessage(...candidates: readonly string[]): string {
  return refineErrorMessage(candidates.find((text) => text.trim() !== '') ?? '')
}

export function parseStructured(text: string): unknown {
  return parseJson(text)?.value ?? null
}

/** Tools without a place for system instructions read them at the top of the prompt. */
export function withInstructions(parts: readonly string[], prompt: string): string {
  const told = parts.filter((part) => part !== '')
  return told.length === 0 ? prompt : `<instructions>\n${told.join('\n\n')}\n</instructions>\n\n${prompt}`
}

/** "--add-dir" for every folder that holds a file the agent must be able to read. */
export function readableFolderArgs({
  images = [],
  readablePaths = [],
  referenceFiles = [],
}: AgentRunOptions): readonly string[] {
  const folders = new Set([...images, ...readablePaths, ...referenceFiles].map((path) => dirname(path)))
  return [...folders].flatMap((folder) => ['--add-dir', folder])
}
