import { useMemo } from 'react'
import { parseDiff } from '../../lib/diff.ts'
import { FileDiffCard, LINE_HEIGHT } from '../FileDiffCard.tsx'

const HEADER_HEIGHT = 32
const BODY_PADDING = 12
/** In characters. Of a longer patch the page could not hold all lines at once: they are drawn as they come near. */
const MAX_WHOLE = 1_000_000

interface DiffViewProps {
  /** In git's format. */
  readonly patch: string
  /** Shown when the patch has no file. */
  readonly empty: React.ReactNode
}

/** A patch as one card for each file. Give it a place that scrolls. */
export function DiffView({ patch, empty }: DiffViewProps) {
  const files = useMemo(() => parseDiff(patch), [patch])
  if (files.length === 0) return empty
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      {files.map((file, at) => (
        // Large patches: the browser lays out only the cards in sight, so it is told how tall the others are.
        <div
          // A path can stand twice in a patch, and no card keeps anything of its own.
          key={at}
          style={{
            contentVisibility: 'auto',
            containIntrinsicHeight: `auto ${HEADER_HEIGHT + (file.lines.length && BODY_PADDING + file.lines.length * LINE_HEIGHT)}px`,
          }}
        >
          <FileDiffCard file={file} whole={patch.length <= MAX_WHOLE} />
        </div>
      ))}
    </div>
  )
}
