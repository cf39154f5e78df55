/*
 * Gives phones the git operations of a project's repositories, from status and diff to push and
 * deploy. Each operation on a single repository has a check of its own that resolves the
 * repository and, where files are named, tests their paths. The work itself is done by the shared
 * repository operations. Results with command output go through capped, which limits what is sent
 * to the phone.
 */
import { relative, resolve, sep } from 'node:path'
import { getDeployCommand } from '../../../shared/repoSettings.ts'
import { cutFront } from '../../../shared/texts.ts'
import type { FileSelection, RepoActionResult, RepoStatus } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { getProject } from '../../db/projects.ts'
import { isNested } from '../../git/repos.ts'
import { assertRepoFile, discardFiles, repos, resolveRepo, statusAll } from '../../operations/repos.ts'
import { invalid } from '../errors.ts'
import { array, boolean, object, optional, string, type Validator } from '../validation.ts'
import { mutation, type Operations, path, project, query, repository } from './operation.ts'

const MAX_MESSAGE = 65_536

/**
 * An empty list is refused here, so the operations behind it get at least one file.
 */
const fileList: Validator<readonly string[]> = (value) => {
  const files = array(path, 1000)(value)
  return files.length > 0 ? files : invalid('Select at least one file.')
}
/**
 * Used for stage and unstage. Discard takes fileList instead, so that 'all' is not accepted there.
 */
const fileSelection: Validator<FileSelection> = (value) => (value === 'all' ? value : fileList(value))

type Repository = { readonly projectId: string; readonly repoPath: string }

export const repoOperations: Operations = {
  'repos.list': query(object(project), ({ projectId }) => listRepos(projectId)),
  'repos.status': query(
    object(repository),
    ({ projectId, repoPath }) => repos.status(projectId, repoPath),
    requireRepo,
  ),
  'repos.diff': query(
    object({
      ...repository,
      opts: optional(object({ file: optional(path), staged: optional(boolean), untracked: optional(boolean) })),
    }),
    ({ projectId, repoPath, opts }) => repos.diff(projectId, repoPath, opts),
    ({ projectId, repoPath, opts }) => assertRepoFile(projectId, repoPath, opts?.file),
  ),

  'repos.stage': mutation(
    object({ ...repository, files: fileSelection }),
    async ({ projectId, repoPath, files }) => {
      // A failure rejects here, so the fixed answer below is sent only after the files were
      // staged.
      await repos.stage(projectId, repoPath, files)
      return { ok: true, message: 'Staged.' }
    },
    requireRepoFiles,
  ),
  'repos.unstage': mutation(
    object({ ...repository, files: fileSelection }),
    async ({ projectId, repoPath, files }) => {
      await repos.unstage(projectId, repoPath, files)
      return { ok: true, message: 'Unstaged.' }
    },
    requireRepoFiles,
  ),
  'repos.commit': mutation(
    object({ ...repository, message: string(10_000, { notBlank: true }) }),
    ({ projectId, repoPath, message }) => capped(repos.commit(projectId, repoPath, message)),
    requireRepo,
  ),
  'repos.discard': mutation(
    object({ ...repository, files: fileList }),
    ({ projectId, repoPath, files }) => capped(discardFiles(projectId, repoPath, files)),
    requireRepoFiles,
  ),
  'repos.push': mutation(
    object(repository),
    ({ projectId, repoPath }) => capped(repos.push(projectId, repoPath)),
    requireRepo,
  ),
  'repos.deploy': mutation(
    object(repository),
    ({ projectId, repoPath }) => capped(repos.deploy(projectId, repoPath)),
    requireRepo,
  ),
}

/** Unlike for the window, the project folder is not searched for new ones. */
async function listRepos(projectId: string): Promise<readonly (RepoStatus & { readonly hasDeploy: boolean })[]> {
  // Each status gets a flag for the deploy command in place of the command itself; a command of
  // blanks counts as none.
  const found = await statusAll(projectId)
  const { deployCommands } = getProject(projectId).settings
  return found.map((repo) => ({ ...repo, hasDeploy: getDeployCommand(deployCommands, repo.path).trim() !== '' }))
}

/**
 * The result is dropped: the call is made only for the error it throws.
 */
function requireRepo({ projectId, repoPath }: Repository): void {
  resolveRepo(projectId, repoPath)
}

/** Only files of the repository itself: not the whole of it, not what kIVO keeps there, no repository inside it. */
function requireRepoFiles({ projectId, repoPath, files }: Repository & { readonly files: FileSelection }): void {
  const { abs, nested } = resolveRepo(projectId, repoPath)
  // 'all' names no path that could be checked one by one.
  if (files === 'all') return
  for (const file of files) {
    // Has to come first: the comparisons below expect a path inside the repository.
    assertRepoFile(projectId, repoPath, file)
    // Compares the resolved place, not the text that was sent: 'x/../.kivo/x' becomes '.kivo/x',
    // and '.' becomes ''. Joining with slashes gives the same form on Windows.
    const place = relative(abs, resolve(abs, file)).split(sep).join('/')
    // Lower case, because on a file system that ignores case .KIVO is the same folder.
    const isOwn = place.split('/')[0]?.toLowerCase() === '.kivo'
    // Catches folders above an inner repository: for lib/api, 'lib' is refused. The slash keeps
    // 'li' from matching.
    const holdsOther = nested.some((repo) => repo.startsWith(`${place}/`))
    if (place === '' || isOwn || isNested(place, nested) || holdsOther) {
      throw new ServiceError('forbidden', 'File path is not allowed.')
    }
  }
}

/** Push and deploy can print a lot; the end of it tells how it went. */
async function capped(action: Promise<RepoActionResult>): Promise<RepoActionResult> {
  // A rejected action passes through unchanged; only the message of a result is shortened.
  const result = await action
  const { message } = result
  if (message.length <= MAX_MESSAGE) return result
  // The notice is put in front after the cut, so the text sent can be longer than MAX_MESSAGE by
  // that line.
  return { ...result, message: `Earlier output truncated.\n${cutFront(message, MAX_MESSAGE)}` }
}
