/*
 * Feeds lines, already parsed from JSON, to the parsers of four programs and checks the events
 * they return and the state they leave behind. All lines of a run share one state, because a
 * repeated call or a streamed piece can be recognised only by what came before. The last tests
 * cover the helpers that shorten tool input and output and take the shell off a command.
 */
import { expect, it } from 'vitest'
import type { AgentEvent } from '../../shared/types.ts'
import { parseClaudeLine } from './claude/lines.ts'
import { parseGeminiLine } from './antigravity/lines.ts'
import { parseCursorLine } from './cursor/lines.ts'
import { type LineParser, type ParserState, parserState } from './parsers.ts'
import { codexLineParser } from './codex/lines.ts'
import { clip, summarizeToolInput, unwrapShell } from './toolText.ts'

function parse(parser: LineParser, lines: readonly unknown[]): { events: readonly AgentEvent[]; state: ParserState } {
  const state = parserState()
  return { events: lines.flatMap((line) => parser(line, state)), state }
}

it('takes lines of any shape', () => {
  const shapes = [null, 5, 'text', [], {}, { type: 'assistant' }, { type: 'assistant', message: { content: 'x' } }]
  const odd = [
    { type: 'item.completed', item: null },
    { event: 'step_update', step_update: null },
    { type: 'tool_call' },
  ]
  // Codex's parser is made by a call, the other three are used as they are.
  for (const parser of [parseClaudeLine, codexLineParser(), parseGeminiLine, parseCursorLine]) {
    expect(() => parse(parser, [...shapes, ...odd, { type: 'result' }, { event: 'result', result: [] }])).not.toThrow()
  }
})

it('knows steps of Antigravity by their number', () => {
  const step = (state: string, step_index?: number): object => ({
    event: 'step_update',
    step_update: { step_type: 'tool', state, step_index, tool_name: 'run_command', tool_info: { output: 'ok' } },
  })
  const kinds = (lines: readonly object[]): readonly string[] => parse(parseGeminiLine, lines).events.map((e) => e.type)
  // The second `DONE` bears a number that has already ended, so it tells nothing.
  expect(kinds([step('ACTIVE', 0), step('DONE', 0), step('DONE', 0)])).toEqual(['tool', 'tool_result'])
  // Without a number `DONE` can't be tied to the call told before, so the call is told again ahead
  // of its result.
  expect(kinds([step('ACTIVE'), step('DONE')])).toEqual(['tool', 'tool', 'tool_result'])
})

it('counts denied actions of Antigravity as a failure only without an answer', () => {
  const result = (response: string): object => ({
    event: 'result',
    result: { status: 'SUCCESS', response, denied_actions: [{ action: 'write' }, { display_name: 'Run' }, {}] },
  })
  // The status says `SUCCESS`, yet an empty response makes it a failure. The third action has
  // neither name and is left out of the message.
  expect(parse(parseGeminiLine, [result('')]).state).toMatchObject({
    isError: true,
    errorMessage: 'Tool permission denied in headless mode: write, Run',
  })
  expect(parse(parseGeminiLine, [result('Done')]).state.isError).toBe(false)
})

it('takes the streamed text of Cursor Agent once', () => {
  const say = (text: string, more: object = {}): object => ({
    type: 'assistant',
    message: { content: [{ type: 'text', text }] },
    ...more,
  })
  const { events, state } = parse(parseCursorLine, [
    say('Hel', { timestamp_ms: 1 }),
    say('lo', { timestamp_ms: 2 }),
    say('lo', { timestamp_ms: 3, model_call_id: 'm' }),
    say('Hello'),
    { type: 'result', subtype: 'success' },
  ])
  // A result event has a `text` too, so it would show up here by its text and not as `result`.
  expect(events.map((event) => ('text' in event ? event.text : event.type))).toEqual(['Hel', 'lo', 'Hello'])
  expect(state.finalText).toBe('Hello')
})

it('tells a call of Cursor Agent that only its end reports', () => {
  // `arguments` is JSON inside a string; the input `x` has to be taken out of it.
  const tool_call = { function: { name: 'search', arguments: '{"query":"x"}', result: { error: 'no' } } }
  const { events } = parse(parseCursorLine, [{ type: 'tool_call', subtype: 'completed', call_id: 'a', tool_call }])
  expect(events).toEqual([
    { type: 'tool', name: 'search', input: 'x' },
    { type: 'tool_result', output: 'no', isError: true },
  ])
})

it('shortens what tools say', () => {
  expect(clip('x'.repeat(4001))).toBe(`${'x'.repeat(4000)}\n… (1 more chars)`)
  // The emoji takes two UTF-16 units, at 3999 and 4000. A cut after 4000 would halve it, so 3999
  // stay and both units count as left out.
  expect(clip(`${'x'.repeat(3999)}😀`)).toBe(`${'x'.repeat(3999)}\n… (2 more chars)`)
  expect(summarizeToolInput('Bash', { description: 'List', command: 'ls' })).toBe('ls')
  expect(summarizeToolInput('Other', { command: 'ls' })).toBe('{"command":"ls"}')
})

// Inside double quotes `\"` and `\$` lose their backslash, but `\n` keeps it. Quoted pieces
// without a space between them are one word and are joined. A second word after the script, as in
// `'a' 'b'`, leaves the command untouched.
it.each([
  [`/bin/zsh -lc 'ls -l'`, 'ls -l'],
  [`/bin/bash -lc 'echo '"'"'hi'"'"''`, `echo 'hi'`],
  [String.raw`/bin/sh -lc "echo \"\$HOME\" \n"`, String.raw`echo "$HOME" \n`],
  [`/bin/zsh -lc 'a' 'b'`, `/bin/zsh -lc 'a' 'b'`],
  [`/bin/zsh -lc "a" "b"`, `/bin/zsh -lc "a" "b"`],
  ['/bin/bash -lc env', 'env'],
  [String.raw`/bin/bash -lc "echo \"it's\" "'$HOME '"\\n"`, String.raw`echo "it's" $HOME \n`],
  ['ls', 'ls'],
])('unwraps %s', (command, expected) => {
  expect(unwrapShell(command)).toBe(expected)
})
