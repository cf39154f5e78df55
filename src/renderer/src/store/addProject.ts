import { errorToast, toast } from '../kit/toast.tsx'
import { useStore } from './useStore.ts'

let choosing = false

/** What every "Add project folder" does. */
export function addProject(): void {
  // The system's dialog takes a moment and leaves the window to be used: a second press would open a second one.
  if (choosing) {
    toast.info('The folder dialog is already open')
    return
  }
  choosing = true
  useStore
    .getState()
    .createProject()
    .catch(errorToast('Could not add the project'))
    .finally(() => {
      choosing = false
    })
}
