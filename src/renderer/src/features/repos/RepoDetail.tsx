/*
 * Shows the changes of one repository in a staged and an unstaged list beside the diff, and runs
 * stage, unstage, commit and push on it. The lists are derived from `repo` on each render and
 * never edited here: an action goes out through `kivo.repos`, then `onChanged` has the state read
 * again, and the result arrives as a new `repo`. While an action runs, `acting` disables the
 * controls for all of them. The selection steers the diff, and without one it shows everything
 * that is not staged.
 */
import { ArrowUp } from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { FileSelection, RepoActionResult, RepoStatus } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { toast } from '../../kit/toast.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { BranchName } from './BranchName.tsx'
import { CommitForm } from './CommitForm.tsx'
import { FileGroup } from './FileGroup.tsx'
import { RepoBadges } from './RepoBadges.tsx'
import { RepoDiff } from './RepoDiff.tsx'

interface RepoDetailProps {
  readonly projectId: string
  readonly repo: RepoStatus
  /** Reads the repository's state again and ends when it is there. */
  readonly onChanged: () => Promise<void>
}

/**
 * The word is also the start of the failure message, as in "Push failed", and the key under which
 * that message is remembered.
 */
type Action = 'Stage' | 'Unstage' | 'Commit' | 'Push'

/**
 * A path and a group instead of the file object: each new state brings new objects, and one path
 * can be in both groups.
 */
interface Selection {
  readonly path: string
  readonly staged: boolean
}

/** What has changed in one repository, and the way from there to a commit and a push. */
export const RepoDetail = memo(function RepoDetail({ projectId, repo, onChanged }: RepoDetailProps) {
  const [selection, setSelection] = useState<Selection | null>(null)
  const { acting, act } = useActions(onChanged)
  const { path, files } = repo

  const selectedFile = selection && files.find((file) => file.path === selection.path)
  // Setting state while rendering makes React start over at once, before the children see a
  // selection without a file. It ends after one round, since the selection is null then.
  if (selection && !selectedFile) setSelection(null)

  // The two lists can overlap: a file that was edited again after it was staged is in both.
  const staged = files.filter((file) => file.staged)
  const changes = files.filter((file) => file.unstaged)
  // Returns at once. A failure is told by `act`, so the callers have nothing to wait for or catch.
  const stage = (paths: FileSelection): void => act('Stage', () => kivo.repos.stage(projectId, path, paths))
  const unstage = (paths: FileSelection): void => act('Unstage', () => kivo.repos.unstage(projectId, path, paths))
  // The props both groups share. `sel` reaches just the group in which the file was chosen, so
  // that a path in both is marked once.
  const group = (inStaged: boolean) => ({
    staged: inStaged,
    disabled: acting !== null,
    sel: selection?.staged === inStaged ? selection.path : null,
    onSelect: (file: { readonly path: string }) => setSelection({ path: file.path, staged: inStaged }),
  })
  return (
    <section aria-label={repo.name} className="flex min-w-0 flex-1 flex-col">
      <header className="flex items-center gap-3 border-b border-line py-[9px] pr-3.5 pl-4">
        <div className="min-w-0 flex-1">
          <h2 className="flex items-baseline gap-2">
            <span className="truncate font-title">{repo.name}</span>
            {path !== '.' && <PathText className="machine text-faint">{path}</PathText>}
          </h2>
          <div className="mt-0.5 flex min-h-[18px] flex-wrap items-center gap-x-[5px] gap-y-1">
            <BranchName repo={repo} />
            <RepoBadges repo={repo} />
          </div>
        </div>
        <PushButton
          repo={repo}
          acting={acting}
          onPush={() =>
            act('Push', async () => {
              // A refused push throws here, which skips the success message and lets `act` tell of
              // the failure.
              const message = succeeded(await kivo.repos.push(projectId, path))
              toast.success('Pushed', { description: message })
            })
          }
        />
      </header>
      {repo.error !== undefined ? (
        <p className="px-4 py-3 wrap-anywhere text-failed select-text">{repo.error}</p>
      ) : (
        <div className="flex min-h-0 flex-1">
          <div className="flex w-[300px] flex-none flex-col border-r border-line @max-[960px]:w-56">
            <div className="min-h-0 flex-[1_1_130px] overflow-y-auto px-2 py-1">
              {files.length === 0 && <p className="px-2 py-1.5 text-sm text-faint">Working tree clean.</p>}
              <FileGroup
                {...group(true)}
                title="Staged"
                files={staged}
                action="Unstage all"
                onAll={() => unstage('all')}
                onToggle={(file) => unstage([file.path])}
              />
              <FileGroup
                {...group(false)}
                title="Changes"
                files={changes}
                action="Stage all"
                onAll={() => stage('all')}
                onToggle={(file) => stage([file.path])}
              />
            </div>
            <CommitForm
              projectId={projectId}
              path={path}
              staged={staged.length}
              concludesMerge={repo.merging === true && !files.some((file) => file.conflicted)}
              committing={acting === 'Commit'}
              disabled={acting !== null}
              onCommit={(text, onDone) =>
                act('Commit', async () => {
                  const message = succeeded(await kivo.repos.commit(projectId, path, text))
                  toast.success('Committed', { description: message })
                  // Reached after a successful commit only, so the form never hears "done" for one
                  // that was refused.
                  onDone()
                })
              }
            />
          </div>
          <RepoDiff
            projectId={projectId}
            repo={repo}
            choice={selection && selectedFile ? { file: selectedFile, staged: selection.staged } : null}
            onViewStaged={() => staged[0] && setSelection({ path: staged[0].path, staged: true })}
          />
        </div>
      )}
    </section>
  )
})

