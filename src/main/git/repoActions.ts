import type { FileDiffRequest, FileSelection, RepoActionResult } from '../../shared/types.ts'
import { runShell } from '../commands/shell.ts'
import { look } from './checkoutFiles.ts'
import { discardChanges } from './discard.ts'
import { unmergedFiles } from './conflicts.ts'
import { withIndexCopy } from './indexCopy.ts'
import { nameSome } from './landing/prepare.ts'
import { undecidedConflicts, waysToResolve } from './openConflicts.ts'
import { isNested, repoStatus } from './repos.ts'
import {
  failureText,
  git,
  GitError,
  type GitOptions,
  gitWithoutHooks,
  hasCommits,
  isMerging,
  isRepositoryRoot,
  NOT_IN_SUBMODULES,
  PATHS_FROM_INPUT,
  PLAIN_PATCH,
  readGit,
  runGit,
  splitNul,
} from './run.ts'
import { commitArgs, ignoreHidden } from './settings.ts'
import { sparseArgs, stageLinks } from './sparse.ts'
import { exclude, linksIn } from './submodules.ts'

// What the user does in a repository by hand. Nothing here reaches into repositories registered inside it.

const MAX_PUSH_OUTPUT = 16 * 1024 * 1024

/** "all" leaves out files with open conflicts, and names them: who stages one by itself has decided what becomes of it. */
export async function stage(folder: string, files: FileSelection, nested: readonly string[] = []): Promise<void> {
  await assertRoot(folder)
  if (files.length === 0) return
  const links = await linksIn(folder, {})
  const undecided = files === 'all' ? (await undecidedConflicts(folder)).map(({ path }) => path) : []
  const chosen = links.filter((path) =>
    files === 'all' ? !isNested(path, nested) && !undecided.includes(path) : files.includes(path),
  )
  if (files === 'all') {
    // Git fails on being told to leave out what it ignores anyway.
    const hidden = await ignoreHidden(folder)
    const ignored = await ignoredPaths(folder, nested, hidden)
    const others = [...new Set([...nested.filter((path) => !ignored.includes(path)), ...links, ...undecided])]
    await git(folder, [...hidden, 'add', ...sparseArgs(folder), '-A', '--', '.', ...others.map(exclude)])
  } else if (chosen.length < files.length) {
    await git(folder, ['--literal-pathspecs', 'add', ...sparseArgs(folder), '-A', ...PATHS_FROM_INPUT], {
      input: files.filter((path) => !chosen.includes(path)).join('\0'),
    })
  }
  await stageLinks(folder, chosen)
  if (undecided.length === 0) return
  throw new GitError(`Conflicts are open in ${nameSome(undecided)}. All else is staged. ${waysToResolve(folder)}`)
}

export async function unstage(folder: string, files: FileSelection): Promise<void> {
  await assertRoot(folder)
  if (files.length === 0) return
  // Half a rename would stay staged as a deletion.
  const paths = files === 'all' ? ['.'] : [...files, ...(await renamedFrom(folder, files))]
  const command = (await hasCommits(folder))
    ? ['restore', '--staged']
    : ['rm', ...sparseArgs(folder), '--cached', '-r', '-f', '-q', '--ignore-unmatch']
  await git(folder, ['--literal-pathspecs', ...command, ...PATHS_FROM_INPUT], { input: paths.join('\0') })
}

/** Takes paths back to the last commit, or refuses as a whole when that would lose anything else. */
export async function discard(
  folder: string,
  paths: readonly string[],
  nested: readonly string[] = [],
): Promise<RepoActionResult> {
  await assertRoot(folder)
  try {
    return await discardChanges(folder, paths, nested)
  } catch (error) {
    return { ok: false, message: (error as Error).message }
  }
}

/** The caller has made sure that the file lies in the repository: a diff against nothing follows links. */
export async function fileDiff(folder: string, { file, staged, untracked }: FileDiffRequest): Promise<string> {
  await assertRoot(folder)
  if (!untracked || file === undefined) {
    // Without its old name a renamed file looks wholly new.
    const names = file === undefined ? [] : ['--', file, ...(staged ? await renamedFrom(folder, [file]) : [])]
    const scope = [...(staged ? ['--cached', '--find-renames'] : []), ...names]
    return readGit(folder, ['--literal-pathspecs', 'diff', ...PLAIN_PATCH, NOT_IN_SUBMODULES, ...scope])
  }
  if (look(folder, file)?.isSymbolicLink()) return linkDiff(folder, file)
  try {
    return await readGit(folder, ['diff', '--no-index', ...PLAIN_PATCH, '--', '/dev/null', file])
  } catch (error) {
    // Git ends with status 1 whenever there is a difference.
    if (error instanceof GitError && error.stdout !== '') return error.stdout
    throw error
  }
}

/** Of a new link. Compared with nothing, one that leads to a folder is taken for that folder. */
function linkDiff(folder: string, file: string): Promise<string> {
  return withIndexCopy(folder, async (env) => {
    const announce = ['--literal-pathspecs', 'add', ...sparseArgs(folder), '--intent-to-add', '--', file]
    await gitWithoutHooks(folder, announce, { env })
    return gitWithoutHooks(folder, ['--literal-pathspecs', 'diff', ...PLAIN_PATCH, '--', file], { env })
  })
}

interface CommitOptions extends Pick<GitOptions, 'env'> {
  /** Staged files; absent: all of them. */
  readonly only?: readonly string[]
}

