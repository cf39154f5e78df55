import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { playHostedModels } from '../../../tests/support/openrouter/hosted.ts'
import { MODELS } from '../../../tests/support/openrouter/models.ts'
import type { Script, Step } from '../../../tests/support/openrouter/service.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import type { AgentEvent } from '../../shared/types.ts'
import type { AgentProcess, AgentResult, AgentRunOptions } from '../agents/contract.ts'
import { fallbackFailure } from '../agents/fallback.ts'
import { findHostedSession } from '../db/openrouterSessions.ts'
import { openRouterAdapter } from './adapter.ts'
import { openRouterClient } from './client.ts'
import { budget, setBudget } from './ledger.ts'

const hosted = playHostedModels()
// Tests that fake the clock leave it faked, so real time comes back here, also after a test that
// has failed halfway.
afterEach(async () => {
  vi.useRealTimers()
  await openRouterClient.close()
})

const MODEL = 'anthropic/stand-in'

interface PlayedRun extends AgentProcess {
  readonly events: readonly AgentEvent[]
  /** What the provider was asked since the run began. */
  readonly requests: () => ReturnType<ReturnType<typeof hosted.service>['chats']>
}

/**
 * The script has to be in place before the adapter runs, as the first request may go out at once.
 * `options` is spread last and so can replace any default, such as the model or the profile.
 */
function start(script: Script, options: Partial<AgentRunOptions> = {}): PlayedRun {
  const service = hosted.service()
  // Taken before the run, so that a second run in the same test sees only its own requests. The
  // slice is made anew at each call of `requests`, which therefore also shows those sent since.
  const before = service.chats().length
  service.play(script)
  const events: AgentEvent[] = []
  const launch = { cwd: hosted.folder(), model: MODEL, prompt: 'Do it', profile: 'worker', ...options } as const
  const run = openRouterAdapter.run(launch, (event) => void events.push(event))
  return { ...run, events, requests: () => service.chats().slice(before) }
}

const write = (name: string, content: string | Buffer): void => writeFileSync(join(hosted.folder(), name), content)
/**
 * One string for each request, with the first letter of every role: "suat" is system, user,
 * assistant, tool. It shows at a glance what history the model was sent.
 */
const rolesOf = ({ requests }: PlayedRun): readonly string[] =>
  requests().map(({ messages }) => messages.map(({ role }) => role[0]).join(''))
/**
 * Reads the conversation back from the database, where the id stands without its prefix. Not for
 * title runs: their session id is null and this would throw.
 */
const stored = ({ sessionId }: AgentResult): readonly { readonly role: string; readonly content: unknown }[] =>
  JSON.parse(findHostedSession(sessionId!.replace('openrouter:', ''))!.messages!) as never

