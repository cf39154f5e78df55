import { errorText } from '../../shared/texts.ts'
import { ServiceError, type ServiceErrorCode } from '../base/errors.ts'

/** Why a phone did not get what it asked for. */
export interface RemoteFailure {
  readonly code: ServiceErrorCode | 'pending' | 'interrupted'
  readonly message: string
}

const UNKNOWN: RemoteFailure = {
  code: 'internal',
  message: 'The operation failed. Refresh the state before retrying.',
}

/** What a phone is told of an error. Texts that are not meant for it may hold anything, so they stay here. */
export function remoteError(error: unknown): RemoteFailure {
  return error instanceof ServiceError ? { code: error.code, message: error.message } : UNKNOWN
}

export function invalid(message: string): never {
  throw new ServiceError('invalid_request', message)
}

/** For services that tell of bad input in plain errors, whose texts are meant for the user. */
export function asInvalid<T>(fn: () => T, otherwise = 'Invalid request.'): T {
  try {
    return fn()
  } catch (error) {
    if (error instanceof ServiceError) throw error
    return invalid(errorText(error) || otherwise)
  }
}
