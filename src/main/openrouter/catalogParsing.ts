/*
 * Turns the untyped answer of the provider's model list into the options that the rest of the
 * program works with. A body without a list fails as a whole, while a bad entry or field costs
 * only itself: it is dropped or replaced by a neutral value. Lengths are limited on the way, and
 * prices remain texts.
 */
import { asRecord, isRecord, listOf, present } from '../../shared/json.ts'
import { cut } from '../../shared/texts.ts'
import type { ModelOption, OpenRouterModelMetadata } from '../../shared/types.ts'

export const MODEL_ID = /^[\w~./:+-]{1,256}$/

const MAX_TEXT = 256
const MAX_DESCRIPTION = 2000
const PRICE_NAME = /^[a-z0-9_]+$/
const MAX_PRICE_LENGTH = 100

/** The provider's list of models, without the entries that nobody could choose. */
export function parseCatalog(body: unknown): readonly ModelOption[] {
  const data = asRecord(body)['data']
  if (!Array.isArray(data)) throw new Error('Invalid OpenRouter catalog.')
  return data.flatMap((entry: unknown): readonly ModelOption[] => {
    if (!isRecord(entry)) return []
    const { id, name, description } = entry
    // The id serves as the model's key and as its fallback label, so an entry without a usable one
    // is dropped and the others stay.
    if (typeof id !== 'string' || !MODEL_ID.test(id)) return []
    const openrouter = parseMetadata(entry)
    return [
      {
        provider: 'openrouter',
        model: id,
        label: typeof name === 'string' ? cut(name, MAX_TEXT) : id,
        ...(typeof description === 'string' ? { description: cut(description, MAX_DESCRIPTION) } : {}),
        openrouter,
      },
    ]
  })
}

function parseMetadata(entry: Readonly<Record<string, unknown>>): OpenRouterModelMetadata {
  const architecture = asRecord(entry['architecture'])
  const pricing = asRecord(entry['pricing'])
  const { reasoning } = entry
  // A context length of 0 means unknown, as positiveInteger never gives 0 itself. Endpoints,
  // overrides and reasoning are left out when the entry lacks them, so that "not told" stays
  // different from "none".
  return {
    contextLength: positiveInteger(entry['context_length']) ?? 0,
    maxCompletionTokens: positiveInteger(asRecord(entry['top_provider'])['max_completion_tokens']) ?? null,
    inputModalities: texts(architecture['input_modalities']),
    outputModalities: texts(architecture['output_modalities']),
    supportedParameters: texts(entry['supported_parameters']),
    ...('endpoints' in entry ? { endpoints: texts(entry['endpoints']) } : {}),
    pricing: prices(pricing),
    ...('overrides' in pricing ? { priceOverrides: listOf(pricing['overrides']).filter(isRecord).map(override) } : {}),
    ...(isRecord(reasoning)
      ? {
          reasoning: {
            supportsMaxTokens: reasoning['supports_max_tokens'] === true,
            mandatory: reasoning['mandatory'] === true,
          },
        }
      : {}),
  }
}

function override(entry: Readonly<Record<string, unknown>>): {
  readonly pricing: Readonly<Record<string, string>>
  readonly minPromptTokens?: number
} {
  // The threshold lies among the prices: { prompt: '0.000002', min_prompt_tokens: 200000 } gives
  // the pricing { prompt: '0.000002' } and minPromptTokens 200000, for prices() drops numbers.
  return { pricing: prices(entry), ...present({ minPromptTokens: positiveInteger(entry['min_prompt_tokens']) }) }
}

function prices(record: Readonly<Record<string, unknown>>): Readonly<Record<string, string>> {
  // Demanding a text also keeps the nested list of overrides out of the base prices.
  return Object.fromEntries(
    Object.entries(record).filter(
      (field): field is [string, string] =>
        PRICE_NAME.test(field[0]) && typeof field[1] === 'string' && field[1].length <= MAX_PRICE_LENGTH,
    ),
  )
}

function texts(value: unknown): readonly string[] {
  // Too long a text is dropped and not cut, since a shortened name would be a different one: 255
  // characters pass, 256 don't.
  return listOf(value).filter((entry): entry is string => typeof entry === 'string' && entry.length < MAX_TEXT)
}

function positiveInteger(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : undefined
}
