import { gitWithoutHooks, PATHS_FROM_INPUT, readGit, splitNul } from './run.ts'
import { sparseArgs } from './sparse.ts'
import { withWorktreeLock } from './worktrees/lock.ts'

/** Has the next commit take these files, also where git is to ignore their kind. */
export async function trackIgnored(worktree: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return
  const add = ['--literal-pathspecs', 'add', '--force', ...sparseArgs(worktree), ...PATHS_FROM_INPUT]
  await withWorktreeLock(worktree, () => gitWithoutHooks(worktree, add, { input: paths.join('\0') }))
}

/** Those of the files that no commit would hold. */
export async function untrackedOf(worktree: string, paths: readonly string[]): Promise<readonly string[]> {
  if (paths.length === 0) return []
  return splitNul(await readGit(worktree, ['--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...paths]))
}
