/*
 * Asks for confirmation before a document is removed, then removes it through the preload call.
 * The parent opens the dialog by passing an entry and shuts it by passing null again. While a
 * removal runs, the buttons are disabled and a request to close is ignored.
 */
import type { DocumentEntry } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Dialog } from '../../kit/Dialog.tsx'
import { DialogFoot } from '../../kit/DialogFoot.tsx'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'

interface DeleteDocumentDialogProps {
  readonly projectId: string
  /** Null: nothing is to be deleted. */
  readonly entry: DocumentEntry | null
  readonly onClose: () => void
  readonly onDeleted: () => void
}

export function DeleteDocumentDialog({ projectId, entry, onClose, onDeleted }: DeleteDocumentDialogProps) {
  const [busy, run] = useOneAtATime()
  const close = (): void => {
    if (!busy) onClose()
  }
  const remove = (): void => {
    if (!entry) return
    run('Could not delete document', async () => {
      await kivo.documents.remove(projectId, entry.path)
      // Reached only once the removal has succeeded. A rejection skips both callbacks, so the
      // parent keeps the entry set and the dialog stays open.
      onClose()
      onDeleted()
    })
  }
  return (
    <Dialog
      open={entry !== null}
      onClose={close}
      title="Delete document?"
      description={`Delete “${entry?.title}” from the project folder? Its plan task is kept.`}
      foot={
        <DialogFoot>
          <Button disabled={busy} onClick={close}>
            Cancel
          </Button>
          <Button variant="danger" disabled={busy} onClick={remove}>
            Delete document
          </Button>
        </DialogFoot>
      }
    />
  )
}
