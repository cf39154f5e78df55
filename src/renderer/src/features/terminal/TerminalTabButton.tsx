/*
 * Shows one terminal tab of a project as a button that selects it and, for worktree tabs alone, a
 * second button that closes it. Both handlers read the store at the moment of the click, so the
 * component subscribes to nothing and draws from its props. Closing touches two places: the
 * emulator kept in entries.ts and the tab in the store.
 */
import { Folder, GitBranch, X } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { TerminalTab } from '../../store/state.ts'
import { useStore } from '../../store/useStore.ts'
import { disposeEntry } from './entries.ts'

interface TerminalTabButtonProps {
  readonly projectId: string
  readonly tab: TerminalTab
  readonly active: boolean
}

export function TerminalTabButton({ projectId, tab, active }: TerminalTabButtonProps) {
  const show = (): void => {
    const { activeTerminalId, terminalOpen, set, toggleTerminal } = useStore.getState()
    // The record is copied so that the selected tabs of other projects stay as they are.
    set({ activeTerminalId: { ...activeTerminalId, [projectId]: tab.id } })
    if (!terminalOpen) toggleTerminal(true)
  }
  const close = (event: MouseEvent<HTMLElement>): void => {
    // The keyboard goes to the tab that takes this one's place.
    event.currentTarget.closest('header')?.querySelector('button')?.focus()
    // Disposing also drops the entry from the map, so shell output that still arrives for this id
    // finds nothing to write to.
    disposeEntry(tab.id)
    useStore.getState().closeTerminal(projectId, tab.id)
  }
  // A leading "kivo/" is cut from the label alone: "kivo/fix-login" reads "fix-login", while the
  // tooltip keeps the whole title.
  return (
    <span className="group relative flex min-w-0">
      <button
        type="button"
        // Among many tabs the name is cut.
        title={`${tab.title}\n${tab.cwd}`}
        aria-pressed={active}
        onClick={show}
        className="flex h-6 max-w-[220px] min-w-0 items-center gap-1.5 rounded-[5px] px-2 transition-colors duration-(--t-fast) hover:text-fg aria-pressed:bg-selected aria-pressed:text-fg [&_svg]:text-faint"
      >
        {tab.kind === 'project' ? <Folder /> : <GitBranch />}
        <span className="truncate">{tab.title.replace(/^kivo\//, '')}</span>
      </button>
      {tab.kind === 'worktree' && (
        <button
          type="button"
          title="Close terminal"
          aria-label={`Close ${tab.title}`}
          onClick={close}
          className="absolute top-1 right-1 grid size-4 place-items-center rounded-xs bg-raised text-fg opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        >
          <X size={12} />
        </button>
      )}
    </span>
  )
}
