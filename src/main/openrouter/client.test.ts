/*
 * Drives the client from request to ledger against a played provider, and checks both what the
 * caller gets and what becomes of the money. Most tests follow one path: script the provider's
 * next answers, ask, then compare the result with the rows of the ledger. The helpers at the top
 * build a small valid request, leave one hanging in mid-answer, and read those rows. The groups
 * cover how answers are put together, the budget, failures, and requests that are stopped while
 * they run.
 */
import { readFileSync } from 'node:fs'
import { afterEach, describe, expect, test, vi } from 'vitest'
import { playHostedModels } from '../../../tests/support/openrouter/hosted.ts'
import { leadServiceTo } from '../../../tests/support/openrouter/dispatcher.ts'
import { KEY } from '../../../tests/support/openrouter/key.ts'
import type { CallShape } from '../../../tests/support/openrouter/frames.ts'
import { listModel } from '../../../tests/support/openrouter/models.ts'
import type { Step } from '../../../tests/support/openrouter/service.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { sql } from '../db/open.ts'
import type { AgentEvent } from '../../shared/types.ts'
import { refreshCatalog } from './catalog.ts'
import { openRouterClient, type CompletionParams, type CompletionResult } from './client.ts'
import { removeKey, saveKey } from './connection.ts'
import { budget, pendingRequests, reconcile, setBudget } from './ledger.ts'

const hosted = playHostedModels()
// Ends requests that a test has left hanging, such as the last one here, so that they don't reach
// into the next test.
afterEach(() => openRouterClient.close())

const MODEL = 'qwen/stand-in'
const tool = (name: string): object => ({ type: 'function', function: { name, parameters: { type: 'object' } } })

/**
 * The model is taken from `more` first, so that the request names the same one. `more` is spread
 * last, so a `request` in it replaces the whole default, `content` included.
 */
function ask(content = 'Hello there', more: Partial<CompletionParams> = {}): Promise<CompletionResult> {
  const model = more.model ?? MODEL
  const messages = [{ role: 'user', content }]
  return openRouterClient.complete({
    model,
    request: { model, stream: true, messages, tools: [tool('Read'), tool('Glob')], tool_choice: 'auto' },
    ...more,
  })
}

/** Asks for an answer that stands still before its end. */
async function askSlowly(more: Partial<CompletionParams> = {}): Promise<{ readonly result: Promise<unknown> }> {
  // The promise never resolves, so the answer can end only by being stopped.
  hosted.service().play([{ text: 'A slow answer', hold: new Promise(() => undefined) }])
  // The failure becomes a plain value at once. Otherwise it could count as an unhandled rejection
  // while the test is still busy with something else.
  const result = ask('Hello there', more).catch((error: unknown) => error)
  // Waits until the ledger knows the generation. From then on the provider has begun to answer and
  // may charge, which is the state that the tests are about.
  await vi.waitUntil(() => pendingRequests().some(({ generationId }) => generationId !== null), PATIENCE)
  // Wrapped in an object, because an async function that returned the bare promise would make its
  // caller wait for the answer's end.
  return { result }
}

/**
 * What a request has come to: `actual` is 0 when its reservation was freed, a number of units when
 * its cost is known, and null while the charge is unknown. A finished request can still have null.
 */
const rows = (): readonly unknown[] =>
  sql('SELECT actual_units AS actual, finished_at > 0 AS finished FROM openrouter_requests').all()

