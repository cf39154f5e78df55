/*
 * Lays out a project's repositories as a grid of cards, which shrinks to a column once one is
 * chosen and its detail opens beside it. `useRepositories` supplies the list and its reads,
 * `useDeployments` the deploy runs. Both are joined here by the repository's path, which also
 * identifies the selection and the output on show. Objects are not kept for that, because every
 * read may replace them.
 */
import { FolderSearch, GitBranch, RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { getDeployCommand } from '../../../../shared/repoSettings.ts'
import { repoScanDepth } from '../../../../shared/settings.ts'
import type { Project, RepoStatus } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import { cn } from '../../lib/cn.ts'
import { tellPartOf, usePartOf } from '../../lib/partOf.ts'
import { showProject } from '../../store/projectRecords.ts'
import { DeployOutputDialog } from './DeployOutputDialog.tsx'
import { RepoCard } from './RepoCard.tsx'
import { RepoDetail } from './RepoDetail.tsx'
import { useDeployments } from './useDeployments.ts'
import { useRepositories, type Repositories } from './useRepositories.ts'

/** All repositories of a project at a glance, and the one that is chosen in full. */
export function ReposView({ project }: { readonly project: Project }) {
  const repositories = useRepositories(project)
  // `visible` is null as long as there is no list to show, which is different from an empty one.
  const { visible, error, refresh, settle } = repositories
  const [selected, select] = useSelected(visible)
  const [deployments, deploy] = useDeployments(project.id)
  // Path of the repository whose output the dialog shows, or null while it is closed.
  const [outputOf, setOutputOf] = useState<string | null>(null)

  // Opens the output first, then starts the run. The dialog may be closed meanwhile, so the
  // message at the end offers a way back to it.
  const startDeploy = (repo: RepoStatus): void => {
    setOutputOf(repo.path)
    deploy(repo, (ok) => {
      const action = { label: 'Show output', onClick: () => setOutputOf(repo.path) }
      if (ok) toast.success(`Deployed ${repo.name}`, { action })
      else toast.error(`Deployment failed for ${repo.name}`, { action })
      // Happens after a failure too, as a run that stopped halfway can have changed the
      // repository. Silent, because the user did not ask for this read.
      refresh({ silent: true })
    })
  }

  // The cases are tested in order: an error with no list, no list yet, an empty list, then the
  // cards. Once there is a list, an error no longer takes its place here.
  return (
    <div className="flex h-full">
      <section
        aria-label="Repositories"
        className={cn(
          '@container min-w-0 overflow-y-auto px-3 pb-1',
          selected ? 'w-80 flex-none border-r border-line @max-[960px]:w-65' : 'flex-1',
        )}
      >
        <Head {...repositories} />
        {visible === null && error !== null ? (
          <EmptyState className="h-4/5">{error}</EmptyState>
        ) : visible === null ? (
          <Loading text="Reading repositories…" className="h-4/5 justify-center" />
        ) : visible.length === 0 ? (
          <NoRepositories project={project} onRescan={() => refresh({ rescan: true })} />
        ) : (
          <div className="grid grid-cols-[repeat(auto-fill,minmax(min(300px,100%),1fr))] gap-2 pb-2">
            {visible.map((repo) => (
              <RepoCard
                key={repo.path}
                repo={repo}
                active={repo === selected}
                onClick={() => select(repo === selected ? null : repo.path)}
                onHide={() => setHidden(project.id, repo, true)}
                canDeploy={getDeployCommand(project.settings.deployCommands, repo.path).trim() !== ''}
                deploying={repo.deploying ?? deployments.get(repo.path)?.status === 'running'}
                hasOutput={deployments.has(repo.path)}
                onShowOutput={() => setOutputOf(repo.path)}
                onDeploy={() => startDeploy(repo)}
              />
            ))}
          </div>
        )}
      </section>
      {selected && <RepoDetail key={selected.path} projectId={project.id} repo={selected} onChanged={settle} />}
      <DeployOutputDialog
        name={outputOf && (visible?.find(({ path }) => path === outputOf)?.name ?? outputOf)}
        state={outputOf === null ? undefined : deployments.get(outputOf)}
        onClose={() => setOutputOf(null)}
      />
    </div>
  )
}

/** The chosen repository in its newest state. A single one is always chosen. */
function useSelected(
  visible: readonly RepoStatus[] | null,
): readonly [RepoStatus | undefined, (path: string | null) => void] {
  const [path, setPath] = useState<string | null>(null)
  // With several repositories, a path that is null or no longer listed chooses nothing. With a
  // single one the fallback applies, so a click that closes its card has no lasting effect: the
  // path becomes null, and the next line sets it again.
  const selected = visible?.find((repo) => repo.path === path) ?? (visible?.length === 1 ? visible[0] : undefined)
  // Brings the stored path in line while rendering and stops once both are equal. Because the
  // fallback is stored too, a single repository stays chosen when a second one turns up. A
  // repository that disappears is forgotten and does not open by itself when it returns.
  if ((selected?.path ?? null) !== path) setPath(selected?.path ?? null)
  return [selected, setPath]
}

function Head({ busy, refresh }: Repositories) {
  // The button that was pressed keeps the focus.
  const [rescanning, setRescanning] = useState(false)
  // Remembers which button was pressed, so that the busy sign appears on that one while both are
  // disabled.
  const press = (rescan: boolean): void => {
    setRescanning(rescan)
    refresh({ rescan })
  }
  return (
    <header className="-mr-1.5 flex h-11 items-center gap-0.5">
      <h2 className="mr-auto truncate font-title">Repositories</h2>
      <Button
        variant="ghost"
        size="sm"
        title="Refresh status"
        icon={<RefreshCw />}
        busy={busy && !rescanning}
        disabled={busy}
        onClick={() => press(false)}
      >
        <Word>Refresh</Word>
      </Button>
      <Button
        variant="ghost"
        size="sm"
        title="Scan the project folder for git repos"
        icon={<FolderSearch />}
        busy={busy && rescanning}
        disabled={busy}
        onClick={() => press(true)}
      >
        <Word>Rescan</Word>
      </Button>
    </header>
  )
}

/** Beside a chosen repository a small window has room for the icon only. */
function Word({ children }: { readonly children: string }) {
  // Hidden from sight but still there for screen readers, so the button keeps its name.
  return <span className="@max-[270px]:sr-only">{children}</span>
}

/**
 * Shown for an empty list, which can also mean that all repositories are hidden. That is why the
 * text points to the settings besides offering a new scan.
 */
function NoRepositories({ project, onRescan }: { readonly project: Project; readonly onRescan: () => void }) {
  const depth = repoScanDepth(project.settings)
  // Chooses the closing hint: undefined gives the general advice about tasks, anything else a text
  // made from the value.
  const partOf = usePartOf(project.id)
  return (
    <EmptyState
      className="h-4/5"
      icon={<GitBranch />}
      action={
        <Button size="sm" icon={<FolderSearch />} onClick={onRescan}>
          Rescan
        </Button>
      }
    >
      No visible git repositories in <span className="machine wrap-anywhere">{project.path}</span> (searched {depth}{' '}
      {depth === 1 ? 'level' : 'levels'} deep; change the search depth or see hidden repos in Project settings →
      Repositories).{' '}
      {partOf === undefined
        ? 'Tasks can edit workspace files directly or create a new repository in a subfolder.'
        : tellPartOf(partOf)}
    </EmptyState>
  )
}

/** The new record changes what is shown, and the states are read again. */
function setHidden(projectId: string, repo: RepoStatus, hidden: boolean): void {
  // Runs once the change is saved. Hiding offers an undo, which calls `setHidden` again with
  // `false`; that call returns early here, so undoing shows no message of its own.
  const done = (project: Project): void => {
    showProject(project)
    if (!hidden) return
    toast(`Hid ${repo.name}`, {
      description: 'Show it again in Project settings → Repositories.',
      action: { label: 'Undo', onClick: () => setHidden(projectId, repo, false) },
    })
  }
  // The failure handler is the second argument of `then`, so it answers for the request alone and
  // not for an exception thrown in `done`.
  kivo.repos
    .setHidden(projectId, repo.path, hidden)
    .then(done, errorToast(`Could not ${hidden ? 'hide' : 'show'} repository`))
}
