import { createListeners, type Listeners } from '../../shared/listeners.ts'

/** Tells the parts of the application that show or cache some settings that these have changed. */
export const changeNotice = <Value = void>(): Listeners<Value> =>
  createListeners((error) => console.error('Somebody could not take over changed settings', error))
