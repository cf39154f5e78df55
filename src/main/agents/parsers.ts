import { normalizeUsage } from '../../shared/agentUsage.ts'
import type { FallbackFailure } from '../../shared/fallback.ts'
import { asRecord, isRecord, type JsonRecord, listOf, stringOf } from '../../shared/json.ts'
import type { AgentEvent } from '../../shared/types.ts'
import { clip, stringifyContent, structuredText, summarizeToolInput } from './toolText.ts'

/** What the lines of one run have told so far; the adapter reads it when the process has ended. */
export interface ParserState {
  sessionId: string | null
  finalText: string
  structured: unknown
  isError: boolean
  errorMessage: string
  rateLimited: boolean
  refusal: FallbackFailure | undefined
  /** What Claude Code says it may do without asking. */
  permissionMode: string | undefined
  /** Pieces of an answer that was streamed. */
  streamedText: string
  resultEmitted: boolean
  turnFailed: boolean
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
    rateLimited: false,
    refusal: undefined,
    permissionMode: undefined,
    streamedText: '',
    resultEmitted: false,
    turnFailed: false,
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

function resultEvent({ finalText, structured, isError }: ParserState): AgentEvent {
  return { type: 'result', text: finalText || structuredText(structured), isError }
}

// Antigravity: agy --output-format stream-json

export function parseGeminiLine(line: unknown, state: ParserState): readonly AgentEvent[] {
  const entry = asRecord(line)
  switch (entry['event']) {
    case 'init':
      return startSession(entry['conversation_id'], state)
    case 'step_update': {
      const step = asRecord(entry['step_update'])
      if (step['step_type'] === 'agent_response') return geminiResponse(step, state)
      return step['step_type'] === 'tool' ? geminiTool(step, state) : []
    }
    case 'result':
      return isRecord(entry['result']) ? geminiResult(entry['result'], state) : []
    default:
      return []
  }
}

function geminiResponse(step: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const thinking = stringOf(step['thinking_delta'])
  const text = stringOf(step['text_delta'])
  state.finalText += text
  return [
    ...(thinking === '' ? [] : [{ type: 'thinking', text: thinking } as const]),
    ...(text === '' ? [] : [{ type: 'text', text } as const]),
  ]
}

function geminiTool(step: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const phase = step['state']
  if (phase !== 'ACTIVE' && phase !== 'DONE' && phase !== 'ERROR') return []
  const info = asRecord(step['tool_info'])
  const name = stringOf(step['tool_name']) || stringOf(info['name']) || 'tool'
  const id = typeof step['step_index'] === 'number' ? String(step['step_index']) : undefined

  const events: AgentEvent[] = []
  if (!isRepeat(state.startedTools, id)) {
    events.push({ type: 'tool', name, input: summarizeToolInput(name, info['parameters']) })
  }
  if (phase !== 'ACTIVE' && !isRepeat(state.finishedTools, id)) {
    const { output, error } = info
    const message = asRecord(error)['message']
    const text = typeof output !== 'string' && typeof message === 'string' ? message : stringifyContent(output)
    const isError = phase === 'ERROR' || (error !== undefined && error !== null)
    events.push({ type: 'tool_result', output: clip(text), isError })
  }
  return events
}

function geminiResult(result: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const session = state.sessionId === null ? startSession(result['conversation_id'], state) : []
  state.finalText = stringOf(result['response']) || state.finalText
  state.structured = result['structured_output'] ?? null
  const failure = geminiFailure(result, state)
  if (failure !== undefined) {
    state.isError = true
    state.errorMessage = failure
  }
  state.resultEmitted = true
  return [...session, ...finalUsage('gemini', result['usage']), resultEvent(state)]
}

function geminiFailure(result: JsonRecord, state: ParserState): string | undefined {
  const { status } = result
  const error = stringOf(result['error'])
  if (status !== undefined && status !== null && status !== 'SUCCESS') {
    return error || `agy finished with status ${stringifyContent(status)}`
  }
  if (error !== '') return error
  const denied = listOf(result['denied_actions']).map(asRecord)
  if (denied.length === 0 || state.finalText !== '' || state.structured !== null) return undefined
  const names = denied.map((action) => stringOf(action['action']) || stringOf(action['display_name'])).filter(Boolean)
  const message = 'Tool permission denied in headless mode'
  return names.length === 0 ? message : `${message}: ${names.join(', ')}`
}

function finalUsage(provider: 'gemini' | 'cursor', usage: unknown): readonly AgentEvent[] {
  return typeof usage === 'object' && usage !== null ? [normalizeUsage(provider, usage)] : []
}

// Cursor Agent: cursor-agent -p --output-format stream-json --stream-partial-output

export function parseCursorLine(line: unknown, state: ParserState): readonly AgentEvent[] {
  const entry = asRecord(line)
  switch (entry['type']) {
    case 'system':
      return entry['subtype'] === 'init' ? startSession(entry['session_id'], state) : []
    case 'thinking': {
      const text = stringOf(entry['text'])
      return entry['subtype'] === 'delta' && text !== '' ? [{ type: 'thinking', text }] : []
    }
    case 'assistant':
      return cursorText(entry, state)
    case 'tool_call':
      return cursorTool(entry, state)
    case 'result':
      return cursorResult(entry, state)
    default:
      return []
  }
}

/** Text comes in pieces with a time stamp, and then once more as a whole, in one of two forms. */
function cursorText(entry: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const isPiece = typeof entry['timestamp_ms'] === 'number'
  const repeatsPieces = isPiece ? (entry['model_call_id'] ?? null) !== null : state.streamedText !== ''
  const text = stringifyContent(asRecord(entry['message'])['content'])
  if (repeatsPieces || text === '') return []
  if (isPiece) state.streamedText += text
  else state.finalText = text
  return [{ type: 'text', text }]
}

function cursorTool(entry: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const tool = cursorToolEntry(entry['tool_call'])
  const phase = entry['subtype']
  if (!tool || (phase !== 'started' && phase !== 'completed')) return []
  const id = entry['call_id']
  const call: AgentEvent = { type: 'tool', name: tool.name, input: summarizeToolInput(tool.name, tool.args) }
  if (phase === 'started') return isRepeat(state.startedTools, id) ? [] : [call]

  if (isRepeat(state.finishedTools, id)) return []
  const toldBefore = stringOf(id) === '' || isRepeat(state.startedTools, id)
  const result = asRecord(tool.result)
  const error = result['error'] ?? result['failure']
  const success = result['success'] ?? undefined
  const answer = success === undefined ? (error ?? tool.result) : (asRecord(success)['content'] ?? success)
  const outcome: AgentEvent = {
    type: 'tool_result',
    output: clip(stringifyContent(answer)),
    isError: error !== undefined && error !== null,
  }
  return toldBefore ? [outcome] : [call, outcome]
}

interface CursorTool {
  readonly name: string
  readonly args: unknown
  readonly result: unknown
}

/** The tool of a call: `{ shellToolCall: { args, result } }`, or `{ function: { name, arguments, result } }`. */
function cursorToolEntry(toolCall: unknown): CursorTool | undefined {
  const found = Object.entries(asRecord(toolCall)).find(([, value]) => typeof value === 'object' && value !== null)
  if (!found) return undefined
  const [key, value] = found
  const tool = asRecord(value)
  if (key === 'function' && typeof tool['name'] === 'string') {
    return { name: tool['name'], args: parsedArguments(tool['arguments']), result: tool['result'] }
  }
  return { name: key.replace(/ToolCall$/, '') || key, args: tool['args'], result: tool['result'] }
}

function parsedArguments(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

function cursorResult(entry: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const session = state.sessionId === null ? startSession(entry['session_id'], state) : []
  if (typeof entry['result'] === 'string') state.finalText = entry['result']
  else state.finalText ||= state.streamedText
  const subtype = entry['subtype']
  state.isError = Boolean(entry['is_error']) || (typeof subtype === 'string' && subtype !== 'success')
  state.errorMessage = stringOf(entry['error']) || state.errorMessage
  state.resultEmitted = true
  return [...session, ...finalUsage('cursor', entry['usage']), resultEvent(state)]
}
