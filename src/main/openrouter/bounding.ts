import { asRecord, isRecord, type JsonRecord } from '../../shared/json.ts'
import type { OpenRouterModelMetadata } from '../../shared/types.ts'
import { validateCapabilities } from './capabilities.ts'
import { checkMessages, type Draft } from './chatMessages.ts'
import { normalizeTools, refuse } from './chatTools.ts'
import { usdUnits } from './money.ts'
import { OpenRouterRefusal } from './refusal.ts'

export interface BoundedChatRequest {
  readonly body: JsonRecord
  /** The body as it is sent. */
  readonly json: string
  /** The most that the request can cost. */
  readonly units: number
}

const ALLOWED_INPUT: ReadonlySet<string> = new Set([
  'model',
  'messages',
  'tools',
  'tool_choice',
  'parallel_tool_calls',
  'response_format',
  'reasoning',
  'max_tokens',
  'temperature',
  'top_p',
  'stream',
  'usage',
])
const REASONING_EFFORTS: readonly unknown[] = ['minimal', 'low', 'medium', 'high', 'xhigh', 'none']

const MAX_BODY_BYTES = 16 * 1_048_576
/** For the chat template and the tool formatting that providers add. */
const INPUT_TOKEN_MARGIN = 4096
const MAX_OUTPUT_TOKENS = 8192
const MAX_REASONING_TOKENS = 2048
const MAX_CONTEXT = 10_000_000
const MILLION = 1_000_000

/** Their output limit holds for reasoning, too. */
const REASONING_WITHIN_OUTPUT: readonly string[] = ['openai', 'anthropic', 'x-ai', 'google']
/** They write to their cache only when a request asks for it. */
const CACHE_ON_REQUEST: readonly string[] = ['openai', 'anthropic', 'qwen', 'google']

/**
 * Turns a request of the agent loop into one whose cost has an upper end, and tells that end. Whatever could cost more
 * without our knowing is refused. The given request stays as it is.
 */
export function boundChatRequest(
  request: unknown,
  model: string,
  metadata: OpenRouterModelMetadata,
): BoundedChatRequest {
  if (
    !isRecord(request) ||
    request['model'] !== model ||
    typeof request['stream'] !== 'boolean' ||
    !Object.keys(request).every((field) => ALLOWED_INPUT.has(field))
  ) {
    refuse(
      'Unsupported OpenRouter request shape. Use Chat Completions requests with the selected model; paid server tools and extra routing options are disabled.',
    )
  }
  const body: Draft = structuredClone(request)
  const images = checkMessages(body['messages'])
  for (const field of ['temperature', 'top_p']) {
    if (body[field] !== undefined && !Number.isFinite(body[field])) refuse(`Invalid ${field}.`)
  }
  const hasTools = boundTools(body, metadata)
  const schema = structuredSchema(body['response_format'])
  checkCapabilities(metadata, { tools: hasTools, images, ...(schema ? { jsonSchema: schema } : {}) })

  const { contextLength, supportedParameters } = metadata
  if (!Number.isSafeInteger(contextLength) || contextLength < 1 || contextLength > MAX_CONTEXT) {
    unpriced('the model has no supported context bound')
  }
  const pricesFor = readPrices(metadata)
  if (!supportedParameters.includes('max_tokens')) {
    unpriced('the provider cannot enforce an output token limit')
  }
  const output = boundOutput(body, metadata)
  const reasoning = boundReasoning(body, model, metadata, output)

  body['usage'] = { include: true }
  if (familyOf(model) === 'openai') body['prompt_cache_options'] = { mode: 'explicit' }

  // The body is written once, however large it is: what depends on its size goes at its end.
  delete body['provider']
  const start = JSON.stringify(body).slice(0, -1)
  const startBytes = Buffer.byteLength(start)
  const mostTokens = (bytes: number): number => Math.min(contextLength, bytes + INPUT_TOKEN_MARGIN)
  const prices = pricesFor(mostTokens(startBytes + MAX_ROUTING_BYTES))
  checkEnforceable(prices, model, reasoning !== undefined)

  const ceilings = {
    prompt: perMillion(prices.prompt),
    completion: perMillion(prices.completion),
    request: Number(prices.request),
    image: Number(prices.image),
  }
  const provider = { require_parameters: true, allow_fallbacks: false, max_price: ceilings }
  const end = `,"provider":${JSON.stringify(provider)}}`
  const bytes = startBytes + Buffer.byteLength(end)
  if (bytes > MAX_BODY_BYTES) refuse('OpenRouter request exceeds 16 MiB. Reduce the context or image size.')

  const units =
    usdUnits(ceilings.prompt, mostTokens(bytes), MILLION) +
    usdUnits(ceilings.completion, output + (reasoning ?? 0), MILLION) +
    usdUnits(ceilings.request) +
    usdUnits(ceilings.image, images)
  if (!Number.isSafeInteger(units)) unpriced('request bound exceeds the supported monetary range')
  return { body: { ...body, provider }, json: start + end, units }
}