describe('an answer', () => {
  // Both pieces of reasoning have index 0 but different signatures. They must stay two entries in
  // the details, though their texts are joined in `reasoning`.
  const speech: Step = {
    text: 'Schön: ✓ 👋',
    reasoning: [
      { text: 'Look first.', signature: 's1', index: 0 },
      { text: 'Then list.', signature: 's2', index: 0 },
    ],
    calls: [
      { id: 'a', name: 'Read', args: { path: 'ä.txt' } },
      { id: 'b', name: 'Glob', args: { pattern: '*.md' } },
    ],
    shape: 'interleaved',
    cost: 0.0123,
  }
  const expected = {
    content: 'Schön: ✓ 👋',
    reasoning: 'Look first.Then list.',
    reasoningDetails: [
      { type: 'reasoning.text', index: 0, text: 'Look first.', signature: 's1' },
      { type: 'reasoning.text', index: 0, text: 'Then list.', signature: 's2' },
    ],
    toolCalls: [
      { id: 'a', type: 'function', function: { name: 'Read', arguments: '{"path":"ä.txt"}' } },
      { id: 'b', type: 'function', function: { name: 'Glob', arguments: '{"pattern":"*.md"}' } },
    ],
    finishReason: 'tool_calls',
    usage: { costUsd: 0.0123 },
  }

  test('is the same streamed and whole, and is told with its cost', async () => {
    hosted.service().play([speech, { ...speech, json: true }])
    const events: AgentEvent[] = []
    const onEvent = (event: AgentEvent): void => void events.push(event)
    expect(await ask('Hello there', { onEvent })).toMatchObject(expected)
    // The whole answer brings the same reasoning details, but its plain reasoning text is empty.
    expect(await ask('Hello there', { onEvent })).toMatchObject({ ...expected, reasoning: '' })
    // Exactly one event for each of the two requests: streaming must not tell the cost several
    // times.
    expect(events).toEqual(
      [1, 2].map(() => expect.objectContaining({ type: 'usage', costUsd: 0.0123, costKind: 'billed' })),
    )
    // Two answers at 0.0123 make 0.0246, and nothing stays reserved.
    expect(budget()).toMatchObject({ spentUsd: 0.0246, reservedUsd: 0, pendingRequests: 0 })
  })

  // Sends the received reasoning details and tool calls back unchanged, so what the client gives
  // out must pass its own checks of incoming messages.
  test('goes back to the provider as it came', async () => {
    hosted.service().play([{ ...speech, calls: [{ name: 'Read' }] }, { text: 'Done' }])
    const { reasoningDetails, toolCalls } = await ask()
    const messages = [
      { role: 'user', content: 'Hello there' },
      { role: 'assistant', content: null, reasoning_details: reasoningDetails, tool_calls: toolCalls },
      { role: 'tool', tool_call_id: toolCalls[0]!.id, content: 'Text of the file' },
    ]
    // Replaces the default request, so the empty content given to `ask` is never sent.
    const request = { model: MODEL, stream: true, messages, tools: [tool('Read')] }
    expect(await ask('', { request })).toMatchObject({ content: 'Done' })
  })

  test('does not depend on where the network cuts its stream', async () => {
    // These events end with CRLF, the comment before them with LF, and the last event has no blank
    // line after it. All three must be understood.
    const chunk = (delta: object): string => `data: ${JSON.stringify({ id: 'ID', choices: [{ delta }] })}\r\n\r\n`
    const call = (index: number, more: object): string => chunk({ tool_calls: [{ index, ...more }] })
    // The arguments of the two calls arrive in turns: '{' and '}' make '{}' for the first, '' and
    // '{}' make '{}' for the second. Characters of several bytes are included, so that a cut can
    // fall inside one.
    const raw = [
      ': waiting\n\n',
      chunk({ reasoning: 'Hm, ä', reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Hm, ä' }] }),
      chunk({ content: '✓ 👋' }),
      call(0, { id: 'a', function: { name: 'Read', arguments: '{' } }),
      call(1, { id: 'b', function: { name: 'Glob', arguments: '' } }),
      call(0, { function: { arguments: '}' } }),
      call(1, { function: { arguments: '{}' } }),
      'data: {"choices":[{"finish_reason":"stop"}],"usage":{"cost":0.001}}',
    ].join('')
    const bytes = Buffer.byteLength(raw.replace('ID', 'gen-1000'))
    hosted.service().play((_body, turn) => {
      // Each answer needs its own id: one that belongs to another request would not be charged,
      // and its usage would lack the cost.
      const id = `gen-${1000 + turn}`
      return { raw: raw.replaceAll('ID', id), id, split: turn }
    })
    // Equal answers collapse into one entry, so a single deviating cut shows up as a second one.
    const answers = new Set<string>()
    for (let at = 0; at < bytes; at += 100) {
      // A hundred requests run side by side, and the count is rounded up: 750 bytes would mean 8
      // rounds and 800 requests.
      const batch = await Promise.all(Array.from({ length: 100 }, () => ask()))
      // The id differs by design and is left out of the comparison.
      for (const { id: _id, ...answer } of batch) answers.add(JSON.stringify(answer))
    }
    expect([...answers].map((answer) => JSON.parse(answer) as unknown)).toEqual([
      {
        content: '✓ 👋',
        reasoning: 'Hm, ä',
        reasoningDetails: [{ type: 'reasoning.text', index: 0, text: 'Hm, ä' }],
        toolCalls: [
          { id: 'a', type: 'function', function: { name: 'Read', arguments: '{}' } },
          { id: 'b', type: 'function', function: { name: 'Glob', arguments: '{}' } },
        ],
        finishReason: 'stop',
        usage: { costUsd: 0.001 },
      },
    ])
  })

  test.each<CallShape>(['standard', 'interleaved', 'whole', 'repeat', 'no-index', 'no-id', 'wrong-head'])(
    'has its tool calls whole when the provider numbers them like "%s"',
    async (shape) => {
      hosted.service().play([{ ...speech, shape }])
      const { toolCalls } = await ask()
      expect(toolCalls.map((call) => call.function)).toEqual(expected.toolCalls.map((call) => call.function))
      // The ids need not be 'a' and 'b', but they must differ, for a tool's result is matched to
      // its call by id.
      expect(new Set(toolCalls.map(({ id }) => id)).size).toBe(2)
    },
  )
})

describe('the budget', () => {
  test('lets only one of two requests out that are too dear together', async () => {
    // Tokens are free and each request costs 0.6, so the reservation doesn't depend on the length
    // of the text. Under a limit of 1 the first leaves 0.4, too little for the second.
    hosted.service().list([listModel('maker/dear', { prompt: '0', completion: '0', request: '0.6' })])
    // Forced, because a stored catalog that is still fresh would be used without asking for the
    // new list.
    await refreshCatalog(true)
    setBudget({ limitUsd: 1 })
    const before = hosted.service().chats().length
    // Both start before either has an answer, so the second can be stopped only by what the first
    // has reserved, not by what it has spent.
    const outcomes = await Promise.allSettled([1, 2].map(() => ask('Hello', { model: 'maker/dear' })))
    expect(hosted.service().chats().length - before).toBe(1)
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
    const resetsAt = new Date(budget().resetsAt).toISOString()
    expect(outcomes[1]).toHaveProperty('reason.code', 'kivo_budget_exhausted')
    expect(outcomes[1]).toHaveProperty(
      'reason.message',
      `OpenRouter weekly budget exhausted or insufficient for this request's maximum charge ($0.600000). Spent and pending requests share the limit across all projects. Adjust OpenRouter settings or wait until ${resetsAt}.`,
    )
  })

  test('follows a price that has just risen', async () => {
    const at = (prompt: string): void => hosted.service().list([listModel(MODEL, { prompt, completion: '0.000001' })])
    // The first price is fetched and stored. The second is only listed, so the request starts out
    // from a price that is no longer true and must succeed all the same.
    at('0.000001')
    await refreshCatalog(true)
    at('0.000002')
    hosted.service().play([{ text: 'Hello', cost: 0.5 }])
    expect(await ask()).toMatchObject({ content: 'Hello' })
    expect(budget()).toMatchObject({ spentUsd: 0.5, reservedUsd: 0 })
  })

  // Both answers carry the id 'gen-one'. The first request owns that generation and pays 0.5,
  // which is 500,000,000 units at a billion to the dollar. The second still gets the text, but its
  // row has no cost.
  test("is not charged for an answer that was another request's", async () => {
    hosted.service().play([{ text: 'One', id: 'gen-one', cost: 0.5 }])
    await ask()
    expect(await ask()).toMatchObject({ content: 'One' })
    expect(rows()).toEqual([
      { actual: 500_000_000, finished: 1 },
      { actual: null, finished: 1 },
    ])
  })
})

describe('a failure', () => {
  const RELEASED = 'The reservation was released.'
  const RESERVED = 'Any unknown charge remains reserved.'
  const LIMITED = 'OpenRouter rate limited this request. Retry later.'
  const UNREACHABLE = 'OpenRouter is unavailable or could not be reached.'
  // A refusal that names a generation may have cost something, so its reservation is kept.
  const withId = { headers: { 'x-generation-id': 'gen-refused' } }

  // The last column is the `actual` of the ledger. A plain refusal such as 429 or 502 frees the
  // reservation and gives 0. After a 524, a generation id or a started stream the charge is
  // unknown, which gives null. The error with a reported cost of 0 also ends at 0, but as an
  // accounted charge and not as a release.
  test.each<[what: string, step: Step, failure: object, actual: number | null]>([
    [
      'too many requests',
      { status: 429 },
      { rateLimited: true, message: `${LIMITED} Provider returned error (code: 429). ${RELEASED}` },
      0,
    ],
    [
      'too many requests, with a generation',
      { status: 429, ...withId },
      { code: 'provider_rate_limited', message: expect.stringContaining(RESERVED) },
      null,
    ],
    [
      'a refusal that quotes',
      { status: 403, message: `No "Hello there" with ${KEY}` },
      {
        message: `OpenRouter request failed (HTTP 403). No "[redacted]" with [redacted] (code: 403). ${RELEASED}`,
      },
      0,
    ],
    [
      'a broken provider',
      { status: 502 },
      { status: 502, code: 'provider_error', message: expect.stringContaining(RELEASED) },
      0,
    ],
    [
      'a provider for which nobody waits any more',
      { status: 524 },
      { message: expect.stringContaining(RESERVED) },
      null,
    ],
    [
      'a redirect',
      { status: 307, headers: { location: 'http://127.0.0.1:1/' } },
      { status: 503, message: expect.stringContaining(UNREACHABLE) },
      null,
    ],
    [
      'an error in mid-stream',
      { text: 'Half', error: { code: 429, message: 'Busy' } },
      { status: 429, message: `${LIMITED} Busy (code: 429). ${RESERVED}` },
      null,
    ],
    [
      'an error without a code',
      { text: 'Half', error: { code: 'server_error' } },
      { status: 502, message: `OpenRouter stream error. code: server_error. ${RESERVED}` },
      null,
    ],
    [
      'an end that is called an error',
      { text: 'Half', finish: 'error', cost: null },
      { status: 502, message: `OpenRouter stream error. ${RESERVED}` },
      null,
    ],
    [
      'an error in a whole answer',
      { json: true, error: { code: 500, message: 'Oops' }, cost: 0 },
      { status: 500, message: 'OpenRouter request failed: Oops (code: 500). The reported charge was accounted for.' },
      0,
    ],
    [
      'a stream that stops in good order',
      { text: 'Half of it', raw: 'data: {"choices":[{"delta":{"content":"Half"}}]}\n\n' },
      { status: 503, code: 'openrouter_unavailable' },
      null,
    ],
    [
      'a broken connection',
      { text: 'Half of it', cut: -400, drop: true },
      { status: 503, message: expect.stringContaining(UNREACHABLE) },
      null,
    ],
  ])('tells what happened to the money: %s', async (_what, step, failure, actual) => {
    hosted.service().play([step])
    await expect(ask()).rejects.toMatchObject(failure)
    // The request is finished in every case, even where its money stays reserved.
    expect(rows()).toEqual([{ actual, finished: 1 }])
  })

  // Differs from the connection that breaks in mid-answer: here the reservation is freed, so the
  // row has 0 and not null.
  test('without a connection frees its reservation', async () => {
    const leave = leadServiceTo(1)
    await expect(ask()).rejects.toMatchObject({ message: expect.stringMatching(`^${UNREACHABLE}.*${RELEASED}$`) })
    leave()
    expect(rows()).toEqual([{ actual: 0, finished: 1 }])
  })

  // The row with 0 shows that a reservation was made and freed again, whereas the unknown model in
  // the next test leaves no row.
  test('tells that the model is no longer offered', async () => {
    hosted.service().list([listModel('maker/other', { prompt: '0', completion: '0' })])
    await expect(ask()).rejects.toMatchObject({ code: 'kivo_unknown_model' })
    expect(rows()).toEqual([{ actual: 0, finished: 1 }])
  })

  test('before anything is sent costs nothing', async () => {
    const before = hosted.service().chats().length
    await expect(ask('Hi', { model: 'openrouter/auto' })).rejects.toMatchObject({ code: 'kivo_pricing_unavailable' })
    await expect(ask('Hi', { model: 'un/known' })).rejects.toMatchObject({ code: 'kivo_unknown_model' })
    await expect(ask('Hi', { signal: AbortSignal.abort() })).rejects.toThrow('OpenRouter request aborted.')
    // Comes last, since the requests above must fail for their own reasons and not for want of a
    // key.
    removeKey()
    await expect(ask()).rejects.toMatchObject({ code: 'kivo_missing_key' })
    // Neither a chat at the provider nor a row in the ledger: these failures come before the
    // reservation.
    expect(hosted.service().chats().length).toBe(before)
    expect(rows()).toEqual([])
  })
})

describe('a request that still runs', () => {
  test('ends with its key, and with no other', async () => {
    const { result } = await askSlowly()
    saveKey({ key: 'sk-or-v1-another-key-0000' })
    // Saving a different key has not ended the request; only the removal below does.
    expect(pendingRequests()).toMatchObject([{ finishedAt: null }])
    removeKey()
    expect(await result).toMatchObject({
      code: 'kivo_missing_key',
      message: 'OpenRouter key removed or secure storage unavailable. Add a key in desktop settings.',
    })
    expect(rows()).toEqual([{ actual: null, finished: 1 }])
  })

  // Two ways to stop, with one outcome: the same message, and a finished row whose charge is
  // unknown because the answer had begun.
  test.each<[who: string, stop: (caller: AbortController) => unknown]>([
    ['its caller', (caller) => caller.abort()],
    ['the end of the application', () => openRouterClient.close()],
  ])('ends with %s', async (_who, stop) => {
    const caller = new AbortController()
    const { result } = await askSlowly({ signal: caller.signal })
    // Awaiting suits both, whether `stop` gives a promise or nothing.
    await stop(caller)
    expect(await result).toMatchObject({ message: 'OpenRouter request aborted.' })
    expect(rows()).toEqual([{ actual: null, finished: 1 }])
  })

  test('that is stopped tells what it did cost as soon as that is known', async () => {
    const caller = new AbortController()
    const onEvent = vi.fn()
    const { result } = await askSlowly({ signal: caller.signal, onEvent })
    caller.abort()
    await result
    // Being stopped tells no cost, for none is known yet.
    expect(onEvent).not.toHaveBeenCalled()
    // Asks again until the ledger has nothing pending, as the cost may not be settled at the first
    // attempt.
    await vi.waitFor(async () => {
      await reconcile()
      expect(pendingRequests()).toEqual([])
    }, PATIENCE)
    // Exactly one event, however often the ledger was asked. It has no token counts, because the
    // answer was stopped before its usage arrived. The listener thus hears of the cost after its
    // request has already failed.
    expect(onEvent.mock.calls).toEqual([[{ type: 'usage', costUsd: budget().spentUsd, costKind: 'billed' }]])
    expect(budget().spentUsd).toBeGreaterThan(0)
  })

  // Looks at the kernel's own table of connections, which exists in this form only on Linux.
  test.runIf(process.platform === 'linux')('notices when the network is gone, however silent the model', async () => {
    await askSlowly()
    // The table writes ports as four uppercase hex digits: 8080 is found as 1F90.
    const port = hosted.service().port.toString(16).toUpperCase().padStart(4, '0')
    // The port is matched in the second address, the remote one, which picks the client's end of
    // the connection. The captured digits tell which timer is active on it.
    const sent = new RegExp(`^ *\\d+: \\S+ \\w+:${port} 01 \\S+ (\\d\\d):`, 'm')
    const KEEPALIVE = '02'
    // Polled, because the keepalive timer shows only once no sent data is waiting to be
    // acknowledged.
    await vi.waitFor(() => expect(sent.exec(readFileSync('/proc/net/tcp', 'utf8'))?.[1]).toBe(KEEPALIVE), PATIENCE)
  })
})
