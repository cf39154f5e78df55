/*
 * Shows what a backup holds, any warnings about it and what will be lost, then asks for a yes or
 * no. It keeps no state of its own: the parent hands in the preview, hears the answer through
 * onApply or onCancel, and reports through applying that the restore has begun. From then on
 * Cancel is disabled, so a restore under way can't be called off here.
 */
import { useId } from 'react'
import type { RestorePreview } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { dateAndTime } from '../../lib/format.ts'
import { formatBytes } from './formatBytes.ts'
import { openBox, Warning } from './parts.tsx'
import { useBorrowedFocus } from './useBorrowedFocus.ts'

interface RestoreConfirmProps {
  readonly preview: RestorePreview
  /** Where the present data lies. */
  readonly folder: string | undefined
  readonly applying: boolean
  readonly onApply: () => void
  readonly onCancel: () => void
}

/** What is in the backup, and what becomes of the present data. */
export function RestoreConfirm({ preview, folder, applying, onApply, onCancel }: RestoreConfirmProps) {
  const { createdAt, appVersion, platform, sameMachine, counts, sizeBytes, warnings } = preview
  // Ties the dialog to the paragraph about the loss, so that a screen reader announces it with the
  // label.
  const lossId = useId()
  // This ref goes to Cancel and not to the danger button.
  const wayOut = useBorrowedFocus<HTMLButtonElement>()
  // Rows appear in the order of these keys, and each key is caption and React key at once. A
  // createdAt of 0 means that the date isn't known, so it is never formatted as a date.
  const facts = {
    Created: createdAt === 0 ? 'Unknown' : dateAndTime(createdAt),
    'kIVO version': (
      <>
        {appVersion}{' '}
        <span className="text-faint">
          ({platform}, {sameMachine ? 'this' : 'another'} computer)
        </span>
      </>
    ),
    Contents: [
      plural(counts.projects, 'project'),
      plural(counts.tasks, 'task'),
      plural(counts.chatMessages, 'chat message'),
    ].join(', '),
    'File size': formatBytes(sizeBytes),
  }
  return (
    <div
      role="alertdialog"
      aria-label="Confirm restore"
      aria-describedby={lossId}
      className={`mt-3 px-4 pt-3.5 pb-4 ${openBox}`}
    >
      <dl className="grid grid-cols-[108px_minmax(0,1fr)] gap-x-4 gap-y-[5px] tabular-nums select-text">
        {Object.entries(facts).map(([caption, value]) => (
          <div key={caption} className="contents">
            <dt className="text-faint">{caption}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {warnings.length > 0 && (
        <div className="mt-3 grid gap-2 border-t border-line pt-3">
          {warnings.map((warning) => (
            <Warning key={warning}>{warning}</Warning>
          ))}
        </div>
      )}
      <p id={lossId} className="mt-3 border-t border-line pt-3 text-soft">
        Restoring replaces all current kIVO data. Running agents will be stopped and kIVO will restart. Your current
        data is kept in{' '}
        <span className="machine wrap-anywhere">
          {folder !== undefined && `${folder}/`}
          pre-restore-&lt;time&gt;
        </span>
        .
      </p>
      <div className="mt-3.5 flex gap-2">
        <Button variant="danger" busy={applying} onClick={onApply}>
          Restore and restart
        </Button>
        <Button ref={wayOut} disabled={applying} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}

/**
 * Just adds an "s" unless the count is exactly 1: 0 gives "0 tasks", 1 gives "1 task". Words with
 * an irregular plural don't fit.
 */
function plural(count: number, word: string): string {
  return `${count} ${word}${count === 1 ? '' : 's'}`
}
