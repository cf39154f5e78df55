/*
 * Turns each JSON line of Cursor Agent into timeline events, dispatching on its type. The parser
 * state carries what spans lines: the text so far, the tool calls already shown, the session and
 * the outcome. Text and calls can be reported more than once, so most of the work is telling each
 * of them one time. The result line settles the final text and the error state.
 */
import { asRecord, type JsonRecord, stringOf } from '../../../shared/json.ts'
import type { AgentEvent } from '../../../shared/types.ts'
import { finalUsage, isRepeat, type ParserState, resultEvent, startSession } from '../parsers.ts'
import { clip, stringifyContent, summarizeToolInput } from '../toolText.ts'

/** What `cursor-agent -p --output-format stream-json --stream-partial-output` prints. */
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
  // A stamped entry is a repeat when it has a model call id, an unstamped one when pieces came
  // before. After the pieces "Hel" and "lo", a whole "Hello" is dropped in either form; with no
  // pieces, an unstamped "Hello" is shown and becomes the final text.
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
  // A completed call whose start was never shown has to bring its own call event. Without an id
  // nobody can tell, so it counts as shown.
  const toldBefore = stringOf(id) === '' || isRepeat(state.startedTools, id)
  const result = asRecord(tool.result)
  const error = result['error'] ?? result['failure']
  const success = result['success'] ?? undefined
  // `{ success: { content: 'ok' } }` gives "ok", a success without content is shown whole, and `{
  // error: 'no' }` gives "no" and marks the outcome as an error. With none of these, the raw
  // result is shown.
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
  // Takes the first property that holds an object, passing over plain values beside it.
  const found = Object.entries(asRecord(toolCall)).find(([, value]) => typeof value === 'object' && value !== null)
  if (!found) return undefined
  const [key, value] = found
  const tool = asRecord(value)
  if (key === 'function' && typeof tool['name'] === 'string') {
    return { name: tool['name'], args: parsedArguments(tool['arguments']), result: tool['result'] }
  }
  // `shellToolCall` becomes `shell`; a key that is nothing but the suffix stays as it is, so the
  // name isn't empty.
  return { name: key.replace(/ToolCall$/, '') || key, args: tool['args'], result: tool['result'] }
}

function parsedArguments(value: unknown): unknown {
  if (typeof value !== 'string') return value
  try {
    return JSON.parse(value)
  } catch {
    // Arguments that aren't valid JSON are kept as the text they are.
    return value
  }
}

function cursorResult(entry: JsonRecord, state: ParserState): readonly AgentEvent[] {
  // Starts the session here only if no earlier line has given its id.
  const session = state.sessionId === null ? startSession(entry['session_id'], state) : []
  // A result string replaces the earlier text, even when it is empty.
  if (typeof entry['result'] === 'string') state.finalText = entry['result']
  else state.finalText ||= state.streamedText
  const subtype = entry['subtype']
  // A missing subtype is no failure; any string other than "success" is, even without `is_error`.
  state.isError = Boolean(entry['is_error']) || (typeof subtype === 'string' && subtype !== 'success')
  state.errorMessage = stringOf(entry['error']) || state.errorMessage
  state.resultEmitted = true
  // The result event is built from the state, so the text and error fields have to be settled
  // before it.
  return [...session, ...finalUsage('cursor', entry['usage']), resultEvent(state)]
}
