import { useEffect, useState } from 'react'
import type { ApplyResult, ConflictReport, DiffSummary, RepoStatus, Task } from '../../../../shared/types.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { useAnswer } from '../../lib/useAnswer.ts'

type Refusal = Exclude<ApplyResult, { readonly ok: true }>

interface Conflicts {
  readonly files: readonly string[]
  /** `forecast`: nothing has been tried yet. `worktree`: an earlier merge waits there to be resolved. */
  readonly source: 'forecast' | 'worktree' | 'attempt'
}

export interface Applying {
  /** Where the task lands. Undefined while nobody knows. */
  readonly target: RepoStatus | undefined
  /** Null while it is on its way, and when it can't be told. */
  readonly summary: DiffSummary | null
  readonly conflicts: Conflicts | null
  readonly refusal: Refusal | null
  /** The commit; empty when nothing was left to commit. Null until the task has landed. */
  readonly applied: string | null
  /** What the user should know of the landing. */
  readonly note: string | undefined
  readonly busy: boolean
  readonly apply: (stash: boolean) => void
}

/** One task's way into the main checkout: what it brings, what stands against it, and the attempts. */
export function useApply(task: Task): Applying {
  const { id } = task
  // Without an answer the dialog goes on loading, and can be closed.
  const summary = useAnswer(() => kivo.tasks.diffSummary(id), [id]).answer ?? null
  // Without an answer the attempt itself will tell.
  const known = knownConflicts(useAnswer(() => kivo.tasks.conflicts(id), [id]).answer)
  const [result, setResult] = useState<ApplyResult | null>(null)
  const [running, run] = useOneAtATime()
  const [answered, setAnswered] = useState(false)
  const target = useTarget(task, running)

  const refusal = result && !result.ok ? result : null
  return {
    target,
    summary,
    conflicts: currentConflicts(refusal, known),
    refusal,
    applied: result?.ok ? result.commit : null,
    note: result?.ok ? result.note : undefined,
    // What the answer leads to can be pressed as soon as it shows: one of these buttons has the focus then.
    busy: running && !answered,
    apply: (stash) =>
      run('Could not apply the task', async () => {
        setAnswered(false)
        setResult(await kivo.tasks.apply(id, { stash }))
        setAnswered(true)
      }),
  }
}

/** Read again at each attempt, and when the user comes back from where they may have switched branches. */
export function useTarget({ projectId, repo }: Task, attempt: boolean): RepoStatus | undefined {
  const path = repo || '.'
  const { answer, askAgain } = useAnswer(() => kivo.repos.status(projectId, path), [projectId, path, attempt], {
    keepWithin: path,
  })
  useEffect(() => {
    addEventListener('focus', askAgain)
    return () => removeEventListener('focus', askAgain)
  }, [askAgain])
  return answer
}

function knownConflicts(report: ConflictReport | undefined): Conflicts | null {
  if (!report) return null
  const { inWorktree, withMain } = report
  if (inWorktree.length > 0) return { files: inWorktree, source: 'worktree' }
  return withMain.length > 0 ? { files: withMain, source: 'forecast' } : null
}

function currentConflicts(refusal: Refusal | null, known: Conflicts | null): Conflicts | null {
  if (refusal?.reason !== 'conflict') return known
  return { files: refusal.files, source: known?.source === 'worktree' ? 'worktree' : 'attempt' }
}
