export type ServiceErrorCode =
  | 'invalid_request'
  | 'not_found'
  | 'forbidden'
  | 'conflict'
  | 'busy'
  | 'internal'
  | 'unauthorized'
  | 'terminal_disabled'
  | 'upload_missing'

/** A refused or failed operation, told in one sentence for the user. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError'
  readonly code: ServiceErrorCode

  constructor(code: ServiceErrorCode, message: string) {
    super(message)
    this.code = code
  }
}
