import { useEffect, useRef, useState, type RefObject } from 'react'
import type { ChatStore } from '../../store/chat/state.ts'
import { chatNow } from './useChat.ts'

interface Connection {
  /** The number of this view's own connection; null while there is none. */
  readonly epoch: RefObject<number | null>
  readonly reconnect: () => void
}

/** Keeps a project's chat up to date for as long as it is on the screen. */
export function useConnection(chatStore: ChatStore, projectId: string): Connection {
  const epoch = useRef<number | null>(null)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    const disconnect = chatStore.connect(projectId)
    epoch.current = chatNow(chatStore, projectId).connectEpoch
    return () => {
      epoch.current = null
      disconnect()
    }
  }, [chatStore, projectId, attempt])
  return { epoch, reconnect: () => setAttempt((last) => last + 1) }
}
