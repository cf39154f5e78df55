/*
 * Answers what the app asks about the Git repositories of a project and carries out changes to
 * them. The registered list lives in the project's settings: a scan of the folder fills it, and
 * resolveRepo turns one of its entries into a folder after checking that it belongs to the
 * project. Reading a state or a diff takes no lock. Staging, committing, pushing, deploying and
 * discarding go through repositoryOperation, which resolves the repository once to choose the lock
 * and once more after getting it. An approved action takes the same way, with its approval checked
 * under the lock.
 */
import { realpathSync } from 'node:fs'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { setImmediate as nextLoop } from 'node:timers/promises'
import { getDeployCommand } from '../../shared/repoSettings.ts'
import { repoScanDepth } from '../../shared/settings.ts'
import type {
  FileDiffRequest,
  FileSelection,
  Project,
  ProjectSettingsData,
  RepoActionResult,
  RepoStatus,
} from '../../shared/types.ts'
import { getProject, updateProject } from '../db/projects.ts'
import { emit } from '../events.ts'
import { assertProjectFolder, assertReadableFolder, canonicalPath, inside } from '../base/paths.ts'
import * as actions from '../git/repoActions.ts'
import { gitRefusal } from '../git/plantedSettings.ts'
import { readStatuses } from '../git/readStatuses.ts'
import { nestedRepos, repoStatus, scanRepos } from '../git/repos.ts'
import { commitApproved, unstageUncommitted } from '../git/approvedCommit.ts'
import { withHookCheck } from '../git/hooks/check.ts'
import { ServiceError } from '../base/errors.ts'
import { withRepositoryLock } from '../base/locks.ts'
import { authorizeOperation } from '../base/operationContext.ts'
import { inBackground } from '../base/processTurns.ts'

/**
 * Eight loops read side by side in statusAll, and each takes at most 25 repositories in one go.
 */
const READ_AT_ONCE = 8
const MAX_TOGETHER = 25

interface ResolvedRepo {
  /**
   * The project folder joined with repoPath. Links in it are not resolved, so compare checkouts by
   * canonicalPath instead.
   */
  readonly abs: string
  /** As registered: relative to the project folder. */
  readonly repoPath: string
  /** Registered repositories inside this one, relative to it. */
  readonly nested: readonly string[]
}

interface CommitAction {
  readonly kind: 'repo_commit'
  readonly repo: string
  readonly message: string
  readonly files: readonly string[]
}

/** A repository action that the user has approved in the chat. */
type RepoApprovalAction =
  | CommitAction
  | { readonly kind: 'repo_push'; readonly repo: string }
  | { readonly kind: 'repo_deploy'; readonly repo: string }

