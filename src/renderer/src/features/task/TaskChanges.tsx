import { WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { Task } from '../../../../shared/types.ts'
import { DiffView } from '../../components/diff/DiffView.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { scrollingEdge } from '../../components/readingEdge.ts'
import { cn } from '../../lib/cn.ts'
import { tellPartOf, usePartOf } from '../../lib/partOf.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

export const CHANGES_UNREADABLE = 'The changes can’t be read.'

interface TaskChangesProps {
  readonly task: Task
  /** Changes when the user may have changed something by hand. */
  readonly edits: number
}

/** Everything that a task has changed, or that has landed of it. */
export function TaskChanges({ task, edits }: TaskChangesProps) {
  return task.repo === WORKSPACE_TARGET ? <InPlace projectId={task.projectId} /> : <Patch task={task} edits={edits} />
}

function InPlace({ projectId }: { readonly projectId: string }) {
  const partOf = usePartOf(projectId)
  return (
    <EmptyState className="h-full px-4">
      {partOf === undefined
        ? 'Workspace (no git). Files are edited in place; see the agent’s report in Summary.'
        : `${tellPartOf(partOf)} See the agent’s report in Summary.`}
    </EmptyState>
  )
}

function Patch({ task: { id, repo, runState, column }, edits }: TaskChangesProps) {
  const { answer: patch, error } = useAnswer(() => kivo.tasks.diff(id), [edits], {
    large: true,
    // A task that has moved on has another patch: the old one goes at once.
    keepWithin: JSON.stringify([id, repo, runState, column]),
  })
  if (error !== null) {
    return (
      <EmptyState className="h-full px-4">
        {CHANGES_UNREADABLE}
        <span className="mt-1 block wrap-anywhere text-muted select-text">{error}</span>
      </EmptyState>
    )
  }
  if (patch === undefined) return <Loading className="h-full justify-center" />
  return (
    // The heading of a file sticks to the very top, so the room above the first one scrolls away.
    <div className={cn('h-full pb-4 before:block before:h-3.5', scrollingEdge)}>
      <DiffView patch={patch} empty={<EmptyState className="h-4/5">No changes yet.</EmptyState>} />
    </div>
  )
}
