import { memo, useRef } from 'react'
import type { RunEvent } from '../../../../shared/types.ts'
import { useOnceNear } from '../../lib/useOnceNear.ts'
import { EventRow } from './EventRow.tsx'

const ROW_HEIGHT = 24

interface EventBlockProps {
  readonly rows: readonly RunEvent[]
  /** Where a run goes on; drawn from the start. */
  readonly last: boolean
}

/**
 * Some rows of a run. A run can have thousands, of which few are ever looked at: the others are drawn when they come
 * near, and until then a room of about their height is kept.
 */
export const EventBlock = memo(
  function EventBlock({ rows, last }: EventBlockProps) {
    const block = useRef<HTMLDivElement>(null)
    const drawn = useOnceNear(block, last)
    const height = rows.length * ROW_HEIGHT
    return (
      <div
        ref={block}
        style={drawn ? { contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` } : { height }}
      >
        {drawn && rows.map(({ id, event }) => <EventRow key={id} event={event} />)}
      </div>
    )
  },
  ({ rows: before }, { rows: now }) => before.length === now.length && before.every((row, at) => row === now[at]),
)