function unpriced(reason: string): never {
  throw new OpenRouterRefusal(
    'kivo_pricing_unavailable',
    `OpenRouter pricing unavailable: ${reason}. Refresh models or choose a model with enforceable token pricing.`,
  )
}

function familyOf(model: string): string {
  return model.split('/', 1)[0]!
}

/** Tells whether any tools are left. */
function boundTools(body: Draft, { supportedParameters }: OpenRouterModelMetadata): boolean {
  const { tools, names } = normalizeTools(body['tools'] === undefined ? [] : body['tools'])
  if (tools.length === 0) {
    delete body['tools']
    delete body['tool_choice']
    delete body['parallel_tool_calls']
    return false
  }
  body['tools'] = tools
  const choice = body['tool_choice']
  if (choice !== undefined && !isToolChoice(choice, names)) refuse('Unsupported tool choice.')
  // Few models list it, no provider serves a request with a field that it does not list, and "auto" changes nothing.
  if (choice === 'auto' && !supportedParameters.includes('tool_choice')) delete body['tool_choice']

  if (!supportedParameters.includes('parallel_tool_calls')) delete body['parallel_tool_calls']
  const parallel = body['parallel_tool_calls']
  if (parallel !== undefined && typeof parallel !== 'boolean') refuse('Invalid parallel_tool_calls.')
  return true
}

function isToolChoice(choice: unknown, names: ReadonlySet<string>): boolean {
  if (choice === 'auto' || choice === 'none' || choice === 'required') return true
  if (!isRecord(choice) || choice['type'] !== 'function') return false
  const name = asRecord(choice['function'])['name']
  return typeof name === 'string' && names.has(name)
}

/** The schema that the answer must follow, if there is one. */
function structuredSchema(format: unknown): JsonRecord | undefined {
  if (format === undefined) return undefined
  const { type, json_schema: definition } = asRecord(format)
  if (type === 'text' || type === 'json_object') return undefined
  const { name, schema } = asRecord(definition)
  if (type !== 'json_schema' || typeof name !== 'string' || !isRecord(schema)) refuse('Unsupported response_format.')
  return schema
}

function checkCapabilities(
  metadata: OpenRouterModelMetadata,
  needs: { readonly tools: boolean; readonly images: number; readonly jsonSchema?: JsonRecord },
): void {
  try {
    validateCapabilities(metadata, { ...needs, images: Array.from({ length: needs.images }) })
  } catch (error) {
    refuse((error as Error).message)
  }
}

function boundOutput(body: Draft, { maxCompletionTokens }: OpenRouterModelMetadata): number {
  const { max_tokens: wanted = MAX_OUTPUT_TOKENS } = body
  if (typeof wanted !== 'number' || !Number.isSafeInteger(wanted) || wanted < 1) refuse('Invalid output token limit.')
  const bound = Math.min(wanted, maxCompletionTokens ?? MAX_OUTPUT_TOKENS, MAX_OUTPUT_TOKENS)
  body['max_tokens'] = bound
  return bound
}

