import type { DiffSummary, Task } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

/** What has landed of a task whose worktree is gone. Nothing if the repository has lost the commit. */
export function useAppliedSummary({ id, appliedCommit, worktreePath }: Task): DiffSummary | null {
  const landed = worktreePath === null && appliedCommit
  return useAnswer(landed ? () => kivo.tasks.diffSummary(id) : null, [id, appliedCommit]).answer ?? null
}
