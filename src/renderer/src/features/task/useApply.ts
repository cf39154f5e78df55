import { useEffect, useState } from 'react'
import type { ApplyResult, DiffSummary, Task } from '../../../../shared/types.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'

type Refusal = Exclude<ApplyResult, { readonly ok: true }>

export interface Conflicts {
  readonly files: readonly string[]
  /** `forecast`: nothing has been tried yet. `worktree`: an earlier merge waits there to be resolved. */
  readonly source: 'forecast' | 'worktree' | 'attempt'
}

export interface Applying {
  /** Null while it is on its way, and when it can't be told. */
  readonly summary: DiffSummary | null
  readonly conflicts: Conflicts | null
  readonly refusal: Refusal | null
  /** The commit; empty when nothing was left to commit. Null until the task has landed. */
  readonly applied: string | null
  readonly busy: boolean
  readonly apply: (stash: boolean) => void
}

/** One task's way into the main checkout: what it brings, what stands against it, and the attempts. */
export function useApply({ id }: Task): Applying {
  const [summary, setSummary] = useState<DiffSummary | null>(null)
  const [known, setKnown] = useState<Conflicts | null>(null)
  const [result, setResult] = useState<ApplyResult | null>(null)
  const [busy, run] = useOneAtATime()

  useEffect(() => {
    // Without an answer the dialog goes on loading, and can be closed.
    kivo.tasks.diffSummary(id).then(setSummary, () => undefined)
    kivo.tasks.conflicts(id).then(
      ({ inWorktree, withMain }) => {
        if (inWorktree.length > 0) setKnown({ files: inWorktree, source: 'worktree' })
        else if (withMain.length > 0) setKnown({ files: withMain, source: 'forecast' })
      },
      // The attempt itself will tell.
      () => undefined,
    )
  }, [id])

  const refusal = result && !result.ok ? result : null
  return {
    summary,
    conflicts: currentConflicts(refusal, known),
    refusal,
    applied: result?.ok ? result.commit : null,
    busy,
    apply: (stash) => run('Could not apply the task', async () => setResult(await kivo.tasks.apply(id, { stash }))),
  }
}

function currentConflicts(refusal: Refusal | null, known: Conflicts | null): Conflicts | null {
  if (refusal?.reason !== 'conflict') return known
  return { files: refusal.files, source: known?.source === 'worktree' ? 'worktree' : 'attempt' }
}
