import { AsyncLocalStorage } from 'node:async_hooks'
import { randomBytes } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { lstat, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { withLock } from '../base/locks.ts'
import { type PendingChanges, pendingChanges, scanForMarkers } from './conflicts.ts'
import { refreshedIndex, withIndexCopy } from './indexCopy.ts'
import { canonicalPath, projectPath } from '../base/paths.ts'
import {
  checkedOutBranch,
  commitArgs,
  commonGitDir,
  git,
  GitError,
  hasBranch,
  hasCommits,
  headCommit,
  isMerging,
  isRepositoryRoot,
  NO_HOOKS,
  READ_ONLY_ENV,
  readGit,
  readSetting,
  resolveGitDir,
  splitNul,
  UNSIGNED,
} from './run.ts'
import { stageAll } from './sparse.ts'
import { subjectLine } from './subjectLine.ts'
import { rememberBase } from './taskBase.ts'

/** A merge that can't be committed because files still hold conflict markers. */
export class ConflictMarkersError extends GitError {
  readonly files: readonly string[]

  constructor(files: readonly string[]) {
    super(
      `Refusing to commit the merge: conflict markers remain in ${files.join(', ')}. Resolve them in the task worktree first.`,
    )
    this.name = 'ConflictMarkersError'
    this.files = files
  }
}

export interface TaskWorktree {
  readonly path: string
  /** Without "refs/heads/". */
  readonly branch: string
}

/** What a task has saved of its worktree. */
export interface WorktreeBinding {
  readonly path?: string | null
  readonly branch?: string | null
}

export type WorktreeFault = 'repo-missing' | 'missing' | 'not-a-worktree' | 'foreign-repo' | 'branch-mismatch'

export type WorktreeValidation =
  | { readonly ok: true; readonly path: string; readonly branch: string }
  | { readonly ok: false; readonly reason: WorktreeFault; readonly path: string; readonly message: string }

const TASK_PLACES = '.kivo/worktrees'

// The lock

interface Hold {
  readonly key: string
  readonly outer: Hold | undefined
  /** Work that was started and never awaited outlives its hold. */
  released: boolean
}

const holds = new AsyncLocalStorage<Hold>()

/** Runs `fn` alone in the worktree. Whoever holds the lock may take it again; no agent runs inside it. */
export async function withWorktreeLock<T>(worktree: string, fn: () => T | Promise<T>): Promise<T> {
  const key = lockKey(worktree)
  if (holdsLock(key)) return fn()
  return withLock(`worktree:${key}`, async () => {
    const hold: Hold = { key, outer: holds.getStore(), released: false }
    try {
      return await holds.run(hold, async () => fn())
    } finally {
      hold.released = true
    }
  })
}

export function holdsWorktreeLock(worktree: string): boolean {
  return holdsLock(lockKey(worktree))
}

function holdsLock(key: string): boolean {
  for (let hold = holds.getStore(); hold; hold = hold.outer) if (hold.key === key && !hold.released) return true
  return false
}

function lockKey(worktree: string): string {
  try {
    return resolveGitDir(worktree)
  } catch {
    return canonicalPath(worktree)
  }
}

// Validation

/** By the user, or by "git worktree add" until all files are there. */
type GitLock = 'none' | 'user' | 'half-made'

export interface Registration {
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
  const found = unlessMissing(() => commonGitDir(path))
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
function unlessMissing(find: () => string): string | undefined {
  try {
    return find()
  } catch {
    return undefined
  }
}

export async function assertWorktree(repo: string, path: string, branch?: string | null): Promise<void> {
  const result = await validateWorktree(repo, path, branch)
  if (result.ok) return
  const step =
    result.reason === 'repo-missing'
      ? 'Put the repository back in its place and try again.'
      : 'Start the task again to repair its worktree, or discard its changes.'
  throw new GitError(`${result.message} ${step} Files and history were kept.`)
}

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
    return { folder, lock: lock === undefined ? 'none' : lock === 'initializing' ? 'half-made' : 'user' }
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

function samePlace(registered: string, real: string): boolean {
  return registered === real || unlessMissing(() => canonicalPath(registered)) === real
}

// Creation

/** Gives the task's worktree, made on its branch when it isn't there yet. */
export async function createWorktree(
  repo: string,
  taskId: string,
  title: string,
  binding: WorktreeBinding = {},
): Promise<TaskWorktree> {
  if (!(await isRepositoryRoot(repo))) {
    throw new GitError(
      `Prepare worktree failed in ${repo}: not a git repository root. Restore the task's repository binding and retry.`,
    )
  }
  if (!(await hasCommits(repo))) {
    throw new GitError(
      `Prepare worktree failed in ${repo}: repository has no commits yet. Make a first commit so tasks can branch from it.`,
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
      `Restore worktree ${path} failed in ${repo}: saved branch ${branch} is missing. Restore the branch or select the correct repository; history was kept.`,
    )
  }
  if (!branchExists && branch.startsWith('kivo/') && (await hasBranch(repo, 'kivo'))) {
    throw new GitError(
      `Prepare worktree failed in ${repo}: beside a branch "kivo" git can hold no branch "${branch}". Rename yours with \`git branch -m kivo my-kivo\` and start the task again.`,
    )
  }
  mkdirSync(dirname(path), { recursive: true })
  if (isTaskPlace(repo, path)) ignoreFromWithin(repo)
  const start = await headCommit(repo)
  const target = branchExists ? [path, branch] : ['-b', branch, path, start]
  try {
    await git(repo, [...(await hooksOfMain(repo)), 'worktree', 'add', ...target])
  } catch (error) {
    // A failing post-checkout hook fails the command too, although the worktree is whole.
    if (!(await validateWorktree(repo, path, branch)).ok) throw error
  }
  if (!branchExists) await rememberBase(repo, branch, start)
  await assertWorktree(repo, path, branch)
  return { path, branch }
}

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

/**
 * Arguments that make git run the main checkout's hooks. With a relative hooks path it would take them from the
 * worktree, where an agent may have written them.
 */
export async function hooksOfMain(repo: string): Promise<readonly string[]> {
  return ['-c', `core.hooksPath=${await hooksFolder(repo)}`]
}

export async function hooksFolder(repo: string): Promise<string> {
  return resolve(repo, (await readSetting(repo, ['rev-parse', '--git-path', 'hooks'])).replace(/\n$/, ''))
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
 * outweighs both, and ignores itself too.
 */
export function ignoreFromWithin(repo: string): void {
  const file = join(repo, dirname(TASK_PLACES), '.gitignore')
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

// Work

const LOCK_PATIENCE_MS = 2000

/** Waits for an index that another git command is using. One that was killed leaves it locked for good. */
export async function assertUnlocked(worktree: string): Promise<void> {
  const lock = unlessMissing(() => join(resolveGitDir(worktree), 'index.lock'))
  const deadline = performance.now() + LOCK_PATIENCE_MS
  while (lock && existsSync(lock)) {
    if (performance.now() > deadline) {
      throw new GitError(
        `index.lock is in the way, left by a git command that was broken off. Delete it and start the task again: ${lock}`,
      )
    }
    await sleep(100)
  }
}

/**
 * Commits everything in the worktree and tells whether there was anything. Concludes a merge in progress.
 * `seen` are changes that the caller has just found.
 */
export function commitAll(worktree: string, message: string, seen?: PendingChanges): Promise<boolean> {
  return withWorktreeLock(worktree, async () => {
    await assertUnlocked(worktree)
    const merging = isMerging(worktree)
    // That there were none a moment ago doesn't tell that there are none now.
    const pending = seen && seen.paths.length > 0 && !merging ? seen : await pendingChanges(worktree)
    if (merging) {
      const marked = await scanForMarkers(worktree, [...pending.unmerged, ...pending.paths])
      if (marked.length > 0) throw new ConflictMarkersError(marked)
    } else if (pending.paths.length === 0) return false
    refuseEmbedded(worktree, pending.untracked)
    const [, committer] = await Promise.all([stageAll(worktree), commitArgs(worktree)])
    // What was staged and then undone in the files comes to nothing. Git would say so after a look into submodules.
    if (!merging && (await readGit(worktree, ['diff', '--cached', '--name-only'])) === '') return false
    await git(worktree, [...committer, ...NO_HOOKS, ...UNSIGNED, 'commit', '--no-verify', '-m', subjectLine(message)])
    return true
  })
}

/** Of a repository inside the worktree a commit records only a link, and its files would go with the worktree. */
async function refuseEmbeddedRepositories(worktree: string): Promise<void> {
  refuseEmbedded(worktree, splitNul(await readGit(worktree, ['ls-files', '-o', '-z', '--exclude-standard'])))
}

function refuseEmbedded(worktree: string, untracked: readonly string[]): void {
  // Git lists files, and folders only where another repository begins.
  const embedded = untracked.filter((path) => path.endsWith('/'))
  if (embedded.length === 0) return
  throw new GitError(
    `Commit in ${worktree} refused: ${embedded.join(', ')} is a git repository of its own, so its files would be lost. Remove its .git folder or move it out of the worktree.`,
  )
}

/** Stages everything in the worktree into a copy of its index and gives `fn` the environment to read that copy. */
export async function withTempIndex<T>(
  worktree: string,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
): Promise<T> {
  return withIndexCopy(
    worktree,
    async (env) => {
      await stageAll(worktree, { env }).catch(async (error: unknown) => {
        await refuseEmbeddedRepositories(worktree)
        throw error
      })
      return fn({ ...env, ...READ_ONLY_ENV })
    },
    await refreshedIndex(worktree),
  )
}

// Removal

export const REMOVED = '.removed-'

/**
 * Removes the task's worktree with all that is in it, and its branch when asked. In the task's own place that is whatever
 * its agents have made of it; anywhere else only the worktree that the task knows.
 */
export async function removeWorktree(
  repo: string,
  worktree: string | null | undefined,
  branch: string | null | undefined,
  deleteBranch: boolean,
): Promise<void> {
  if (!(await isRepositoryRoot(repo))) {
    throw new GitError(
      `Remove worktree ${worktree} failed in ${repo}: repository root is missing. Files and history were kept.`,
    )
  }
  if (worktree && existsSync(worktree)) {
    await withWorktreeLock(worktree, async () => {
      if (!isTaskPlace(repo, worktree)) await assertWorktree(repo, worktree, branch)
      await dropWorktree(repo, worktree)
    })
  } else if (worktree) await dropWorktree(repo, worktree)
  // The branch may be gone already.
  if (deleteBranch && branch) await git(repo, ['branch', '-D', '--', branch]).catch(() => undefined)
}

/**
 * Moves the folder away in one step before git forgets it. Git would delete file by file: whatever still writes there
 * makes that fail halfway, and leaves a folder that is neither a worktree nor gone. A program that writes by full names
 * makes the folder anew at once, and "git worktree remove" refuses that one, so git's own note is deleted here.
 * Only this one entry: "git worktree prune" would also forget the user's worktrees on disks that are not mounted.
 */
export async function dropWorktree(repo: string, worktree: string): Promise<void> {
  const known = registration(repo, worktree)
  if (known?.lock === 'user') {
    throw new GitError(`Remove worktree ${worktree} failed in ${repo}: it was locked with "git worktree lock".`)
  }
  const parent = dirname(worktree)
  const moveAway = async (): Promise<boolean> => {
    if (!lstatSync(worktree, { throwIfNoEntry: false })) return false
    await rename(worktree, join(parent, `${REMOVED}${basename(worktree)}-${randomBytes(4).toString('hex')}`))
    return true
  }
  await moveAway()
  if (known) await rm(known.folder, { recursive: true, force: true, maxRetries: 3 })
  await clearRemoved(parent)
  if (await moveAway()) await clearRemoved(parent)
}

/** Deletes the folders moved away, also those that an earlier removal could not finish. Links are not followed. */
async function clearRemoved(parent: string): Promise<void> {
  const options = { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }
  const folders = await readdir(parent).catch(() => [])
  for (const folder of folders.filter((name) => name.startsWith(REMOVED))) {
    try {
      const isFolder = (await lstat(join(parent, folder))).isDirectory()
      const names = isFolder ? await readdir(join(parent, folder)) : []
      // Its ".git" goes last: without it, an agent that still stops there would commit to the main checkout.
      for (const name of names.filter((name) => name !== '.git')) await rm(join(parent, folder, name), options)
      await rm(join(parent, folder), options)
    } catch (error) {
      console.warn('A removed worktree could not be deleted yet', error)
    }
  }
}
