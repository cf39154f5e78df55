import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { canonicalPath } from '../../base/paths.ts'
import {
  checkedOutBranch,
  commonGitDir,
  GitError,
  hasBranch,
  isRepositoryRoot,
  linkedGitDir,
  TASK_PLACES,
} from '../run.ts'

type WorktreeFault = 'repo-missing' | 'missing' | 'not-a-worktree' | 'foreign-repo' | 'branch-mismatch'

type WorktreeValidation =
  | { readonly ok: true; readonly path: string; readonly branch: string }
  | { readonly ok: false; readonly reason: WorktreeFault; readonly path: string; readonly message: string }

/** By the user, or by "git worktree add" until all files are there. */
type GitLock = 'none' | 'user' | 'half-made'

interface Registration {
  /** Holds what git knows of the worktree. */
  readonly folder: string
  readonly lock: GitLock
}

/**
 * Whether the folder is a linked worktree of the repository, on the given branch or else on any.
 * Runs before everything that is done for a task, so it reads git's files and starts no process.
 */
export async function validateWorktree(
  repo: string,
  path: string,
  branch?: string | null,
): Promise<WorktreeValidation> {
  const invalid = (reason: WorktreeFault, detail: string): WorktreeValidation => ({
    ok: false,
    reason,
    path,
    message: detail,
  })
  const expected = (await isRepositoryRoot(repo)) ? unlessMissing(() => commonGitDir(repo)) : undefined
  if (!expected) return invalid('repo-missing', `The repository is missing: ${repo} is not a git repository root.`)
  if (!existsSync(path)) return invalid('missing', 'Worktree directory is missing.')
  const found = unlessMissing(() => commonGitDir(path, linkedGitDir(path)))
  if (!found) return invalid('not-a-worktree', 'Path is not a git worktree root.')
  if (found !== expected) {
    return invalid('foreign-repo', `Worktree is registered to ${found}, expected ${expected}.`)
  }
  if (!registration(repo, path) || realpathSync.native(path) === realpathSync.native(repo)) {
    return invalid('not-a-worktree', 'Path is not a registered linked worktree of this repository.')
  }
  const current = await checkedOutBranch(path)
  if (current === 'HEAD' || (branch && current !== branch)) {
    return invalid('branch-mismatch', `Branch is ${current}, expected ${branch || 'a task branch'}.`)
  }
  return { ok: true, path, branch: current }
}

/** A folder without readable git metadata is no checkout. */
export function unlessMissing(find: () => string): string | undefined {
  try {
    return find()
  } catch {
    return undefined
  }
}

export async function assertWorktree(repo: string, path: string, branch?: string | null): Promise<void> {
  const result = await validateWorktree(repo, path, branch)
  if (result.ok) return
  if (result.reason === 'missing' && branch && !(await hasBranch(repo, branch))) {
    throw new GitError(`${result.message} ${missingBranch(branch)}`)
  }
  const step =
    result.reason === 'repo-missing'
      ? 'Put the repository back in its place and try again.'
      : 'Start the task again to repair its worktree, or discard its changes.'
  throw new GitError(`${result.message} ${step} Files and history were kept.`)
}

/** Nothing can be repaired then. */
export function missingBranch(branch: string): string {
  return `Its saved branch ${branch} is missing as well, as in an older copy of the project folder. Choose "Discard worktree and changes", then run the task again.`
}

/** With this lock, "git worktree remove --force" leaves a worktree alone. */
export const AT_WORK = 'A task of kIVO is at work here'

/** What git knows of the linked worktree at a path, also when the folder is gone. */
export function registration(repo: string, path: string): Registration | undefined {
  const notes = join(commonGitDir(repo), 'worktrees')
  if (!existsSync(notes)) return undefined
  const place = canonicalPath(path)
  for (const name of readdirSync(notes)) {
    const folder = join(notes, name)
    const entry = readNote(folder, 'gitdir')
    if (!entry || !samePlace(dirname(resolve(folder, entry)), place)) continue
    const lock = readNote(folder, 'locked')
    return {
      folder,
      lock: lock === undefined || lock === AT_WORK ? 'none' : lock === 'initializing' ? 'half-made' : 'user',
    }
  }
  return undefined
}

function readNote(folder: string, name: string): string | undefined {
  try {
    return readFileSync(join(folder, name), 'utf8').replace(/\n$/, '')
  } catch (error) {
    // Other tasks' worktrees may be removed meanwhile.
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

/** Whether the folder is one that tasks of the repository are given. Nobody else keeps anything there. */
export function isTaskPlace(repo: string, worktree: string): boolean {
  return canonicalPath(dirname(resolve(worktree))) === join(canonicalPath(repo), TASK_PLACES)
}

/** In a text such as a hook's. */
export const IN_TASK_PLACE = new RegExp(`/${TASK_PLACES.replace('.', '\\.')}/[^/\\s"']+`, 'g')

/** Whether a text leads to the worktree, or to one that is gone: a task has more than one, and each goes before the user's files do. */
export function namesPlace(worktree: string, text: string): boolean {
  const names = Array.from(text.matchAll(IN_TASK_PLACE), ([path]) => basename(path))
  const isGone = (place: string): boolean => text.includes(place) && !existsSync(place)
  return names.some((name) => name === basename(worktree) || isGone(join(dirname(worktree), name)))
}

function samePlace(registered: string, real: string): boolean {
  return registered === real || unlessMissing(() => canonicalPath(registered)) === real
}
