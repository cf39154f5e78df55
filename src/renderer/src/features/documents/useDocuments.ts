import { useEffect, useLayoutEffect } from 'react'
import { docsDir } from '../../../../shared/settings.ts'
import type { DocumentEntry, Project } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'
import { useStore } from '../../store/useStore.ts'

const NONE: readonly DocumentEntry[] = []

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
  const {
    answer: entries,
    error,
    loading,
    askAgain: refresh,
  } = useAnswer(() => kivo.documents.list(id), [docsDir(settings)], { keepWithin: id })

  useLayoutEffect(() => {
    const selected = useStore.getState().selectedDocument[id]
    if (entries && !entries.some(({ path }) => path === selected)) selectDocument(id, entries[0]?.path)
  }, [id, entries])

  useEffect(() => {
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
  }, [refresh, id])

  return { entries: entries ?? NONE, loading: loading && !entries && error === null, error, refresh }
}

export function selectDocument(projectId: string, path: string | undefined): void {
  useStore.setState(({ selectedDocument: { [projectId]: _last, ...others } }) => ({
    selectedDocument: path === undefined ? others : { ...others, [projectId]: path },
  }))
}
