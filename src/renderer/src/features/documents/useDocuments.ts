import { useCallback, useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import { docsDir } from '../../../../shared/settings.ts'
import type { DocumentEntry, Project } from '../../../../shared/types.ts'
import { useIsShown } from '../../lib/useIsShown.ts'
import { useStore } from '../../store/useStore.ts'

export interface Documents {
  /** Newest first. */
  readonly entries: readonly DocumentEntry[]
  /** Until the first answer. */
  readonly loading: boolean
  readonly error: string | null
  readonly refresh: () => void
}

/** The documents of a project, kept fresh while shown. One of them is always selected. */
export function useDocuments({ id, settings }: Project): Documents {
  const [state, setState] = useState<Omit<Documents, 'refresh'>>({ entries: [], loading: true, error: null })
  const newest = useRef(0)
  const isShown = useIsShown()
  const folder = docsDir(settings)

  const refresh = useCallback(() => {
    const request = ++newest.current
    const isWanted = (): boolean => request === newest.current && isShown()
    kivo.documents.list(id).then(
      (entries) => {
        if (!isWanted()) return
        setState({ entries, loading: false, error: null })
        const selected = useStore.getState().selectedDocument[id]
        if (!entries.some(({ path }) => path === selected)) selectDocument(id, entries[0]?.path)
      },
      (error: unknown) => {
        if (!isWanted()) return
        setState(({ entries }) => ({ entries, loading: false, error: errorText(error) }))
      },
    )
  }, [id, isShown])

  useEffect(() => {
    refresh()
    addEventListener('focus', refresh)
    const stopListening = [
      // A planner at work changes its task with every step; its document is there when it stops.
      kivo.on.taskChanged(({ projectId, mode, runState }) => {
        if (projectId === id && mode === 'plan' && runState !== 'running') refresh()
      }),
      kivo.on.taskRemoved(({ projectId }) => {
        if (projectId === id) refresh()
      }),
    ]
    return () => {
      removeEventListener('focus', refresh)
      for (const stop of stopListening) stop()
    }
  }, [refresh, id, folder])

  return { ...state, refresh }
}

export function selectDocument(projectId: string, path: string | undefined): void {
  useStore.setState(({ selectedDocument: { [projectId]: _last, ...others } }) => ({
    selectedDocument: path === undefined ? others : { ...others, [projectId]: path },
  }))
}
