export interface Listeners<Value> {
  /** Calls the listener with every value until the returned function is called. */
  readonly subscribe: (listener: (value: Value) => void) => () => void
  /** Every listener of this moment hears of it, in the order they came, also when one of them fails. */
  readonly notify: (value: Value) => void
}

export function createListeners<Value = void>(onFailure: (error: unknown) => void): Listeners<Value> {
  let registrations: readonly { readonly listener: (value: Value) => void }[] = []
  return {
    subscribe: (listener) => {
      const registration = { listener }
      registrations = [...registrations, registration]
      return () => {
        registrations = registrations.filter((entry) => entry !== registration)
      }
    },
    notify: (value) => {
      for (const { listener } of registrations) {
        try {
          listener(value)
        } catch (error) {
          onFailure(error)
        }
      }
    },
  }
}
