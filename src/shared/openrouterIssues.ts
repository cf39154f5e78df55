import type { OpenRouterModelMetadata } from './types.ts'

/** What a role needs of a hosted model beyond tool calls and text. */
export interface OpenRouterRequirements {
  readonly structuredOutput?: boolean
  readonly imageInput?: boolean
  readonly imageGeneration?: boolean
}

/** What keeps a hosted model from serving a role, in the user's words; empty when it fits. */
export function openRouterIssues(
  metadata: OpenRouterModelMetadata | null | undefined,
  requirements: OpenRouterRequirements = {},
): readonly string[] {
  if (!metadata) {
    return [
      'Not in your enabled OpenRouter models or the current catalog (unavailable or not loaded). Runs are refused until pricing is available.',
    ]
  }
  const issues: string[] = []
  if (!metadata.supportedParameters.includes('tools')) {
    issues.push('No tool calling, which the coding runtime requires.')
  }
  if (metadata.outputModalities.some((kind) => kind !== 'text')) {
    issues.push('Only text-output models are supported on this route.')
  }
  if (requirements.structuredOutput && !metadata.supportedParameters.includes('structured_outputs')) {
    issues.push('No structured output, which this role requires.')
  }
  if (requirements.imageInput && !takesImages(metadata)) {
    issues.push('Cannot read attached images.')
  }
  if (requirements.imageGeneration) {
    issues.push(
      'Native image generation is unavailable on the OpenRouter API route; requested images will be reported as missing.',
    )
  }
  return issues
}

/** Whether images can be sent to the model. Many catalog entries have no price for them: they are paid as tokens. */
export function takesImages({ inputModalities }: OpenRouterModelMetadata): boolean {
  return inputModalities.includes('image')
}
