/*
 * Gives each run status its icon and colour, with a label for screen readers on the three that are
 * final. RunSection draws its own ring for a cancelled run and leaves this one out.
 */
import { Check, CircleDashed, X } from 'lucide-react'
import type { RunStatus } from '../../../../shared/types.ts'
import { Spinner } from '../../kit/Spinner.tsx'

/** How a run stands, as one mark. */
export function RunStatusIcon({ status }: { readonly status: RunStatus }) {
  switch (status) {
    case 'running':
      return <Spinner className="text-running" />
    case 'succeeded':
      return <Check size={12} aria-label="Succeeded" className="text-success" />
    case 'failed':
      return <X size={12} aria-label="Failed" className="text-failed" />
    case 'cancelled':
      return <CircleDashed size={12} aria-label="Cancelled" className="text-faint" />
  }
}
