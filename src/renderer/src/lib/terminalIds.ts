/** The project's own terminal. The core ends it together with the project. */
export function projectTerminalId(projectId: string): string {
  return `project:${projectId}`
}

/** The terminal in a task's worktree. The core ends it together with the worktree. */
export function worktreeTerminalId(taskId: string): string {
  return `worktree:${taskId}`
}
