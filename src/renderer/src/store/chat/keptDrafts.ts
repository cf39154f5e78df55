/*
 * Restores kept drafts into otherwise empty chats, then writes them out again when they change.
 */
import type { StoreApi } from 'zustand/vanilla'
import { readDraft, writeDraft } from '../drafts.ts'
import { onShow } from './chats.ts'
import { EMPTY_CHAT, type ById, type ChatProjectState, type ChatState } from './state.ts'

type Texts = ChatProjectState['drafts']

/** A page that loads anew finds what was written to the assistant. */
export function keepDrafts(store: StoreApi<ChatState>): void {
  const kept = Object.entries(readDraft<ById<Texts>>('chats') ?? {})
  const chats = kept.map(([id, drafts]) => [id, onShow({ ...EMPTY_CHAT, drafts })])
  store.setState({ projects: Object.fromEntries(chats) as ChatState['projects'] })
  // Subscribed after the restore, so that the restore itself writes nothing.
  store.subscribe(({ projects }, before) => {
    const chats = Object.entries(projects)
    // Compared by reference, so a patch that keeps the drafts object causes no write.
    if (chats.some(([id, { drafts }]) => drafts !== before.projects[id]?.drafts)) {
      writeDraft('chats', Object.fromEntries(chats.map(([id, { drafts }]) => [id, drafts])))
    }
  })
}
