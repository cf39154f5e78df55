/*
 * Draws the terminal panel of the active project: a header with tabs that stays when the panel is
 * closed, and the screen of one terminal while it is open. The project's own tab is made here, the
 * others come from the store. React renders only an empty host element for the screen; effects
 * mount the terminal into it and keep it fitted.
 */
import { ChevronDown, ChevronUp, SquareTerminal } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { projectTerminalId } from '../../../../shared/terminalIds.ts'
import type { Project } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Kbd } from '../../kit/Kbd.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { shortPath } from '../../lib/format.ts'
import { rememberFocus } from '../../lib/rememberFocus.ts'
import type { TerminalTab } from '../../store/state.ts'
import { useActiveProject, useStore } from '../../store/useStore.ts'
import { fitToHost, getEntry, mount } from './entries.ts'
import { ResizeHandle } from './ResizeHandle.tsx'
import { TerminalTabButton } from './TerminalTabButton.tsx'

/**
 * One shared array, because the store compares what a selector returns by identity: a new [] at
 * each call would look like a change every time.
 */
const NO_TABS: readonly TerminalTab[] = []

/** Shells of the active project, below everything else. */
export function TerminalPanel() {
  const project = useActiveProject()
  return project && <ProjectTerminals project={project} />
}

function ProjectTerminals({ project }: { readonly project: Project }) {
  const open = useStore((state) => state.terminalOpen)
  const height = useStore((state) => state.terminalHeight)
  const toggleTerminal = useStore((state) => state.toggleTerminal)
  const worktrees = useStore((state) => state.extraTerminals[project.id] ?? NO_TABS)
  const activeId = useStore((state) => state.activeTerminalId[project.id])
  const own: TerminalTab = {
    id: projectTerminalId(project.id),
    title: project.name,
    cwd: project.path,
    kind: 'project',
  }
  // An id that is missing or belongs to no worktree tab leads to the project's own shell, which is
  // also how that tab itself is found.
  const active = worktrees.find(({ id }) => id === activeId) ?? own
  return (
    <section
      aria-label="Terminal"
      data-terminal={open ? 'open' : 'closed'}
      className="relative flex max-h-[calc(100vh-220px)] flex-none flex-col border-t border-line bg-sunken"
      style={open ? { height } : undefined}
    >
      {open && <ResizeHandle />}
      <header className="flex h-(--terminal-closed) flex-none items-center gap-1 pr-2 pl-3 text-sm text-muted">
        <SquareTerminal aria-hidden />
        {[own, ...worktrees].map((tab) => (
          <TerminalTabButton key={tab.id} projectId={project.id} tab={tab} active={open && tab.id === active.id} />
        ))}
        <div className="@container flex min-w-0 flex-1">
          <PathText title={active.cwd} className="machine min-w-0 pl-1 text-faint @max-[60px]:hidden">
            {shortPath(active.cwd)}
          </PathText>
        </div>
        <Button
          variant="ghost"
          size="sm"
          title={open ? 'Close terminal' : 'Open terminal'}
          aria-label="Toggle terminal ⌘T"
          aria-expanded={open}
          className="ml-auto px-1 aria-expanded:not-hover:bg-transparent"
          onClick={() => toggleTerminal()}
        >
          <Kbd>⌘T</Kbd>
          {open ? <ChevronDown /> : <ChevronUp />}
        </Button>
      </header>
      {open && <Screen tab={active} height={height} />}
    </section>
  )
}

/**
 * Exists only while the panel is open, so closing it runs the cleanups below.
 */
function Screen({ tab, height }: { readonly tab: TerminalTab; readonly height: number }) {
  const host = useRef<HTMLDivElement>(null)
  // Taken out of the tab because the project's own tab is a new object at each render; with the
  // tab as a dependency the effects would run every time.
  const { id, cwd } = tab

  // Before the terminal takes the focus: who had it gets it back when the panel closes.
  useEffect(() => {
    const giveFocusBack = rememberFocus()
    // Runs only when the screen goes, so switching tabs doesn't replace the remembered focus.
    return () => giveFocusBack()
  }, [])

  useEffect(() => {
    // With the height among the dependencies this runs again at each step of a drag.
    if (host.current) mount(getEntry({ id, cwd }), host.current)
  }, [id, cwd, height])

  useEffect(() => {
    if (!host.current) return
    const entry = getEntry({ id, cwd })
    // Catches sizes that change without the stored height, as in a wider or lower window. It also
    // reports once when observing begins, so a newly chosen tab is fitted right away.
    const resized = new ResizeObserver(() => fitToHost(entry))
    resized.observe(host.current)
    // Otherwise the former tab's terminal would go on being fitted to a host that now shows
    // another.
    return () => resized.disconnect()
  }, [id, cwd])

  return (
    <div className="min-h-0 flex-1 bg-sunken pt-1 pr-1 pb-2.5 pl-3">
      <div ref={host} className="size-full overflow-hidden" />
    </div>
  )
}
