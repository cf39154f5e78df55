import { getChatMessage } from '../../src/main/db/chatMessages.ts'
import { subscribe } from '../../src/main/events.ts'
import type { ChatMessage, ChatSnapshot } from '../../src/shared/types.ts'

/** The message, as soon as it is as wanted. */
export function whenMessage(id: string, wanted: (message: ChatMessage) => boolean): Promise<ChatMessage> {
  return new Promise((resolve) => {
    const check = (): void => {
      const message = getChatMessage(id)
      if (!message || !wanted(message)) return
      unsubscribe()
      resolve(message)
    }
    const unsubscribe = subscribe(({ type, payload }) => {
      if (type === 'chatChanged' && payload.id === id) check()
    })
    check()
  })
}

/** The reply that a snapshot tells of, once it is final. */
export function replyTo({ activeMessageId }: ChatSnapshot): Promise<ChatMessage> {
  return whenMessage(activeMessageId!, ({ status }) => status !== 'running')
}
