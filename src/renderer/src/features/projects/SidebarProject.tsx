/*
 * Draws one project as a button that makes it active, with its badge, name, shortened path and the
 * numbers of its tasks by state. The numbers are derived from all tasks in the store and compared
 * field by field, so the row renders for them only when one differs. The highlight of the active
 * row is not drawn here but lies behind it in the list, which relies on rows of equal height.
 */
import { useEffect, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { Project } from '../../../../shared/types.ts'
import { ProjectBadge } from '../../components/ProjectBadge.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { cn } from '../../lib/cn.ts'
import { shortPath } from '../../lib/format.ts'
import { useStore } from '../../store/useStore.ts'
import { countStates, type StateCounts } from './sidebarTasks.ts'

interface SidebarProjectProps {
  readonly project: Project
  readonly active: boolean
}

export function SidebarProject({ project, active }: SidebarProjectProps) {
  // The click only tells the store; the row learns that it is active through its prop, from the
  // list.
  const setActiveProject = useStore((state) => state.setActiveProject)
  // Most changes of a task leave the numbers as they are.
  const counts = useStore(useShallow((state) => countStates(state.tasks, project.id)))
  // Lets the effect below reach the button's element once it is mounted.
  const row = useRef<HTMLButtonElement>(null)
  // A new project begins at the end of the list, and a key can lead to one out of sight.
  useEffect(() => {
    // Runs on mount and whenever the row becomes active, not when it ceases to be. With 'nearest'
    // a row already in full view does not move, so clicking a visible project does not make the
    // list jump.
    if (active) row.current?.scrollIntoView({ block: 'nearest' })
  }, [active])
  return (
    <button
      ref={row}
      type="button"
      aria-current={active || undefined}
      onClick={() => setActiveProject(project.id)}
      className={cn(
        'group relative grid grid-cols-[28px_minmax(0,1fr)] items-center gap-x-[9px] rounded-[8px] px-2 py-1.5 text-left text-muted',
        'transition-colors duration-(--t-fast) hover:text-fg focus-visible:-outline-offset-2 aria-[current]:text-fg',
      )}
    >
      <ProjectBadge id={project.id} name={project.name} active={active} />
      <span className="relative min-w-0">
        <span className="flex items-center gap-2">
          <span title={project.name} className="min-w-0 flex-1 truncate text-base/4 font-ui">
            {project.name}
          </span>
          <Counts counts={counts} />
        </span>
        <PathText title={project.path} className="block font-mono text-[10.5px]/[14px] text-faint">
          {shortPath(project.path)}
        </PathText>
      </span>
    </button>
  )
}

/**
 * A count of zero leaves no trace, so a project without such tasks shows just its name. With 2
 * running and 1 in need of input, the row reads a beating dot with 2, then ?1. The question mark
 * tells that number from the waiting one, which has the same colour; the labels spell each out for
 * screen readers.
 */
function Counts({ counts }: { readonly counts: StateCounts }) {
  return (
    <span className="flex flex-none gap-1.5 text-cap/4 font-[600] tabular-nums">
      {counts.running > 0 && (
        <span
          role="img"
          aria-label={`${counts.running} running`}
          title="Running"
          className="flex items-center gap-[3px] text-running"
        >
          <i className="size-1.5 animate-beat rounded-full bg-current" />
          {counts.running}
        </span>
      )}
      {counts.waiting > 0 && (
        <span
          role="img"
          aria-label={`${counts.waiting} waiting for you`}
          title="Waiting for you"
          className="text-waiting"
        >
          {counts.waiting}
        </span>
      )}
      {counts.needs_input > 0 && (
        <span
          role="img"
          aria-label={`${counts.needs_input} in need of your input`}
          title="Needs your input"
          className="text-waiting"
        >
          ?{counts.needs_input}
        </span>
      )}
      {counts.failed > 0 && (
        <span role="img" aria-label={`${counts.failed} failed`} title="Failed" className="text-failed">
          {counts.failed}
        </span>
      )}
    </span>
  )
}
