import type { ChatMessage } from '../../../../../shared/types.ts'
import { Spinner } from '../../../kit/Spinner.tsx'
import { SOURCE_BADGE } from '../message/sourceBadge.ts'

interface ComposerStatusProps {
  /** Files are being put back. */
  readonly undoing: boolean
  /** The reply that is being written in the conversation on show. */
  readonly running: ChatMessage | undefined
  readonly stopping: boolean
  readonly runningElsewhere: boolean
  /** How many characters the text is too long. */
  readonly excess: number
}

/** What keeps the composer from sending, or how to send. */
export function ComposerStatus(props: ComposerStatusProps) {
  const work = workOf(props)
  return (
    <p role="status" className="flex min-w-0 flex-1 items-center gap-2 text-sm text-faint">
      {work !== null && <Spinner />}
      {/* Two lines are no higher than the buttons beside them. */}
      <span className="-my-0.5 line-clamp-2 py-0.5 leading-[13px]">{work ?? hintOf(props)}</span>
    </p>
  )
}

function workOf({ undoing, running, stopping }: ComposerStatusProps): string | null {
  if (undoing) return 'Restoring checkpoint files…'
  if (!running) return null
  if (stopping) return 'Stopping turn and finalizing checkpoint…'
  if (running.source !== 'user') {
    return `Autonomous ${SOURCE_BADGE[running.source].label} turn is running… Stop is available.`
  }
  return running.mode === 'agent' ? 'Agent turn is running…' : 'Assistant is replying…'
}

function hintOf({ runningElsewhere, excess }: ComposerStatusProps): string {
  if (excess > 0) return `${excess.toLocaleString()} characters too long to send. Attach the text as a file instead.`
  return runningElsewhere
    ? 'Wait for the running conversation to finish before sending a new message.'
    : 'Enter to send · Shift+Enter for a new line'
}
