/*
 * Compares what a run needs with what the catalog says about its model, and stops the run with a
 * sentence that can be shown. The checks themselves only give a text or undefined; the exported
 * gate turns a text into an error. They run in a fixed order, so a model with several shortcomings
 * is reported with the earliest one.
 */
import type { OpenRouterModelMetadata } from '../../shared/types.ts'

interface CapabilityNeeds {
  readonly imageGeneration?: boolean
  /** Absent: tools are needed. */
  readonly tools?: boolean
  readonly jsonSchema?: object
  readonly images?: readonly unknown[]
}

/** The gate of a run: fails with the first thing that the model can't do. */
export function validateCapabilities(metadata: OpenRouterModelMetadata, needs: CapabilityNeeds): void {
  const problem = capabilityProblem(metadata, needs)
  if (problem !== undefined) throw new Error(problem)
}

function capabilityProblem(
  { supportedParameters, inputModalities, outputModalities, endpoints = [] }: OpenRouterModelMetadata,
  { imageGeneration = false, tools = true, jsonSchema, images = [] }: CapabilityNeeds,
): string | undefined {
  // Decided by the need alone: no metadata of a model can make this pass.
  if (imageGeneration) {
    return 'OpenRouter API does not support native image generation. Requested images will be reported as missing.'
  }
  const speaksText = inputModalities.includes('text') && outputModalities.includes('text')
  // Needs of {} still ask for tools, so a model without 'tools' among its parameters passes only
  // with `tools: false`.
  if (!speaksText || (tools && !supportedParameters.includes('tools'))) {
    return 'This OpenRouter model does not support the text and tool calling required by the coding runtime. Choose a tool-capable model.'
  }
  if (outputModalities.some((kind) => kind !== 'text')) {
    return 'This OpenRouter route supports text output only. Choose a coding model without native image or audio output.'
  }
  // An absent or empty list tells nothing and passes. A list must have one path with this ending.
  if (endpoints.length > 0 && !endpoints.some((path) => path.endsWith('/chat/completions'))) {
    return 'This OpenRouter model does not support the Chat Completions API.'
  }
  if (jsonSchema && !supportedParameters.includes('structured_outputs')) {
    return 'This OpenRouter model does not support structured output required for this role. Choose a model with structured_outputs.'
  }
  if (images.length > 0 && !inputModalities.includes('image')) {
    return 'This OpenRouter model cannot read images. Choose a model with image input support.'
  }
  return undefined
}
