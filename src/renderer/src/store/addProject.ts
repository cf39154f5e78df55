import { toast } from '../components/toast.tsx'
import { errorText } from '../lib/errorText.ts'
import { useStore } from './useStore.ts'

/** What every "Add project folder" does. */
export function addProject(): void {
  useStore
    .getState()
    .createProject()
    .catch((error: unknown) => toast.error('Could not add the project', { description: errorText(error) }))
}