export const repos = {
  list: async (projectId: string): Promise<readonly RepoStatus[]> => {
    await registerRepos(projectId)
    return statusAll(projectId)
  },

  rescan: async (projectId: string): Promise<readonly RepoStatus[]> => {
    // Stores even an unchanged list, where registerRepos writes only when something differs.
    store(projectId, { repos: await scan(projectId) })
    return statusAll(projectId)
  },

  setHidden: (projectId: string, repoPath: string, hidden: boolean): Project => {
    const { settings } = getProject(projectId)
    // Only hiding asks for a registered path. Showing again works for one that has gone, so that
    // it can still leave the hidden list.
    if (hidden && !settings.repos?.includes(repoPath)) throw new Error('Unknown repository.')
    // The path is taken out first and then added again when hiding, so hiding twice leaves one
    // entry.
    const others = (settings.hiddenRepos ?? []).filter((path) => path !== repoPath)
    return store(projectId, { hiddenRepos: hidden ? [...others, repoPath].sort() : others })
  },

  setScanDepth: async (projectId: string, depth: number): Promise<Project> => {
    if (!Number.isInteger(depth) || depth < 1 || depth > 5) {
      throw new ServiceError('invalid_request', 'Search depth must be a whole number from 1 to 5.')
    }
    // The scan comes before anything is stored: if the folder can't be read, the old depth and the
    // old list both stay. Afterwards the two are written together, so that the list fits the depth
    // it was found with.
    const { path } = getProject(projectId)
    assertProjectFolder(path)
    await assertReadableFolder(path)
    const found = await scanRepos(path, depth)
    return store(projectId, { repoScanDepth: depth, repos: found })
  },

  status: async (projectId: string, repoPath: string): Promise<RepoStatus> => {
    const repo = resolveRepo(projectId, repoPath)
    return withDeployment(projectId, await repoStatus(repo.abs, repo.repoPath, repo.nested))
  },

  diff: async (projectId: string, repoPath: string, request: FileDiffRequest = {}): Promise<string> => {
    // A request without a file passes once the repository itself is accepted.
    assertRepoFile(projectId, repoPath, request.file)
    return actions.fileDiff(resolveRepo(projectId, repoPath).abs, request)
  },

  stage: async (projectId: string, repoPath: string, files: FileSelection): Promise<void> => {
    await repositoryOperation(projectId, repoPath, ({ abs, nested }) => actions.stage(abs, files, nested))
  },

  unstage: async (projectId: string, repoPath: string, files: FileSelection): Promise<void> => {
    await repositoryOperation(projectId, repoPath, ({ abs }) => actions.unstage(abs, files))
  },

  commit: (projectId: string, repoPath: string, message: string): Promise<RepoActionResult> => {
    return repositoryOperation(projectId, repoPath, ({ abs }) => actions.commit(abs, message))
  },

  push: (projectId: string, repoPath: string): Promise<RepoActionResult> => {
    return repositoryOperation(projectId, repoPath, ({ abs }) => actions.push(abs))
  },

  deploy: (projectId: string, repoPath: string): Promise<RepoActionResult> => {
    return repositoryOperation(projectId, repoPath, (repo) => deploy(projectId, repo))
  },
}

/** Takes the repositories into the project that are there now, and those out of it that are gone. */
export async function registerRepos(projectId: string): Promise<void> {
  const found = await scan(projectId)
  const { settings } = getProject(projectId)
  // The lengths are compared too because an empty list and a list holding one empty path both join
  // to an empty string. A project without a stored list differs from any result, so its first scan
  // is stored even when it finds nothing.
  if (settings.repos?.join('\0') !== found.join('\0') || settings.repos.length !== found.length) {
    store(projectId, { repos: found })
  }
}

/** For phones only: the window offers no discarding. */
export function discardFiles(projectId: string, repoPath: string, files: readonly string[]): Promise<RepoActionResult> {
  return repositoryOperation(projectId, repoPath, ({ abs, nested }) => actions.discard(abs, files, nested))
}

/** Checks that the approval still stands. Gives what git must find when it commits or pushes. */
type ValidateApproval = () => string | void | Promise<string | void>

export function executeRepoApproval(
  projectId: string,
  action: RepoApprovalAction,
  validate: ValidateApproval,
): Promise<RepoActionResult> {
  // What validate returns reaches the commit and the push as `approved`. A deployment doesn't use
  // it: there it matters only that validate hasn't thrown.
  return repositoryOperation(
    projectId,
    action.repo,
    async (repo, approved) => {
      switch (action.kind) {
        case 'repo_commit':
          return commitFiles(projectId, repo, action, approved)
        case 'repo_push':
          return withHookCheck(repo.abs, 'pre-push', approved, (env) => actions.push(repo.abs, env))
        case 'repo_deploy':
          return deploy(projectId, repo)
      }
    },
    validate,
  )
}

