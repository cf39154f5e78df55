import { counter, normalizeUsage } from '../../../shared/agentUsage.ts'
import type { AgentFailure } from '../../../shared/fallback.ts'
import { asRecord, type JsonRecord, listOf, stringOf } from '../../../shared/json.ts'
import type { AgentEvent } from '../../../shared/types.ts'
import { timeOfStamp } from '../../accounts/usage/records.ts'
import { isRepeat, type ParserState, startSession } from '../parsers.ts'
import { clip, MAX_INPUT, stringifyContent, structuredText, summarizeToolInput } from '../toolText.ts'
import { CLAUDE_REFUSALS } from './failures.ts'

/** Reads one line of `claude -p --output-format stream-json --verbose`. */
export function parseClaudeLine(line: unknown, state: ParserState): readonly AgentEvent[] {
  const entry = asRecord(line)
  const blocks = (): readonly JsonRecord[] => listOf(asRecord(entry['message'])['content']).map(asRecord)
  switch (entry['type']) {
    case 'system':
      if (entry['subtype'] === 'init') {
        state.permissionMode = stringOf(entry['permissionMode']) || undefined
        state.toolServers = listOf(entry['mcp_servers']).map(asRecord)
        return [...startSession(entry['session_id'], state), ...missingServers(state.toolServers)]
      }
      return entry['subtype'] === 'api_retry' ? [retryStatus(entry)] : []
    case 'assistant': {
      // A subagent's words are for the agent that asked it.
      if (stringOf(entry['parent_tool_use_id']) !== '') return blocks().flatMap((block) => subagentBlock(block, state))
      state.refusal = CLAUDE_REFUSALS[stringOf(entry['error'])] ?? state.refusal
      return blocks().flatMap((block) => messageBlock(block, state))
    }
    case 'user':
      // The agent had ended, and a hook of the user's sends it back to work. Its question or report counts all the same.
      if (asRecord(entry['hook_feedback'])['event'] === 'Stop') addAnswer(state.lastText, state)
      return blocks()
        .filter((block) => block['type'] === 'tool_result' && !isRepeat(state.finishedTools, block['tool_use_id']))
        .flatMap((block) => toolResult(block, state))
    case 'rate_limit_event': {
      if (!entry['rate_limit_info']) return []
      const info = asRecord(entry['rate_limit_info'])
      state.limit = limitOf(info)
      state.onRateLimit(info)
      return []
    }
    case 'result':
      return result(entry, state)
    default:
      return []
  }
}

function missingServers(servers: readonly JsonRecord[]): readonly AgentEvent[] {
  const tell = (status: string, what: string): readonly AgentEvent[] => {
    const names = servers.filter((server) => server['status'] === status).map(({ name }) => stringOf(name))
    return names.length === 0 ? [] : [{ type: 'system', text: `${what}: ${names.join(', ')}.` }]
  }
  return [...tell('failed', 'Could not start'), ...tell('pending', 'No answer yet')]
}

function limitOf({ status, rateLimitType, resetsAt, isUsingOverage }: JsonRecord): AgentFailure | undefined {
  // Who has bought more goes on. One that names no limit only tells of a busy server.
  if (status !== 'rejected' || isUsingOverage || !(rateLimitType || resetsAt)) return undefined
  // The other models of the subscription can go on.
  const ofModel = /^seven_day_(?:opus|sonnet)$/.test(stringOf(rateLimitType))
  return ofModel ? { kind: 'usage limit', ofModel, until: timeOfStamp(resetsAt) } : { kind: 'usage limit' }
}

const RETRY_REASONS: Readonly<Record<string, string>> = {
  overloaded: 'the server is overloaded',
  rate_limit: 'the server limits requests',
  server_error: 'the server reports an error',
  authentication_failed: 'the login was refused',
}

function retryStatus({ attempt, max_retries, error, error_status }: JsonRecord): AgentEvent {
  const reason = error_status === null ? 'no connection' : (RETRY_REASONS[stringOf(error)] ?? 'the request failed')
  return { type: 'status', text: `Trying again (${Number(attempt)} of ${Number(max_retries)}): ${reason}` }
}

function messageBlock(block: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const spoken = (text: string, type: 'text' | 'thinking'): readonly AgentEvent[] =>
    text.trim() === '' ? [] : [{ type, text }]
  switch (block['type']) {
    case 'text':
      state.lastText = stringOf(block['text'])
      return spoken(state.lastText, 'text')
    case 'thinking':
      return spoken(stringOf(block['thinking']), 'thinking')
    case 'tool_use':
      state.lastText = ''
      return toolCall(block, state)
    default:
      return []
  }
}

function subagentBlock(block: JsonRecord, state: ParserState): readonly AgentEvent[] {
  return block['type'] === 'tool_use' ? toolCall(block, state, 'subagent.') : []
}

/** The tool by which the agent gives a structured answer; the result holds it once more. */
const ANSWERING_TOOL = 'StructuredOutput'

