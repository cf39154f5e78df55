/*
 * Works out which chat is in sight from the page's store, pairs it with that project's active
 * conversation from the chat store, and passes both to `setViewState`. `bindChatViewState` decides
 * when to report, going by the visibility and focus that `PAGE` gives it.
 */
import { useEffect } from 'react'
import { useStore as useAnyStore } from 'zustand'
import { inBackground } from '../lib/inBackground.ts'
import { getChatStore } from '../store/chat/chatStore.ts'
import { bindChatViewState, type PageAttention } from '../store/chat/viewState.ts'
import type { Store } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'

/** Tells the core which chat the user is looking at, so that no notice repeats what is in sight. */
export function useChatViewState(): void {
  const projectId = useStore(visibleChat)
  const conversationId = useAnyStore(getChatStore().store, ({ projects }) =>
    projectId === null ? null : (projects[projectId]?.activeConversationId ?? null),
  )
  // The callbacks capture both ids, so a change of either must bind anew; the old binding would go
  // on reporting the former conversation.
  useEffect(() => {
    const { setViewState } = getChatStore()
    const { dispose } = bindChatViewState(
      (seen) => inBackground(seen === null ? setViewState(null) : setViewState(seen, conversationId)),
      () => projectId,
      PAGE,
    )
    return dispose
  }, [projectId, conversationId])
  // Kept apart from the binding, whose cleanup also runs at each change of chat: this one
  // withdraws the view when the component goes away.
  useEffect(() => () => inBackground(getChatStore().setViewState(null)), [])
}

/**
 * Null stands for no chat in sight, which includes a project without an entry in `projectTab`.
 */
function visibleChat({ ready, activeProjectId, projectTab, settingsOpen, globalSettingsOpen }: Store): string | null {
  if (!ready || activeProjectId === null || settingsOpen || globalSettingsOpen) return null
  return projectTab[activeProjectId] === 'chat' ? activeProjectId : null
}

const PAGE: PageAttention = {
  isVisible: () => document.visibilityState === 'visible',
  hasFocus: () => document.hasFocus(),
  onFocus: (listener) => listen(window, 'focus', listener),
  onBlur: (listener) => listen(window, 'blur', listener),
  onVisibilityChange: (listener) => listen(document, 'visibilitychange', listener),
}

function listen(target: EventTarget, event: string, listener: () => void): () => void {
  target.addEventListener(event, listener)
  return () => target.removeEventListener(event, listener)
}