export function resolveRepo(projectId: string, repoPath: string): ResolvedRepo {
  const project = getProject(projectId)
  const abs = join(project.path, repoPath)
  const outside = (): never => {
    throw new ServiceError('forbidden', 'Repository is outside the project folder.')
  }
  // Joining would turn the absolute `/etc` into a folder below the project, so absolute paths are
  // refused by themselves. `../x` is caught by the comparison, as the joined path then leaves the
  // project.
  if (isAbsolute(repoPath) || !inside(project.path, abs)) outside()
  const registered = project.settings.repos ?? []
  // Paths must be spelled as they are registered: `./app` is unknown when the list has `app`.
  if (!registered.includes(repoPath)) throw new ServiceError('not_found', 'Unknown repository.')
  // The first check looked only at the text of the path. This one follows links, so a link in the
  // project that leads elsewhere is refused. It is left out when either place doesn't exist.
  const root = realPath(project.path)
  const real = realPath(abs)
  if (root !== null && real !== null && !inside(root, real)) outside()
  return { abs, repoPath, nested: nestedRepos(repoPath, registered) }
}

/** A diff against nothing follows links, so a file is refused unless its real place lies in the repository. */
export function assertRepoFile(projectId: string, repoPath: string, file?: string): void {
  const { abs } = resolveRepo(projectId, repoPath)
  if (file === undefined) return
  const outside = (): never => {
    throw new ServiceError('forbidden', 'File is outside the repository.')
  }
  const target = resolve(abs, file)
  // Git reads a leading colon in a path as the start of a pattern with special meaning, so such a
  // name would not stand for one file.
  if (isAbsolute(file) || file.startsWith(':') || !inside(abs, target)) outside()
  // Climbs from the file to the nearest place that exists, since a deleted file still has a diff.
  // For `a/b/new.txt` with no folder `b`, the file and `b` give null, and the real place of `a`
  // decides. The climb ends at the repository, which resolveRepo has checked already.
  for (let path = target; path !== abs && path !== dirname(path); path = dirname(path)) {
    const real = realPath(path)
    if (real === null) continue
    // Both sides are real paths. The repository may itself be reached through a link, and its
    // files would then seem to lie outside.
    if (!inside(realpathSync.native(abs), real)) outside()
    return
  }
}

/** Runs a change of a checkout alone, however the checkout is reached, and only while it is still the same one. */
async function repositoryOperation<T>(
  projectId: string,
  repoPath: string,
  run: (repo: ResolvedRepo, approved: string | undefined) => T | Promise<T>,
  validate?: ValidateApproval,
): Promise<T> {
  // The lock goes by the canonical path, so that two ways to one checkout wait for each other.
  const checkout = canonicalPath(resolveRepo(projectId, repoPath).abs)
  return withRepositoryLock(checkout, async () => {
    authorizeOperation()
    // Waiting for the lock may take long, and meanwhile the repository may have left the project
    // or its path may lead to another checkout. Everything learned before the wait is therefore
    // checked again.
    const repo = resolveRepo(projectId, repoPath)
    if (canonicalPath(repo.abs) !== checkout) throw new Error('Repository binding changed')
    const refusal = gitRefusal(checkout)
    if (refusal !== undefined) throw new Error(refusal)
    // Runs under the lock, so no other operation that takes this lock can change the checkout
    // between the approval check and the action. Authorization is asked again afterwards because
    // validate may have waited.
    const approved = (await validate?.()) ?? undefined
    authorizeOperation()
    return run(repo, approved)
  })
}

