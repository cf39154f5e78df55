import { useEffect, useState } from 'react'

const PAUSE_MS = 80
const NONE: readonly string[] = []

export interface FileQuery {
  readonly query: string
  /** Stays the same while the user types on. */
  readonly serial: number
}

/** The project's files that fit, best first. While the user types on, the last answer stays until the next arrives. */
export function useFileSearch(projectId: string | undefined, asked: FileQuery | null): readonly string[] {
  const [answer, setAnswer] = useState({ serial: 0, paths: NONE })
  const { serial = 0, query } = asked ?? {}
  useEffect(() => {
    if (!projectId || query === undefined) return
    let newest = true
    const show = (paths: readonly string[]): void => {
      if (newest) setAnswer({ serial, paths })
    }
    const timer = setTimeout(() => {
      kivo.projects.searchFiles(projectId, query).then(show, () => show(NONE))
    }, PAUSE_MS)
    return () => {
      newest = false
      clearTimeout(timer)
    }
  }, [projectId, serial, query])
  return asked && answer.serial === serial ? answer.paths : NONE
}
