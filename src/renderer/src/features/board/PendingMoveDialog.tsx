/*
 * Asks what to do when a card's move would stop running agents or leave unapplied changes, and
 * carries out the choice. The store's pending move opens the dialog and picks its texts and
 * buttons; setting it to null closes it. Choices that act go through `decide`, which clears the
 * move before anything else happens.
 */
import { errorText } from '../../../../shared/texts.ts'
import { COLUMNS } from '../../../../shared/settings.ts'
import { Button } from '../../kit/Button.tsx'
import { Dialog } from '../../kit/Dialog.tsx'
import { DialogFoot } from '../../kit/DialogFoot.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import type { PendingMove } from '../../store/state.ts'
import { useStore } from '../../store/useStore.ts'

/** Asks before a move stops agents or leaves changes behind. */
export function PendingMoveDialog() {
  const move = useStore((state) => state.pendingMove)
  const close = (): void => useStore.getState().set({ pendingMove: null })
  return (
    <Dialog
      open={move !== null}
      onClose={close}
      title={move?.reason === 'running' ? 'Stop running agents?' : 'Changes not applied yet'}
      description={move && describe(move)}
      foot={
        move && (move.reason === 'running' ? <StopChoices move={move} close={close} /> : <ChangeChoices move={move} />)
      }
    />
  )
}

/**
 * Whatever isn't 'unapplied' is described as running here, while the title and buttons test for
 * 'running'. A third reason would need its own case in both places.
 */
function describe({ reason, task, column }: PendingMove): string {
  if (reason === 'unapplied') return `“${task.title}” has changes in its worktree that are not in the main branch.`
  const target = COLUMNS.find(({ id }) => id === column)?.title
  return `Agents are working on “${task.title}”. Moving it to ${target} stops them. The worktree and changes so far are kept.`
}

/** Closes the question and acts on it, once: while it fades out its buttons can still be pressed. */
function decide(move: PendingMove, act: (move: PendingMove) => Promise<void>): void {
  // Read afresh from the store and compared by identity: after the first press it holds null, so a
  // second press does nothing.
  const { pendingMove, set } = useStore.getState()
  if (pendingMove !== move) return
  set({ pendingMove: null })
  act(move).catch(errorToast('Could not move task'))
}

function go({ task, column, orderedIds }: PendingMove): Promise<void> {
  return useStore.getState().moveTask(task.id, column, orderedIds)
}

function StopChoices({ move, close }: { readonly move: PendingMove; readonly close: () => void }) {
  return (
    <DialogFoot>
      <Button onClick={close}>Keep running</Button>
      <Button variant="danger" onClick={() => decide(move, go)}>
        Stop and move
      </Button>
    </DialogFoot>
  )
}

/**
 * Applying only names the task in the store and moves nothing here; the other two choices move the
 * card.
 */
function ChangeChoices({ move }: { readonly move: PendingMove }) {
  return (
    <footer className="mt-4 grid gap-2">
      <Button
        variant="gradient"
        onClick={() => decide(move, async ({ task }) => useStore.getState().set({ applyTaskId: task.id }))}
      >
        Apply changes & close
      </Button>
      <Button variant="danger" onClick={() => decide(move, discard)}>
        Discard worktree & close
      </Button>
      <Button onClick={() => decide(move, go)}>Keep branch & close</Button>
    </footer>
  )
}

/**
 * Discards first and moves only if that worked. Its own failure is told here, so that the toast
 * names the right step; a failed move goes on to the catch in `decide` and skips the closing
 * notice.
 */
async function discard(move: PendingMove): Promise<void> {
  try {
    await kivo.tasks.discard(move.task.id)
  } catch (error) {
    toast.error('Could not discard the changes', { description: errorText(error) })
    return
  }
  await go(move)
  toast('Changes discarded', { description: move.task.title })
}
