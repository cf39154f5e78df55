/*
 * Offers three ways out of a merge conflict, each an async function that resolves to whether it
 * worked. One wrapper turns them into click handlers: it marks the action as busy, shows a
 * rejection as an error toast, and calls onDone only after a true result. They share one busy
 * state, which names the action under way.
 */
import { useState } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { ask } from '../../kit/ask.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import { useIsShown } from '../../lib/useIsShown.ts'
import { useStore } from '../../store/useStore.ts'

const MAX_FILES_TOLD = 8

type ConflictAction = 'agent' | 'manual' | 'copy'

export interface ConflictActions {
  /** What is under way. */
  readonly busy: ConflictAction | null
  readonly resolveWithAi: () => void
  readonly resolveInTerminal: () => void
  readonly copyToMain: () => void
}

/** The ways out of a conflict. `onDone` is called after one of them has worked. */
export function useConflictActions(task: Task, onDone?: () => void): ConflictActions {
  const [busy, setBusy] = useState<ConflictAction | null>(null)
  const isShown = useIsShown()
  const perform = (kind: ConflictAction, failure: string, action: (task: Task) => Promise<boolean>) => (): void => {
    setBusy(kind)
    action(task)
      .then((done) => {
        // Asked after the action has settled, since the view may have gone while it ran.
        if (done && isShown()) onDone?.()
      })
      .catch(errorToast(failure))
      .finally(() => setBusy(null))
  }
  return {
    busy,
    resolveWithAi: perform('agent', 'Could not start the worker', letWorkerResolve),
    resolveInTerminal: perform('manual', 'Could not merge main into the worktree', resolveByHand),
    copyToMain: perform('copy', 'Could not copy to main', copyChanges),
  }
}

async function letWorkerResolve({ id, title }: Task): Promise<boolean> {
  await kivo.tasks.resolveConflicts(id, 'agent')
  toast('Worker is resolving conflicts', { description: title })
  return true
}

async function resolveByHand(task: Task): Promise<boolean> {
  await kivo.tasks.resolveConflicts(task.id, 'manual')
  // Reached only when the merge call has resolved; a rejection opens no terminal and leaves the
  // selection alone.
  const { openWorktreeTerminal, selectTask } = useStore.getState()
  openWorktreeTerminal(task)
  selectTask(task.id)
  return true
}

/** False when the user has thought better of it, or has read why it can't be done. */
async function copyChanges({ id }: Task): Promise<boolean> {
  // First without stashing, so the user's own changes are not put aside before they agree.
  let result = await kivo.tasks.copyToMain(id)
  if (!result.ok && result.reason === 'dirty') {
    const files = result.files.slice(0, MAX_FILES_TOLD).join('\n')
    const agreed = await ask({
      title: 'Main checkout has uncommitted changes',
      description: `${files}\n\nStash them, copy the task changes, then restore?`,
      confirm: 'Stash and copy',
    })
    if (!agreed) return false
    // Replaces the first answer, so the checks below judge the second attempt.
    result = await kivo.tasks.copyToMain(id, { stash: true })
  }
  if (!result.ok) {
    if (result.reason === 'error') toast.error('Could not copy to main', { description: result.message })
    return false
  }
  // Conflict markers still count as copied: the result is true and onDone follows.
  const { conflicts, warning } = result
  toast.success('Copied to main (uncommitted)', {
    description:
      conflicts.length > 0
        ? `${conflicts.length} file(s) have conflict markers — resolve and commit in your main repo`
        : 'Review and commit in your main repo',
  })
  if (warning !== undefined) toast.warning('Your own changes need you', { description: warning })
  return true
}
