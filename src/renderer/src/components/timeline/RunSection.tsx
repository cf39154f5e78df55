/*
 * Draws one run: a mark for its status, a header with role, agent and time, and below it the
 * events. The events are grouped by groupTimelineEvents, then cut into blocks, and each block goes
 * to an EventBlock, which can put off drawing its rows. The last block is marked as such, so that
 * the newest rows are there from the start.
 */
import { CircleDashed } from 'lucide-react'
import { memo, useMemo } from 'react'
import type { Run, RunEvent, RunStatus } from '../../../../shared/types.ts'
import { cn } from '../../lib/cn.ts'
import { AgentChip } from '../AgentChip.tsx'
import { EventBlock } from './EventBlock.tsx'
import { RunDuration } from './RunDuration.tsx'
import { ROLE_TITLE } from './runLabels.ts'
import { RunStatusIcon } from './RunStatusIcon.tsx'
import { groupTimelineEvents } from './timelineEvents.ts'

const ROWS_IN_BLOCK = 50

/**
 * Cancelled is left out because it gets a dashed ring instead of a dot. The type demands a colour
 * for any status added later.
 */
const DOT: Readonly<Record<Exclude<RunStatus, 'cancelled'>, string>> = {
  running: 'animate-beat bg-running',
  succeeded: 'bg-success',
  failed: 'bg-failed',
}

interface RunSectionProps {
  readonly run: Run
  readonly events: readonly RunEvent[]
  /** The model, as people call it. */
  readonly model: string
}

/** One agent's attempt: who, how it went, and everything it did. */
export const RunSection = memo(function RunSection({ run, events, model }: RunSectionProps) {
  const { role, provider, status } = run
  // A run can change its status or end while its events stay the same; then neither grouping nor
  // cutting is done again.
  const blocks = useMemo(() => inBlocks(groupTimelineEvents(events, provider)), [events, provider])
  return (
    <section
      aria-label={ROLE_TITLE[role]}
      className="relative pb-4 pl-5 before:absolute before:top-5 before:bottom-0.5 before:left-[5px] before:w-px before:bg-line-strong last:pb-0"
    >
      <span className="absolute top-1 left-0 grid size-[11px] place-items-center">
        {status === 'cancelled' ? (
          <CircleDashed size={11} className="text-faint" />
        ) : (
          <i className={cn('size-[7px] rounded-full', DOT[status])} />
        )}
      </span>
      <header className="flex h-5 items-center gap-2 text-sm font-title">
        <span className="flex-none">{ROLE_TITLE[role]}</span>
        <AgentChip provider={provider} label={model} />
        <span className="ml-auto flex flex-none items-center gap-1.5 text-cap font-text text-faint">
          {status !== 'cancelled' && <RunStatusIcon status={status} />}
          <RunDuration run={run} />
        </span>
      </header>
      {blocks.map((rows, at) => (
        <EventBlock key={rows[0]?.id} rows={rows} last={at === blocks.length - 1} />
      ))}
    </section>
  )
})

/**
 * Cut from the front, so rows added at the end leave the full blocks as they were, and EventBlock
 * needn't draw those again. 120 rows give blocks of 50, 50 and 20; no rows give no block.
 */
function inBlocks(rows: readonly RunEvent[]): readonly (readonly RunEvent[])[] {
  return Array.from({ length: Math.ceil(rows.length / ROWS_IN_BLOCK) }, (_, at) =>
    rows.slice(at * ROWS_IN_BLOCK, (at + 1) * ROWS_IN_BLOCK),
  )
}
