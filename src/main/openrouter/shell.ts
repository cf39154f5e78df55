import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { GuardContext } from '../agentGuard/context.ts'
import { foldersTo } from '../agentGuard/prepare.ts'
import { DEVICE_FILTERS, isMacSandboxAvailable, realSubpath } from '../agentGuard/sandboxProfiles.ts'
import { sbplString, tempSandboxRules } from '../agentGuard/tempRoots.ts'
import type { Env } from '../base/env.ts'
import { canonicalPath } from '../base/paths.ts'
import { makeSocketTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { startBoundedCommand, type ShellResult } from '../commands/boundedCommand.ts'
import { agentProjectEnv } from '../toolchain/projectTools.ts'
import { withSandboxTools } from '../toolchain/sandboxTools.ts'

interface ShellOptions {
  readonly cwd: string
  /** 0 for none. */
  readonly timeoutSec: number
  readonly signal?: AbortSignal
  /** How many bytes of the output are kept: the last ones. */
  readonly outputLimit?: number
  /** What the command leaves running outside its group is found by it, see `endMarkedProcesses`. */
  readonly runMark?: string
}

export interface BoundedShellOptions extends ShellOptions {
  readonly executable: string
  readonly args: readonly string[]
  readonly env: Env
}

type WriteScope = Pick<GuardContext, 'roots' | 'uncoveredPaths' | 'forbiddenRoots' | 'tempRoots'>

interface SandboxedBashOptions extends ShellOptions {
  readonly command: string
  readonly guardContext: WriteScope
  /** Git folders that no command may write. */
  readonly sandboxDenyWrite: readonly string[]
  /** Of the run's `SandboxProxy`. */
  readonly proxyPort: number
}

const SANDBOX_EXEC = '/usr/bin/sandbox-exec'
const DEFAULT_OUTPUT_LIMIT = 32_768
const CANCELLED = 'Command cancelled.'

/** Whether guarded runs of hosted models can have a shell here. */
export function isOpenRouterSandboxAvailable(): boolean {
  return isMacSandboxAvailable()
}

/**
 * Runs one program and whatever it starts in its group. One that ends while another still holds its output is waited for:
 * the agent wants to see all of it. Never rejects.
 */
export async function spawnShellBounded(options: BoundedShellOptions): Promise<ShellResult> {
  const { executable, args, cwd, env, timeoutSec, signal, outputLimit = DEFAULT_OUTPUT_LIMIT, runMark } = options
  if (signal?.aborted) return { ...notStarted(CANCELLED), cancelled: true }
  const { result } = startBoundedCommand({
    executable,
    args,
    cwd,
    env,
    mark: runMark,
    timeoutSec,
    signal,
    outputLimit,
    trailingOutputMs: Infinity,
    cancelledNote: CANCELLED,
    failurePrefix: 'Sandbox execution failed: ',
  })
  return { cancelled: false, ...(await result) }
}

/** Runs a command in the sandbox of a guarded run, or not at all. Rejects when it can't be prepared. */
export async function runSandboxedBash(
  options: SandboxedBashOptions,
  launcher = isOpenRouterSandboxAvailable() ? SANDBOX_EXEC : null,
): Promise<ShellResult> {
  const { command, guardContext, sandboxDenyWrite, proxyPort, ...bounds } = options
  if (launcher === null) {
    return notStarted(
      'OpenRouter guarded Bash requires macOS sandbox-exec, which is unavailable on this platform. Command was not executed.',
    )
  }
  const scratchDir = makeSocketTemp('or-sandbox')
  try {
    const npmCache = join(scratchDir, 'npm-cache')
    mkdirSync(npmCache)
    const profile = buildSandboxProfile({ ...guardContext, scratchDir, sandboxDenyWrite, proxyPort })
    const cwd = canonicalPath(options.cwd)
    return await spawnShellBounded({
      ...bounds,
      executable: launcher,
      args: ['-p', profile, '/bin/sh', '-c', command],
      cwd,
      env: {
        ...withoutProxies(await withSandboxTools(agentProjectEnv(cwd))),
        ...proxyVariables(`http://127.0.0.1:${proxyPort}`),
        TMPDIR: scratchDir,
        npm_config_cache: npmCache,
      },
    })
  } finally {
    removeScratch(scratchDir)
  }
}

function removeScratch(folder: string): void {
  try {
    removePrivateTemp(folder)
  } catch (error) {
    // A command can leave folders that can't be written. The next start tries again.
    console.warn('Could not remove the scratch folder of a command', error)
  }
}

function notStarted(output: string): ShellResult {
  return { ok: false, exitCode: null, timedOut: false, cancelled: false, output }
}

function withoutProxies(env: Env): Env {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !/^(?:all|ftp)_proxy$/i.test(name)))
}

/** No destination bypasses the proxy. */
function proxyVariables(url: string): Env {
  return {
    HTTP_PROXY: url,
    HTTPS_PROXY: url,
    http_proxy: url,
    https_proxy: url,
    NO_PROXY: '',
    no_proxy: '',
  }
}

interface SandboxProfileOptions extends WriteScope {
  readonly scratchDir: string
  readonly sandboxDenyWrite: readonly string[]
  readonly proxyPort: number
}

/**
 * The rules of the macOS sandbox for one command. It reads nearly everything, writes only where a checkpoint can bring
 * things back or nobody minds, and reaches the network only through the proxy. The last rule that matches decides.
 */
export function buildSandboxProfile(options: SandboxProfileOptions): string {
  const { roots, scratchDir, sandboxDenyWrite, uncoveredPaths, forbiddenRoots, tempRoots = [], proxyPort } = options
  if (!Number.isInteger(proxyPort) || proxyPort < 1 || proxyPort > 65_535) throw new Error('Invalid sandbox proxy port')
  const below = (paths: readonly string[]): readonly string[] => [...new Set(paths.map(realSubpath))]
  const gitFolders = roots.map((root) => join(root, '.git'))
  const leading = new Set(sandboxDenyWrite.flatMap((path) => foldersTo(dirname(path), roots.map(canonicalPath))))
  return [
    '(version 1)',
    '(deny default)',
    '(allow process-exec process-fork sysctl-read mach-lookup ipc-posix-shm file-ioctl)',
    '(allow process-info* (target same-sandbox))',
    '(allow signal (target same-sandbox))',
    '(allow file-read*)',
    `(allow file-write* ${DEVICE_FILTERS.join(' ')})`,
    ...tempSandboxRules(tempRoots),
    ...below([...roots, scratchDir]).map((filter) => `(allow file-write* ${filter})`),
    ...below([...sandboxDenyWrite, ...uncoveredPaths, ...gitFolders]).map((filter) => `(deny file-write* ${filter})`),
    // Moved away, it could leave its place to another repository.
    ...[...leading].map((path) => `(deny file-write-unlink (literal ${sbplString(path)}))`),
    ...below(forbiddenRoots).map((filter) => `(deny file-read* file-write* ${filter})`),
    `(allow network-outbound (remote tcp "localhost:${proxyPort}"))`,
  ].join('\n')
}