function toolCall(block: JsonRecord, state: ParserState, owner = ''): readonly AgentEvent[] {
  const { id } = block
  if (isRepeat(state.startedTools, id)) return []
  const tool = stringOf(block['name'])
  if (tool === 'Bash') state.commands.add(id)
  const name = owner + tool.replace(/^mcp__(.+?)__/, '$1.')
  const call: AgentEvent = { type: 'tool', name, input: summarizeToolInput(tool, block['input']) }
  if (tool !== ANSWERING_TOOL) return [call]
  state.untoldTools.set(id, call)
  return []
}

function toolResult(block: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const isError = Boolean(block['is_error'])
  const output = stringifyContent(block['content'])
  if (state.commands.delete(block['tool_use_id'])) {
    if (NO_SANDBOX.test(output)) state.sandboxFailure = clip(output.replace(/^Exit code \d+\n/, ''), MAX_INPUT)
    else if (!isError) state.commandWorked = true
  }
  const untold = state.untoldTools.get(block['tool_use_id'])
  if (untold && !isError) return []
  const outcome: AgentEvent = { type: 'tool_result', output: clip(output), isError }
  return untold ? [untold, outcome] : [outcome]
}

const NO_SANDBOX = /^The sandbox couldn['’]t start, so this command didn['’]t run/m

/** There can be several: the agent takes one more turn when something in the background, or a hook, has more for it. */
function addAnswer(text: string, state: ParserState): void {
  state.finalText = [state.finalText, text].filter((part) => part !== '').join('\n\n')
}

const STOPPED_BY_HOOK = 'One of your Claude Code hooks has stopped the agent.'

function result(entry: JsonRecord, state: ParserState): readonly AgentEvent[] {
  const named = namedRefusal(entry)
  const byHook = named?.kind === 'refused by hook'
  const said = stringOf(entry['result'])
  // A refused prompt comes back behind the reason.
  const text = byHook ? said.replace(/\s*^Original prompt:[\s\S]*/m, '') || STOPPED_BY_HOOK : said
  const structured = entry['structured_output'] ?? null
  addAnswer(text, state)
  state.structured = structured ?? state.structured
  state.isError = byHook || Boolean(entry['is_error'])
  if (state.isError) {
    // The text of a turn that came to its end is the agent's own, and may tell of any failure in the world.
    const reasons = entry['terminal_reason'] === 'completed' ? [] : [text]
    const errors = listOf(entry['errors']).map(stringOf)
    state.errorMessage = [errors.join('\n'), ...reasons].find((reason) => reason.trim() !== '') ?? ''
    const refusal = named ?? state.refusal
    state.refusal = refusal?.kind === 'usage limit' ? (state.limit ?? refusal) : refusal
  } else {
    state.refusal = undefined
  }
  // Without its sandbox it can do next to nothing, and calls that a success.
  if (!state.isError && state.sandboxFailure !== '' && !state.commandWorked) {
    state.isError = true
    state.errorMessage = state.sandboxFailure
    state.refusal = { kind: 'unavailable' }
  }
  return [
    normalizeUsage('claude', entry['usage'], newCost(entry, state)),
    {
      type: 'result',
      text: state.isError ? state.errorMessage : text || structuredText(structured),
      isError: state.isError,
    },
  ]
}

function namedRefusal(entry: JsonRecord): AgentFailure | undefined {
  // Claude Code calls it a success.
  if (entry['prompt_ending'] || entry['terminal_reason'] === 'hook_stopped') return { kind: 'refused by hook' }
  const named =
    CLAUDE_REFUSALS[stringOf(entry['api_error'])] ??
    CLAUDE_REFUSALS[stringOf(entry['startup_failure_reason'])] ??
    CLAUDE_REFUSALS[stringOf(entry['terminal_reason'])]
  const status = Number(entry['api_error_status'])
  if (named || status === 429 || status >= 500) return named ?? { kind: 'busy' }
  // Nobody could say whether these commands may run, so they did not.
  const isUnchecked = listOf(entry['permission_denials']).some((denial) => asRecord(denial)['auto_mode_unchecked'])
  return isUnchecked ? { kind: 'unavailable' } : undefined
}

/**
 * The total counts everything that the session has cost so far: also what runs have used that were stopped, and told
 * nothing. Older versions have no other figure.
 */
function newCost(entry: JsonRecord, state: ParserState): number | undefined {
  const total = counter(entry['total_cost_usd'])
  const { toldCostUsd } = state
  const untold = total === undefined || toldCostUsd === undefined ? undefined : total - toldCostUsd
  const usage = entry['model_usage_since_last_result']
  const sinceLastResult = Object.values(asRecord(usage)).reduce<number>(
    (sum, model) => sum + (counter(asRecord(model)['costUSD']) ?? 0),
    0,
  )
  const cost = usage ? Math.max(sinceLastResult, untold ?? 0) : (counter(untold) ?? total)
  if (toldCostUsd !== undefined) state.toldCostUsd = toldCostUsd + (cost ?? 0)
  return cost
}