describe('a run', () => {
  test('works with its tools until the model has an answer', async () => {
    write('a.txt', 'one\n')
    // Four answers at 2e-10 come to 8e-10, which would round up to 1e-9 as one sum. The 4e-9
    // expected below needs each answer to count as 1e-9.
    const cost = 0.000_000_000_2
    const run = start([
      {
        reasoning: [{ text: 'Look first.', signature: 's' }],
        calls: [{ name: 'Read', args: { file_path: 'a.txt' } }],
        cost,
      },
      { calls: [{ name: 'Edit', args: { file_path: 'a.txt', old_string: 'one', new_string: 'two' } }], cost },
      { text: 'Let me see.', calls: [{ name: 'Bash', args: { command: 'cat a.txt' } }], cost },
      { text: 'Done.', cost },
    ])
    const result = await run.result
    expect(result).toMatchObject({ exitCode: 0, finalText: 'Done.', structured: null, isError: false })
    expect(readFileSync(join(hosted.folder(), 'a.txt'), 'utf8')).toBe('two\n')
    expect(run.events.filter(({ type }) => type !== 'usage')).toEqual([
      { type: 'session', sessionId: result.sessionId },
      { type: 'thinking', text: 'Look first.' },
      { type: 'tool', name: 'Read', input: 'a.txt' },
      { type: 'tool_result', output: 'Showing lines 1-2 of 2\n1: one\n2: ', isError: false },
      { type: 'tool', name: 'Edit', input: 'a.txt' },
      { type: 'tool_result', output: 'Edited a.txt (1 replacement).', isError: false },
      { type: 'text', text: 'Let me see.' },
      { type: 'tool', name: 'Bash', input: 'cat a.txt' },
      { type: 'tool_result', output: 'two', isError: false },
      { type: 'text', text: 'Done.' },
      { type: 'result', text: 'Done.', isError: false },
    ])
    // Each request is rounded up for itself.
    expect(budget()).toMatchObject({ spentUsd: 4e-9, reservedUsd: 0 })
    // A turn with one call adds an assistant and a tool message, so the history grows by "at" from
    // request to request and nothing is dropped.
    expect(rolesOf(run)).toEqual(['su', 'suat', 'suatat', 'suatatat'])
  })

  test('that is stopped in a command ends at once, and can be gone on with', async () => {
    write('a.txt', 'one\n')
    // The shell writes down its own pid and then ignores TERM, so asking it politely to end is not
    // enough: the run has to kill it.
    const command = 'echo $$ > pid; trap "" TERM; while :; do sleep 60; done'
    const read = { name: 'Read', args: { file_path: 'a.txt' } }
    // When the run is stopped, the first call is done, the second is at work and the last two have
    // not begun. Each of these states has its own result below.
    const run = start([{ calls: [read, { name: 'Bash', args: { command } }, read, read] }])
    const pidFile = join(hosted.folder(), 'pid')
    // Polls until the pid can be read: without the file, or while it is still empty, `Number('')`
    // is 0 and counts as not yet.
    const pid = await vi.waitUntil(
      () => Number(run.events.some(({ type }) => type === 'tool') && readPid(pidFile)),
      PATIENCE,
    )
    run.cancel()
    const result = await run.result
    // Checked without any waiting: the command must be gone by the time the result is there.
    expect(isAlive(pid)).toBe(false)
    expect(result).toMatchObject({ cancelled: true, isError: true, errorMessage: 'Stopped by you.' })
    // Calls that never ran are stored with a result too. Without that, the history would hold
    // calls nobody answered when the session is resumed.
    const results = stored(result).filter(({ role }) => role === 'tool')
    const notRun = 'Tool execution was cancelled before completion.'
    expect(results.map(({ content }) => content)).toEqual([
      expect.stringContaining('1: one'),
      'Command cancelled.',
      notRun,
      notRun,
    ])
    const next = start([{ text: 'Here I am.' }], { resumeSessionId: result.sessionId, prompt: 'Go on' })
    expect(await next.result).toMatchObject({ isError: false, sessionId: result.sessionId })
    // The stored system, user and assistant messages, the four tool results, and the new prompt.
    expect(rolesOf(next)).toEqual(['suattttu'])
  })

  test('tells a model what it has called wrongly', async () => {
    // Three ways to fail: arguments that break off, a name no tool has, and valid JSON that is not
    // an object. None ends the run; the model reads the errors and has another turn.
    const calls = [{ name: 'Read', args: '{"file_path": "a' }, { name: 'functions.Read' }, { name: 'Read', args: '[]' }]
    const run = start([{ calls }, { text: 'Sorry.' }])
    expect(await run.result).toMatchObject({ finalText: 'Sorry.' })
    expect(run.events.filter(({ type }) => type.startsWith('tool'))).toEqual([
      { type: 'tool', name: 'Read', input: '{"file_path": "a' },
      { type: 'tool_result', output: 'Invalid JSON tool arguments.', isError: true },
      { type: 'tool', name: 'functions.Read', input: '{}' },
      { type: 'tool_result', output: 'Unknown tool: functions.Read', isError: true },
      { type: 'tool', name: 'Read', input: '[]' },
      { type: 'tool_result', output: 'Invalid arguments for Read: expected a JSON object.', isError: true },
    ])
  })

  test('tells a model that its answer was cut in the midst of a call', async () => {
    const [whole, cut] = ['{"file_path":"a","content":"x"}', '{"file_path":"b","content":"xx']
    // Two calls in an answer cut at its limit: the first is whole and is carried out, only the
    // second is turned down. The next answer has a single call whose arguments never came, and
    // that is told the same.
    const answer: Step = { calls: [whole, cut].map((args) => ({ name: 'Write', args })), finish: 'length' }
    const run = start([answer, { ...answer, calls: [{ name: 'Write', args: '' }] }, { text: 'In parts, then.' }])
    await run.result
    const tooLong = expect.stringMatching(
      /^Your answer was cut at its token limit.*write a long file in parts/,
    ) as string
    const results = run.events.flatMap((event) => (event.type === 'tool_result' ? [event.output] : []))
    expect(results).toEqual(['Wrote 1 bytes to a', tooLong, tooLong])
  })

  test('goes on where the token limit has cut an answer, and fails when it always does', async () => {
    const cut = (text: string): Step => ({ text, finish: 'length' })
    const look: Step = { calls: [{ name: 'Glob', args: { pattern: '*' } }] }
    // The empty answer leaves only the request to go on, hence "suu". The tool call then clears
    // the pieces gathered so far, and "All is " is joined with "done." to make the final text.
    const run = start([cut(''), look, cut('All is '), { text: 'done.' }])
    expect(await run.result).toMatchObject({ isError: false, finalText: 'All is done.' })
    // No provider takes an empty answer back.
    expect(rolesOf(run)).toEqual(['su', 'suu', 'suuat', 'suuatau'])
  })

  // Three lost answers in a row are borne and the fourth ends the run, hence 4 requests. An answer
  // with two calls is not counted as lost, since the first was whole; such a run goes on to the 30
  // turns of a read-only one.
  test.each<[what: string, step: Step, requests: number]>([
    ['in its words', { text: 'Hm. ' }, 4],
    ['in the same call', { calls: [{ name: 'Write', args: '{"file_path":"b","content":"xx' }] }, 4],
    [
      'behind a call that was whole',
      { calls: ['{"pattern":"*"}', '{"pattern":'].map((args) => ({ name: 'Glob', args })) },
      30,
    ],
  ])('pays for few answers that are all cut %s', async (_what, step, requests) => {
    // The single step answers every request, so the run ends only by a limit of its own.
    const endless = start([{ ...step, finish: 'length' }], { readOnly: true })
    expect(await endless.result).toMatchObject({ isError: true })
    expect(endless.requests()).toHaveLength(requests)
  })

  test('waits while nobody can tell it the prices', async () => {
    // Holds the run inside its first turn until the file `go` exists, which leaves time to change
    // the prices before the second request.
    const command = 'until [ -e go ]; do sleep 0.02; done'
    const run = start([{ calls: [{ name: 'Bash', args: { command } }] }, { text: 'Done.' }])
    const has = (type: AgentEvent['type']): boolean => run.events.some((event) => event.type === type)
    await vi.waitUntil(() => has('tool'), PATIENCE)
    hosted.service().list([])
    // Only `Date` is faked: timers go on in real time, so neither the run nor the polling here
    // stands still.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 })
    // Lets the command end, and only now: with the old prices still listed, the second request
    // could go out without waiting.
    write('go', '')
    await vi.waitUntil(() => has('status'), PATIENCE)
    hosted.service().list(MODELS)
    expect(await run.result).toMatchObject({ isError: false, finalText: 'Done.' })
  })

  test('can be stopped while it waits for the prices', async () => {
    hosted.service().list([])
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 16 * 60_000 })
    const run = start([])
    await vi.waitUntil(() => run.events.length > 0, PATIENCE)
    run.cancel()
    expect(await run.result).toMatchObject({ cancelled: true, errorMessage: 'Stopped by you.' })
  })

  test('for a title is one question without tools, of which nothing is kept', async () => {
    // A title run has a single turn, so the answer is taken although it is no JSON, and
    // `structured` stays null.
    const run = start([{ text: 'A title' }], { profile: 'title', readOnly: true, jsonSchema: { type: 'object' } })
    expect(await run.result).toMatchObject({ isError: false, sessionId: null, finalText: 'A title', structured: null })
    expect(run.requests()).toMatchObject([{ response_format: { json_schema: { strict: false } } }])
    expect(run.requests()[0]).not.toHaveProperty('tools')
  })

  test('ends after so many turns', async () => {
    // Each answer calls a tool, so none is ever final. Without `readOnly` the limit would be 100
    // turns.
    const run = start([{ text: 'Once more.', calls: [{ name: 'Glob', args: { pattern: '*' } }] }], { readOnly: true })
    expect(await run.result).toMatchObject({
      isError: true,
      errorMessage: expect.stringMatching(/^The model did not finish in 30 steps\./),
    })
    expect(run.requests()).toHaveLength(30)
  })
})

