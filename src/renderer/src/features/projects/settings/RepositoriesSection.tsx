/*
 * Lists a project's found and hidden repositories as cards, and lets the user set the search
 * depth, search again, or hide a repository. Two paths run side by side: depth, rescan and hiding
 * call the core directly and show up through the project record, while the texts typed in the
 * cards go into the draft. Depth and rescan share the `run` handed in from outside, and `scanning`
 * disables or marks their controls meanwhile.
 */
import { FolderSearch } from 'lucide-react'
import { repoScanDepth } from '../../../../../shared/settings.ts'
import type { Project } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { EmptyState } from '../../../kit/EmptyState.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Select } from '../../../kit/Select.tsx'
import { errorToast, toast } from '../../../kit/toast.tsx'
import { useErrorToast } from '../../../kit/useErrorToast.ts'
import type { RunOne } from '../../../kit/useOneAtATime.ts'
import { useAnswer } from '../../../lib/useAnswer.ts'
import { showProject, syncRepositories } from '../../../store/projectRecords.ts'
import { RepositoryCard } from './RepositoryCard.tsx'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

/**
 * The project supplies the lists and the depth as they are stored; the draft is only passed on to
 * the cards.
 */
interface RepositoriesSectionProps {
  readonly project: Project
  readonly draft: ProjectDraft
  /** Outlives the tab, so that no second search begins beside a running one. */
  readonly scan: readonly [scanning: boolean, run: RunOne]
}

/** Which repositories there are changes at once; their texts wait in the draft. */
export function RepositoriesSection({ project, draft, scan: [scanning, run] }: RepositoriesSectionProps) {
  // Read from the stored project and not from the draft, so a hidden or newly found repository
  // shows without saving. Either list may be absent and then counts as empty.
  const { repos = [], hiddenRepos = [] } = project.settings
  // Other places search for repositories too, and the window is not told.
  const { error } = useAnswer(() => syncRepositories(project.id), [project.id])
  useErrorToast('Could not load repositories', error)
  return (
    <Section
      title="Repositories"
      description="Git repos found in the project folder, searched to the depth set below. Hidden repos are not shown in the Repos tab, polled, or counted in its badge. Descriptions are given to agents (the orchestrator uses them to decide which repos a task touches). Deploy commands run in their repository's directory; clear the input to remove a command."
    >
      <div className="flex items-end gap-2">
        <div className="w-[312px]">
          <Label htmlFor="scan-depth" hint="folder levels below the project folder">
            Search depth
          </Label>
          <Select
            id="scan-depth"
            disabled={scanning}
            value={String(repoScanDepth(project.settings))}
            onChange={(depth) =>
              run('Could not change search depth', async () =>
                showProject(await kivo.repos.setScanDepth(project.id, Number(depth))),
              )
            }
          >
            {[1, 2, 3, 4, 5].map((depth) => (
              <option key={depth}>{depth}</option>
            ))}
          </Select>
        </div>
        <Button
          icon={<FolderSearch />}
          busy={scanning}
          onClick={() => run('Could not rescan repositories', () => rescan(project.id))}
        >
          Rescan
        </Button>
      </div>
      <div className="mt-3.5 grid grid-cols-1 gap-2">
        {inOrder([...repos, ...hiddenRepos]).map((path) => (
          <RepositoryCard
            key={path}
            path={path}
            root={project.path}
            found={repos.includes(path)}
            hidden={hiddenRepos.includes(path)}
            onHide={(hidden) => setRepoHidden(project.id, path, hidden)}
            draft={draft}
          />
        ))}
      </div>
      {repos.length + hiddenRepos.length === 0 && (
        <EmptyState className="py-6">No repositories found. Increase the search depth or use Rescan.</EmptyState>
      )}
    </Section>
  )
}

/** Each once, the project folder itself first. */
function inOrder(paths: readonly string[]): readonly string[] {
  // True becomes 1, so subtracting a's number from b's puts '.' in front; two other paths give 0
  // and fall through to the alphabetical comparison.
  const isRoot = (path: string): number => Number(path === '.')
  // A repository that is both found and hidden appears in the two joined lists, and the Set keeps
  // one card for it, which also keeps the React keys unique. For example ['web', '.', 'api',
  // 'web'] becomes ['.', 'api', 'web'].
  return [...new Set(paths)].sort((a, b) => isRoot(b) - isRoot(a) || a.localeCompare(b))
}

/**
 * The search must finish before the repositories are synced, or the count could come from the
 * earlier list. Errors are not caught here, so they reach the `run` call that holds the failure
 * message.
 */
async function rescan(projectId: string): Promise<void> {
  await kivo.repos.rescan(projectId)
  const project = await syncRepositories(projectId)
  // Without a project there is nothing to count, so it ends without a toast.
  if (!project) return
  // Counts the found list only; paths that are merely remembered as hidden do not add to it.
  const count = project.settings.repos?.length ?? 0
  toast.success(`Found ${count} ${count === 1 ? 'repository' : 'repositories'}`)
}

/**
 * Returns at once and does not go through `run`, so hiding stays possible during a search. The new
 * state is not drawn ahead of time: the card changes when the project that the core answers with
 * is shown, and after a failed call it stays as it was.
 */
function setRepoHidden(projectId: string, path: string, hidden: boolean): void {
  kivo.repos
    .setHidden(projectId, path, hidden)
    .then(showProject, errorToast(`Could not ${hidden ? 'hide' : 'show'} repository`))
}
