/*
 * Feeds lines of Codex's JSON stream to the parser, and checks both the events it tells and the
 * state it leaves for the result. Lines of one case share a state, so their order matters: a later
 * line can forgive, keep or outweigh what an earlier one said. The table at the end checks the
 * shortening of log lines, which needs no state.
 */
import { expect, it } from 'vitest'
import type { AgentEvent } from '../../../shared/types.ts'
import { codexLineParser, plainLogLine } from './lines.ts'
import { type ParserState, parserState } from '../parsers.ts'

/**
 * Each call gets a fresh state and parser, so no case sees another's lines. `usedBefore` is what
 * the session had used before the run.
 */
function parse(lines: readonly object[], usedBefore = {}): { events: readonly AgentEvent[]; state: ParserState } {
  const state = parserState()
  const read = codexLineParser(usedBefore)
  return { events: lines.flatMap((line) => read(line, state)), state }
}

/**
 * Empty usage does not count as a failure, so cases that are not about tokens can end with this.
 */
const completed = { type: 'turn.completed', usage: {} }
const command = (aggregated_output: string, exit_code: number): object => ({
  type: 'item.completed',
  item: { type: 'command_execution', command: '/bin/bash -lc ls', aggregated_output, exit_code },
})

it('forgives errors when the turn completes, but not a failed turn, and tells each failure once', () => {
  const waiting = 'Reconnecting... waiting for network (Connection failed: error sending request)'
  const reconnecting = parse([{ type: 'error', message: waiting }])
  expect(reconnecting.events).toEqual([{ type: 'status', text: waiting }])
  expect(parse([{ type: 'error', message: waiting }, completed]).state).toMatchObject({ isError: false })

  const failure = [
    { type: 'error', message: 'Boom' },
    { type: 'turn.failed', error: { message: 'Boom' } },
  ]
  expect(parse(failure).events).toEqual([{ type: 'stderr', text: 'Boom' }])
  // Unlike a lone error, a failed turn stays failed even when a completed one follows.
  expect(parse([...failure, completed]).state).toMatchObject({ isError: true, errorMessage: 'Boom' })
})

it.each([{ error: { message: 'Not with this plan', type: 'invalid' } }, { detail: 'Not with this plan' }])(
  'tells the message of the refusal %j alone',
  (answer) => {
    // The message is itself JSON text, with the reason under `error.message` or `detail`.
    const { state, events } = parse([{ type: 'turn.failed', error: { message: JSON.stringify(answer) } }])
    expect(state.errorMessage).toBe('Not with this plan')
    expect(events).toEqual([{ type: 'stderr', text: 'Not with this plan' }])
  },
)

it('keeps a question after which a hook of the user sent the agent back to work', () => {
  const say = (text: string): object => ({ type: 'item.completed', item: { type: 'agent_message', text } })
  const question = '<needs_input>Which colour?</needs_input>'
  // 'I look.' is dropped, while the question survives the command and the message after it.
  const { state } = parse([say('I look.'), say(question), command('', 0), say('The linter is clean.'), completed])
  expect(state.finalText).toBe(`${question}\n\nThe linter is clean.`)
})

it('has failed when a hook of the user refused the prompt, which no other agent may get either', () => {
  const usage = { input_tokens: 700, cached_input_tokens: 0, output_tokens: 0 }
  const unasked = { type: 'turn.completed', usage }
  // The total still equals the 700 from before, so the run used nothing: the model was never
  // asked. Without earlier usage the same line means 700 new tokens, and no failure.
  const { state } = parse([unasked], usage)
  expect(state).toMatchObject({ isError: true, refusal: { kind: 'refused by hook' } })
  expect(parse([unasked]).state.isError).toBe(false)
})

it('counts only what the run itself has used of its session', () => {
  const usage = { input_tokens: 3000, cached_input_tokens: 1200, output_tokens: 150 }
  const before = { input_tokens: 1000, cached_input_tokens: 400, output_tokens: 50, total_tokens: 1050 }
  // 3000 - 1000 = 2000, 1200 - 400 = 800 and 150 - 50 = 100; the cached tokens are not taken off
  // the input.
  expect(parse([{ type: 'turn.completed', usage }], before).events).toMatchObject([
    { inputTokens: 2000, cacheReadTokens: 800, outputTokens: 100 },
  ])
})

it('fails where no command could start for want of the sandbox', () => {
  const refused = command('bwrap: No permissions to create new namespace\n', 1)
  const errorMessage = 'bwrap: No permissions to create new namespace'
  expect(parse([refused, completed]).state).toMatchObject({ isError: true, errorMessage })
  // One command that worked is enough to show that the sandbox can start.
  expect(parse([refused, command('', 0), completed]).state.isError).toBe(false)
})

it('shows what tool servers and other agents are asked, and how it went', () => {
  const call = { id: '1', type: 'mcp_tool_call', server: 'docs', tool: 'find', arguments: { query: 'x' } }
  const result = { content: [{ type: 'text', text: 'Nothing' }] }
  // The first call fails by its status alone, with `error` null. The second was never started, so
  // only its result is told.
  const { events } = parse([
    { type: 'item.started', item: call },
    { type: 'item.completed', item: { ...call, result, error: null, status: 'failed' } },
    { type: 'item.completed', item: { ...call, id: '2', result: null, error: { message: 'Cancelled' } } },
    { type: 'item.started', item: { id: '3', type: 'collab_tool_call', tool: 'spawn_agent', prompt: 'Look' } },
  ])
  expect(events).toEqual([
    { type: 'tool', name: 'docs.find', input: 'x' },
    { type: 'tool_result', output: 'Nothing', isError: true },
    { type: 'tool_result', output: 'Cancelled', isError: true },
    { type: 'tool', name: 'agents.spawn_agent', input: 'Look' },
  ])
})

const LOG = '2026-12-23T15:55:51.244611Z ERROR codex_core::tools::router: error='
// `String.raw` keeps the backslashes as the log has them; a backtick has to be put in as a value,
// since escaping it would leave its backslash in the text.
it.each([
  [
    String.raw`${LOG}exec_command failed: CreateProcess { message: "Rejected(\"${'`'}/bin/bash -lc 'git push'${'`'} rejected: policy forbids commands starting with ${'`'}git push${'`'}\")" }`,
    'Refused: git push – policy forbids commands starting with `git push`',
  ],
  [
    String.raw`${LOG}exec_command failed: CreateProcess { message: "Rejected(\"${'`'}/bin/bash -lc \\\"git push 'a b'\\\"${'`'} rejected: no\")" }`,
    "Refused: git push 'a b' – no",
  ],
  [`${LOG}Command blocked by PreToolUse hook: No way`, 'Command blocked by PreToolUse hook: No way'],
  [
    '2026-12-24T05:08:05.529259Z ERROR codex_api::endpoint::responses_websocket: failed to connect',
    'failed to connect',
  ],
  ['Another line', 'Another line'],
])('cuts down %s', (line, expected) => {
  expect(plainLogLine(line)).toBe(expected)
})
