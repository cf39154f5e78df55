/*
 * Draws the part below a document, where the user talks to the task that wrote it. Without such a
 * task there is a short note instead. Otherwise the tasks that came from the plan stand first,
 * followed by a question panel or a message field, depending on the planner's run state.
 */
import { useShallow } from 'zustand/react/shallow'
import type { Task } from '../../../../shared/types.ts'
import { FollowUpComposer } from '../../components/FollowUpComposer.tsx'
import { NeedsInputPanel } from '../../components/NeedsInputPanel.tsx'
import { readingEdge } from '../../components/readingEdge.ts'
import { cn } from '../../lib/cn.ts'
import { useStore } from '../../store/useStore.ts'
import { openTask } from './openTask.ts'

/** The way to refine a document through the task that wrote it. */
export function DocumentFoot({ planner }: { readonly planner: Task | undefined }) {
  if (!planner) {
    return (
      <p className={cn('flex-none border-t border-line py-3 text-sm text-faint', readingEdge)}>
        This document has no planner task, so it can’t be refined here. Create a new plan to revise it.
      </p>
    )
  }
  // `needs_input` puts the panel in place of the composer. `failed` keeps the composer and shows
  // the status text above it, if there is one. `running` changes the placeholder.
  const { runState, statusText } = planner
  return (
    <div className="flex max-h-3/4 min-h-0 flex-none flex-col overflow-y-auto border-t border-line">
      <TasksFromPlan planner={planner} />
      {runState === 'needs_input' ? (
        <NeedsInputPanel task={planner} layout="docked" />
      ) : (
        <div className={cn('py-3', readingEdge)}>
          {runState === 'failed' && statusText && (
            <p className="machine mb-2 max-h-[119px] overflow-y-auto wrap-anywhere whitespace-pre-line text-failed select-text">
              {statusText}
            </p>
          )}
          <FollowUpComposer
            task={planner}
            placeholder={
              runState === 'running'
                ? 'Steer the planner — your message is delivered right away…'
                : 'Ask for changes, or ask to split it into tasks… (⌘↵ to send)'
            }
          />
        </div>
      )}
    </div>
  )
}

function TasksFromPlan({ planner }: { readonly planner: Task }) {
  // The filter builds a new array at every run. `useShallow` compares its items instead, so this
  // is drawn again when a child task is added, removed or replaced, and not after every change in
  // the store.
  const children = useStore(
    useShallow(({ tasks }) => Object.values(tasks).filter(({ parentId }) => parentId === planner.id)),
  )
  // Has to stay below the hook, which must run on every render. Without children not even the
  // heading is drawn.
  if (children.length === 0) return null
  return (
    <section aria-label="Tasks from this plan" className={cn('max-h-24 flex-none overflow-y-auto pt-3', readingEdge)}>
      <h3 className="caption mb-1">Tasks from this plan</h3>
      <ul className="flex flex-wrap gap-x-4 gap-y-0.5 text-sm">
        {children.map((task) => (
          <li key={task.id} className="min-w-0">
            <button
              type="button"
              title={task.title}
              onClick={() => openTask(task.projectId, task.id)}
              className="max-w-full truncate rounded-xs text-accent hover:underline"
            >
              {task.title}
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
