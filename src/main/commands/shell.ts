import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { projectSandboxProfile, type SandboxOptions } from '../agentGuard/sandboxProfiles.ts'
import { terminalEnv } from '../base/env.ts'
import { canonicalPath, projectPath } from '../base/paths.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { withProjectTools } from '../toolchain/projectTools.ts'
import { withSandboxTools } from '../toolchain/sandboxTools.ts'
import { startBoundedCommand, type RunningCommand, type ShellResult } from './boundedCommand.ts'

export interface ShellCommand {
  readonly cwd: string
  readonly executable: string
  readonly args: readonly string[]
}

type OutputListener = (text: string) => void

const OUTPUT_LIMIT = 1_048_576
const SANDBOX_LAUNCHER = '/usr/bin/sandbox-exec'
export const NO_SANDBOX = 'Project write sandbox is unavailable; command was not executed.'

const activeShells = new Set<RunningCommand>()

export function userShell(): string {
  return process.env['SHELL'] || (existsSync('/bin/zsh') ? '/bin/zsh' : '/bin/sh')
}

/** Runs a command through the user's shell, without a sandbox. A limit of 0 seconds means none. Never rejects once started. */
export function runShell(
  cwd: string,
  command: string,
  timeoutSec: number,
  onOutput?: OutputListener,
): Promise<ShellResult> {
  return runShellProcess({ cwd, executable: userShell(), args: ['-c', command] }, timeoutSec, onOutput)
}

/** Fails where nothing keeps a command from writing outside the project. */
export function assertProjectSandbox(platform: NodeJS.Platform = process.platform): void {
  if (platform !== 'darwin') throw new Error(NO_SANDBOX)
}

/** Runs a command that may write inside the project only. Without a sandbox it does not run at all. */
export async function runProjectShell(
  projectRoot: string,
  cwd: string,
  command: string,
  timeoutSec: number,
  onOutput?: OutputListener,
  platform: NodeJS.Platform = process.platform,
): Promise<ShellResult> {
  scopedFolder(projectRoot, cwd)
  if (platform !== 'darwin') return { ok: false, exitCode: null, output: NO_SANDBOX, timedOut: false }
  const launch = projectShellCommand(projectRoot, cwd, command, undefined, platform)
  return runShellProcess(launch, timeoutSec, onOutput, await withSandboxTools(terminalEnv()))
}

/** How to start a command under the project's write sandbox. */
export function projectShellCommand(
  projectRoot: string,
  cwd: string,
  command: string,
  scratch?: string | SandboxOptions,
  platform: NodeJS.Platform = process.platform,
): ShellCommand {
  const folder = scopedFolder(projectRoot, cwd)
  assertProjectSandbox(platform)
  const profile = projectSandboxProfile(canonicalPath(projectRoot), scratch)
  return { cwd: folder, executable: SANDBOX_LAUNCHER, args: ['-p', profile, userShell(), '-c', command] }
}

/** Ends every running command and waits for it. */
export async function cancelAllShells(): Promise<void> {
  const shells = [...activeShells]
  for (const shell of shells) shell.cancel()
  await Promise.all(shells.map((shell) => shell.result))
}

function runShellProcess(
  command: ShellCommand,
  timeoutSec: number,
  onOutput: OutputListener = () => undefined,
  env = terminalEnv(),
): Promise<ShellResult> {
  if (!Number.isFinite(timeoutSec) || timeoutSec < 0) throw new Error('Invalid shell timeout')
  if (operationsStopping()) {
    const output = 'Application is shutting down.'
    return Promise.resolve({ ok: false, exitCode: null, timedOut: false, cancelled: true, output })
  }
  const shell = startBoundedCommand({
    ...command,
    env: withProjectTools(command.cwd, env).env,
    timeoutSec,
    outputLimit: OUTPUT_LIMIT,
    onOutput,
    cancelledNote: 'Command cancelled during application shutdown.',
  })
  activeShells.add(shell)
  return shell.result.finally(() => activeShells.delete(shell))
}

/** The real folder a command works in; refuses one outside the project. */
function scopedFolder(projectRoot: string, cwd: string): string {
  const root = canonicalPath(projectRoot)
  return canonicalPath(projectPath(root, relative(root, canonicalPath(cwd)) || '.'))
}
