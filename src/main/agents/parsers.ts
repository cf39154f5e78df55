import { normalizeUsage } from '../../shared/agentUsage.ts'
import type { AgentFailure } from '../../shared/fallback.ts'
import { type JsonRecord, stringOf } from '../../shared/json.ts'
import type { AgentEvent, SubscriptionProvider } from '../../shared/types.ts'
import { structuredText } from './toolText.ts'

/** What the lines of one run have told so far; the adapter reads it when the process has ended. */
export interface ParserState {
  sessionId: string | null
  finalText: string
  structured: unknown
  isError: boolean
  errorMessage: string
  refusal: AgentFailure | undefined
  /** The usage limit at which the run has just been stopped. */
  limit: AgentFailure | undefined
  /** What Claude Code says it may do without asking. */
  permissionMode: string | undefined
  /** Those of Claude Code, with how far each has come when the run began. */
  toolServers: readonly JsonRecord[]
  /** What Claude Code has said last. */
  lastText: string
  /** Pieces of an answer that was streamed. */
  streamedText: string
  resultEmitted: boolean
  turnFailed: boolean
  /** Commands of Claude Code that have not ended. */
  readonly commands: Set<unknown>
  commandWorked: boolean
  /** Why its sandbox did not start. */
  sandboxFailure: string
  /** What has been told of the session's cost so far; undefined when nobody knows. */
  toldCostUsd: number | undefined
  readonly startedTools: Set<unknown>
  readonly finishedTools: Set<unknown>
  /** Calls that are told only when they fail. */
  readonly untoldTools: Map<unknown, AgentEvent>
  readonly onRateLimit: (info: JsonRecord) => void
}

export type LineParser = (line: unknown, state: ParserState) => readonly AgentEvent[]

export function parserState(
  sessionId: string | null = null,
  onRateLimit: ParserState['onRateLimit'] = () => undefined,
  toldCostUsd?: number,
): ParserState {
  return {
    sessionId,
    finalText: '',
    structured: null,
    isError: false,
    errorMessage: '',
    refusal: undefined,
    limit: undefined,
    permissionMode: undefined,
    toolServers: [],
    lastText: '',
    streamedText: '',
    resultEmitted: false,
    turnFailed: false,
    commands: new Set(),
    commandWorked: false,
    sandboxFailure: '',
    toldCostUsd,
    startedTools: new Set(),
    finishedTools: new Set(),
    untoldTools: new Map(),
    onRateLimit,
  }
}

/** Tools repeat themselves: a call is told once. A call without an id can't be recognised and is never held back. */
export function isRepeat(seen: Set<unknown>, id: unknown): boolean {
  if (typeof id !== 'string' || id === '') return false
  if (seen.has(id)) return true
  seen.add(id)
  return false
}

export function startSession(id: unknown, state: ParserState): readonly AgentEvent[] {
  const sessionId = stringOf(id)
  if (sessionId === '') return []
  state.sessionId = sessionId
  return [{ type: 'session', sessionId }]
}

export function resultEvent({ finalText, structured, isError }: ParserState): AgentEvent {
  return { type: 'result', text: finalText || structuredText(structured), isError }
}

export function finalUsage(provider: SubscriptionProvider, usage: unknown): readonly AgentEvent[] {
  return typeof usage === 'object' && usage !== null ? [normalizeUsage(provider, usage)] : []
}
