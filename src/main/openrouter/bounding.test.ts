/*
 * Checks what `boundChatRequest` sends, what it reserves as the highest cost and what it refuses,
 * and how `flatToolName` names tools. Each case states just its differences, and `bound` lays them
 * over a valid request and a plain model. Costs are in billionths of a dollar, so a prompt price
 * of 0.000003 is 3000 units a token and a completion price of 0.000015 is 15,000.
 */
import { expect, test } from 'vitest'
import type { OpenRouterModelMetadata } from '../../shared/types.ts'
import { boundChatRequest, type BoundedChatRequest } from './bounding.ts'
import { flatToolName } from './chatTools.ts'

/**
 * The context is large enough that most cases are counted by their bytes and not cut off by it.
 * With no completion limit the output falls back to 8192 tokens, and without 'reasoning' no
 * thinking is reserved.
 */
const PLAIN: OpenRouterModelMetadata = {
  contextLength: 1_000_000,
  maxCompletionTokens: null,
  inputModalities: ['text', 'image'],
  outputModalities: ['text'],
  supportedParameters: ['max_tokens', 'tools', 'tool_choice', 'structured_outputs'],
  pricing: { prompt: '0.000003', completion: '0.000015' },
}
/**
 * Leaves out 'reasoning_effort' on purpose of the cases below: such a model can reason, but an
 * effort asked of it is dropped.
 */
const REASONING = [...PLAIN.supportedParameters, 'reasoning']
const PNG = { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }
const tool = (name: string): object => ({ type: 'function', function: { name } })

interface Case {
  readonly request?: object
  readonly model?: string
  readonly metadata?: Partial<OpenRouterModelMetadata>
}

function bound({ request = {}, model = 'maker/model', metadata = {} }: Case): BoundedChatRequest {
  const messages = [{ role: 'user', content: 'Hello' }]
  // The spreads are shallow. A field given as undefined replaces the default, which is how a case
  // takes `stream` away, and a given `pricing` replaces all the plain prices.
  return boundChatRequest({ model, stream: true, messages, ...request }, model, { ...PLAIN, ...metadata })
}

test('the most that a request can cost covers every byte sent, the margin, and all output', () => {
  // No price for pictures is given.
  const { json, units, body } = bound({ request: { messages: [{ role: 'user', content: [PNG] }] } })
  // `json` is not made from `body` in one go: the provider part is appended to the text by hand,
  // so both have to be compared.
  expect(JSON.parse(json)).toEqual(body)
  // Each byte counts as one token at the most, and 4096 are added for what providers wrap around
  // the prompt. The picture adds nothing beyond its bytes, as it has no price of its own.
  expect(units).toBe((Buffer.byteLength(json) + 4096) * 3000 + 8192 * 15_000)
  expect(body).toMatchObject({
    max_tokens: 8192,
    usage: { include: true },
    provider: {
      require_parameters: true,
      allow_fallbacks: false,
      max_price: { prompt: 3, completion: 15, request: 0, image: 0 },
    },
  })
})

test('the input is counted up to the context of the model, and images and the request itself are added', () => {
  const pricing = { ...PLAIN.pricing, request: '0.01', image: '0.002' }
  const { units } = bound({
    request: { messages: [{ role: 'user', content: [PNG, PNG] }], max_tokens: 10 },
    metadata: { contextLength: 1000, pricing },
  })
  // The body and its margin exceed the context, so 1000 tokens count: 3,000,000 for input, 150,000
  // for output, 10,000,000 for the request and 4,000,000 for two pictures, 17,150,000 in all.
  expect(units).toBe(1000 * 3000 + 10 * 15_000 + 10_000_000 + 2 * 2_000_000)
})

test('no provider is shut out because a million times its price ends below it', () => {
  for (const price of ['0.0000001', '0.0000004', '0.0000008', '1e-7']) {
    const { body } = bound({ metadata: { pricing: { prompt: price, completion: price } } })
    // The expected limit comes from moving the point in the text, '0.0000004' to '0.4', since
    // multiplying could bring in the very rounding that is tested.
    const limit = Number((price === '1e-7' ? '0.0000001' : price).replace('0.000000', '0.'))
    expect(body).toHaveProperty('provider.max_price.prompt', limit)
  }
})

test('a long prompt is reserved at the price of long prompts', () => {
  const priceOverrides = [{ minPromptTokens: 200_000, pricing: { prompt: '0.000006' } }]
  const prompt = (length: number): unknown => {
    const messages = [{ role: 'user', content: 'x'.repeat(length) }]
    const { body } = bound({ request: { messages }, metadata: { priceOverrides } })
    return (body as { provider: { max_price: { prompt: number } } }).provider.max_price.prompt
  }
  // The threshold is compared with bytes plus margins, not real tokens. 1000 letters stay far
  // below 200,000, while 200,000 letters pass it with the JSON around them.
  expect([prompt(1000), prompt(200_000)]).toEqual([3, 6])
})

