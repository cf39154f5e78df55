import { GitBranch, Maximize2, Minimize2, X } from 'lucide-react'
import { COLUMNS, WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { InPlaceChip } from '../../components/task/InPlaceChip.tsx'
import { RunStateBadge } from '../../components/RunStateBadge.tsx'
import { useStore } from '../../store/useStore.ts'

/** Where the task stands, and the ways out of the drawer. */
export function DrawerHead({ task, expanded }: { readonly task: Task; readonly expanded: boolean }) {
  const toggleDrawerExpanded = useStore((state) => state.toggleDrawerExpanded)
  const selectTask = useStore((state) => state.selectTask)
  const { column, runState, repo, branch, mode } = task
  return (
    <div className="-mr-[7px] flex h-8 items-center gap-1.5">
      <Chip>{COLUMNS.find(({ id }) => id === column)?.title}</Chip>
      {runState !== 'idle' && <RunStateBadge state={runState} />}
      {repo === WORKSPACE_TARGET && <InPlaceChip projectId={task.projectId} />}
      {repo !== null && repo !== '.' && repo !== WORKSPACE_TARGET && (
        <Chip mono title={`Repository: ${repo}`} className={expanded ? 'max-w-80' : 'max-w-24'}>
          {repo}
        </Chip>
      )}
      {mode !== 'plan' && branch !== null && (
        <Chip mono shrink icon={<GitBranch />} title={branch}>
          {branch}
        </Chip>
      )}
      <span className="ml-auto flex flex-none">
        <Button
          variant="ghost"
          size="icon"
          title={expanded ? 'Collapse to sidebar (⌘⇧E)' : 'Expand (⌘⇧E)'}
          icon={expanded ? <Minimize2 /> : <Maximize2 />}
          onClick={() => toggleDrawerExpanded()}
        />
        <Button variant="ghost" size="icon" title="Close task details" icon={<X />} onClick={() => selectTask(null)} />
      </span>
    </div>
  )
}
