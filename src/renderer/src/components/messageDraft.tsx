import { createContext, useContext, type Dispatch, type ReactNode, type SetStateAction } from 'react'
import { create } from 'zustand'
import { usePendingAttachments, type PendingAttachments } from './pendingAttachments.ts'

/** What is written to the agents of a task and not yet sent. */
interface MessageDraft {
  readonly text: string
  readonly setText: Dispatch<SetStateAction<string>>
  readonly files: PendingAttachments
}

/** Texts by task, for as long as the window lives: a look elsewhere must not cost what was written. */
const useTexts = create<Readonly<Record<string, string>>>()(() => ({}))

const SharedFiles = createContext<PendingAttachments | null>(null)

/** The composers inside share their files: an agent's question may take the place of the field that is written in. */
export function ShareDraft({ children }: { readonly children: ReactNode }) {
  return <SharedFiles value={usePendingAttachments()}>{children}</SharedFiles>
}

export function useMessageDraft(taskId: string): MessageDraft {
  const own = usePendingAttachments()
  const files = useContext(SharedFiles) ?? own
  const text = useTexts((texts) => texts[taskId] ?? '')
  const setText: MessageDraft['setText'] = (change) =>
    useTexts.setState((texts) => ({
      [taskId]: typeof change === 'function' ? change(texts[taskId] ?? '') : change,
    }))
  return { text, setText, files }
}
