import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type PendingChanges, pendingChanges } from './conflicts.ts'
import { newDataLinks } from './dataLinks.ts'
import { OWN_FILES } from './ownFiles.ts'
import { refreshIndex, withIndexCopy } from './indexCopy.ts'
import { operationInProgress } from './mainCheckout.ts'
import { openConflicts } from './openConflicts.ts'
import {
  commonGitDir,
  git,
  GitError,
  gitWithoutHooks,
  headCommit,
  isMerging,
  NO_HOOKS,
  READ_ONLY_ENV,
  readGit,
  resolveGitDir,
  splitNul,
  UNSIGNED,
} from './run.ts'
import { commitArgs } from './settings.ts'
import { stageAll } from './sparse.ts'
import { subjectLine } from './subjectLine.ts'
import { unlessMissing } from './worktrees/validate.ts'
import { withWorktreeLock } from './worktrees/lock.ts'

/** A merge that can't be committed because conflicts are open. */
export class ConflictMarkersError extends GitError {
  readonly files: readonly string[]

  constructor(files: readonly string[]) {
    super(
      `Refusing to commit the merge: conflicts remain in ${files.join(', ')}. Resolve them in the task worktree first.`,
    )
    this.name = 'ConflictMarkersError'
    this.files = files
  }
}

const LOCK_PATIENCE_MS = 2000

/** Waits for an index that another git command is using. One that was killed leaves it locked for good. */
export async function assertUnlocked(worktree: string): Promise<void> {
  const lock = unlessMissing(() => join(resolveGitDir(worktree), 'index.lock'))
  const deadline = performance.now() + LOCK_PATIENCE_MS
  while (lock && existsSync(lock)) {
    if (performance.now() > deadline) {
      throw new GitError(
        `A git command that was broken off has left a lock behind. Delete it and start the task again: ${lock}`,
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
    if (merging || pending.unmerged.length > 0) {
      const open = await openConflicts(worktree)
      if (open.length > 0) throw new ConflictMarkersError(open.map(({ path }) => path))
    } else if (pending.paths.length === 0 && (await newDataLinks(worktree)).length === 0) return false
    refuseEmbedded(worktree, pending.untracked)
    const staging = stageAll(worktree, {}, '-A', merging ? undefined : pending)
    const [, committer] = await Promise.all([staging, commitArgs(worktree)])
    const subject = subjectLine(message)
    const head = await headCommit(worktree)
    const [tree, before] = await Promise.all([gitWithoutHooks(worktree, ['write-tree']), treeOf(worktree, head)])
    // What was staged and then undone in the files comes to nothing.
    if (!merging && tree === before) return false
    if (operationInProgress(worktree) !== undefined) {
      await git(worktree, [...committer, ...NO_HOOKS, ...UNSIGNED, 'commit', '--quiet', '--no-verify', '-m', subject])
      return true
    }
    // "git commit" would look at all files again.
    const commit = ['commit-tree', '-p', head, '-m', subject, tree.trim()]
    const made = (await git(worktree, [...committer, ...commit])).trim()
    await gitWithoutHooks(worktree, ['update-ref', '-m', `commit: ${subject}`, 'HEAD', made, head])
    trees.set(made, tree)
    return true
  })
}

/** By the commits on which tasks were at work lately: many begin on the same one. */
const trees = new Map<string, string>()
const MAX_TREES = 500

/** As "write-tree" prints it. */
async function treeOf(worktree: string, commit: string): Promise<string> {
  const tree = trees.get(commit) ?? (await readGit(worktree, ['rev-parse', `${commit}^{tree}`]))
  trees.set(commit, tree)
  if (trees.size > MAX_TREES) trees.delete(trees.keys().next().value!)
  return tree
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
    `${embedded.join(', ')} is a git repository of its own, so its files would be lost. Remove its .git folder or move it out of the task’s worktree: ${worktree}`,
  )
}

/**
 * Stages everything in the worktree into a copy of its index and gives `fn` the environment to read that copy. The contents
 * go with it: an agent's every draft would stay in the user's repository for weeks, until git complains of so many.
 */
export async function withTempIndex<T>(
  worktree: string,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
): Promise<T> {
  // Not in the temporary folder, which may be small. What a killed core leaves here goes with the worktree.
  const contents = mkdtempSync(join(resolveGitDir(worktree), OWN_FILES.drafts))
  const copyOnly = {
    GIT_OBJECT_DIRECTORY: contents,
    // Quoted, for colons separate several.
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(join(commonGitDir(worktree), 'objects')),
  }
  try {
    await refreshIndex(worktree)
    return await withIndexCopy(worktree, async (index) => {
      const env = { ...index, ...copyOnly }
      await stageAll(worktree, { env }).catch(async (error: unknown) => {
        await refuseEmbeddedRepositories(worktree)
        throw error
      })
      return fn({ ...env, ...READ_ONLY_ENV })
    })
  } finally {
    rmSync(contents, { recursive: true, force: true })
  }
}
