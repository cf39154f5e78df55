import { createContext, useContext, useState, type Dispatch, type ReactNode, type SetStateAction } from 'react'
import { usePendingAttachments, type PendingAttachments } from './pendingAttachments.ts'

/** What is written to the agents of a task and not yet sent. */
export interface MessageDraft {
  readonly text: string
  readonly setText: Dispatch<SetStateAction<string>>
  readonly files: PendingAttachments
}

const SharedDraft = createContext<MessageDraft | null>(null)

/** The composers inside share one draft: an agent's question may take the place of the field that is written in. */
export function ShareDraft({ children }: { readonly children: ReactNode }) {
  return <SharedDraft value={useNewDraft()}>{children}</SharedDraft>
}

export function useMessageDraft(): MessageDraft {
  const own = useNewDraft()
  return useContext(SharedDraft) ?? own
}

function useNewDraft(): MessageDraft {
  const [text, setText] = useState('')
  return { text, setText, files: usePendingAttachments() }
}
