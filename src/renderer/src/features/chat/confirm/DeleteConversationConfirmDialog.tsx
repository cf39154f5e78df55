import { Trash2 } from 'lucide-react'
import type { ChatConversation } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { Dialog } from '../../../kit/Dialog.tsx'
import { DialogFoot } from '../../../kit/DialogFoot.tsx'
import { Points } from './Points.tsx'

interface DeleteConversationConfirmDialogProps {
  readonly open: boolean
  readonly conversation: ChatConversation | null
  readonly deleting: boolean
  readonly onCancel: () => void
  readonly onConfirm: () => void
}

export function DeleteConversationConfirmDialog({
  open,
  conversation,
  deleting,
  onCancel,
  onConfirm,
}: DeleteConversationConfirmDialogProps) {
  return (
    <Dialog
      open={open}
      onClose={() => {
        if (!deleting) onCancel()
      }}
      title="Delete conversation?"
      description={`Delete “${conversation?.title || 'New conversation'}” and its messages and attachments?`}
      foot={
        <DialogFoot>
          <Button disabled={deleting} onClick={onCancel}>
            Cancel
          </Button>
          <Button variant="danger" icon={<Trash2 />} busy={deleting} onClick={onConfirm}>
            {deleting ? 'Deleting…' : 'Delete conversation'}
          </Button>
        </DialogFoot>
      }
    >
      <Points>
        <li>Messages and attachment files in this conversation will be permanently removed.</li>
        <li>File changes made by its replies stay, and can’t be undone any more.</li>
        <li>Other conversations, tasks on the board, and saved schedules remain intact.</li>
        <li>Approval requests and execution history are kept in the standalone Approvals list.</li>
      </Points>
    </Dialog>
  )
}
