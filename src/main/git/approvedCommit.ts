import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { RepoActionResult } from '../../shared/types.ts'
import { look } from './checkoutFiles.ts'
import { withHookCheck } from './hooks/check.ts'
import { copyIndex } from './indexCopy.ts'
import { listingOf, OTHERS_STAGED } from './listedChanges.ts'
import { operationInProgress } from './mainCheckout.ts'
import { OWN_FILES } from './ownFiles.ts'
import * as actions from './repoActions.ts'
import { git, gitWithoutHooks, headCommit, PATHS_FROM_INPUT, resolveGitDir, splitNul } from './run.ts'

/** Commits these files as they were approved, and leaves what else the user has staged as it is. */
export async function commitApproved(
  repo: string,
  message: string,
  files: readonly string[],
  approved: string | undefined,
): Promise<RepoActionResult> {
  const stagedPaths = async (...filter: readonly string[]): Promise<readonly string[]> =>
    splitNul(await git(repo, ['diff', '--cached', '--no-renames', '--name-only', '-z', ...filter]))
  const index = join(resolveGitDir(repo), 'index')
  const before = indexBeforeCommit(repo)
  rmSync(before, { force: true })
  if (existsSync(index)) copyIndex(index, before)
  const newest = (): Promise<string> => headCommit(repo).catch(() => '')
  const parent = await newest()
  try {
    // Git knows no more of a file whose removal is staged.
    const removed = await stagedPaths('--diff-filter=D')
    const there = files.filter((file) => !removed.includes(file) || look(repo, file))
    await actions.stage(repo, there)
    const staged = await stagedPaths()
    const listed = staged.filter((path) => files.includes(path))
    const isPartial = listed.length < staged.length
    // Git commits a merge as a whole.
    if (isPartial && operationInProgress(repo)) return { ok: false, message: OTHERS_STAGED }
    const commit = (env: Readonly<Record<string, string>>): Promise<RepoActionResult> =>
      actions.commit(repo, message, { env, ...(isPartial ? { only: listed } : {}) })
    return await withHookCheck(repo, 'pre-commit', approved, commit, await listingOf(repo, files))
  } finally {
    // A hook can fail after the commit, too.
    if ((await newest()) !== parent) {
      rmSync(before, { force: true })
      await unstageCommitted(repo)
    } else if (existsSync(before)) renameSync(before, index)
    else rmSync(index, { force: true })
  }
}

function indexBeforeCommit(repo: string): string {
  return join(resolveGitDir(repo), OWN_FILES.stagedBefore)
}

/** After a crash in the middle of it: what was staged for the commit goes, and what the user had staged is back. */
export async function unstageUncommitted(repo: string, files: readonly string[]): Promise<void> {
  const before = indexBeforeCommit(repo)
  if (!existsSync(before)) return
  const ask = (args: readonly string[], env = {}): Promise<string> =>
    gitWithoutHooks(repo, ['--literal-pathspecs', ...args, '-z', '--', ...files], { env })
  // Else git has made the commit.
  if ((await ask(['diff', '--cached', '--name-only'])) !== '') {
    const input = await ask(['ls-files', '--stage'], { GIT_INDEX_FILE: before })
    await gitWithoutHooks(repo, ['update-index', '--force-remove', '-z', '--stdin'], { input: files.join('\0') })
    await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { input })
  }
  rmSync(before)
}

/** Beside other staged files git forgets what hooks have staged for the commit: the next one would take that back. */
async function unstageCommitted(repo: string): Promise<void> {
  const list = ['diff-tree', '-r', '--root', '--no-commit-id', '--name-only', '--no-renames', '-z', 'HEAD']
  const input = await gitWithoutHooks(repo, list)
  // A merge names none, and is committed with all that is staged.
  if (input === '') return
  await gitWithoutHooks(repo, ['--literal-pathspecs', 'reset', '--quiet', ...PATHS_FROM_INPUT], { input })
}
