import { WORKSPACE_TARGET } from '../../../../../shared/settings.ts'
import type { ChangeRecord } from '../../../../../shared/types.ts'

interface ChangeLook {
  /** Git's letter. */
  readonly code: string
  readonly label: string
  /** What Undo does to the file. */
  readonly undoVerb: string
}

export const CHANGE_BADGE: Readonly<Record<ChangeRecord['status'], ChangeLook>> = {
  added: { code: 'A', label: 'Added', undoVerb: 'Remove added file' },
  modified: { code: 'M', label: 'Modified', undoVerb: 'Restore previous version' },
  deleted: { code: 'D', label: 'Deleted', undoVerb: 'Recreate deleted file' },
}

/** The file as seen from the project folder. */
export function formatChangePath({ repo, path }: ChangeRecord): string {
  return repo === '.' || repo === WORKSPACE_TARGET ? path : `${repo}/${path}`
}

/** "200+" when only the first 200 files are listed. */
export function changeCount({
  changes,
  changesTruncated,
}: {
  readonly changes: readonly ChangeRecord[]
  readonly changesTruncated: boolean
}): string {
  return `${changes.length}${changesTruncated ? '+' : ''}`
}
