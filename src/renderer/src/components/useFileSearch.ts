import { useAnswer } from '../lib/useAnswer.ts'

const PAUSE_MS = 80
const NONE: readonly string[] = []

interface FileQuery {
  readonly query: string
  /** Stays the same while the user types on. */
  readonly serial: number
}

/** The project's files that fit, best first. While the user types on, the last answer stays until the next arrives. */
export function useFileSearch(projectId: string | undefined, asked: FileQuery | null): readonly string[] {
  const ask = projectId && asked ? () => kivo.projects.searchFiles(projectId, asked.query) : null
  const { answer, error } = useAnswer(ask, [projectId, asked?.query], {
    keepWithin: String(asked?.serial),
    delayMs: PAUSE_MS,
  })
  return error === null && answer ? answer : NONE
}
