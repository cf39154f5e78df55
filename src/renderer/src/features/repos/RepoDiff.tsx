import type { FileDiffRequest, RepoFile, RepoStatus } from '../../../../shared/types.ts'
import { DiffView } from '../../components/diff/DiffView.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { useAnswer } from '../../lib/useAnswer.ts'

/** A changed file and the group it was chosen in: a file can have changes in both. */
interface FileChoice {
  readonly file: RepoFile
  readonly staged: boolean
}

interface RepoDiffProps {
  readonly projectId: string
  readonly repo: RepoStatus
  /** Null: everything that is not staged. */
  readonly choice: FileChoice | null
  readonly onViewStaged: () => void
}

export function RepoDiff({ projectId, repo, choice, onViewStaged }: RepoDiffProps) {
  const patch = usePatch(projectId, repo, choice)
  return (
    <div className="min-w-0 flex-1 overflow-y-auto px-3 pb-3 before:block before:h-3">
      {!choice && (
        <p className="mb-2.5 flex gap-2 text-sm text-faint">
          Unstaged changes (select a file to focus)
          {repo.files.some(({ staged }) => staged) && (
            <button type="button" onClick={onViewStaged} className="flex-none rounded-xs text-accent hover:underline">
              View staged
            </button>
          )}
        </p>
      )}
      {patch === null ? (
        <Loading className="h-4/5 justify-center" />
      ) : (
        <DiffView patch={patch} empty={<EmptyState className="h-4/5">No diff to show.</EmptyState>} />
      )}
    </div>
  )
}

/** Read again whenever a file has changed, which can keep its letter in the list. The last one stays meanwhile. */
function usePatch(projectId: string, repo: RepoStatus, choice: FileChoice | null): string | null {
  const { path, contents } = repo
  const file = choice?.file.path
  const staged = choice?.staged ?? false
  const untracked = !staged && (choice?.file.untracked ?? false)
  const request: FileDiffRequest = file === undefined ? {} : { file, staged, untracked }
  const { answer, error } = useAnswer(
    () => kivo.repos.diff(projectId, path, request),
    [projectId, contents, file, staged, untracked],
    { keepWithin: path, large: true },
  )
  return error === null ? (answer ?? null) : ''
}
