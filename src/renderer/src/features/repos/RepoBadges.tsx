/*
 * Turns a repository's status into a row of chips. Several can stand side by side, but an error
 * replaces them all.
 */
import { ArrowDown, ArrowUp, Check } from 'lucide-react'
import type { RepoStatus } from '../../../../shared/types.ts'
import { Chip } from '../../kit/Chip.tsx'

/** What is not committed, not pushed or not there yet. */
export function RepoBadges({ repo }: { readonly repo: RepoStatus }) {
  const { files, ahead, behind, upstream, hasCommits, hasOrigin, detached } = repo
  // Comes first, so that no counts are shown for a repository with an error.
  if (repo.error !== undefined) return <Chip tone="failed">error</Chip>
  // A file with both staged and unstaged changes counts in both numbers, so one uncommitted file
  // can read "1 staged, 1 not staged". The chip itself counts it once.
  const staged = files.filter((file) => file.staged).length
  const unstaged = files.filter((file) => file.unstaged).length
  return (
    <>
      {files.length > 0 && (
        <Chip tone="waiting" title={`${staged} staged, ${unstaged} not staged`}>
          {files.length} uncommitted
        </Chip>
      )}
      {ahead > 0 && (
        <Chip tone="accent" icon={<ArrowUp />}>
          {ahead} unpushed
        </Chip>
      )}
      {behind > 0 && (
        <Chip icon={<ArrowDown />} title={`${behind} behind ${upstream}`}>
          {behind}
        </Chip>
      )}
      {upstream === null && hasCommits && !detached && <Chip>{hasOrigin ? 'no upstream' : 'no remote'}</Chip>}
      {!hasCommits && <Chip>no commits</Chip>}
      {detached && <Chip>detached</Chip>}
      {files.length === 0 && ahead === 0 && behind === 0 && (
        <Chip tone="success" icon={<Check />}>
          clean
        </Chip>
      )}
    </>
  )
}
