import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { projectSandboxProfile, type SandboxOptions } from '../agentGuard/sandboxProfiles.ts'
import { terminalEnv } from '../base/env.ts'
import { canonicalPath, projectPath } from '../base/paths.ts'
import { startProcess } from '../base/processes.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { withProjectRuby } from '../toolchain/ruby.ts'
import { OutputTail } from '../base/outputTail.ts'

export interface ShellResult {
  /** The command ended by itself, with code 0. */
  readonly ok: boolean
  readonly exitCode: number | null
  readonly timedOut: boolean
  /** Quit ended it, or kept it from starting. */
  readonly cancelled?: true
  /** The end of what it printed, and a sentence about how it ended unless it succeeded. */
  readonly output: string
}

export interface ShellCommand {
  readonly cwd: string
  readonly executable: string
  readonly args: readonly string[]
}

type OutputListener = (text: string) => void

interface ActiveShell {
  readonly cancel: () => void
  readonly done: Promise<ShellResult>
}

const OUTPUT_LIMIT = 1_048_576
const GRACE_MS = 250
const SANDBOX_LAUNCHER = '/usr/bin/sandbox-exec'
const NO_SANDBOX = 'Project write sandbox is unavailable; command was not executed.'

const activeShells = new Set<ActiveShell>()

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
  return runShellProcess(projectShellCommand(projectRoot, cwd, command, undefined, platform), timeoutSec, onOutput)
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
  if (platform !== 'darwin') throw new Error(NO_SANDBOX)
  const profile = projectSandboxProfile(canonicalPath(projectRoot), scratch)
  return { cwd: folder, executable: SANDBOX_LAUNCHER, args: ['-p', profile, userShell(), '-c', command] }
}

/** Ends every running command and waits for it. */
export async function cancelAllShells(): Promise<void> {
  const shells = [...activeShells]
  for (const shell of shells) shell.cancel()
  await Promise.all(shells.map((shell) => shell.done))
}

function runShellProcess(
  { cwd, executable, args }: ShellCommand,
  timeoutSec: number,
  onOutput: OutputListener = () => undefined,
): Promise<ShellResult> {
  if (!Number.isFinite(timeoutSec) || timeoutSec < 0) throw new Error('Invalid shell timeout')
  if (operationsStopping()) {
    const output = 'Application is shutting down.'
    return Promise.resolve({ ok: false, exitCode: null, timedOut: false, cancelled: true, output })
  }
  const tail = new OutputTail(OUTPUT_LIMIT)
  const collect = (): { readonly write: (chunk: Buffer) => void; readonly end: () => void } => {
    const decoder = new StringDecoder('utf8')
    const pass = (text: string): void => {
      if (text === '') return
      tail.append(text)
      onOutput(text)
    }
    return { write: (chunk) => pass(decoder.write(chunk)), end: () => pass(decoder.end()) }
  }
  const [stdout, stderr] = [collect(), collect()]

  let ended: 'timedOut' | 'cancelled' | undefined
  const running = startProcess(executable, args, {
    cwd,
    env: withProjectRuby(cwd, terminalEnv()).env,
    onStdout: stdout.write,
    onStderr: stderr.write,
    graceMs: GRACE_MS,
    trailingOutputMs: GRACE_MS,
    endGroup: true,
  })
  const end = (reason: 'timedOut' | 'cancelled'): void => {
    ended ??= reason
    running.stop()
  }
  const timer = timeoutSec > 0 ? setTimeout(() => end('timedOut'), timeoutSec * 1000) : undefined

  const done = running.end.then(({ code, signal, failure }): ShellResult => {
    clearTimeout(timer)
    activeShells.delete(shell)
    stdout.end()
    stderr.end()
    const ok = code === 0 && ended === undefined
    const closing = ((): string => {
      if (failure) return failure.message
      if (ended === 'cancelled') return 'Command cancelled during application shutdown.'
      if (ended === 'timedOut') return `Command timed out after ${timeoutSec} seconds.`
      if (signal !== null) return `Command terminated by signal ${signal}.`
      return ok ? '' : `Command exited with code ${code}.`
    })()
    const output = [tail.truncated ? 'Earlier output truncated.' : '', tail.text().trim(), closing]
    return {
      ok,
      exitCode: code,
      timedOut: ended === 'timedOut',
      ...(ended === 'cancelled' ? { cancelled: true } : {}),
      output: output.filter((part) => part !== '').join('\n'),
    }
  })
  const shell: ActiveShell = { cancel: () => end('cancelled'), done }
  activeShells.add(shell)
  return done
}

/** The real folder a command works in; refuses one outside the project. */
function scopedFolder(projectRoot: string, cwd: string): string {
  const root = canonicalPath(projectRoot)
  return canonicalPath(projectPath(root, relative(root, canonicalPath(cwd)) || '.'))
}
