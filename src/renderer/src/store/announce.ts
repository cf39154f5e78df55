import type { Task } from '../../../shared/types.ts'
import { toast } from '../kit/toast.tsx'
import { needsInputPreview } from '../lib/needsInput.ts'

interface TaskNotice {
  readonly description: string
  /** The title of the desktop notification. */
  readonly headline: string
  readonly failed?: boolean
}

/** What the user should hear of a change: that a task begins to wait for them, or has failed. */
export function noticeOf(before: Task, { runState, statusText }: Task): TaskNotice | null {
  if (before.runState === runState) return null
  switch (runState) {
    case 'waiting':
      if (before.runState !== 'running') return null
      return { description: statusText ?? 'Ready for your review', headline: 'Ready for review' }
    case 'needs_input':
      return {
        description: needsInputPreview(statusText) || 'The agent needs your input',
        headline: 'Needs your input',
      }
    case 'failed':
      return { description: statusText ?? 'Failed', headline: 'Task failed', failed: true }
    default:
      return null
  }
}

export function announce(before: Task, after: Task): void {
  const notice = noticeOf(before, after)
  if (!notice) return
  const show = notice.failed ? toast.error : toast
  show(after.title, { description: notice.description })
  if (!document.hasFocus()) notify(notice.headline, after.title)
}

function notify(title: string, body: string): void {
  try {
    new Notification(title, { body, silent: false })
  } catch {
    // Some systems have no notifications; the toast has said it already.
  }
}
