import { useId, type ReactNode } from 'react'
import { Button } from '../../kit/Button.tsx'
import { cn } from '../../lib/cn.ts'
import { useBorrowedFocus } from './useBorrowedFocus.ts'

interface InPlaceConfirmProps {
  readonly label: string
  /** What is lost. */
  readonly children: ReactNode
  /** The button that goes on, as a verb. */
  readonly confirm: string
  readonly onConfirm: () => void
  readonly onCancel: () => void
  readonly busy: boolean
  readonly disabled?: boolean
  readonly className?: string
}

/**
 * Asks before a loss, in the place of the buttons that led there. Those are only hidden meanwhile: the focus goes back
 * to the one that was pressed.
 */
export function InPlaceConfirm({
  label,
  children,
  confirm,
  onConfirm,
  onCancel,
  busy,
  disabled = false,
  className,
}: InPlaceConfirmProps) {
  const lossId = useId()
  const wayOut = useBorrowedFocus<HTMLButtonElement>()
  return (
    <div role="alertdialog" aria-label={label} aria-describedby={lossId} className={cn('text-sm text-soft', className)}>
      <p id={lossId}>{children}</p>
      <div className="mt-2 flex gap-1.5">
        <Button variant="danger" size="sm" busy={busy} disabled={disabled} onClick={onConfirm}>
          {confirm}
        </Button>
        <Button ref={wayOut} size="sm" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}
