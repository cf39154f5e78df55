import { dirname } from 'node:path'
import { cut } from '../../shared/texts.ts'
import type { AgentEvent, SubscriptionProvider } from '../../shared/types.ts'
import { requireRuntimeGuardCompatibility } from '../agentGuard/admission.ts'
import type { Env } from '../base/env.ts'
import { OutputTail } from '../base/outputTail.ts'
import { processTurn } from '../base/processTurns.ts'
import type { AgentListener, AgentProcess, AgentResult, AgentRunOptions } from './contract.ts'
import { refineErrorMessage } from './diagnostics.ts'
import type { LineParser, ParserState } from './parsers.ts'
import { MISSING_FOLDER, spawnLines } from './process.ts'
import { clip, MAX_OUTPUT } from './toolText.ts'

/** Session ids of the hosted-model runtime; no agent program knows them. */
export const HOSTED_SESSION_PREFIX = 'openrouter:'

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

/** Starts a run at once, or a guarded one as soon as the installed program is known to be fit for it. */
export function launchGuarded(
  provider: SubscriptionProvider,
  options: AgentRunOptions,
  launch: () => AgentProcess,
): AgentProcess {
  if (!isGuardedRun(options)) return launch()
  if (!options.guard) throw new Error('Agent guard is required for writing agent runs')

  let cancelled = false
  let running: AgentProcess | undefined
  const start = async (): Promise<AgentResult> => {
    await requireRuntimeGuardCompatibility(provider, options.profile ?? 'agent')
    await processTurn()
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

interface ProgramLaunch {
  readonly command: string
  /** The agent program's name, where the command is another one that starts it. */
  readonly name?: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly stdin: string
  readonly env?: Env
  readonly parse: LineParser
  readonly state: ParserState
  /** What of the program's error output is worth telling, without the last line feed. */
  readonly filterStderr?: (text: string) => string
}

interface ProgramEnd {
  readonly exitCode: number | null
  readonly cancelled: boolean
  /** The end of the error output that was told. */
  readonly stderr: string
  /** Why the run failed, as far as its end tells: for a program that gave no reason among its lines. */
  readonly lastWords: string
  /** Cancelled, a bad exit code, a failure that the program reported, or no answer at all. */
  readonly failed: boolean
}

/** Runs a command-line agent; `conclude` makes its result when process and output have ended. */
export function runProgram(
  { command, name = command, args, cwd, stdin, env, parse, state, filterStderr }: ProgramLaunch,
  onEvent: AgentListener,
  conclude: (end: ProgramEnd) => AgentResult,
): AgentProcess {
  let silent = true
  const tell = safeListener(onEvent)
  const emit = (event: AgentEvent): void => {
    if (ANSWERS.has(event.type)) silent = false
    tell(event)
  }
  const tellPlain = plainOutput(tell)
  const stderr = new OutputTail(MAX_OUTPUT)
  const onLine = (line: string): void => {
    const parsed = parseJson(line)
    if (!parsed) return tellPlain('system', line)
    for (const event of parse(parsed.value, state)) emit(event)
  }
  const onStderr = (chunk: string): void => {
    const text = filterStderr ? filterStderr(chunk) : chunk
    if (text === '') return
    stderr.append(filterStderr ? `${text}\n` : text)
    tellPlain('stderr', text)
  }
  const onLeft = (commands: readonly string[]): void => tell(leftNote(commands))
  const running = spawnLines(command, args, { cwd, stdin, onLeft, ...(env ? { env } : {}) }, onLine, onStderr)
  const result = running.exit.then((exitCode) => {
    const cancelled = running.wasKilled()
    return conclude({
      exitCode,
      cancelled,
      stderr: stderr.text(),
      lastWords: lastWords(name, exitCode, silent, stderr.text().trim()),
      failed: cancelled || exitCode !== 0 || state.isError || silent,
    })
  })
  return { result, cancel: running.kill }
}

const MAX_COMMAND = 200

/** What an agent leaves running in the background would change files that are reviewed by then. */
export function leftNote(commands: readonly string[]): AgentEvent {
  const told = commands.map((command) => cut(command, MAX_COMMAND)).join('\n')
  return { type: 'system', text: `Still running when the agent had ended, and ended with it:\n${told}` }
}

const ANSWERS: ReadonlySet<AgentEvent['type']> = new Set(['text', 'tool', 'result'])

/** How much a run may say beside its JSON lines: all of it is stored, and sent to every window. */
const MAX_PLAIN_OUTPUT = 100_000

function plainOutput(tell: AgentListener): (type: 'system' | 'stderr', text: string) => void {
  let left = MAX_PLAIN_OUTPUT
  return (type, text) => {
    if (left <= 0) return
    const told = clip(text)
    left -= told.length
    tell({ type, text: told })
    if (left <= 0) tell({ type: 'system', text: 'The agent tool prints too much; the rest of it is left out.' })
  }
}

/** The exit codes of a shell or of "env" for a program that can't be run, or whose interpreter is missing. */
const NOT_STARTED: ReadonlySet<number | null> = new Set([126, 127])

/** How the programs' own command lines refuse an option, or a value of it, that their version does not have. */
const UNKNOWN_OPTION =
  /^(?:error: (?:unknown option|unexpected argument|invalid value|option '[^']+' argument)|flag provided but not defined)/m

function lastWords(name: string, exitCode: number | null, silent: boolean, stderr: string): string {
  if (silent && exitCode !== 0 && UNKNOWN_OPTION.test(stderr)) {
    return `${name} is out of date. Update it, then try again.\n${stderr}`
  }
  if (silent && exitCode === 0) return `${name} ended without an answer${stderr === '' ? '' : `: ${stderr}`}`
  if (silent && NOT_STARTED.has(exitCode) && stderr !== MISSING_FOLDER && !stderr.includes('Failed to start ')) {
    return `Failed to start ${name}: ${stderr || `it exited with ${exitCode}`}`
  }
  return stderr || `${name} exited with ${exitCode}`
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
