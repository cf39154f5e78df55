import { Check, X } from 'lucide-react'
import type { ChatAction } from '../../../../../shared/types.ts'
import { cn } from '../../../lib/cn.ts'
import { ChatLink, TaskLink } from '../ChatLink.tsx'
import { Block } from './Block.tsx'

interface ToolActionsProps {
  readonly actions: readonly ChatAction[]
  readonly onOpenTask: (taskId: string) => void
  readonly onJumpApproval: (approvalId: string) => void
  readonly onOpenSchedules: () => void
}

/** What the assistant did in kIVO itself. */
export function ToolActions({ actions, onOpenTask, onJumpApproval, onOpenSchedules }: ToolActionsProps) {
  return (
    <Block title={`Actions (${actions.length})`}>
      <ul>
        {actions.map(({ ts, tool, ok, summary, taskId, approvalId, scheduleId }, at) => (
          // The list only ever grows at its end.
          <li key={`${ts} ${at}`} className="flex min-h-[22px] items-center gap-2 text-sm text-muted">
            {ok ? (
              <Check size={12} role="img" aria-label="Succeeded" className="flex-none text-success" />
            ) : (
              <X size={12} role="img" aria-label="Failed" className="flex-none text-failed" />
            )}
            <code className="machine flex-none rounded-xs bg-selected px-1 leading-[15px] text-fg">{tool}</code>
            <span title={summary} className={cn('shrink-4 truncate select-text', !ok && 'text-failed')}>
              {summary}
            </span>
            {taskId !== undefined && <TaskLink taskId={taskId} missing="Task" onOpenTask={onOpenTask} />}
            {approvalId !== undefined && <ChatLink onClick={() => onJumpApproval(approvalId)}>Approval</ChatLink>}
            {scheduleId !== undefined && <ChatLink onClick={onOpenSchedules}>Schedule</ChatLink>}
          </li>
        ))}
      </ul>
    </Block>
  )
}
