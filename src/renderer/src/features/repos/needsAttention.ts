import type { RepoStatus } from '../../../../shared/types.ts'

/** Whether the user still has something to commit or push there. */
export function needsAttention(repo: RepoStatus): boolean {
  if (repo.error !== undefined) return false
  const unpublished = repo.upstream === null && repo.hasCommits && !repo.detached && repo.hasOrigin
  return repo.files.length > 0 || repo.ahead > 0 || unpublished
}
