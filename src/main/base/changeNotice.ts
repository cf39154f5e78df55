/** Tells the parts of the application that show or cache some settings that these have changed. */
export interface ChangeNotice<Value> {
  /** Calls the listener after every change until the returned function is called. */
  readonly subscribe: (listener: (value: Value) => void) => () => void
  /** Every listener hears of it, in the order they came, also when one of them fails. */
  readonly notify: (value: Value) => void
}

export function changeNotice<Value = void>(): ChangeNotice<Value> {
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
          console.error('Somebody could not take over changed settings', error)
        }
      }
    },
  }
}
