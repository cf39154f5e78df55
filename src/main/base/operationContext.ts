import { AsyncLocalStorage } from 'node:async_hooks'

/** Who stands behind a chain of calls. Requests from the window run without one. */
interface OperationScope {
  /** Fails when the caller may no longer act. */
  readonly authorize?: () => void
  /** Keeps what a mutation has achieved so far, should a later step fail. */
  readonly checkpoint?: (result: unknown) => void
}

/** A further check of the caller, right before an operation changes something. */
export type Validate = () => unknown

const scopes = new AsyncLocalStorage<OperationScope | undefined>()
let stopping = false

export const operationContext = {
  run: <T>(scope: OperationScope, fn: () => T): T => scopes.run(scope, fn),
  current: (): OperationScope | undefined => scopes.getStore(),
  /** Runs what outlives its caller, such as a task's pipeline, free of the caller's rights. */
  runOutside: <T>(fn: () => T): T => scopes.run(undefined, fn),
}

/** Quit has begun: no operation starts any more. */
export function stopNewOperations(): void {
  stopping = true
}

export function operationsStopping(): boolean {
  return stopping
}

/** Called first by every operation, and again after each wait, right before it changes something. */
export function authorizeOperation(): void {
  if (stopping) throw new Error('Application is shutting down')
  scopes.getStore()?.authorize?.()
}

export function checkpointOperation(result: unknown): void {
  scopes.getStore()?.checkpoint?.(result)
}
