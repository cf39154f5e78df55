import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { memo } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { focusDetails } from '../../lib/details.ts'
import { getReviewAction } from '../../components/task/reviewAction.ts'
import { useTaskDiffSummary } from '../../components/task/useTaskDiffSummary.ts'
import { useStore } from '../../store/useStore.ts'
import { TaskCardView, type CardAction } from './TaskCard.tsx'

const ROLE = { role: 'article', roleDescription: 'task' }

/** A card that can be opened and carried around. */
export const SortableTaskCard = memo(function SortableTaskCard({ id }: { readonly id: string }) {
  const task = useStore(({ tasks }) => tasks[id])
  return task ? <Card task={task} /> : null
})

function Card({ task }: { readonly task: Task }) {
  const { id } = task
  const selected = useStore(({ selectedTaskId }) => selectedTaskId === id)
  const selectTask = useStore((state) => state.selectTask)
  const action = useCardAction(task)
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({
    id,
    data: { action },
    attributes: ROLE,
  })
  return (
    <TaskCardView
      ref={(element) => {
        setNodeRef(element)
        setActivatorNodeRef(element)
      }}
      id={`task-${id}`}
      task={task}
      action={action}
      selected={selected}
      dragging={isDragging}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      {...attributes}
      {...listeners}
      aria-label={task.title}
      onClick={() => selectTask(id)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.target !== event.currentTarget || isDragging) {
          listeners?.['onKeyDown']?.(event)
          return
        }
        // The drawer can take the focus while the key is still on its way, and would have a line break typed into it.
        event.preventDefault()
        if (event.repeat) return
        if (selected) focusDetails()
        else selectTask(id)
      }}
    />
  )
}

function useCardAction(task: Task): CardAction {
  const summary = useTaskDiffSummary(task, task.column === 'review' && task.runState !== 'running')
  return summary.status === 'loading' ? 'loading' : getReviewAction(task, summary)
}