export async function commit(
  folder: string,
  message: string,
  { env = {}, only }: CommitOptions = {},
): Promise<RepoActionResult> {
  await assertRoot(folder)
  if (message.trim() === '') return { ok: false, message: 'Commit message is empty.' }
  const unmerged = await unmergedFiles(folder)
  if (unmerged.length > 0) {
    const message = `Conflicts are open in ${nameSome(unmerged)}. ${waysToResolve(folder)}`
    return { ok: false, message }
  }
  const staged = only?.join() ?? (await readGit(folder, ['diff', '--cached', '--name-only']))
  // A merge is worth its commit also when it brings no difference.
  if (staged.trim() === '' && !isMerging(folder)) return { ok: false, message: 'Nothing is staged.' }
  try {
    // A command line has no room for long messages, and git keeps no NUL in any.
    const input = message.replaceAll('\0', '')
    // "--literal-pathspecs" would hold for the git commands of hooks as well.
    const scope = only ? ['--only', '--', ...only.map((path) => `:(literal)${path}`)] : []
    // Lines may begin with "#".
    const args = [...(await commitArgs(folder)), 'commit', '--cleanup=whitespace', '-F', '-', ...scope]
    const output = await git(folder, args, { env, input })
    return { ok: true, message: output.split('\n')[0] ?? '' }
  } catch (error) {
    // The error's own message begins with the whole command, and so with everything that the user wrote.
    const printed = error instanceof GitError ? `${error.stdout}\n${error.stderr}`.trim() : ''
    return { ok: false, message: printed || failureText(error) }
  }
}

interface PushDestination {
  /** A name or, of a pull request from a fork, often its address. */
  readonly remote: string
  /** What "push" has to be told: nothing where git knows the branch's place on a server. */
  readonly args: readonly string[]
}

/** By the user's settings: a branch can have its place on a server without a copy here that git would compare it with. */
export async function pushDestination(folder: string, branch: string): Promise<PushDestination> {
  const setting = async (key: string): Promise<string> =>
    (await readGit(folder, ['config', '--get', key]).catch(() => '')).trim()
  // Git asks these in the same order.
  const remote =
    (await setting(`branch.${branch}.pushRemote`)) ||
    (await setting('remote.pushDefault')) ||
    (await setting(`branch.${branch}.remote`)) ||
    'origin'
  const hasPlace = (await setting(`branch.${branch}.merge`)) !== ''
  // A tag may have the same name.
  return { remote, args: hasPlace ? [] : ['-u', remote, `refs/heads/${branch}`] }
}

export async function push(folder: string, env: GitOptions['env'] = {}): Promise<RepoActionResult> {
  const status = await repoStatus(folder)
  if (status.error !== undefined) return { ok: false, message: status.error }
  if (!status.hasCommits) return { ok: false, message: 'Nothing to push: no commits yet.' }
  if (status.branch === null) return { ok: false, message: 'Detached HEAD: check out a branch before pushing.' }
  const { remote, args } = await pushDestination(folder, status.branch)
  if (remote === 'origin' && !status.hasOrigin) {
    return {
      ok: false,
      message: 'No "origin" remote configured. Add one with `git remote add origin <url>`.',
    }
  }
  const { ok, stdout, stderr, failure } = await runGit(folder, ['push', ...args], { env, maxOutput: MAX_PUSH_OUTPUT })
  return { ok, message: (stdout + stderr).trim() || (ok ? 'Pushed.' : failure) }
}

const deployments = new Set<string>()
const deployment = (projectId: string, repoPath: string): string => `${projectId}\0${repoPath}`

export function isDeploying(projectId: string, repoPath: string): boolean {
  return deployments.has(deployment(projectId, repoPath))
}

/** Runs the user's own command in the repository, for as long as it takes. */
export async function deploy(
  projectId: string,
  repoPath: string,
  folder: string,
  command: string,
  onOutput: (text: string) => void,
): Promise<RepoActionResult> {
  if (command.trim() === '') return { ok: false, message: 'No deploy command configured.' }
  const key = deployment(projectId, repoPath)
  if (deployments.has(key)) return { ok: false, message: 'Deployment is already running for this repository.' }
  deployments.add(key)
  try {
    if (!(await isRepositoryRoot(folder))) {
      return { ok: false, message: 'Repository is unavailable or no longer a git repository.' }
    }
    const { ok, output } = await runShell(folder, command, 0, onOutput)
    return { ok, message: output || 'Deployment completed.' }
  } catch (error) {
    return { ok: false, message: (error as Error).message }
  } finally {
    deployments.delete(key)
  }
}

async function assertRoot(folder: string): Promise<void> {
  if (await isRepositoryRoot(folder)) return
  throw new GitError(`Git operation refused in ${folder}: not a git repository root.`)
}

/** The old names of those of the files that are staged as renamed. */
async function renamedFrom(folder: string, files: readonly string[]): Promise<readonly string[]> {
  const renames = ['diff', '--cached', '--find-renames', '--diff-filter=R', '--name-status', '-z']
  const pieces = splitNul(await readGit(folder, renames))
  // "R100", the old name, the new one.
  return pieces.filter((_, index) => index % 3 === 1 && files.includes(pieces[index + 1] ?? ''))
}

async function ignoredPaths(
  folder: string,
  paths: readonly string[],
  hidden: readonly string[],
): Promise<readonly string[]> {
  if (paths.length === 0) return []
  const { stdout } = await runGit(folder, [...hidden, 'check-ignore', '-z', '--stdin'], { input: paths.join('\0') })
  return splitNul(stdout)
}
