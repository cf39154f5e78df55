import type { Dispatch, SetStateAction } from 'react'
import { useDraft } from '../store/drafts.ts'
import { usePendingAttachments, type PendingAttachments } from './pendingAttachments.ts'

/** What is written to the agents of a task and not yet sent. */
interface MessageDraft {
  readonly text: string
  readonly setText: Dispatch<SetStateAction<string>>
  readonly files: PendingAttachments
}

/** An agent's question may take the place of the field that is written in: both have the same draft. */
export function useMessageDraft(taskId: string): MessageDraft {
  const place = `message ${taskId}`
  const [text, setText] = useDraft<string>(place, '')
  return { text, setText, files: usePendingAttachments(place) }
}
