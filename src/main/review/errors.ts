import type { AgentProvider } from '../../shared/types.ts'

/** A reviewer that could not be shown the whole change, refused before its launch. */
export class ReviewDeliveryUnsupportedError extends Error {
  override readonly name = 'ReviewDeliveryUnsupportedError'
  readonly provider: AgentProvider
  /** The run of the refused attempt; the attempt fills it in. */
  runId: string | undefined

  constructor(provider: AgentProvider) {
    super(
      `Complete native review references are not runtime-verified for ${provider}. Enable built-in project tools or verify native read access for ${provider}; worker changes were kept.`,
    )
    this.provider = provider
  }
}