// Only the listed fields are compared, and undefined means that the field must be gone. In the
// first case the budget is 2048, the smaller of 2048 and the output of 8192 less one, and it takes
// the place of the effort.
test.each<[what: string, given: Case, body: object]>([
  [
    'reasoning within a budget of its own, whatever was asked',
    {
      request: { reasoning: { effort: 'high', summary: 'auto' } },
      metadata: { reasoning: { supportsMaxTokens: true, mandatory: false } },
    },
    { reasoning: { max_tokens: 2048, summary: 'auto' } },
  ],
  [
    'an effort that the model does not know',
    { request: { reasoning: { effort: 'xhigh' } }, metadata: { supportedParameters: REASONING } },
    { reasoning: undefined },
  ],
  [
    'an effort that it knows',
    {
      request: { reasoning: { effort: 'xhigh' } },
      metadata: { supportedParameters: [...REASONING, 'reasoning_effort'] },
    },
    { reasoning: { effort: 'xhigh' } },
  ],
  [
    'no tools',
    { request: { tools: [], tool_choice: { type: 'function' }, parallel_tool_calls: true } },
    { tools: undefined, tool_choice: undefined, parallel_tool_calls: undefined },
  ],
  [
    'a choice that only repeats what holds anyway, for a model that does not list it',
    {
      request: { tools: [tool('a')], tool_choice: 'auto' },
      metadata: { supportedParameters: ['tools', 'max_tokens'] },
    },
    { tools: [tool('a')], tool_choice: undefined },
  ],
  [
    'what would make the provider write to its cache',
    {
      model: 'openai/model',
      request: {
        messages: [{ role: 'system', content: [{ type: 'text', text: 'a', cache_control: {} }], cache_control: {} }],
        tools: [{ ...tool('a'), cache_control: {} }],
      },
    },
    {
      messages: [{ role: 'system', content: [{ type: 'text', text: 'a' }] }],
      tools: [tool('a')],
      prompt_cache_options: { mode: 'explicit' },
    },
  ],
  [
    'a lower limit of the model',
    { request: { max_tokens: 9 }, metadata: { maxCompletionTokens: 5 } },
    { max_tokens: 5 },
  ],
])('brings into shape: %s', (_what, given, expected) => {
  // The copy is deep, so the last check also notices a change inside messages or tools, such as a
  // `cache_control` removed from the caller's own object.
  const before = structuredClone(given)
  const { body } = bound(given)
  for (const [field, value] of Object.entries(expected)) expect(body[field], field).toEqual(value)
  expect(given).toEqual(before)
})

test('reasoning on top of the output is paid for, but not at makers whose output limit holds for both', () => {
  const metadata = { supportedParameters: REASONING }
  const output = (model: string): number => {
    const { units, json } = bound({ model, metadata })
    // Works backwards from the cost: without the input part, the rest divided by the completion
    // price gives the output tokens reserved. Each model's own `json` is measured, as the name
    // changes its length.
    return (units - (Buffer.byteLength(json) + 4096) * 3000) / 15_000
  }
  expect([output('maker/model'), output('anthropic/model')]).toEqual([8192 + 2048, 8192])
})

const user = (content: unknown): Case => ({ request: { messages: [{ role: 'user', content }] } })
/**
 * Merges with the plain prices because `bound` would otherwise lose them, and a case would fail
 * for a missing price instead of the one it sets.
 */
const priced = (pricing: object, more: Case = {}): Case => ({
  ...more,
  metadata: { pricing: { ...PLAIN.pricing, ...pricing } },
})

// Each case breaks one thing, so that it gets as far as the check it is meant for. The text case
// counts bytes: 'ü' takes two, so 8,388,608 of them fill 16 MiB alone and the surrounding JSON
// goes over.
test.each<[what: string, given: Case, message: string]>([
  ['routing of the caller', { request: { provider: {} } }, 'Unsupported OpenRouter request shape.'],
  ['no word on streaming', { request: { stream: undefined } }, 'Unsupported OpenRouter request shape.'],
  [
    'a picture from elsewhere',
    user([{ type: 'image_url', image_url: { url: 'https://x/a.png' } }]),
    'Remote image URLs',
  ],
  ['eleven pictures', user(Array.from({ length: 11 }, () => PNG)), 'At most 10 images'],
  ['sound', user([{ type: 'input_audio' }]), 'Unsupported input modality.'],
  [
    'a picture from a tool',
    { request: { messages: [{ role: 'tool', tool_call_id: 'a', content: [PNG] }] } },
    'Image inputs are only supported in user messages.',
  ],
  ['a paid tool', { request: { tools: [{ type: 'web "search"' }] } }, "Unsupported tool type 'web??search?'."],
  ['a tool twice', { request: { tools: [tool('a'), tool('a')] } }, 'Duplicate tool names.'],
  [
    'the choice of an unknown tool',
    { request: { tools: [tool('a')], tool_choice: { type: 'function', function: { name: 'b' } } } },
    'Unsupported tool choice.',
  ],
  ['half a token', { request: { max_tokens: 1.5 } }, 'Invalid output token limit.'],
  ['too much text', user('ü'.repeat(8_388_608)), 'OpenRouter request exceeds 16 MiB.'],
  ['no price', { metadata: { pricing: { completion: '1' } } }, 'missing or invalid prompt price'],
  ['a price below nothing', priced({ prompt: '-1' }), 'missing or invalid prompt price'],
  ['cache writes on their own', priced({ input_cache_write: '0.1' }), 'premium cache writes cannot be disabled'],
  ['dear cache reads', priced({ input_cache_read: '0.1' }), 'cache-read pricing exceeds the prompt ceiling'],
  ['dear thoughts', priced({ internal_reasoning: '0.1' }), 'separate internal-reasoning pricing'],
  ['no context', { metadata: { contextLength: 0 } }, 'the model has no supported context bound'],
])('refuses %s', (_what, given, message) => {
  // A text given to `toThrow` has to be contained in the message, so the cases can quote just a
  // part.
  expect(() => bound(given)).toThrow(message)
})

test('a tool of a server gets a name that providers take and that stays its own', () => {
  expect(flatToolName('mcp__files', 'read')).toBe('mcp__files__read')
  // The first two would become the same if unfit characters were merely replaced by one sign, and
  // the third is longer than the 64 characters allowed.
  const names = ['a.b', 'a b', 'x'.repeat(80)].map((name) => flatToolName('mcp__files', name))
  expect(new Set(names).size).toBe(3)
  for (const name of names) expect(name).toMatch(/^[\w-]{1,64}$/)
})
