import { useEffect, useState } from 'react'
import type { DiffSummary, Task } from '../../../../shared/types.ts'

/** What has landed of a task whose worktree is gone. */
export function useAppliedSummary({ id, appliedCommit, worktreePath }: Task): DiffSummary | null {
  const commit = worktreePath === null ? appliedCommit : null
  const [answer, setAnswer] = useState<{ readonly commit: string; readonly summary: DiffSummary }>()
  useEffect(() => {
    if (!commit) return
    // The repository may have lost the commit; then there is nothing to tell.
    kivo.tasks.diffSummary(id).then(
      (summary) => setAnswer({ commit, summary }),
      () => undefined,
    )
  }, [id, commit])
  return answer && answer.commit === commit ? answer.summary : null
}
