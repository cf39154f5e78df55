/*
 * Feeds sample output lines of Claude Code to the parser, and checks the events that it returns
 * and the state that it leaves. Small builders make the lines, and `parse` sends them in order
 * through one state, since the meaning of a line can depend on those before it. Some tests of
 * failures go further: they pass the state's message and refusal through `toldFailure` and
 * `fallbackFailure`, to see whether another agent would be given the work.
 */
import { expect, it } from 'vitest'
import type { AgentEvent } from '../../../shared/types.ts'
import { parseClaudeLine } from './lines.ts'
import { toldFailure } from '../failure.ts'
import { fallbackFailure } from '../fallback.ts'
import { parserState, type ParserState } from '../parsers.ts'

/**
 * Starts from a fresh state at each call, so nothing carries over between two calls in one test. A
 * test that needs a prepared state, such as that of a resumed session, uses `parseWith`.
 */
function parse(...lines: readonly object[]): { readonly events: readonly AgentEvent[]; readonly state: ParserState } {
  return parseWith(parserState(), ...lines)
}

function parseWith(state: ParserState, ...lines: readonly object[]): ReturnType<typeof parse> {
  return { events: lines.flatMap((line) => parseClaudeLine(line, state)), state }
}

/**
 * `more` lands beside `message`, not in it: that is where `error` and `parent_tool_use_id` are
 * read.
 */
const assistant = (content: object, more: object = {}): object => ({
  type: 'assistant',
  message: { content: [content] },
  ...more,
})
/**
 * The input is the same for each call, which is why the expected tool events below have the input
 * "x".
 */
const call = (name: string, id?: string, more?: object): object =>
  assistant({ type: 'tool_use', id, name, input: { query: 'x' } }, more)
/**
 * The id has to be that of an earlier `call`, or the answer belongs to no tool.
 */
const answer = (id: string, content: string, is_error = false): object => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: id, content, is_error }] },
})
/**
 * `more` is spread last, so a test can turn `is_error` to true.
 */
const done = (result: string, more: object = {}): object => ({ type: 'result', is_error: false, result, ...more })
const limit = (info: object): object => ({ type: 'rate_limit_event', rate_limit_info: { status: 'rejected', ...info } })

/** As Claude Code 2.1 prints them: its text, the name of the failure, and what the result says of it. */
it.each<[text: string, error: string, result: object, reason: string | undefined, before?: object]>([
  ['Not logged in · Please run /login', 'authentication_failed', { api_error: 'no_credential' }, 'no login'],
  [
    'Failed to authenticate. API Error: 401 OAuth token has expired.',
    'authentication_failed',
    { api_error_status: 401 },
    'no login',
  ],
  [
    "Claude Code can't use your Claude subscription, usually because your plan has ended",
    'oauth_org_not_allowed',
    { api_error_status: 403 },
    'unavailable',
  ],
  [
    'API Error: 403 Request not allowed',
    'authentication_failed',
    { api_error_status: 403, api_error: 'request_forbidden' },
    'unavailable',
  ],
  ['Credit balance is too low', 'billing_error', { api_error_status: 400 }, 'unavailable'],
  [
    "There's an issue with the selected model (claude-nonesuch-9).",
    'model_not_found',
    { api_error_status: 404 },
    'unknown model',
  ],
  [
    "You've hit your 5-hour limit · resets 3:47pm (UTC)",
    'rate_limit',
    { api_error_status: 429, api_error: 'usage_limit_reached' },
    'usage limit',
    limit({ rateLimitType: 'five_hour', resetsAt: 1_798_040_853 }),
  ],
  [
    'API Error: Server is temporarily limiting requests (not your usage limit) · Rate limited',
    'rate_limit',
    { api_error_status: 429 },
    'busy',
    limit({ isUsingOverage: false }),
  ],
  ['API Error: 529 Overloaded. This is a server-side issue', 'server_error', { api_error_status: 529 }, 'busy'],
  [
    'API Error: Connection refused — a firewall or proxy may be blocking it (ECONNREFUSED)',
    'server_error',
    { api_error_status: null, api_error: 'connection_failed' },
    undefined,
  ],
  // The user has bought more usage, which the run was drawing on.
  [
    'API Error: 400 messages.3: bad',
    'unknown',
    { api_error_status: 400 },
    undefined,
    limit({ rateLimitType: 'five_hour', resetsAt: 1_798_040_853, isUsingOverage: true }),
  ],
  ['Prompt is too long', 'invalid_request', { api_error_status: 400, terminal_reason: 'prompt_too_long' }, undefined],
])('reads the refusal "%s"', (text, error, result, reason, before = {}) => {
  // Rows without a limit event send an empty object first, a line without a type, which must not
  // disturb what follows.
  const { state } = parse(
    before,
    assistant({ type: 'text', text }, { error }),
    done(text, { is_error: true, subtype: 'success', ...result }),
  )
  expect(state).toMatchObject({ isError: true, errorMessage: text })
  const { finalText, errorMessage, refusal } = state
  const failed = { exitCode: 1, sessionId: null, structured: null, isError: true, cancelled: false }
  // The refusal goes before the limit, in the same order as in the adapter. A limit counts only
  // where the program gave no reason of its own.
  const outcome = { ...failed, finalText, ...toldFailure('claude', errorMessage, refusal ?? state.limit) }
  // An undefined reason means that no other agent takes over: `?.kind` gives undefined for a null
  // failure as well.
  expect(fallbackFailure(outcome)?.kind).toBe(reason)
})

