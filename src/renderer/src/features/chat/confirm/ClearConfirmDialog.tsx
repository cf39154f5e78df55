import { Trash2 } from 'lucide-react'
import { Button } from '../../../kit/Button.tsx'
import { Dialog } from '../../../kit/Dialog.tsx'
import { DialogFoot } from '../../../kit/DialogFoot.tsx'
import { Points } from './Points.tsx'

interface ClearConfirmDialogProps {
  readonly open: boolean
  readonly pendingApprovalCount: number
  /** Of schedules that are not finished. */
  readonly scheduleCount: number
  readonly onCancel: () => void
  readonly onConfirm: () => void
}

export function ClearConfirmDialog({
  open,
  pendingApprovalCount,
  scheduleCount,
  onCancel,
  onConfirm,
}: ClearConfirmDialogProps) {
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      title="Clear chat conversation?"
      description="This removes saved messages and attachments in this conversation, while keeping other conversations and automation state intact."
      foot={
        <DialogFoot>
          <Button onClick={onCancel}>Cancel</Button>
          <Button variant="danger" icon={<Trash2 />} onClick={onConfirm}>
            Clear conversation
          </Button>
        </DialogFoot>
      }
    >
      <Points>
        <li>File changes made by its replies stay, and can’t be undone any more.</li>
        <li>Other conversations in this project are kept.</li>
        <li>Tasks created from chat are kept on the board.</li>
        <li>Saved schedules and upcoming follow-ups are kept{scheduleCount > 0 && ` (${scheduleCount} active)`}.</li>
        <li>
          Approval requests and execution history are kept
          {pendingApprovalCount > 0 && ` (${pendingApprovalCount} pending)`}. Approvals whose message is cleared remain
          accessible in the standalone Approvals list.
        </li>
      </Points>
    </Dialog>
  )
}
