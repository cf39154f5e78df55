import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { EMPTY_CHAT, type ChatProjectState, type ChatStore } from '../../store/chat/state.ts'

/** A part of a project's chat. Draws again only when that part has changed: the rest changes with every key. */
export function useChat<Part>({ store }: ChatStore, projectId: string, choose: (chat: ChatProjectState) => Part): Part {
  return useStore(
    store,
    useShallow(({ projects }) => choose(projects[projectId] ?? EMPTY_CHAT)),
  )
}

/** The chat as it is now, for what a press sets off. */
export function chatNow({ store }: ChatStore, projectId: string): ChatProjectState {
  return store.getState().projects[projectId] ?? EMPTY_CHAT
}
