/** All that the test tools server knows. Written by the core before the agent starts; holds no secrets. */
export interface TestToolsContext {
  /** The folder that the agent works in. Nothing runs or writes outside it. */
  readonly cwd: string
  /** Run when a call names no command. */
  readonly defaultCommands: readonly TestCommand[]
  /** Takes the full output of every command. */
  readonly logDir: string
  /** The main checkout, whose installed packages a worktree without any may use. */
  readonly repoPath?: string
}

export interface TestCommand {
  /** Shell text. */
  readonly command: string
  /** Why the command is not to run. */
  readonly reason?: string
}
