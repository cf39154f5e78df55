// Terminals have names that the window and the core both know.

/** The project's own terminal. The core ends it together with the project. */
export function projectTerminalId(projectId: string): string {
  return `project:${projectId}`
}

/** The terminal in a task's worktree. The core ends it together with the worktree. */
export function worktreeTerminalId(taskId: string): string {
  return `worktree:${taskId}`
}

/** The terminal in which an account logs in. */
export function subscriptionLoginTerminalId(accountId: string): string {
  return `subscription-login-${accountId}`
}
