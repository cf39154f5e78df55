export interface TaskWorktree {
  readonly path: string
  /** The main checkout, around the worktree. */
  readonly checkout: string
}

/** The task's worktree that a folder lies in, by its place. */
export function taskWorktreeOf(folder: string): TaskWorktree | undefined {
  const [, path, checkout] = /^((.*)\/\.kivo\/worktrees\/[^/]+)/.exec(folder) ?? []
  return path === undefined || checkout === undefined ? undefined : { path, checkout }
}
