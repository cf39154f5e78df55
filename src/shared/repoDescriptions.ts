import { repoEntry } from './deployCommands.ts'

/** What agents are told about a repository, or "". */
export function getRepoDescription(
  descriptions: Readonly<Record<string, string>> | undefined,
  repoPath: string,
): string {
  return repoEntry(descriptions, repoPath)
}
