import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { look } from './checkoutFiles.ts'
import {
  type GitOptions,
  gitWithoutHooks,
  NO_HOOKS,
  PATHS_FROM_INPUT,
  READ_ONLY_ENV,
  resolveGitDir,
  runGit,
  splitNul,
  taskRepository,
} from './run.ts'

// A task's worktree lacks what git ignores, such as the user's data, so agents make a link to it. A rule like "data/" means
// folders alone: git takes the link for a new file, and landed it would stand in the place of the data.

/** How an index writes the mode of a link. */
const LINK_MODE_BYTES = Buffer.from([0, 0, 0xa0, 0])

/** Those of the paths in a task's worktree that are links where git would ignore a folder. */
export async function dataLinksAmong(worktree: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const repo = taskRepository(worktree)
  const links = paths.filter((path) => look(worktree, path)?.isSymbolicLink())
  if (repo === undefined || links.length === 0) return new Set()
  // Git judges nothing behind a link, but the folder itself stands in the main checkout.
  const input = links.map((path) => `${path}/`).join('\0')
  const { stdout } = await runGit(repo, [...NO_HOOKS, 'check-ignore', '-z', '--stdin'], { env: READ_ONLY_ENV, input })
  return new Set(splitNul(stdout).map((path) => path.slice(0, -1)))
}

/** Takes new ones out of the index again. */
export async function unstageDataLinks(worktree: string, { env = {} }: GitOptions): Promise<void> {
  const index = env['GIT_INDEX_FILE'] ?? join(resolveGitDir(worktree), 'index')
  if (taskRepository(worktree) === undefined || !readFileSync(index).includes(LINK_MODE_BYTES)) return
  const added = ['diff', '--cached', '--no-renames', '--name-only', '--diff-filter=A', '-z']
  const links = await dataLinksAmong(worktree, splitNul(await gitWithoutHooks(worktree, added, { env })))
  if (links.size === 0) return
  const input = [...links].join('\0')
  await gitWithoutHooks(worktree, ['--literal-pathspecs', 'reset', '--quiet', ...PATHS_FROM_INPUT], { env, input })
}
