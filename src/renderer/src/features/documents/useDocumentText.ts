import type { DocumentEntry } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

export interface DocumentText {
  /** Null until there is one. While a newer version is on its way, the last one stays to be read. */
  readonly text: string | null
  readonly error: string | null
  /** This is the document as it was listed last. */
  readonly current: boolean
}

export function useDocumentText(projectId: string, { path, modifiedAt }: DocumentEntry): DocumentText {
  const { answer, error, loading } = useAnswer(() => kivo.documents.read(projectId, path), [projectId, modifiedAt], {
    keepWithin: path,
    large: true,
  })
  return { text: error === null ? (answer ?? null) : null, error, current: !loading }
}
