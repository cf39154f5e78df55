// The lines that each tool prints, one JSON object per line.

const claudeText = (text) => ({ type: 'assistant', message: { content: [{ type: 'text', text }] } })
const claudeStart = (session) => [{ type: 'system', subtype: 'init', session_id: session }]
const tokens = { input_tokens: 10, output_tokens: 5 }

const TERMINAL_REASONS = { 'Prompt is too long': 'prompt_too_long' }

const claude = {
  start: (session, { permissionMode }) => [{ ...claudeStart(session)[0], permissionMode }],
  text: (text) => [claudeText(text)],
  toolCall: (id, { name, server, input }) => [
    {
      type: 'assistant',
      message: { content: [{ type: 'tool_use', id, name: server ? `mcp__${server}__${name}` : name, input }] },
    },
  ],
  toolResult: (id, _call, output, failed) => [
    {
      type: 'user',
      message: { content: [{ type: 'tool_result', tool_use_id: id, content: output, is_error: failed }] },
    },
  ],
  success: (text) => [claudeResult({ result: text })],
  // The answer is given by a tool call, and then once more in the result.
  structured: (reply) => [
    ...claude.toolCall('answer', { name: 'StructuredOutput', input: reply }),
    ...claude.toolResult('answer', {}, 'Structured output provided successfully', false),
    claudeResult({ result: JSON.stringify(reply), structured_output: reply }),
  ],
  failure: (message, fields = { terminal_reason: TERMINAL_REASONS[message] ?? 'api_error' }) => [
    claudeText(message),
    { ...claudeResult({ result: message }), is_error: true, ...fields },
  ],
  quota: (message, resetsAt, rateLimitType = 'five_hour') => [
    { type: 'rate_limit_event', rate_limit_info: { status: 'rejected', rateLimitType, resetsAt } },
    ...claude.failure(message, { api_error_status: 429, api_error: 'usage_limit_reached' }),
  ],
}

function claudeResult(answer) {
  const cost = { total_cost_usd: 0.001, model_usage_since_last_result: { model: { costUSD: 0.001 } } }
  return { type: 'result', subtype: 'success', is_error: false, ...answer, usage: tokens, ...cost }
}

const codexItem = (id, { name, server, input }) => {
  if (server) return { id, type: 'mcp_tool_call', server, tool: name }
  if (name === 'Write') return { id, type: 'file_change', changes: [{ kind: 'add', path: input.file_path }] }
  return { id, type: 'command_execution', command: input.command }
}

const codex = {
  start: (session) => [{ type: 'thread.started', thread_id: session }],
  text: (text) => [{ type: 'item.completed', item: { id: 'm1', type: 'agent_message', text } }],
  toolCall: (id, call) => [{ type: 'item.started', item: codexItem(id, call) }],
  toolResult: (id, call, output, failed) => {
    const item = codexItem(id, call)
    const outcome = item.type === 'file_change' ? {} : { aggregated_output: output, exit_code: failed ? 1 : 0 }
    return [{ type: 'item.completed', item: { ...item, ...outcome, status: failed ? 'failed' : 'completed' } }]
  },
  success: () => [{ type: 'turn.completed', usage: tokens }],
  structured: (reply) => [...codex.text(JSON.stringify(reply)), ...codex.success()],
  failure: (message) => [{ type: 'turn.failed', error: { message } }],
  quota: (message) => [{ type: 'error', message }, ...codex.failure(message)],
}

const agyStep = (step) => [{ event: 'step_update', step_update: step }]
const agyTool = (id, { name, input }, state, outcome) => {
  const bash = name === 'Bash'
  return agyStep({
    step_type: 'tool',
    state,
    step_index: Number(id.slice(1)),
    tool_name: bash ? 'run_command' : name,
    tool_info: { parameters: bash ? { CommandLine: input.command } : input, ...outcome },
  })
}
const agyResult = (result) => [{ event: 'result', result }]

const agy = {
  start: (session) => [{ event: 'init', conversation_id: session }],
  text: (text) => agyStep({ step_type: 'agent_response', text_delta: text }),
  toolCall: (id, call) => agyTool(id, call, 'ACTIVE'),
  toolResult: (id, call, output, failed) =>
    failed ? agyTool(id, call, 'ERROR', { error: { message: output } }) : agyTool(id, call, 'DONE', { output }),
  success: (text) => agyResult({ status: 'SUCCESS', response: text, usage: tokens }),
  structured: (reply) => agyResult({ status: 'SUCCESS', response: '', structured_output: reply, usage: tokens }),
  failure: (message) => agyResult({ status: 'ERROR', error: message }),
  quota: (message) => agy.failure(message),
}

const cursorTool = (id, { name, input }, subtype, result) => {
  const key = name === 'Bash' ? 'shellToolCall' : `${name.toLowerCase()}ToolCall`
  return [{ type: 'tool_call', subtype, call_id: id, tool_call: { [key]: { args: input, ...(result && { result }) } } }]
}

const cursor = {
  start: claudeStart,
  // Streamed in pieces, then once more as a whole.
  text: (text) => {
    const half = Math.ceil(text.length / 2)
    const pieces = [text.slice(0, half), text.slice(half)].filter(Boolean)
    return [...pieces.map((piece) => ({ ...claudeText(piece), timestamp_ms: Date.now() })), claudeText(text)]
  },
  toolCall: (id, call) => cursorTool(id, call, 'started'),
  toolResult: (id, call, output, failed) =>
    cursorTool(id, call, 'completed', failed ? { error: output } : { success: { content: output } }),
  success: (text) => [
    {
      type: 'result',
      subtype: 'success',
      is_error: false,
      result: text,
      usage: { inputTokens: 10, outputTokens: 5 },
    },
  ],
  structured: (reply) => cursor.success(JSON.stringify(reply)),
  failure: (message) => [{ type: 'result', subtype: 'error', is_error: true, error: message }],
  quota: (message) => cursor.failure(message),
}

export const voices = { claude, codex, agy, 'cursor-agent': cursor }