/** What git said, unless it refused. */
function succeeded({ ok, message }: RepoActionResult): string {
  // A refusal arrives as an ordinary result. As an exception it takes the same way as a call that
  // failed.
  if (!ok) throw new Error(message)
  return message
}

/** Runs one action at a time; the next may begin once the window shows what the last one has changed. */
function useActions(onChanged: () => Promise<void>) {
  const [acting, setActing] = useState<Action | null>(null)
  // For each action, the function that dismisses its last failure message. Nothing drawn depends
  // on it, so a ref will do.
  const failures = useRef<Partial<Record<Action, () => void>>>({})
  // Does not look at `acting` itself: whatever calls it has to be disabled while an action runs.
  const act = (action: Action, work: () => Promise<void>): void => {
    setActing(action)
    // A long message stays until it is dismissed, and would tell of a failure that is mended.
    failures.current[action]?.()
    // The order matters. The first `catch` settles a failure, so the state is read again after
    // either outcome. `acting` is cleared after that read, or the buttons would open up over
    // outdated lists. The last `catch` takes what goes wrong in the read itself.
    work()
      .catch((error) => {
        // Kept per action, so a new push removes the message of the failed push but not that of a
        // failed commit.
        failures.current[action] = toast.error(`${action} failed`, { description: errorText(error), printed: true })
      })
      .then(onChanged)
      .finally(() => setActing(null))
      .catch(console.error)
  }
  return { acting, act }
}

interface PushButtonProps {
  readonly repo: RepoStatus
  readonly acting: Action | null
  readonly onPush: () => void
}

function PushButton({ repo, acting, onPush }: PushButtonProps) {
  const { upstream, ahead } = repo
  // There must be a branch with a commit and something to send: commits ahead, or a branch without
  // upstream while an origin exists. Two commits ahead read "Push (2)"; no upstream and none ahead
  // reads "Push (new branch)". With an upstream and nothing ahead the button is disabled.
  const canPush =
    repo.error === undefined &&
    repo.hasCommits &&
    !repo.detached &&
    (ahead > 0 || (upstream === null && repo.hasOrigin))
  return (
    <Button
      variant={canPush ? 'secondary' : 'ghost'}
      icon={<ArrowUp />}
      title={upstream === null ? 'Push and set upstream on origin' : `Push to ${upstream}`}
      busy={acting === 'Push'}
      disabled={!canPush || acting !== null}
      onClick={onPush}
    >
      Push
      {ahead > 0 ? ` (${ahead})` : canPush && ' (new branch)'}
    </Button>
  )
}
