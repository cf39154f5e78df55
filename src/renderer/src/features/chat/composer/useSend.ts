import { useRef, useState } from 'react'
import type { PendingAttachments } from '../../../components/pendingAttachments.ts'
import { errorToast } from '../../../kit/toast.tsx'
import type { ChatStore } from '../../../store/chat/state.ts'
import { chatNow } from '../useChat.ts'

/** Sends what is in the composer, with its files. */
export function useSend(
  chatStore: ChatStore,
  projectId: string,
  files: PendingAttachments,
): readonly [readingFiles: boolean, send: () => Promise<void>] {
  const [reading, setReading] = useState(false)
  const busy = useRef(false)

  const send = async (): Promise<void> => {
    if (busy.current) return
    busy.current = true
    const { activeConversationId, draft } = chatNow(chatStore, projectId)
    const { items } = files
    try {
      if (items.length > 0) setReading(true)
      const uploads = await files.toUploads().catch((error: unknown) => {
        errorToast('Could not read the attached files')(error)
        return null
      })
      // Large files take a while. In another conversation lies another text, to which they don't belong.
      if (!uploads || chatNow(chatStore, projectId).activeConversationId !== activeConversationId) return
      const sent = await chatStore.send(projectId, uploads, draft)
      // What was added meanwhile belongs to the next message.
      if (sent) for (const { id } of items) files.remove(id)
    } finally {
      busy.current = false
      setReading(false)
    }
  }
  return [reading, send]
}