describe('an answer in JSON', () => {
  const jsonSchema = { type: 'object', properties: {}, required: [], additionalProperties: false }

  test('is asked for without tools where the provider takes no schema beside them', async () => {
    const answers = ['In prose.', 'Still prose.', '```json\n{"ok": true}\n```']
    // `turn` is 0 for the first request, which is refused, so `answers[0]` goes to the second. The
    // refused request is repeated at once without the schema; after that prose, the schema is sent
    // without tools, and a second time after more prose. The fenced JSON is then accepted.
    const run = start(
      ({ tools, response_format: format }, turn): Step =>
        tools && format
          ? { text: 'No', error: { code: 400, message: 'Tools and schema' } }
          : { text: answers[turn - 1]! },
      { jsonSchema },
    )
    expect(await run.result).toMatchObject({ isError: false, structured: { ok: true } })
    const asked = run.requests().map((body) => ['tools' in body, 'response_format' in body])
    expect(asked).toEqual([
      [true, true],
      [true, false],
      [false, true],
      [false, true],
    ])
  })

  test('that was too long is asked for once more, and shorter', async () => {
    // With a schema, a cut answer is not continued: half an object in front of the next answer
    // would spoil its JSON. The model is asked for a whole one instead.
    const run = start([{ text: '{"ok": tr', finish: 'length' }, { text: '{"ok": true}' }], { jsonSchema })
    expect(await run.result).toMatchObject({ structured: { ok: true } })
    expect(run.requests()[1]!.messages.at(-1)!.content).toContain('Make it shorter.')
  })

  test('that never comes leaves the decision to the caller', async () => {
    const run = start([{ text: 'Prose' }], { jsonSchema })
    expect(await run.result).toMatchObject({ isError: false, finalText: 'Prose', structured: null })
    // One more question is all it gets. The second prose ends the run without an error, and null
    // tells the caller that there was no JSON.
    expect(rolesOf(run)).toEqual(['su', 'suau'])
  })
})