it.each<[text: string, result: object]>([
  [
    'An image in the conversation exceeds the dimension limit for many-image requests (2000px). Start a new session with fewer images.',
    { api_error_status: 400, api_error: 'many_image_dimension_limit', terminal_reason: 'image_error' },
  ],
  [
    'Request too large (max 32MB). Accumulated images and attachments in the conversation pushed the request over the limit.',
    { api_error_status: 413, api_error: 'request_too_large', terminal_reason: 'image_error' },
  ],
  [
    'Prompt is too long · automatic compaction failed: summarization produced empty response',
    { terminal_reason: 'blocking_limit' },
  ],
  [
    'Autocompact is thrashing: the context refilled to the limit within 3 turns of the previous compact',
    { api_error: 'autocompact_thrashing', terminal_reason: 'rapid_refill_breaker' },
  ],
  [
    'API Error: 400 due to tool use concurrency issues.',
    { api_error_status: 400, api_error: 'tool_history_mismatch', terminal_reason: 'api_error' },
  ],
])('needs a new session after "%s"', (text, result) => {
  // `invalid_request` is not among the known refusals, so the reason has to come from the result.
  // Both of its fields matter: the image rows are known only by `terminal_reason`, the last row
  // only by `api_error`.
  const refused = assistant({ type: 'text', text }, { error: 'invalid_request' })
  expect(parse(refused, done(text, { is_error: true, ...result })).state.refusal).toEqual({ kind: 'session full' })
})

// The agent's answer here reads like a usage limit, but its line has no `error` field. Taken for
// the reason, it would send the work to another agent because of a sentence about the user's own
// code.
it('takes no word of the agent for the reason of a failure', () => {
  const text = 'Added the limit: clients get 429 Too Many Requests, and may try again in 2 hours.'
  const errors = [
    'Auto mode could not check some actions Claude tried, so they did not run: Bash. [auto_mode_unchecked]',
  ]
  const unchecked = { permission_denials: [{ tool_name: 'Bash', auto_mode_unchecked: 'no_verdict' }], errors }
  const end = (more: object): ReturnType<typeof parse> =>
    parse(assistant({ type: 'text', text }), done(text, { is_error: true, terminal_reason: 'completed', ...more }))
  const { state, events } = end(unchecked)
  expect(state).toMatchObject({ finalText: text, errorMessage: errors[0], refusal: { kind: 'unavailable' } })
  expect(events.at(-1)).toEqual({ type: 'result', text: errors[0], isError: true })
  // With no `errors` in the result the message stays empty, rather than being filled with the
  // answer.
  expect(end({}).state.errorMessage).toBe('')
})

