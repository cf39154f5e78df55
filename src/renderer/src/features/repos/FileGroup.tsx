import { Minus, Plus } from 'lucide-react'
import type { RepoFile } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'
import { FileRows, ROW_HEIGHT } from './FileRows.tsx'

export interface FileGroupProps {
  readonly title: string
  readonly files: readonly RepoFile[]
  /** What the button for all files says. */
  readonly action: string
  readonly onAll: () => void
  /** The chosen file, when it was chosen here. */
  readonly sel: string | null
  readonly onSelect: (file: RepoFile) => void
  readonly onToggle: (file: RepoFile) => void
  /** These files go into the next commit. */
  readonly staged: boolean
  readonly disabled: boolean
}

export function FileGroup({ title, files, action, onAll, sel, onSelect, onToggle, staged, disabled }: FileGroupProps) {
  if (files.length === 0) return null
  return (
    <section aria-label={title}>
      <header className="flex h-[30px] items-center justify-between pl-2">
        <h3 className="caption">
          {title} ({files.length})
        </h3>
        <Button variant="ghost" size="sm" className="h-[22px] px-2" disabled={disabled} onClick={onAll}>
          {action}
        </Button>
      </header>
      <FileRows
        files={files}
        row={(file) => (
          <li key={file.path} className="group relative" style={{ height: ROW_HEIGHT }}>
            <button
              type="button"
              title={file.path}
              aria-current={file.path === sel || undefined}
              onClick={() => onSelect(file)}
              className={cn(
                'flex size-full items-center gap-2 rounded-xs pr-2 pl-2 text-left text-soft hover:bg-hover',
                'group-hover:pr-7 group-has-[:focus-visible]:pr-7 focus-visible:-outline-offset-2',
                'aria-[current]:bg-selected aria-[current]:text-fg',
              )}
            >
              <StatusLetter letter={letterOf(file, staged)} />
              <PathText className="machine">{file.path}</PathText>
            </button>
            <Button
              variant="ghost"
              size="icon-sm"
              title={staged ? 'Unstage' : 'Stage'}
              icon={staged ? <Minus /> : <Plus />}
              disabled={disabled}
              onClick={() => onToggle(file)}
              className="absolute top-0.5 right-0.5 size-[22px] opacity-0 group-hover:opacity-100 group-has-[:focus-visible]:opacity-100 disabled:opacity-0"
            />
          </li>
        )}
      />
    </section>
  )
}

function letterOf(file: RepoFile, staged: boolean): string {
  if (staged) return file.index
  if (file.untracked) return 'U'
  return file.conflicted ? '!' : file.worktree
}

const LETTER_TEXT: Readonly<Record<string, string>> = { D: 'text-failed', A: 'text-success', U: 'text-success' }

function StatusLetter({ letter }: { readonly letter: string }) {
  return <b className={cn('machine w-2 flex-none font-[600]', LETTER_TEXT[letter] ?? 'text-waiting')}>{letter}</b>
}
