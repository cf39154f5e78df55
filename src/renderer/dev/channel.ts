/**
 * A small event channel: emit calls the current listeners synchronously, in the order they
 * subscribed, and subscribe returns the function that unsubscribes.
 */
export interface Channel<Payload> {
  readonly subscribe: (listener: (payload: Payload) => void) => () => void
  readonly emit: (payload: Payload) => void
}

export function channel<Payload>(): Channel<Payload> {
  const listeners = new Set<(payload: Payload) => void>()
  return {
    subscribe: (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    emit: (payload) => {
      for (const listener of listeners) listener(payload)
    },
  }
}
