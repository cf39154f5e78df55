/*
 * Lists the runs of a task in an element that scrolls. useTaskRuns supplies the feed, which holds
 * the runs in order and their events by run id, and each run is handed to a RunSection together
 * with its events and the label of its model.
 */
import { useRef } from 'react'
import { cn } from '../../lib/cn.ts'
import { useStickToEnd } from '../../lib/useStickToEnd.ts'
import { useStore } from '../../store/useStore.ts'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { scrollingEdge } from '../readingEdge.ts'
import { modelLabel } from './runLabels.ts'
import { RunSection } from './RunSection.tsx'
import { useTaskRuns } from './useTaskRuns.ts'

interface RunTimelineProps {
  readonly taskId: string
  readonly className?: string
}

/** Everything the agents of a task have done and do right now. Scrolls by itself in the height it is given. */
export function RunTimeline({ taskId, className }: RunTimelineProps) {
  const models = useStore((state) => state.models)
  const feed = useTaskRuns(taskId)
  const list = useRef<HTMLDivElement>(null)
  useStickToEnd(list, feed)
  const { runs, events, loading } = feed
  // While the feed loads, a lack of runs proves nothing yet, so the hint waits.
  const empty = runs.length === 0 && !loading
  return (
    <div ref={list} className={cn('h-full pt-3.5 pb-4', scrollingEdge, className)}>
      <div className={cn(empty && 'h-full')}>
        {empty && (
          <EmptyState className="h-full">
            No agent activity yet.
            <br />
            Drag the card to In Progress or press Run.
          </EmptyState>
        )}
        {runs.map((run) => (
          <RunSection key={run.id} run={run} events={events[run.id] ?? NONE} model={modelLabel(models, run.model)} />
        ))}
      </div>
    </div>
  )
}

/**
 * One shared array for runs without events. A new [] at each render would be a changed prop and
 * defeat the memo of RunSection.
 */
const NONE = [] as const
