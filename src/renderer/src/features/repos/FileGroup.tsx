/*
 * Draws one titled list of changed files with a button for all of them and, in each row, a button
 * for the file's name and one to stage or unstage it. Clicks go out through the callbacks, and
 * their effect comes back as a new `files` array. The component itself remembers just which row
 * had the focus last and which one was toggled, so that keyboard users keep their place when a row
 * leaves. Focus is moved by looking up `li` elements and their buttons in the DOM, so the order of
 * the two buttons in a row matters.
 */
import { Minus, Plus } from 'lucide-react'
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { RepoFile } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'
import { FileRows, ROW_HEIGHT } from './FileRows.tsx'

interface FileGroupProps {
  readonly title: string
  readonly files: readonly RepoFile[]
  /** What the button for all files says. */
  readonly action: string
  /**
   * Takes no files: the parent decides what "all" covers.
   */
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
  const group = useRef<HTMLElement>(null)
  // Path of the row that had the focus last, from either of its buttons, as focus events bubble to
  // the `li` in React. Once that file is gone, the first one becomes the Tab stop.
  const [last, setLast] = useState<string | null>(null)
  // The Tab key stops at one file of the group; the arrow keys lead to the others.
  const stop = files.some(({ path }) => path === last) ? last : files[0]?.path
  // Position of the toggled row among the drawn ones, or -1 when none is waiting. A ref, because a
  // change need not draw anything.
  const toggled = useRef(-1)
  // Runs when the new rows are in the DOM but not yet painted. The focus falls back to `body` when
  // its button is removed; anywhere else it is left alone. The early return keeps the position,
  // since `files` can change while the toggled row is still there.
  useLayoutEffect(() => {
    // The file has gone to the other group, and its button with it: the next one takes its place.
    if (toggled.current < 0 || document.activeElement !== document.body) return
    const rows = group.current?.querySelectorAll('li') ?? []
    // With five rows and the last one toggled, the position is 4 and four rows remain, so row 3
    // gets the focus. Button 1 is the one that stages or unstages.
    rows[Math.min(toggled.current, rows.length - 1)]?.querySelectorAll('button')[1]?.focus()
    toggled.current = -1
  }, [files])
  // Has to stay below the hooks, which React needs in the same order on every render.
  if (files.length === 0) return null
  return (
    <section ref={group} aria-label={title} onKeyDown={moveFocus}>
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
          <li
            key={file.path}
            className="group relative"
            style={{ height: ROW_HEIGHT }}
            onFocus={() => setLast(file.path)}
          >
            <button
              type="button"
              title={file.path}
              tabIndex={file.path === stop ? 0 : -1}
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
              tabIndex={-1}
              // Disabled it would lose the focus, which goes on to the next file's.
              aria-disabled={disabled}
              onClick={({ currentTarget }) => {
                // `aria-disabled` does not stop clicks, so the handler has to.
                if (disabled) return
                // Noted before the callback, while the row can still be found in the list.
                toggled.current = rowsOf(currentTarget).indexOf(currentTarget.closest('li')!)
                onToggle(file)
              }}
              className="absolute top-0.5 right-0.5 size-[22px] opacity-0 group-hover:opacity-100 group-has-[:focus-visible]:opacity-100 aria-disabled:opacity-0"
            />
          </li>
        )}
      />
    </section>
  )
}

/**
 * Starts from the `section`, because the rows are spread over several `ul` blocks. Rows that are
 * not drawn yet are missing.
 */
function rowsOf(place: Element): readonly HTMLLIElement[] {
  return [...(place.closest('section')?.querySelectorAll('li') ?? [])]
}

/** Up and down to the same button of another file, left and right between a file's name and its other button. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, metaKey, ctrlKey, altKey } = event
  const row = target instanceof Element && target.closest('li')
  // Keys pressed on the header's button have no row and keep their usual effect, as do shortcuts
  // with a modifier.
  if (!row || metaKey || ctrlKey || altKey) return
  const buttons = [...row.querySelectorAll('button')]
  const at = buttons.findIndex((button) => button === target)
  const rows = rowsOf(row)
  const step = { ArrowUp: -1, ArrowDown: 1 }[key]
  const side = { ArrowLeft: 0, ArrowRight: 1 }[key]
  if (step === undefined && side === undefined) return
  // Otherwise the arrow keys would scroll the list as well.
  event.preventDefault()
  // Down on the second button of row 3 leads to the second button of row 4, as `at` is 1; Left
  // stays in the row and takes button 0. Beyond either end there is no row, and the focus stays.
  const next = step === undefined ? row : rows[rows.indexOf(row) + step]
  next?.querySelectorAll('button')[side ?? at]?.focus()
}

/**
 * A file with changes in both groups can show a different letter in each.
 */
function letterOf(file: RepoFile, staged: boolean): string {
  if (staged) return file.index
  if (file.untracked) return 'U'
  return file.conflicted ? '!' : file.worktree
}

/**
 * Letters without an entry get the waiting colour.
 */
const LETTER_TEXT: Readonly<Record<string, string>> = { D: 'text-failed', A: 'text-success', U: 'text-success' }

function StatusLetter({ letter }: { readonly letter: string }) {
  return <b className={cn('machine w-2 flex-none font-[600]', LETTER_TEXT[letter] ?? 'text-waiting')}>{letter}</b>
}
