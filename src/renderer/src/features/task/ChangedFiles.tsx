import type { CSSProperties } from 'react'
import type { DiffFile } from '../../../../shared/types.ts'
import { DiffCounts } from '../../components/DiffCounts.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'

export function ChangedFiles({
  files,
  className,
}: {
  readonly files: readonly DiffFile[]
  readonly className?: string
}) {
  // As wide as their sum, which may stand above them.
  const digits = `${files.reduce((sum, { deletions }) => sum + deletions, 0)}`.length
  const column = { '--deletions': `${Math.max(4, digits + 1)}ch` } as CSSProperties
  return (
    <ul className={cn('text-sm', className)} style={column}>
      {files.map(({ path, insertions, deletions }) => (
        // Thousands would hold the window for a second.
        <li key={path} className="flex h-6 items-center gap-3 [content-visibility:auto]">
          <PathText title={path} className="machine mr-auto text-soft">
            {path}
          </PathText>
          <DiffCounts aligned insertions={insertions} deletions={deletions} />
        </li>
      ))}
    </ul>
  )
}

export function fileCount(files: readonly unknown[]): string {
  return `${files.length} ${files.length === 1 ? 'file' : 'files'}`
}
