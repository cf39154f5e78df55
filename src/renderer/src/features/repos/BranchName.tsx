/*
 * Shows which branch a repository is on: a detached head takes precedence over a branch name, a
 * missing name becomes a dash, and the tooltip carries the name in full where the text is cut off.
 */
import { GitBranch } from 'lucide-react'
import type { RepoStatus } from '../../../../shared/types.ts'

export function BranchName({ repo: { branch, detached } }: { readonly repo: RepoStatus }) {
  return (
    <span className="machine flex min-w-0 items-center gap-[5px] text-muted">
      <GitBranch size={12} aria-hidden className="flex-none" />
      <span title={branch ?? undefined} className="truncate">
        {detached ? '(detached HEAD)' : (branch ?? '—')}
      </span>
    </span>
  )
}