it('reads why the tool did not begin', () => {
  const errors = ['Sandbox required but unavailable: socat not installed']
  // There is no assistant line and no result text here, so message and reason have to come from
  // `errors` and `startup_failure_reason` alone.
  const failed = { is_error: true, startup_failure_reason: 'sandbox_required_unavailable', errors }
  expect(parse({ type: 'result', ...failed }).state).toMatchObject({
    errorMessage: errors[0],
    refusal: { kind: 'unavailable' },
  })
})

it('keeps the answers of all turns, and counts the cost of each once', () => {
  // The total stays at 7 in both results, so the expected costs can only come from the usage since
  // the last result, added up over the models: 1 + 1 = 2, then 2 + 2 = 4.
  const cost = (costUSD: number): object => ({
    total_cost_usd: 7,
    model_usage_since_last_result: { a: { costUSD }, b: { costUSD } },
  })
  const question = '<needs_input>Which colour?</needs_input>'
  const { events, state } = parse(done(question, cost(1)), done('The command has ended.', cost(2)))
  expect(state.finalText).toBe(`${question}\n\nThe command has ended.`)
  expect(events.flatMap((event) => (event.type === 'usage' ? [event.costUsd] : []))).toEqual([2, 4])
})

it('keeps the answer after which a hook of the user sent the agent back to work', () => {
  const say = (text: string): object => assistant({ type: 'text', text })
  const sentBack = { type: 'user', message: { content: [] }, hook_feedback: { event: 'Stop', text_at: 20 } }
  const question = '<needs_input>Which colour?</needs_input>'
  const linted = [say('I run the linter.'), call('Bash', 'a'), answer('a', ''), say('It is clean.')]
  const { state } = parse(say(question), sentBack, ...linted, done('It is clean.'))
  expect(state.finalText).toBe(`${question}\n\nIt is clean.`)
})

/**
 * The hook's own words contain "Usage limit", which must not be read as a limit of the account.
 */
const BLOCKED = 'UserPromptSubmit operation blocked by hook:\n[check.sh]: Usage limit: no secrets.'
it.each([
  [
    'refused the prompt',
    BLOCKED,
    done(`${BLOCKED}\n\n\nOriginal prompt: Ask <needs_input>Can I …?</needs_input>\n`, {
      prompt_ending: { kind: 'blocked_by_hook' },
    }),
  ],
  [
    'stopped it in its work',
    'One of your Claude Code hooks has stopped the agent.',
    done('', { terminal_reason: 'hook_stopped' }),
  ],
])('has failed, and leaves nothing to other agents, when a hook of the user %s', (_, reason, line) => {
  const { state, events } = parse(line)
  expect(events.at(-1)).toEqual({ type: 'result', text: reason, isError: true })
  const { finalText, errorMessage, refusal } = state
  const failed = { exitCode: 0, sessionId: null, structured: null, isError: true, cancelled: false }
  // The original prompt that the program repeats is cut off. Its `<needs_input>` tag would
  // otherwise pass for a question of the agent.
  expect(finalText).toBe(reason)
  expect(fallbackFailure({ ...failed, finalText, ...toldFailure('claude', errorMessage, refusal) })).toBeNull()
})

it('counts what a run has cost that was stopped before it could tell', () => {
  // The session had told 3 before this run. The first result has a total of 10, so 7 is counted
  // and not the 5 since the last result: the other 2 were spent by the run that was stopped. The
  // second adds 12 - 10 = 2.
  const resumed = parserState(null, undefined, 3)
  const cost = (total_cost_usd: number, costUSD: number): object => ({
    total_cost_usd,
    model_usage_since_last_result: { a: { costUSD } },
  })
  const { events } = parseWith(resumed, done('One', cost(10, 5)), done('Two', cost(12, 2)))
  expect(events.flatMap((event) => (event.type === 'usage' ? [event.costUsd] : []))).toEqual([7, 2])
})

it('tells a repeated tool call once, and one without an id each time', () => {
  // The repeat is known by its id, not by its name or input. In the name, only the separator after
  // the server becomes a dot; the later `__` belongs to the tool.
  const { events } = parse(call('mcp__docs__find__all', 'a'), call('mcp__docs__find__all', 'a'), call('A'), call('A'))
  expect(events.map((event) => event.type === 'tool' && event.name)).toEqual(['docs.find__all', 'A', 'A'])
})