/** A window that shows the repositories asks all the time: neither the user's next step nor an agent waits for many. */
export async function statusAll(projectId: string): Promise<readonly RepoStatus[]> {
  const { repos: registered = [], hiddenRepos = [] } = getProject(projectId).settings
  const shown = registered.filter((path) => !hiddenRepos.includes(path))
  // With 20 repositories each loop takes 3 at a time; with 300 it would be 38, so the cap of 25
  // holds. With none the step is 0, but then the loops end before using it.
  const together = Math.min(Math.ceil(shown.length / READ_AT_ONCE), MAX_TOGETHER)
  const states: RepoStatus[] = []
  let next = 0
  const readOn = async (): Promise<void> => {
    while (next < shown.length) {
      // No await stands between reading and moving `next`, so two loops never take the same batch.
      const start = next
      next += together
      // Finding out where they lie takes a while too.
      await nextLoop()
      // Read anew after the pause: resolveRepo throws for a repository that has been unregistered,
      // and one of them would fail the whole list.
      const known = getProject(projectId).settings.repos ?? []
      const some = shown
        .slice(start, start + together)
        .filter((path) => known.includes(path))
        .map((path) => resolveRepo(projectId, path))
      const answers = await readStatuses(some.map(({ abs }) => abs))
      for (const [at, { abs, repoPath, nested }] of some.entries()) {
        // Keeps the order of `shown`, whichever loop finishes first. If the second of three in a
        // batch is gone, the other two fill the first two places and the third stays an empty
        // slot, which flatMap skips at the end.
        states[start + at] = withDeployment(projectId, await repoStatus(abs, repoPath, nested, answers[at]))
      }
    }
  }
  await inBackground(() => Promise.all(Array.from({ length: READ_AT_ONCE }, readOn)))
  // Without those that have left the project meanwhile.
  return states.flatMap((state) => state)
}

function withDeployment(projectId: string, status: RepoStatus): RepoStatus {
  return actions.isDeploying(projectId, status.path) ? { ...status, deploying: true } : status
}

/** Scans again when the depth has been changed meanwhile: the older list must not replace the newer one. */
async function scan(projectId: string): Promise<readonly string[]> {
  const { path, settings } = getProject(projectId)
  const depth = repoScanDepth(settings)
  // Both checks come before the scan. When one throws, nothing is stored and the registered
  // repositories stay.
  assertProjectFolder(path)
  await assertReadableFolder(path)
  const found = await scanRepos(path, depth)
  return repoScanDepth(getProject(projectId).settings) === depth ? found : scan(projectId)
}

/** Lays fields over the settings as they are stored now: a scan takes time, and settings may have changed meanwhile. */
function store(
  projectId: string,
  fields: Pick<ProjectSettingsData, 'repos' | 'hiddenRepos' | 'repoScanDepth'>,
): Project {
  // Reading and writing follow each other without an await, so no other change can slip in between
  // and be lost.
  return updateProject(projectId, { settings: { ...getProject(projectId).settings, ...fields } })
}

function deploy(projectId: string, { abs, repoPath }: ResolvedRepo): Promise<RepoActionResult> {
  // The command is looked up when the deployment starts, after any wait for the lock, so the
  // settings of that moment count.
  const command = getDeployCommand(getProject(projectId).settings.deployCommands, repoPath)
  return actions.deploy(projectId, repoPath, abs, command, (data) => emit.deployOutput(projectId, repoPath, data))
}

function commitFiles(
  projectId: string,
  { abs, repoPath }: ResolvedRepo,
  { message, files }: CommitAction,
  approved: string | undefined,
): Promise<RepoActionResult> {
  // Every file is checked before the commit begins: a single refused one stops it with nothing
  // done.
  for (const file of files) assertRepoFile(projectId, repoPath, file)
  return commitApproved(abs, message, files, approved)
}

/** After a crash in the middle of an approved commit. */
export async function settleCommit(projectId: string, { repo, files }: CommitAction): Promise<void> {
  // A failure, such as a repository that is no longer registered, is only logged and does not
  // reach the caller.
  try {
    await unstageUncommitted(resolveRepo(projectId, repo).abs, files)
  } catch (error) {
    console.warn('What was staged for an interrupted commit could not be taken back', error)
  }
}

/** Null for what does not exist. */
function realPath(path: string): string | null {
  try {
    return realpathSync.native(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    // ENOTDIR means that a part in the middle of the path is a file. Other errors are thrown on,
    // since null makes the callers skip a check.
    if (code === 'ENOENT' || code === 'ENOTDIR') return null
    throw error
  }
}
