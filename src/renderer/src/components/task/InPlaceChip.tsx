import { Chip } from '../../kit/Chip.tsx'
import { tellPartOf, usePartOf } from '../../lib/partOf.ts'

/** On a task that edits the files of the project folder where they lie. */
export function InPlaceChip({ projectId, className }: { readonly projectId: string; readonly className?: string }) {
  const partOf = usePartOf(projectId)
  return (
    <Chip
      shrink
      title={partOf === undefined ? 'Workspace files outside repositories' : tellPartOf(partOf)}
      {...(className === undefined ? {} : { className })}
    >
      {partOf === undefined ? 'Workspace (no git)' : 'No worktree'}
    </Chip>
  )
}