it('tells of a structured answer only as the result, unless it was refused', () => {
  // Both calls look alike until they are answered, so whether a call is told depends on its
  // answer: the refused one appears with its error, the accepted one not at all.
  const { events, state } = parse(
    call('StructuredOutput', 'a'),
    answer('a', 'It lacks a title', true),
    call('StructuredOutput', 'b'),
    answer('b', 'Structured output provided successfully'),
    done('', { structured_output: { a: 1 } }),
  )
  expect(events).toEqual([
    { type: 'tool', name: 'StructuredOutput', input: 'x' },
    { type: 'tool_result', output: 'It lacks a title', isError: true },
    { type: 'usage' },
    { type: 'result', text: '{"a":1}', isError: false },
  ])
  // The JSON text is only in the result event. The final text stays empty, and the value itself is
  // kept in `structured`.
  expect(state).toMatchObject({ finalText: '', structured: { a: 1 } })
})

it('marks what a subagent does, and leaves out what it says', () => {
  const parent = { parent_tool_use_id: 'a' }
  const { events } = parse(assistant({ type: 'text', text: 'I am small' }, parent), call('Bash', 'b', parent))
  expect(events).toEqual([{ type: 'tool', name: 'subagent.Bash', input: 'x' }])
})

it('tells what it waits for', () => {
  // The first line names its error. The second has neither a known error nor a status, which is
  // told as a missing connection.
  const retry = { type: 'system', subtype: 'api_retry', attempt: 3, max_retries: 10 }
  const { events } = parse(
    { ...retry, error: 'overloaded', error_status: 529 },
    { ...retry, error: 'unknown', error_status: null },
  )
  expect(events).toEqual([
    { type: 'status', text: 'Trying again (3 of 10): the server is overloaded' },
    { type: 'status', text: 'Trying again (3 of 10): no connection' },
  ])
})

it('has failed when its sandbox kept every command from running', () => {
  const refused = `bwrap: setting up uid map: Permission denied

The sandbox couldn't start, so this command didn't run. Bubblewrap, which the sandbox needs, fails to start.`
  // Any output but "hi" is marked as an error. The `Read` call before the commands succeeds in
  // each case, and must not count as proof that commands can run.
  const commands = (...outputs: readonly string[]): ParserState => {
    const lines = outputs.flatMap((output, id) => [call('Bash', `${id}`), answer(`${id}`, output, output !== 'hi')])
    return parse(call('Read', 'r'), answer('r', 'text'), ...lines, done('I could not run anything.')).state
  }
  // The message starts at the sandbox's own words, without the line for the exit code.
  expect(commands(`Exit code 1\n${refused}`)).toMatchObject({
    isError: true,
    errorMessage: refused,
    refusal: { kind: 'unavailable' },
  })
  // One command that ran is enough to show that the sandbox works, and a command that fails for
  // its own reasons says nothing against it.
  expect(commands(`Exit code 1\n${refused}`, 'hi').isError).toBe(false)
  expect(commands('Exit code 1\nBoom').isError).toBe(false)
})

it('names the tool servers that did not start', () => {
  // Servers that failed and servers still pending are told apart, in two events. One that needs a
  // login is in neither.
  const states = { docs: 'connected', missing: 'failed', shop: 'needs-auth', crash: 'failed', slow: 'pending' }
  const init = { type: 'system', subtype: 'init', session_id: 's' }
  const servers = Object.entries(states).map(([name, status]) => ({ name, status }))
  expect(parse({ ...init, mcp_servers: servers }).events).toEqual([
    { type: 'session', sessionId: 's' },
    { type: 'system', text: 'Could not start: missing, crash.' },
    { type: 'system', text: 'No answer yet: slow.' },
  ])
  // With only the connected server left, the session is the single event: no empty list is told.
  expect(parse({ ...init, mcp_servers: servers.slice(0, 1) }).events).toHaveLength(1)
})
