import { memo } from 'react'
import type { ChatApproval, ChatMessage } from '../../../../../shared/types.ts'
import { Chip } from '../../../kit/Chip.tsx'
import { Markdown } from '../../../kit/Markdown.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { cn } from '../../../lib/cn.ts'
import { timeOfDay } from '../../../lib/format.ts'
import type { ApprovalActionState, ById } from '../../../store/chat/state.ts'
import { ChatApprovalCard, type ApprovalCallbacks, type RegisterApproval } from '../approvals/ChatApprovalCard.tsx'
import { ChatLink, TaskLink } from '../ChatLink.tsx'
import { Activity } from './Activity.tsx'
import { ChangedFiles } from './ChangedFiles.tsx'
import { MessageAttachments } from './MessageAttachments.tsx'
import { SOURCE_BADGE, speakerOf } from './sourceBadge.ts'
import { ToolActions } from './ToolActions.tsx'
import { TriggerText } from './TriggerText.tsx'

interface ChatMessageCardProps {
  readonly message: ChatMessage
  /** Those that this message has asked for. */
  readonly approvals: readonly ChatApproval[]
  readonly approvalActions: ById<ApprovalActionState>
  readonly reloadingApprovals: boolean
  readonly highlightedApprovalId: string | null
  /** Undo must not start now. */
  readonly undoBusy: boolean
  /** This message is being undone. */
  readonly undoing: boolean
  /** Why its last Undo failed. */
  readonly undoError: string | null
  readonly registerApprovalRef?: RegisterApproval | undefined
  readonly onOpenTask: (taskId: string) => void
  readonly onJumpApproval: (approvalId: string) => void
  readonly onOpenSchedules: () => void
  readonly onRequestUndo: (messageId: string) => void
  readonly onApprove: ApprovalCallbacks['onApprove']
  readonly onReject: ApprovalCallbacks['onReject']
  readonly onReloadApproval: ApprovalCallbacks['onReload']
}

/**
 * A conversation can have thousands of messages: the browser lays out only those near the view. The margin leaves room
 * for the rings around what has the focus.
 */
const OUT_OF_SIGHT = '[content-visibility:auto] [contain-intrinsic-height:auto_200px] [overflow-clip-margin:6px]'

/**
 * One message of a conversation. A reply that is being written changes several times a second: the others must not be
 * drawn with it, so that callbacks have to stay the same.
 */
export const ChatMessageCard = memo(function ChatMessageCard(props: ChatMessageCardProps) {
  const { message, approvals, onOpenTask } = props
  const { role, source, content, attachments, status, actions, changes, changesTruncated, undoneAt, activity, error } =
    message
  const reply = role === 'assistant'
  return (
    <article
      aria-label={speakerOf(message)}
      className={cn(OUT_OF_SIGHT, !reply && 'ml-[18%] rounded-md bg-card px-3.5 pt-[7px] pb-2.5')}
    >
      <Head message={message} onJumpApproval={props.onJumpApproval} />
      {content !== '' &&
        (reply ? (
          <Markdown className="is-answer mt-[3px]">{content}</Markdown>
        ) : source === 'watch' || source === 'follow_up' ? (
          <TriggerText text={content} onOpenTask={onOpenTask} />
        ) : (
          <p className="wrap-anywhere whitespace-pre-wrap select-text">{content}</p>
        ))}
      {!reply && attachments.length > 0 && <MessageAttachments message={message} />}
      {reply && status === 'running' && (
        // A screen reader would read out each step.
        <p aria-live="off" className="mt-1 flex items-center gap-2 text-running">
          <Spinner />
          <span className="machine min-w-0 truncate">{activity.at(-1)?.text || 'Starting agent…'}</span>
        </p>
      )}
      {reply && actions.length > 0 && (
        <ToolActions
          actions={actions}
          onOpenTask={onOpenTask}
          onJumpApproval={props.onJumpApproval}
          onOpenSchedules={props.onOpenSchedules}
        />
      )}
      {reply && (message.undoable || changes.length > 0 || changesTruncated || undoneAt !== null) && (
        <ChangedFiles
          message={message}
          undoBusy={props.undoBusy}
          undoing={props.undoing}
          undoError={props.undoError}
          onRequestUndo={props.onRequestUndo}
        />
      )}
      {reply && activity.length > 0 && <Activity activity={activity} />}
      {error && (
        <p
          className={cn(
            'mt-2 text-sm wrap-anywhere whitespace-pre-wrap select-text',
            status === 'failed' ? 'text-failed' : 'text-muted',
          )}
        >
          {status === 'failed' && 'Failed: '}
          {error}
        </p>
      )}
      <CreatedTasks taskIds={message.createdTaskIds} onOpenTask={onOpenTask} />
      {approvals.map((approval) => (
        <ChatApprovalCard
          key={approval.id}
          approval={approval}
          pendingAction={props.approvalActions[approval.id]}
          reloading={props.reloadingApprovals}
          highlighted={approval.id === props.highlightedApprovalId}
          registerApprovalRef={props.registerApprovalRef}
          onApprove={props.onApprove}
          onReject={props.onReject}
          onReload={props.onReloadApproval}
        />
      ))}
    </article>
  )
}, sameCard)

/** The approvals are sorted out anew whenever any message changes. */
function sameCard(before: ChatMessageCardProps, now: ChatMessageCardProps): boolean {
  const { approvals } = before
  return (
    approvals.length === now.approvals.length &&
    approvals.every((approval, at) => approval === now.approvals[at]) &&
    Object.entries({ ...now, approvals }).every(([name, value]) => value === before[name as keyof ChatMessageCardProps])
  )
}

function Head({ message, onJumpApproval }: Pick<ChatMessageCardProps, 'message' | 'onJumpApproval'>) {
  const { role, mode, source, scheduleId, approvalId, provider, model, createdAt } = message
  const badge = source === 'user' ? null : SOURCE_BADGE[source]
  return (
    <header className="flex min-h-5 flex-wrap items-center gap-x-[7px] text-sm">
      <h3 className="font-title">{speakerOf(message)}</h3>
      {role === 'assistant' && (mode === 'agent' ? <Chip tone="accent">Agent</Chip> : <Chip>Consult</Chip>)}
      {badge && <Chip tone={badge.tone}>{badge.label}</Chip>}
      {source === 'user' && scheduleId !== null && <Chip>Manual schedule run</Chip>}
      {approvalId !== null && <ChatLink onClick={() => onJumpApproval(approvalId)}>After approval</ChatLink>}
      {role === 'assistant' && (
        <span title={`${provider} · ${model}`} className="min-w-24 flex-1 truncate text-faint">
          {provider} · {model}
        </span>
      )}
      <time dateTime={new Date(createdAt).toISOString()} className="ml-auto text-cap text-faint tabular-nums">
        {timeOfDay(createdAt)}
      </time>
    </header>
  )
}

interface CreatedTasksProps {
  readonly taskIds: readonly string[]
  readonly onOpenTask: (taskId: string) => void
}

function CreatedTasks({ taskIds, onOpenTask }: CreatedTasksProps) {
  if (taskIds.length === 0) return null
  return (
    <section aria-label="Created tasks" className="mt-2">
      <h4 className="text-cap/[18px] text-faint">Created tasks</h4>
      <ul className="flex flex-wrap gap-x-3.5 gap-y-0.5">
        {taskIds.map((id) => (
          <li key={id} className="flex min-w-0">
            <TaskLink taskId={id} missing="Task removed" onOpenTask={onOpenTask} />
          </li>
        ))}
      </ul>
    </section>
  )
}
