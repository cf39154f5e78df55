import type { GuardContext } from '../agentGuard/context.ts'
import type { Env } from '../base/env.ts'
import type { ShellResult } from '../commands/shell.ts'

interface ShellOptions {
  readonly cwd: string
  /** 0 for none. */
  readonly timeoutSec: number
  readonly signal?: AbortSignal
  /** How many bytes of the output are kept: the last ones. */
  readonly outputLimit?: number
}

export interface BoundedShellOptions extends ShellOptions {
  readonly executable: string
  readonly args: readonly string[]
  readonly env: Env
}

export interface SandboxedBashOptions extends ShellOptions {
  readonly command: string
  readonly guardContext: Pick<GuardContext, 'roots' | 'uncoveredPaths' | 'forbiddenRoots' | 'tempRoots'>
  /** Git folders that no command may write. */
  readonly sandboxDenyWrite: readonly string[]
  /** Of the run's `SandboxProxy`. */
  readonly proxyPort: number
}

/** Whether guarded runs of hosted models can have a shell here. */
export function isOpenRouterSandboxAvailable(): boolean {
  return false
}

/** Runs one program and whatever it starts. Never rejects. */
export function spawnShellBounded(_options: BoundedShellOptions): Promise<ShellResult> {
  return Promise.reject(new Error('Not there yet'))
}

/** Runs a command in the sandbox of a guarded run, or not at all. Rejects when it can't be prepared. */
export function runSandboxedBash(_options: SandboxedBashOptions): Promise<ShellResult> {
  return Promise.reject(new Error('Not there yet'))
}
