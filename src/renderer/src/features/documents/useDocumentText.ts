import { useEffect, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { DocumentEntry } from '../../../../shared/types.ts'

interface Answer {
  readonly version: string
  readonly path: string
  readonly text: string | null
  readonly error: string | null
}

export interface DocumentText {
  /** Null until there is one. While a newer version is on its way, the last one stays to be read. */
  readonly text: string | null
  readonly error: string | null
  /** This is the document as it was listed last. */
  readonly current: boolean
}

export function useDocumentText(projectId: string, { path, modifiedAt }: DocumentEntry): DocumentText {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const version = `${modifiedAt} ${path}`
  useEffect(() => {
    let wanted = true
    const show = (text: string | null, error: string | null): void => {
      if (wanted) setAnswer({ version, path, text, error })
    }
    kivo.documents.read(projectId, path).then(
      (text) => show(text, null),
      (error: unknown) => show(null, errorText(error)),
    )
    return () => {
      wanted = false
    }
  }, [projectId, path, version])
  if (answer?.path !== path) return { text: null, error: null, current: false }
  return { text: answer.text, error: answer.error, current: answer.version === version }
}
