/** A model as the service lists it. */
export interface ListedModel {
  readonly id: string
  readonly name: string
  readonly description: string
  readonly context_length: number | null
  readonly architecture: { readonly input_modalities: readonly string[]; readonly output_modalities: readonly string[] }
  readonly top_provider: { readonly max_completion_tokens: number | null }
  readonly supported_parameters: readonly string[]
  readonly reasoning?: { readonly mandatory: boolean; readonly supports_max_tokens?: boolean }
  readonly pricing: Prices & {
    readonly overrides?: readonly (Partial<Prices> & { readonly min_prompt_tokens: number })[]
  }
}

type Prices = { readonly prompt: string; readonly completion: string } & { readonly [name: string]: unknown }

const PARAMETERS = [
  'max_tokens',
  'temperature',
  'top_p',
  'tools',
  'tool_choice',
  'response_format',
  'structured_outputs',
]

export function listModel(id: string, pricing: ListedModel['pricing'], more: Partial<ListedModel> = {}): ListedModel {
  return {
    id,
    name: id,
    description: 'Stand-in model',
    context_length: 1_000_000,
    architecture: { input_modalities: ['text', 'image'], output_modalities: ['text'] },
    top_provider: { max_completion_tokens: 128_000 },
    supported_parameters: PARAMETERS,
    ...more,
    pricing,
  }
}

export const MODELS: readonly ListedModel[] = [
  listModel(
    'anthropic/stand-in',
    {
      prompt: '0.000003',
      completion: '0.000015',
      image: '0.0048',
      input_cache_read: '0.0000003',
      input_cache_write: '0.00000375',
      overrides: [{ min_prompt_tokens: 200_000, prompt: '0.000006', completion: '0.0000225' }],
    },
    { supported_parameters: [...PARAMETERS, 'reasoning', 'reasoning_effort'], reasoning: { mandatory: true } },
  ),
  // A price that doubles can't multiply by a million without falling below it.
  listModel(
    'openai/stand-in',
    { prompt: '0.0000001', completion: '0.0000005' },
    { supported_parameters: [...PARAMETERS, 'reasoning', 'parallel_tool_calls'] },
  ),
  listModel(
    'qwen/stand-in',
    { prompt: '0.00000015', completion: '0.00000047' },
    {
      supported_parameters: [...PARAMETERS, 'reasoning'],
      reasoning: { mandatory: false, supports_max_tokens: true },
    },
  ),
  listModel(
    'z-ai/no-tool-choice',
    { prompt: '0.0000014', completion: '0.0000044' },
    { supported_parameters: ['max_tokens', 'tools'] },
  ),
  listModel('openrouter/auto', { prompt: '-1', completion: '-1' }),
]
