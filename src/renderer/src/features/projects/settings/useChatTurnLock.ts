import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { getChatStore } from '../../../store/chat/chatStore.ts'
import { isChatTurnBusy } from '../../../store/chat/rules.ts'
import { EMPTY_CHAT } from '../../../store/chat/state.ts'

interface ChatTurnLock {
  readonly locked: boolean
  /** As it is at this moment, which may not have been drawn yet. */
  readonly isLockedNow: () => boolean
}

/** The chat mode stays as it is while the project's assistant works, and until that is known. Null: nobody needs to know. */
export function useChatTurnLock(projectId: string | null): ChatTurnLock {
  const { store, connectTurnStatus } = getChatStore()
  const [knownFor, setKnownFor] = useState<string | null>(null)
  useEffect(() => {
    if (projectId === null) return
    return connectTurnStatus(projectId, () => setKnownFor(projectId))
  }, [projectId, connectTurnStatus])

  const isBusy = ({ projects } = store.getState()): boolean =>
    projectId !== null && isChatTurnBusy(projects[projectId] ?? EMPTY_CHAT)
  const busy = useStore(store, isBusy)
  const known = knownFor === projectId
  return { locked: busy || !known, isLockedNow: () => isBusy() || !known }
}