describe('pictures', () => {
  // A PNG signature followed by zeros, enough to pass for a picture even in a file without an
  // extension. In latin1 \x89 stays one byte; UTF-8 would make two of it and break the signature.
  const picture = (bytes: number): Buffer =>
    Buffer.concat([Buffer.from('\x89PNG\r\n\x1A\n', 'latin1'), Buffer.alloc(bytes)])

  test('leave the kept conversation when it grows too long', async () => {
    const images = ['1', '2', '3', '4', '5'].map((name) => join(hosted.folder(), name))
    for (const image of images) writeFileSync(image, picture(900_000))
    const result = await start([{ text: 'Five.' }], { images }).result
    expect(result).toMatchObject({ finalText: 'Five.' })
    // A single one of these pictures takes about 1.2 million characters in base64, so a stored
    // text this short can hold none of them.
    expect(JSON.stringify(stored(result)).length).toBeLessThan(1000)
    const resume = { resumeSessionId: result.sessionId }
    expect(await start([{ text: 'Yes' }], resume).result).toMatchObject({ isError: false, finalText: 'Yes' })
    // A session can only be resumed with the model it was begun with.
    expect(await start([{ text: 'Yes' }], { ...resume, model: 'openai/stand-in' }).result).toMatchObject({
      errorMessage: 'This OpenRouter session is gone or belongs to a different model. Start a new turn.',
    })
  })

  test('that a tool returns never make the next request too large', async () => {
    // Three reads of 5 MiB come to about 21 million characters in base64. Of the three pictures,
    // two are left in the request.
    write('a.png', picture(5_242_880))
    const look = { name: 'Read', args: { file_path: 'a.png' } }
    const run = start([{ calls: [look, look, look] }, { text: 'Nice.' }])
    expect(await run.result).toMatchObject({ isError: false })
    const parts = run.requests()[1]!.messages.at(-1)!.content as readonly { readonly type: string }[]
    expect(parts.map(({ type }) => type)).toEqual(['text', 'text', 'image_url', 'image_url'])
  })
})

