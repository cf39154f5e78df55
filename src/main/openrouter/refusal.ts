type RefusalCode =
  | 'kivo_budget_exhausted'
  | 'kivo_pricing_unavailable'
  | 'kivo_unreachable'
  | 'kivo_unknown_model'
  | 'kivo_unsupported_request'
  | 'kivo_missing_key'

/** A request that was refused before anything was sent. Its message is written for the user. */
export class OpenRouterRefusal extends Error {
  readonly code: RefusalCode

  constructor(code: RefusalCode, message: string) {
    super(message)
    this.name = 'OpenRouterRefusal'
    this.code = code
  }
}
