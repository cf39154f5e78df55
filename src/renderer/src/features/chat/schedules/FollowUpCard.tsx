/*
 * Draws one follow-up in the frame it shares with recurring schedules, adding a clock, a summary
 * of when it is due and its buttons. For a follow-up that waits on a task, the title is read from
 * the store and goes into the summary.
 */
import { ArrowUpRight, Clock, X } from 'lucide-react'
import type { ChatSchedule } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { useStore } from '../../../store/useStore.ts'
import { ScheduleFrame } from './ScheduleCard.tsx'
import { formatScheduleSummary } from './scheduleSummary.ts'

interface FollowUpCardProps {
  readonly schedule: ChatSchedule
  readonly timeZone: string
  /**
   * Disables only the cancel button; the links to the task and the approval keep working.
   */
  readonly locked: boolean
  readonly onRemove: () => void
  readonly onOpenApproval: (approvalId: string) => void
  readonly onOpenTask: (taskId: string) => void
}

/** Something that the assistant will come back to once. */
export function FollowUpCard({ schedule, timeZone, locked, onRemove, onOpenApproval, onOpenTask }: FollowUpCardProps) {
  const { spec, approvalId } = schedule
  // Null for a follow-up that waits for a time instead of a task.
  const taskId = spec.kind === 'onTaskSettled' ? spec.taskId : null
  // Undefined also when the store does not hold the task, and then "Open task" is left out.
  const taskTitle = useStore((state) => (taskId === null ? undefined : state.tasks[taskId]?.title))
  return (
    <ScheduleFrame
      schedule={schedule}
      icon={<Clock aria-hidden className="mr-0.5 flex-none text-faint" />}
      when={formatScheduleSummary(spec, timeZone, taskTitle)}
    >
      <footer className="-mx-[9px] mt-1 flex gap-0.5">
        {taskId !== null && taskTitle !== undefined && (
          <Button variant="ghost" size="sm" icon={<ArrowUpRight />} onClick={() => onOpenTask(taskId)}>
            Open task
          </Button>
        )}
        {approvalId !== null && (
          <Button variant="ghost" size="sm" icon={<ArrowUpRight />} onClick={() => onOpenApproval(approvalId)}>
            View approval
          </Button>
        )}
        <Button variant="ghost-danger" size="sm" icon={<X />} disabled={locked} onClick={onRemove} className="ml-auto">
          Cancel follow-up
        </Button>
      </footer>
    </ScheduleFrame>
  )
}
