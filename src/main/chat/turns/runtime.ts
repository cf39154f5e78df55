import type { ChatMessage } from '../../../shared/types.ts'

/** What stands behind the chat's back: start-up hands it in, for the chat may not know these parts. */
interface ChatRuntime {
  /** Shows a notice on the desktop; false when none was shown. */
  readonly notify?: (projectId: string, text: string) => boolean | Promise<boolean>
  /** Hears of every reply that has ended. */
  readonly settled?: (reply: ChatMessage) => void | Promise<void>
  /** Hears whenever a reply or an approved action has ended, and the chat may be free for what has waited. */
  readonly freed?: () => void
  /** The phone that a turn came from, if any, watches a task that the turn has made. */
  readonly watchChatTask?: (messageId: string, taskId: string) => void
  readonly clearChatOrigin?: (messageId: string) => void
}

let runtime: ChatRuntime = {}

/** Each part hands in its own. */
export function configureChatRuntime(callbacks: ChatRuntime): void {
  runtime = { ...runtime, ...callbacks }
}

export function chatRuntime(): ChatRuntime {
  return runtime
}
