import { useAnswer } from '../lib/useAnswer.ts'

const PAUSE_MS = 80
const NONE: readonly string[] = []

interface FileQuery {
  readonly query: string
  /** Stays the same while the user types on. */
  readonly serial: number
}

interface FoundFiles {
  readonly paths: readonly string[]
  /** They are of an earlier query: the answer to this one is on its way. */
  readonly loading: boolean
}

/** The project's files that fit, best first. While the user types on, the last answer stays until the next arrives. */
export function useFileSearch(projectId: string | undefined, asked: FileQuery | null): FoundFiles {
  const ask = projectId && asked ? () => kivo.projects.searchFiles(projectId, asked.query) : null
  const { answer, error, loading } = useAnswer(ask, [projectId, asked?.query], {
    keepWithin: String(asked?.serial),
    delayMs: PAUSE_MS,
  })
  return { paths: error === null && answer ? answer : NONE, loading }
}
