import { memo } from 'react'
import { cn } from '../lib/cn.ts'
import type { DiffFile } from '../lib/diff.ts'

/** One file of a patch, its name in sight while the lines scroll past. */
export const FileDiffCard = memo(function FileDiffCard({ file }: { readonly file: DiffFile }) {
  return (
    <section className="min-w-0 rounded-md bg-sunken inset-ring inset-ring-line">
      <header
        title={file.path}
        className="sticky top-0 z-1 flex h-8 items-center rounded-t-md bg-card px-3 font-mono text-mono font-ui text-fg inset-ring inset-ring-line [font-variant-ligatures:none] last:rounded-b-md"
      >
        <span className="truncate">{file.path}</span>
      </header>
      {file.lines.length > 0 && (
        <pre className="overflow-x-auto py-1.5 font-mono text-mono/[18px] text-muted select-text [font-variant-ligatures:none]">
          <code className="block w-max min-w-full">
            {file.lines.map((line, at) => (
              // A patch never changes in place, so that a line's place is its name.
              // oxlint-disable-next-line react/no-array-index-key
              <span key={at} className={cn('block min-h-[18px] px-3', lineStyle(line, file.signs))}>
                {line || ' '}
              </span>
            ))}
          </code>
        </pre>
      )}
    </section>
  )
})

function lineStyle(line: string, signs: number): string | undefined {
  const sign = line.slice(0, signs)
  if (sign.includes('+')) return 'bg-success/10 text-added'
  if (sign.includes('-')) return 'bg-failed/10 text-removed'
  return line.startsWith('@') ? 'text-accent' : undefined
}
