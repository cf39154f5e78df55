import { ArrowUpRight, Check, FileText, Square } from 'lucide-react'
import type { Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { approveTask, getReviewAction, markDone } from '../../components/task/reviewAction.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import type { DiffSummaryState } from '../../components/task/useTaskDiffSummary.ts'
import { useStore } from '../../store/useStore.ts'
import { RunButton } from './RunButton.tsx'
import { isSettled, taskFacts } from './taskFacts.ts'
import { UtilityButtons } from './UtilityButtons.tsx'

interface TaskActionsProps {
  readonly task: Task
  readonly diff: DiffSummaryState
  /** Conflicts have to be dealt with before anything lands. */
  readonly blocked: boolean
}

/** The next steps of a task. Absent where there is none. */
export function TaskActions({ task, diff, blocked }: TaskActionsProps) {
  const [busy, run] = useOneAtATime()
  const { isPlan, running, done, needsInput } = taskFacts(task)
  const { documentPath } = task
  const { summary } = diff
  const hasChanges = summary?.hasChanges ?? false
  const reviewAction = getReviewAction(task, diff)
  const canApply = reviewAction === 'apply' || (!isPlan && !done && !running && task.column !== 'review' && hasChanges)
  const hasDocument = isPlan && documentPath !== null
  if ((needsInput && !hasDocument && !canApply) || isSettled(task)) return null

  return (
    <div className="mt-3 flex min-h-(--h-md) flex-wrap items-center gap-2">
      {hasDocument && (
        <Button icon={<FileText />} onClick={() => openDocument(task.projectId, documentPath)}>
          Open document
        </Button>
      )}
      {!needsInput && reviewAction === 'mark_done' && (
        <Button
          variant="gradient"
          icon={<ArrowUpRight />}
          busy={busy}
          onClick={() => run('Could not mark the task done', () => markDone(task))}
        >
          Mark done
        </Button>
      )}
      {!needsInput && reviewAction === 'approve' && (
        <Button
          variant="gradient"
          icon={<Check />}
          busy={busy}
          onClick={() => run('Could not approve the task', () => approveTask(task))}
        >
          Approve
        </Button>
      )}
      {canApply && (
        <Button
          variant={blocked || needsInput ? 'secondary' : 'gradient'}
          icon={<ArrowUpRight />}
          onClick={() => useStore.getState().set({ applyTaskId: task.id })}
        >
          Apply to main
          {summary && summary.files.length > 0 && (
            <span className="font-text tabular-nums opacity-80">
              +{summary.insertions} −{summary.deletions}
            </span>
          )}
        </Button>
      )}
      {!needsInput && running && (
        <Button
          variant="danger"
          icon={<Square />}
          busy={busy}
          onClick={() => run('Could not stop the task', () => kivo.tasks.cancel(task.id))}
        >
          Stop
        </Button>
      )}
      {!needsInput && !running && !done && task.column !== 'review' && <RunButton task={task} secondary={hasChanges} />}
      {!needsInput && <UtilityButtons task={task} />}
    </div>
  )
}

function openDocument(projectId: string, path: string): void {
  const { selectedDocument, set, setProjectTab } = useStore.getState()
  set({ selectedDocument: { ...selectedDocument, [projectId]: path } })
  setProjectTab(projectId, 'documents')
}
