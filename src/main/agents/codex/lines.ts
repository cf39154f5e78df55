import { counter, normalizeUsage } from '../../../shared/agentUsage.ts'
import { asRecord, type JsonRecord, listOf, parseJson, stringOf, textOf } from '../../../shared/json.ts'
import { NEEDS_INPUT_TAG } from '../../../shared/needsInput.ts'
import type { AgentEvent } from '../../../shared/types.ts'
import { isRepeat, type ParserState, startSession } from '../parsers.ts'
import { clip, MAX_INPUT, stringifyContent, summarizeToolInput, unwrapShell } from '../toolText.ts'

const IMAGE_ITEMS = new Set<unknown>(['image_generation', 'image_generation_call', 'image_gen'])
const IMAGE_FIELDS = ['saved_path', 'output_path', 'path', 'prompt', 'revised_prompt']

/** Codex itself says nothing of it. */
const NOT_ASKED =
  'Codex ended without asking the model. One of your hooks for prompts (UserPromptSubmit) has refused this one.'

/** Who asks the user has ended, also where a hook then sends them back to work. */
const QUESTION_END = `</${NEEDS_INPUT_TAG}>`

/** Codex repeats this in every run that has our hook. */
const HOOK_NOTICE = /^`--dangerously-bypass-hook-trust` is enabled/

/**
 * A reader of the lines of one `codex exec --json`; `usedBefore` is what the session had used when the run began. Codex
 * sends no closing event of its own: the adapter adds it when the process has ended.
 */
export function codexLineParser(
  usedBefore: JsonRecord = {},
): (line: unknown, state: ParserState) => readonly AgentEvent[] {
  let toldFailure = ''
  let commandWorked = false
  let sandboxFailure = ''

  const fail = (told: string, state: ParserState): readonly AgentEvent[] => {
    const message = plainMessage(told)
    state.isError = true
    state.errorMessage = message
    // It goes on by itself.
    if (message.startsWith('Reconnecting...')) return [{ type: 'status', text: message }]
    // The failure of the turn repeats the error before it.
    if (message === toldFailure) return []
    toldFailure = message
    return [{ type: 'stderr', text: message }]
  }
  const completeTurn = (usage: unknown, state: ParserState): readonly AgentEvent[] => {
    if (!state.turnFailed) {
      state.isError = false
      state.errorMessage = ''
    }
    const used = normalizeUsage('codex', usageSince(usedBefore, asRecord(usage)))
    const told = [used]
    if (used.inputTokens === 0 && state.finalText === '') {
      state.refusal = { kind: 'refused by hook' }
      return [...told, ...fail(NOT_ASKED, state)]
    }
    // Without its sandbox Codex can do nothing, and calls that a success.
    return sandboxFailure !== '' && !commandWorked ? [...told, ...fail(sandboxFailure, state)] : told
  }

  return (line, state) => {
    const entry = asRecord(line)
    const item = asRecord(entry['item'])
    switch (entry['type']) {
      case 'thread.started':
        return startSession(entry['thread_id'], state)
      case 'item.started':
        return startedItem(item, state)
      case 'item.completed':
        if (item['type'] === 'command_execution') {
          const output = stringOf(item['aggregated_output'])
          if (!hasFailed(item)) commandWorked = true
          else if (output.startsWith('bwrap:')) sandboxFailure = clip(output.trim(), MAX_INPUT)
        }
        return completedItem(item, state)
      case 'turn.completed':
        return completeTurn(entry['usage'], state)
      case 'turn.failed':
        state.turnFailed = true
        return fail(stringOf(asRecord(entry['error'])['message']) || 'Turn failed', state)
      case 'error':
        return fail(stringOf(entry['message']) || 'error', state)
      default:
        return []
    }
  }
}

/** What a refusal says, which Codex may pass on as the service's whole answer. */
function plainMessage(told: string): string {
  const answer = asRecord(told.startsWith('{') ? parseJson(told) : undefined)
  return textOf(asRecord(answer['error'])['message']) ?? textOf(answer['detail']) ?? told
}

/** Codex reports what the whole session has used, over all its runs. */
function usageSince(before: JsonRecord, usage: JsonRecord): JsonRecord {
  const since = ([name, value]: [string, unknown]): [string, unknown] => {
    const total = counter(value)
    return [name, total === undefined ? value : Math.max(0, total - (counter(before[name]) ?? 0))]
  }
  return Object.fromEntries(Object.entries(usage).map(since))
}

function hasFailed({ exit_code: code, status, error }: JsonRecord): boolean {
  return (typeof code === 'number' && code !== 0) || status === 'failed' || Boolean(error)
}