/** Gives the reasoning tokens that can come on top of the output; undefined when the model can't reason. */
function boundReasoning(
  body: Draft,
  model: string,
  { supportedParameters, reasoning: support }: OpenRouterModelMetadata,
  output: number,
): number | undefined {
  const asked = asRecord(body['reasoning'])
  delete body['reasoning']
  if (!support && !supportedParameters.includes('reasoning')) return undefined
  const { effort, summary } = asked

  if (support?.supportsMaxTokens) {
    const bound = Math.min(MAX_REASONING_TOKENS, Math.max(1, output - 1))
    body['reasoning'] = { max_tokens: bound, ...(typeof summary === 'string' && summary !== '' ? { summary } : {}) }
    return bound
  }
  if (effort !== undefined && !REASONING_EFFORTS.includes(effort)) refuse('Invalid reasoning effort.')
  const reasoning = {
    ...(effort !== undefined && supportedParameters.includes('reasoning_effort') ? { effort } : {}),
    ...(typeof summary === 'string' ? { summary } : {}),
  }
  if (Object.keys(reasoning).length > 0) body['reasoning'] = reasoning
  return REASONING_WITHIN_OUTPUT.includes(familyOf(model)) ? 0 : Math.min(MAX_REASONING_TOKENS, output)
}

/** No form of `provider` is longer. */
const MAX_ROUTING_BYTES = 256

const PRICES = {
  prompt: 'prompt',
  completion: 'completion',
  request: 'request',
  image: 'image',
  cacheRead: 'input_cache_read',
  cacheWrite: 'input_cache_write',
  cacheWriteHour: 'input_cache_write_1h',
  internalReasoning: 'internal_reasoning',
} as const

/** Decimal texts in US dollars. */
type Prices = Readonly<Record<keyof typeof PRICES, string>>

/**
 * Gives the highest prices that can hold for a prompt of so many tokens. Without a price of their own pictures are paid as
 * tokens, one for each byte at the most.
 */
function readPrices({ pricing, priceOverrides = [] }: OpenRouterModelMetadata): (tokens: number) => Prices {
  const lists = [{ pricing, minPromptTokens: 0 }, ...priceOverrides]
  for (const name of Object.values(PRICES)) {
    const given = lists.flatMap((list) => list.pricing[name] ?? [])
    const isMissing = (name === 'prompt' || name === 'completion') && pricing[name] === undefined
    if (isMissing || !given.every(isPrice)) unpriced(`missing or invalid ${name} price`)
  }
  return (tokens) => {
    const valid = lists.filter(({ minPromptTokens = 0 }) => minPromptTokens <= tokens).map((list) => list.pricing)
    const highest = (name: string): string =>
      valid.map((list) => list[name] ?? '0').reduce((most, price) => (Number(price) > Number(most) ? price : most))
    return Object.fromEntries(Object.entries(PRICES).map(([field, name]) => [field, highest(name)])) as Prices
  }
}

function isPrice(text: string): boolean {
  try {
    usdUnits(text)
    return true
  } catch {
    return false
  }
}

/** Refuses models with prices that the limits of a request do not cover. */
function checkEnforceable(prices: Prices, model: string, boundsReasoning: boolean): void {
  const { prompt, completion, cacheRead, cacheWrite, cacheWriteHour, internalReasoning } = prices
  if (usdUnits(cacheWrite) + usdUnits(cacheWriteHour) > 0 && !CACHE_ON_REQUEST.includes(familyOf(model))) {
    unpriced('premium cache writes cannot be disabled for this model')
  }
  if (Number(cacheRead) > Number(prompt)) unpriced('cache-read pricing exceeds the prompt ceiling')
  if (Number(internalReasoning) > 0 && (!boundsReasoning || Number(internalReasoning) > Number(completion))) {
    unpriced('separate internal-reasoning pricing has no enforceable ceiling')
  }
}

/**
 * The price of a million tokens. Doubles can end just below it (0.0000001 × 1,000,000 < 0.1), and a provider that costs
 * more than the limit does not serve: of the product and the text with its point moved the larger one counts.
 */
function perMillion(price: string): number {
  const [digits, exponent = '0'] = price.toLowerCase().split('e')
  return Math.max(Number(price) * MILLION, Number(`${digits}e${Number(exponent) + 6}`))
}
