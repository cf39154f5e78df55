import { memo, useRef } from 'react'
import { PathText } from '../kit/PathText.tsx'
import type { DiffFile } from '../lib/diff.ts'
import { useOnceNear } from '../lib/useOnceNear.ts'

/** In pixels. Every line is as high, so that blocks out of sight take their exact room. */
export const LINE_HEIGHT = 18
const LINES_IN_BLOCK = 200
const TAB = ' '.repeat(8)

interface FileDiffCardProps {
  readonly file: DiffFile
  /** All lines are in the page from the start, where the browser's search finds them. */
  readonly whole: boolean
}

/** One file of a patch, its name in sight while the lines scroll past. */
export const FileDiffCard = memo(function FileDiffCard({ file, whole }: FileDiffCardProps) {
  return (
    <section className="min-w-0 rounded-md bg-sunken inset-ring inset-ring-line">
      <header
        title={file.path}
        className="sticky top-0 z-1 flex h-8 items-center rounded-t-md bg-card px-3 font-mono text-mono font-ui text-fg inset-ring inset-ring-line [font-variant-ligatures:none] last:rounded-b-md"
      >
        <PathText>{file.path}</PathText>
      </header>
      {file.lines.length > 0 && (
        <pre className="overflow-x-auto py-1.5 font-mono text-mono/[18px] text-muted select-text [font-variant-ligatures:none]">
          <Lines {...file} whole={whole} />
        </pre>
      )}
    </section>
  )
})

type LinesProps = Pick<DiffFile, 'lines' | 'signs'> & Pick<FileDiffCardProps, 'whole'>

/** The browser lays out only the blocks in sight. The others have no width, so the longest line gives it to them all. */
function Lines({ lines, signs, whole }: LinesProps) {
  const blocks = Array.from({ length: Math.ceil(lines.length / LINES_IN_BLOCK) }, (_, at) =>
    lines.slice(at * LINES_IN_BLOCK, (at + 1) * LINES_IN_BLOCK),
  )
  return (
    <code className="block w-max" style={{ minWidth: `max(100%, ${longest(lines)}ch + 24px)` }}>
      {blocks.map((block, at) => (
        // A block keeps nothing of its text, so that its place is its name.
        <Block key={at} lines={block} signs={signs} whole={whole} lazy={blocks.length > 1} />
      ))}
    </code>
  )
}

interface BlockProps extends LinesProps {
  /** Drawn a frame after it comes into sight, which a file of one block has no need of. */
  readonly lazy: boolean
}

/** Neighbouring lines of one kind are one text: an element for each line would be too many in a large file. */
function Block({ lines, signs, whole, lazy }: BlockProps) {
  const block = useRef<HTMLSpanElement>(null)
  const drawn = useOnceNear(block, whole)
  const height = lines.length * LINE_HEIGHT
  if (!drawn) return <span ref={block} className="block" style={{ height }} />
  const runs: { readonly style: string; readonly lines: string[] }[] = []
  for (const line of lines) {
    const style = lineStyle(line, signs)
    if (runs.length === 0 || runs.at(-1)?.style !== style) runs.push({ style, lines: [] })
    runs.at(-1)?.lines.push(line || ' ')
  }
  return (
    <span
      className="block"
      style={lazy ? { contentVisibility: 'auto', containIntrinsicHeight: `${height}px` } : undefined}
    >
      {runs.map((run, at) => (
        <span key={at} className={run.style}>
          {run.lines.join('\n')}
        </span>
      ))}
    </span>
  )
}

/** In characters of the fixed width. */
function longest(lines: readonly string[]): number {
  return lines.reduce((width, line) => Math.max(width, line.replaceAll('\t', TAB).length), 0)
}

function lineStyle(line: string, signs: number): string {
  const sign = line.slice(0, signs)
  if (sign.includes('+')) return 'block px-3 bg-success/10 text-added'
  if (sign.includes('-')) return 'block px-3 bg-failed/10 text-removed'
  return line.startsWith('@') ? 'block px-3 bg-hover text-accent' : 'block px-3'
}
