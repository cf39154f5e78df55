import { useEffect } from 'react'
import { toast } from './toast.tsx'

/** Tells of the error of a `useAnswer` where the view has no place for it. */
export function useErrorToast(title: string, error: string | null): void {
  useEffect(() => {
    if (error !== null) toast.error(title, { description: error })
  }, [title, error])
}
