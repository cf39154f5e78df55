import { ArrowUpRight } from 'lucide-react'
import { useStore } from '../../store/useStore.ts'

interface ChatLinkProps {
  readonly children: string
  readonly onClick: () => void
  readonly disabled?: boolean
}

/** Leads from a line of the chat to what it speaks of. */
export function ChatLink({ children, onClick, disabled }: ChatLinkProps) {
  return (
    <button
      type="button"
      title={children}
      disabled={disabled}
      onClick={onClick}
      className="inline-flex min-w-0 items-center gap-[3px] rounded-xs text-sm text-accent hover:underline disabled:pointer-events-none disabled:text-faint"
    >
      <span className="truncate">{children}</span>
      <ArrowUpRight size={12} aria-hidden className="flex-none" />
    </button>
  )
}

interface TaskLinkProps {
  readonly taskId: string
  /** Stands for a task that is no longer there. */
  readonly missing: string
  readonly onOpenTask: (taskId: string) => void
}

/** Draws again only with its own task: while agents work, some task changes several times a second. */
export function TaskLink({ taskId, missing, onOpenTask }: TaskLinkProps) {
  const title = useStore((state) => state.tasks[taskId]?.title)
  return (
    <ChatLink disabled={title === undefined} onClick={() => onOpenTask(taskId)}>
      {title ?? missing}
    </ChatLink>
  )
}
