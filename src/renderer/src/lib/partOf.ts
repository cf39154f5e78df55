import { useAnswer } from './useAnswer.ts'

/** How tasks work in a folder that belongs to a repository further up. */
export function tellPartOf(repository: string): string {
  return `This folder belongs to the repository ${repository}. Tasks get worktrees only with that one as the project; here they edit the files directly.`
}

const asked = new Map<string, Promise<string | undefined>>()

/** The repository to which a project's folder belongs. Each project is asked about once: many cards want to know. */
export function usePartOf(projectId: string): string | undefined {
  const ask = (): Promise<string | undefined> => {
    const answer = asked.get(projectId) ?? kivo.projects.context(projectId).then(({ partOf }) => partOf)
    asked.set(projectId, answer)
    return answer
  }
  return useAnswer(ask, [projectId]).answer
}
