import { SquareTerminal, Trash2, Undo2 } from 'lucide-react'
import type { Task } from '../../../../shared/types.ts'
import { ask } from '../../kit/ask.tsx'
import { Button } from '../../kit/Button.tsx'
import { toast } from '../../kit/toast.tsx'
import { cn } from '../../lib/cn.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { useStore } from '../../store/useStore.ts'
import { taskFacts } from './taskFacts.ts'

/** What can be done with a task at any time. */
export function UtilityButtons({ task, className }: { readonly task: Task; readonly className?: string }) {
  const openWorktreeTerminal = useStore((state) => state.openWorktreeTerminal)
  const [discarding, runDiscard] = useOneAtATime()
  const [removing, runRemove] = useOneAtATime()
  const { isPlan, done, running } = taskFacts(task)
  const hasWorktree = !isPlan && !done && task.worktreePath !== null

  const discard = async (): Promise<void> => {
    const agreed = await ask({
      title: 'Discard this task’s worktree and all its changes?',
      confirm: 'Discard',
      danger: true,
    })
    if (!agreed) return
    runDiscard('Could not discard the changes', async () => {
      await kivo.tasks.discard(task.id)
      toast('Changes discarded')
    })
  }
  const remove = async (): Promise<void> => {
    const agreed = await ask({
      title: isPlan
        ? 'Delete this plan task? Its document is kept.'
        : 'Delete this task? Its worktree and branch are removed too.',
      confirm: 'Delete',
      danger: true,
    })
    if (agreed) runRemove('Could not delete the task', () => kivo.tasks.remove(task.id))
  }

  return (
    <span className={cn('-mr-[7px] ml-auto flex flex-none gap-0.5', className)}>
      {hasWorktree && (
        <Button
          variant="ghost"
          size="icon"
          title="Open a terminal in this task's worktree"
          icon={<SquareTerminal />}
          onClick={() => openWorktreeTerminal(task)}
        />
      )}
      {hasWorktree && !running && (
        <Button
          variant="ghost"
          size="icon"
          title="Discard worktree and changes"
          icon={<Undo2 />}
          busy={discarding}
          onClick={() => {
            discard().catch(console.error)
          }}
        />
      )}
      <Button
        variant="ghost"
        size="icon"
        title="Delete task"
        icon={<Trash2 />}
        busy={removing}
        onClick={() => {
          remove().catch(console.error)
        }}
      />
    </span>
  )
}