describe('a run that fails', () => {
  test('tells why, and what another agent needs to know', async () => {
    const busy = start([{ status: 429 }])
    const { errorMessage, ...rest } = await busy.result
    expect(rest).toMatchObject({ isError: true, refusal: { kind: 'usage limit' }, finalText: '' })
    // The first event, left out here, is the session: a conversation is stored and announced
    // before its first request, so even a run that fails there has one.
    expect(busy.events.slice(1)).toEqual([
      { type: 'stderr', text: errorMessage },
      { type: 'result', text: '', isError: true },
    ])
    setBudget({ limitUsd: 0 })
    expect(await start([]).result).toMatchObject({ refusal: { kind: 'budget spent' } })
  })

  // The second value is the reason for handing over to another agent; undefined means that none
  // should take over. A connection lost in the midst of an answer counts as busy, while a provider
  // never reached does not.
  test.each<[Step, string | undefined]>([
    [{ status: 400 }, undefined],
    [{ status: 401 }, 'unavailable'],
    [{ status: 402 }, 'usage limit'],
    [{ status: 404 }, 'unavailable'],
    [{ status: 502 }, 'busy'],
    [{ text: 'Half an answer', cut: -20, drop: true }, 'busy'],
    // Not reached at all, as without a network.
    [{ status: 307 }, undefined],
  ])('by %j lets another agent go on where that could help', async (step, reason) => {
    expect(fallbackFailure(await start([step]).result)?.kind).toBe(reason)
  })

  test('tells when it has outgrown its model', async () => {
    const calls = [{ name: 'Glob', args: { pattern: '*' } }]
    // After the call there are four messages, more than the system prompt and the first question,
    // so a 400 is taken to mean that the session has become too long.
    expect(await start([{ calls }, { status: 400 }]).result).toMatchObject({ refusal: { kind: 'session full' } })
    // A new conversation would be no shorter.
    expect(await start([{ status: 400 }]).result).not.toHaveProperty('refusal')
  })

  type Refusal = [what: string, options: Partial<AgentRunOptions>, message: string]
  const unguarded: Refusal = [
    'a writing agent',
    { profile: 'agent' },
    'Agent guard unavailable for this provider/CLI version',
  ]
  test.each<Refusal>([
    // A Mac has a sandbox for it.
    ...(process.platform === 'darwin' ? [] : [unguarded]),
    ['pictures to draw', { imageGeneration: true }, 'OpenRouter API does not support native image generation'],
    ['a foreign session', { resumeSessionId: 'x' }, 'Cannot reuse another provider’s session for OpenRouter.'],
    ['an unfit model', { model: 'z-ai/no-tool-choice', jsonSchema: {} }, 'This OpenRouter model does not support'],
    ['a missing picture', { images: ['/gone.png'] }, 'Attached image not found: /gone.png'],
  ])('before anything is sent: %s', async (_what, options, message) => {
    const run = start([], options)
    const { errorMessage } = await run.result
    expect(errorMessage).toContain(message)
    // No session event comes before the error, unlike in a run whose first request fails: nothing
    // was begun that could be resumed.
    expect(run.events).toEqual([{ type: 'stderr', text: errorMessage }])
    expect(run.requests()).toEqual([])
  })
})

/**
 * Gives an empty string until the file is there, as an error thrown inside `waitUntil` would end
 * the waiting at once.
 */
function readPid(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch {
    return ''
  }
}
