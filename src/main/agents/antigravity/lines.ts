/*
 * Turns one line of the program's JSON stream into agent events, choosing by the line's `event`
 * field and, for a step, by its type. Lines of an unknown kind or shape give no events. The
 * functions share one `ParserState`, which gathers the answer's text, remembers which tool steps
 * were told and takes up the failure. So the lines of a run have to come in the order they were
 * printed, with the same state, and the result line last.
 */
import { asRecord, isRecord, type JsonRecord, listOf, stringOf } from '../../../shared/json.ts'
import type { AgentEvent } from '../../../shared/types.ts'
import { finalUsage, isRepeat, type ParserState, resultEvent, startSession } from '../parsers.ts'
import { clip, stringifyContent, summarizeToolInput } from '../toolText.ts'

/** What `agy --output-format stream-json` prints. */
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
  // A tool step is told again as its state changes. ACTIVE gives the call, DONE or ERROR gives the
  // answer, and a step first seen when it is over gives both from one line, the call first.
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
    // An output that is a string wins, even an empty one. The error's message stands in only where
    // there is no such output.
    const text = typeof output !== 'string' && typeof message === 'string' ? message : stringifyContent(output)
    // A step that is DONE still counts as failed if it carries an error.
    const isError = phase === 'ERROR' || (error !== undefined && error !== null)
    events.push({ type: 'tool_result', output: clip(text), isError })
  }
  return events
}

function geminiResult(result: JsonRecord, state: ParserState): readonly AgentEvent[] {
  // Without an id from an init line, the session is told here, ahead of usage and result.
  const session = state.sessionId === null ? startSession(result['conversation_id'], state) : []
  // The full response takes the place of the gathered deltas. If it is empty, they stay: after
  // "Hel" and "lo" the final text is "Hello".
  state.finalText = stringOf(result['response']) || state.finalText
  state.structured = result['structured_output'] ?? null
  // This has to follow the two assignments above, because denied actions count as a failure only
  // when text and structured answer are both missing.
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
  // A missing status is no failure by itself; the checks below decide then.
  if (status !== undefined && status !== null && status !== 'SUCCESS') {
    return error || `agy finished with status ${stringifyContent(status)}`
  }
  if (error !== '') return error
  const denied = listOf(result['denied_actions']).map(asRecord)
  if (denied.length === 0 || state.finalText !== '' || state.structured !== null) return undefined
  // Actions without a name are dropped, so `run` and a nameless one give "…headless mode: run".
  const names = denied.map((action) => stringOf(action['action']) || stringOf(action['display_name'])).filter(Boolean)
  const message = 'Tool permission denied in headless mode'
  return names.length === 0 ? message : `${message}: ${names.join(', ')}`
}