/** A tool call as the timeline shows it, for items that have a beginning and an end. */
function callOf(item: JsonRecord): AgentEvent | undefined {
  switch (item['type']) {
    case 'command_execution':
      return { type: 'tool', name: 'shell', input: clip(unwrapShell(stringOf(item['command'])), MAX_INPUT) }
    case 'mcp_tool_call': {
      const name = `${stringOf(item['server'])}.${stringOf(item['tool'])}`
      return { type: 'tool', name, input: summarizeToolInput(name, item['arguments']) }
    }
    case 'collab_tool_call':
      return {
        type: 'tool',
        name: `agents.${stringOf(item['tool'])}`,
        input: clip(stringOf(item['prompt']), MAX_INPUT),
      }
    default:
      return undefined
  }
}

function startedItem(item: JsonRecord, state: ParserState): readonly AgentEvent[] {
  if (IMAGE_ITEMS.has(item['type'])) return imageCall(item, state)
  const call = callOf(item)
  return call && !isRepeat(state.startedTools, item['id']) ? [call] : []
}

function imageCall(item: JsonRecord, state: ParserState): readonly AgentEvent[] {
  if (isRepeat(state.startedTools, item['id'])) return []
  const input = IMAGE_FIELDS.map((field) => item[field]).find((value) => typeof value === 'string')
  return [{ type: 'tool', name: 'image_gen', input: clip(stringOf(input), MAX_INPUT) }]
}

function completedItem(item: JsonRecord, state: ParserState): readonly AgentEvent[] {
  if (IMAGE_ITEMS.has(item['type'])) return imageCall(item, state)
  const text = stringOf(item['text'])
  switch (item['type']) {
    case 'agent_message':
      if (text.trim() === '') return []
      state.finalText = state.finalText.includes(QUESTION_END) ? `${state.finalText}\n\n${text}` : text
      return [{ type: 'text', text }]
    case 'reasoning':
      return text.trim() === '' ? [] : [{ type: 'thinking', text }]
    case 'command_execution':
    case 'mcp_tool_call':
    case 'collab_tool_call':
    case 'file_change':
    case 'web_search': {
      if (isRepeat(state.finishedTools, item['id'])) return []
      const result = { type: 'tool_result', output: clip(outputOf(item)), isError: hasFailed(item) } as const
      return [...callToldAtEnd(item), result]
    }
    case 'todo_list': {
      const entries = listOf(item['items']).map(asRecord)
      const lines = entries.map((entry) => `${entry['completed'] ? '✓' : '○'} ${stringOf(entry['text'])}`)
      return [{ type: 'system', text: lines.join('\n') }]
    }
    case 'error': {
      const message = stringOf(item['message']) || 'error'
      return HOOK_NOTICE.test(message) ? [] : [{ type: 'stderr', text: message }]
    }
    default:
      return []
  }
}

/** Of a search, only its end tells what was looked for. */
function callToldAtEnd(item: JsonRecord): readonly AgentEvent[] {
  if (item['type'] === 'web_search') return [{ type: 'tool', name: 'web_search', input: stringOf(item['query']) }]
  if (item['type'] !== 'file_change') return []
  const changes = listOf(item['changes']).map(asRecord)
  const input = changes.map((change) => `${stringOf(change['kind'])} ${stringOf(change['path'])}`).join(', ')
  return [{ type: 'tool', name: 'edit', input }]
}

function outputOf(item: JsonRecord): string {
  const error = stringOf(asRecord(item['error'])['message'])
  return error || stringOf(item['aggregated_output']) || stringifyContent(asRecord(item['result'])['content'])
}

const REFUSED_COMMAND = /exec_command failed: CreateProcess \{ message: "Rejected\((\\".*\\")\)" \}$/
const LOG_LINE = /^\d{4}-\d\d-\d\dT\S+ +(?:ERROR|WARN) [\w:]+: (?:error=)?/

/** A line of Codex's own log, cut down to what happened; any other line as it stands. */
export function plainLogLine(line: string): string {
  const text = line.replace(LOG_LINE, '')
  const [, quoted] = REFUSED_COMMAND.exec(text) ?? []
  if (text === line || quoted === undefined) return text
  // The reason is a text within a text, each with its own escapes.
  const reason = quoted.replace(/\\(.)/g, '$1').slice(1, -1).replace(/\\(.)/g, '$1')
  return reason.replace(/^`([\s\S]*)` rejected: /, (_, command: string) => `Refused: ${unwrapShell(command)} – `)
}
