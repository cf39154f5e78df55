import type { DiffSummary, Task } from '../../../../shared/types.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

/** What has landed of a task whose worktree is gone. Null if the repository has lost the commit, undefined until it is read. */
export function useAppliedSummary({ id, column, appliedCommit, worktreePath }: Task): DiffSummary | null | undefined {
  // What had only results to bring has made no commit.
  const landed = worktreePath === null && (appliedCommit || column === 'done')
  const { answer, loading } = useAnswer(landed ? () => kivo.tasks.diffSummary(id) : null, [id, appliedCommit])
  return answer ?? (loading ? undefined : null)
}
