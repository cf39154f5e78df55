import { join } from 'node:path'
import { isFolder } from '../base/paths.ts'
import { brokenParent, look } from './checkoutFiles.ts'
import { LINK, mayHold } from './indexFile.ts'
import {
  type GitOptions,
  gitWithoutHooks,
  headCommit,
  NO_HOOKS,
  READ_ONLY_ENV,
  resolveGitDir,
  runGit,
  splitNul,
  taskRepository,
} from './run.ts'

// A task's worktree lacks what git ignores, such as the user's data, so agents make a link to it. A rule like "data/" means
// folders alone: git takes the link for a new file, and landed it would stand in the place of the data.

/**
 * Those of the paths in a task's worktree that are links where git would ignore a folder, or where the user has such a link
 * themselves, which that rule doesn't hide either.
 */
export async function dataLinksAmong(worktree: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const repo = taskRepository(worktree)
  const links = paths.filter((path) => look(worktree, path)?.isSymbolicLink())
  if (repo === undefined || links.length === 0) return new Set()
  const ask = async (args: readonly string[], input: string): Promise<readonly string[]> =>
    splitNul((await runGit(repo, [...NO_HOOKS, ...args], { env: READ_ONLY_ENV, input })).stdout)
  // Git judges nothing behind a link, and then nothing else either. The folder itself stands in the main checkout.
  const own = links.filter((path) => look(repo, path)?.isSymbolicLink())
  const others = links.filter((path) => !own.includes(path) && !brokenParent(repo, path)?.exists)
  const ignored = await ask(['check-ignore', '-z', '--stdin'], others.map((path) => `${path}/`).join('\0'))
  const tracked = own.length === 0 ? [] : await ask(['--literal-pathspecs', 'ls-files', '-z', '--', ...own], '')
  return new Set([
    ...ignored.map((path) => path.slice(0, -1)),
    ...own.filter((path) => isFolder(join(repo, path)) && !tracked.includes(path)),
  ])
}

/** Those in the worktree's index that are new. Whoever works there may have committed them already. */
export async function newDataLinks(worktree: string, { env = {} }: GitOptions = {}): Promise<readonly string[]> {
  const repo = taskRepository(worktree)
  const index = env['GIT_INDEX_FILE'] ?? join(resolveGitDir(worktree), 'index')
  if (repo === undefined || !mayHold(index, LINK)) return []
  const diff = ['diff', '--cached', '--no-renames', '--name-only', '--diff-filter=A', '-z']
  const added = splitNul(await gitWithoutHooks(worktree, [...diff, await headCommit(repo), '--'], { env }))
  return [...(await dataLinksAmong(worktree, added))]
}

export async function unstageDataLinks(worktree: string, options: GitOptions): Promise<void> {
  const input = (await newDataLinks(worktree, options)).join('\0')
  if (input === '') return
  await gitWithoutHooks(worktree, ['update-index', '--force-remove', '-z', '--stdin'], { ...options, input })
}
