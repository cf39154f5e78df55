import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { projectPath } from '../../base/paths.ts'
import { hideHooks, unattendedHooks } from '../hooks/folder.ts'
import { dropWorktree } from './remove.ts'
import {
  commonGitDir,
  git,
  GitError,
  hasBranch,
  hasCommits,
  headCommit,
  isRepositoryRoot,
  NO_HOOKS,
  resolveGitDir,
  TASK_PLACES,
} from '../run.ts'
import { checkedOutAt, rememberBase } from '../taskBase.ts'
import { assertWorktree, isTaskPlace, missingBranch, registration, validateWorktree } from './validate.ts'

interface TaskWorktree {
  readonly path: string
  /** Without "refs/heads/". */
  readonly branch: string
}

/** What a task has saved of its worktree. */
interface WorktreeBinding {
  readonly path?: string | null
  readonly branch?: string | null
}

/** Gives the task's worktree, made on its branch when it isn't there yet. That begins where the user was at `startedAt`. */
export async function createWorktree(
  repo: string,
  taskId: string,
  title: string,
  binding: WorktreeBinding = {},
  startedAt = Date.now(),
): Promise<TaskWorktree> {
  if (!(await isRepositoryRoot(repo))) {
    throw new GitError(
      `Prepare worktree failed in ${repo}: not a git repository root. Restore the task's repository binding and retry.`,
    )
  }
  if (!(await hasCommits(repo))) {
    throw new GitError(
      `Prepare worktree failed in ${repo}: repository has no commits yet. Make a first commit so tasks can branch from it: under Repos, “Stage all” and “Commit”, with at least one file.`,
    )
  }
  ensureExcluded(repo)
  const planned = plannedWorktree(repo, taskId, title)
  const path = binding.path || planned.path
  const branch = binding.branch || planned.branch
  const known = registration(repo, path)
  if (existsSync(path) && known?.lock !== 'half-made' && (known || binding.path || existsSync(join(path, '.git')))) {
    await assertWorktree(repo, path, branch)
    return { path, branch }
  }
  // What is there otherwise was written by something that outlived the removal of an earlier worktree.
  await dropWorktree(repo, path)
  const branchExists = await hasBranch(repo, branch)
  if (binding.branch && !branchExists) {
    throw new GitError(
      `Restore worktree ${path} failed in ${repo}: worktree directory is missing. ${missingBranch(branch)}`,
    )
  }
  if (!branchExists && branch.startsWith('kivo/') && (await hasBranch(repo, 'kivo'))) {
    throw new GitError(
      `Beside a branch "kivo" git can hold no branch "${branch}". Rename yours with \`git branch -m kivo my-kivo\` and start the task again.`,
    )
  }
  mkdirSync(dirname(path), { recursive: true })
  if (isTaskPlace(repo, path)) ignoreFromWithin(repo)
  const { onto, commit: start } = await checkedOutAt(repo, startedAt)
  const target = branchExists ? [path, branch] : ['-b', branch, path, start]
  try {
    await addWorktree(repo, path, target)
  } catch (error) {
    const [, elsewhere] = /is already (?:checked out|used by worktree) at '(.+)'/.exec((error as Error).message) ?? []
    if (elsewhere !== undefined) {
      throw new GitError(
        `The task’s branch ${branch} is checked out in ${elsewhere}. Check out another one there and start the task again.`,
      )
    }
    // A failing post-checkout hook fails the command too, although the worktree is whole.
    if (!(await validateWorktree(repo, path, branch)).ok) throw error
  }
  await hideHooks(repo, path)
  if (!branchExists) await rememberBase(repo, branch, start, onto)
  await assertWorktree(repo, path, branch)
  return { path, branch }
}

/** `target` is what "git worktree add" wants to know. */
export async function addWorktree(repo: string, path: string, target: readonly string[]): Promise<void> {
  const hooks = await unattendedHooks(repo)
  const add = [...hooks, 'worktree', 'add', '--quiet']
  const keys = join(commonGitDir(repo), CRYPT_FOLDER)
  if (!existsSync(keys)) {
    await git(repo, [...add, ...target])
    return
  }
  // Locked as git itself locks one that has no files yet.
  await git(repo, [...add, '--no-checkout', '--lock', '--reason', 'initializing', ...target])
  symlinkSync(keys, join(resolveGitDir(path), CRYPT_FOLDER))
  await git(path, [...NO_HOOKS, 'reset', '--quiet', '--hard'])
  await git(repo, ['worktree', 'unlock', path])
  const head = await headCommit(path)
  await git(path, [
    ...hooks,
    'hook',
    'run',
    '--ignore-missing',
    'post-checkout',
    '--',
    '0'.repeat(head.length),
    head,
    '1',
  ])
}

/** Where git-crypt keeps the keys of an unlocked repository. It looks for them in the git folder of each worktree. */
const CRYPT_FOLDER = 'git-crypt'

function plannedWorktree(repo: string, taskId: string, title: string): TaskWorktree {
  return {
    path: projectPath(repo, `${TASK_PLACES}/${taskId}`),
    branch: `kivo/${slugify(title)}-${taskId.slice(0, 5).toLowerCase()}`,
  }
}

/** As much as there is of a new worktree whose maker was killed before the task knew of it. */
export async function findUnnotedWorktree(repo: string, taskId: string, title: string): Promise<WorktreeBinding> {
  const { path, branch } = plannedWorktree(repo, taskId, title)
  return {
    path: registration(repo, path) ? path : null,
    branch: (await hasBranch(repo, branch)) ? branch : null,
  }
}

/** Keeps our folder out of git's sight without touching the user's own ignore file. */
function ensureExcluded(repo: string): void {
  if (!existsSync(join(repo, '.git'))) return
  const file = join(commonGitDir(repo), 'info/exclude')
  const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
  if (text.split('\n').some((line) => line.trim() === '.kivo/')) return
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, `${text === '' || text.endsWith('\n') ? '' : '\n'}.kivo/\n`, { flag: 'a' })
}

/**
 * An ignore file of the user's that names what git may see outweighs the repository's own list. One that lies deeper
 * outweighs both, and ignores itself too. Makes our folder for it, where other users of the checkout need a place as well.
 */
export function ignoreFromWithin(repo: string): void {
  const file = join(repo, dirname(TASK_PLACES), '.gitignore')
  mkdirSync(dirname(file), { recursive: true })
  if (!existsSync(file)) writeFileSync(file, '*\n')
}

/** The readable part of a branch name. */
export function slugify(text: string): string {
  const slug = text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9_\s-]/g, '')
    .trim()
    .replace(/[\s_]+/g, '-')
    .slice(0, 40)
    .replace(/-+$/, '')
  return slug || 'task'
}
