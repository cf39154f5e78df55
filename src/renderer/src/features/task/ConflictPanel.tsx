import type { ConflictReport, Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Notice } from '../../kit/Notice.tsx'
import { useStore } from '../../store/useStore.ts'
import { useTarget } from './useApply.ts'
import { useConflictActions } from './useConflictActions.ts'

/** An unresolved merge in the worktree comes first: nothing else can go on before it. */
export function ConflictPanel({ task, conflicts }: { readonly task: Task; readonly conflicts: ConflictReport }) {
  const { withMain, inWorktree } = conflicts
  if (inWorktree.length > 0) {
    return (
      <div className="mt-3">
        <ConflictBox title="Unresolved merge in worktree" files={inWorktree} />
        <ConflictButtons task={task} withMain={false} />
      </div>
    )
  }
  return withMain.length > 0 && <ForeseenConflicts task={task} files={withMain} />
}

/** With the branch that is checked out now: on another there may be none. */
function ForeseenConflicts({ task, files }: { readonly task: Task; readonly files: readonly string[] }) {
  const branch = useTarget(task, false)?.branch ?? 'main'
  return (
    <div className="mt-3">
      <ConflictBox title={`Conflicts with ${branch}`} files={files} />
      <ConflictButtons task={task} withMain />
    </div>
  )
}

interface ConflictBoxProps {
  readonly title: string
  readonly files: readonly string[]
  readonly children?: React.ReactNode
}

export function ConflictBox({ title, files, children }: ConflictBoxProps) {
  return (
    <Notice tone="waiting" title={title}>
      <ul className="machine mt-0.5 max-h-28 overflow-y-auto select-text">
        {files.map((file) => (
          <li key={file}>{file}</li>
        ))}
      </ul>
      {children}
    </Notice>
  )
}

function ConflictButtons({ task, withMain }: { readonly task: Task; readonly withMain: boolean }) {
  const { busy, resolveWithAi, resolveInTerminal, copyToMain } = useConflictActions(task)
  const openWorktreeTerminal = useStore((state) => state.openWorktreeTerminal)
  return (
    // Small enough for all of them to stand in one line.
    <div className="mt-2 flex flex-wrap gap-1.5">
      <Button size="sm" variant="gradient" busy={busy === 'agent'} disabled={busy !== null} onClick={resolveWithAi}>
        {withMain ? 'Resolve with AI' : 'Let AI finish'}
      </Button>
      {withMain ? (
        <>
          <Button size="sm" busy={busy === 'manual'} disabled={busy !== null} onClick={resolveInTerminal}>
            Resolve in terminal
          </Button>
          <Button size="sm" busy={busy === 'copy'} disabled={busy !== null} onClick={copyToMain}>
            Copy to main (uncommitted)
          </Button>
        </>
      ) : (
        <Button size="sm" disabled={busy !== null} onClick={() => openWorktreeTerminal(task)}>
          Open terminal
        </Button>
      )}
    </div>
  )
}
