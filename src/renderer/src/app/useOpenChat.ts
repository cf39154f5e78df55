import { useEffect } from 'react'
import { getChatStore } from '../store/chat/chatStore.ts'
import { useStore } from '../store/useStore.ts'

/** Follows the core to a project's chat, when the user has clicked one of its notifications. */
export function useOpenChat(): void {
  useEffect(
    () =>
      getChatStore().bindOpenChat((projectId) => {
        const { ready, projects, setActiveProject, setProjectTab, set } = useStore.getState()
        if (ready && !projects.some(({ id }) => id === projectId)) return
        setActiveProject(projectId)
        setProjectTab(projectId, 'chat')
        set({ globalSettingsOpen: false, paletteOpen: false, newTaskOpen: false })
      }),
    [],
  )
}
