import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { closeSync, fstatSync, mkdirSync, openSync, readSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { PROGRAMS } from '../../shared/programs/index.ts'
import { entryAt } from './paths.ts'
import { privateTempRoot } from './privateTemp.ts'

export type Env = Record<string, string | undefined>

const MARKER = '__KIVO_PATH__'

/** Variables that the application sets for its own use; they end with "_". */
const OWN_PREFIX = 'KIVO_RT_'

/**
 * Set when the user's login shell has a CDPATH. Agents start such shells, and their guard must know that "cd" can lead
 * elsewhere. CDPATH itself would change what scripts do.
 */
const SHELL_HAS_CDPATH = 'KIVO_RT_CDPATH'

/** Whether "cd name" may lead to another folder than the one of that name. */
export const hasCdPath = (): boolean => Boolean(process.env['CDPATH'] || process.env[SHELL_HAS_CDPATH])

const RUN_VARIABLES = new Set([
  'init_cwd',
  'npm_execpath',
  'npm_node_execpath',
  'npm_command',
  'pnpm_script_src_dir',
  'pnpm_package_name',
])
const RUN_PREFIXES = ['npm_lifecycle_', 'npm_package_']

/** pnpm exports these as npm settings too, and npm then warns about each of them. */
const PNPM_SETTINGS = new Set([
  'verify_deps_before_run',
  '_jsr_registry',
  'frozen_lockfile',
  'auto_install_peers',
  'dedupe_peer_dependents',
  'strict_peer_dependencies',
  'node_linker',
  'node_gyp',
  'user_agent',
  'shamefully_hoist',
  'public_hoist_pattern',
  'hoist_pattern',
  'hoist',
  'link_workspace_packages',
  'prefer_workspace_packages',
  'shared_workspace_lockfile',
  'side_effects_cache',
  'store_dir',
  'virtual_store_dir',
  'package_import_method',
  'resolution_mode',
  'enable_pre_post_scripts',
  'manage_package_manager_versions',
  'package_manager_strict',
  'recursive_install',
])

/** With one of these an agent program would use another provider or login than the account that the user has chosen. */
const PROVIDER_VARIABLES = [
  ...Object.values(PROGRAMS).flatMap(({ loginVariables }) => loginVariables),
  'OPENROUTER_API_KEY',
  'OPENROUTER_BASE_URL',
  'KIVO_OPENROUTER_GATEWAY_TOKEN',
]

/**
 * Takes PATH over from the user's login shell: an application started from the dock gets a minimal one,
 * in which neither the agent programs nor package managers are found. Some shells take a second and more to start.
 */
export async function loadShellPath(timeoutMs = 5000): Promise<void> {
  const found = await readShellPaths(process.env['SHELL'] || '/bin/zsh', timeoutMs)
  const [path = process.env['PATH'] ?? '', cdPath] = found
  if (cdPath) process.env[SHELL_HAS_CDPATH] = '1'
  process.env['PATH'] = withUsualFolders(path)
}

/**
 * The folders of PATH, each once, and last those where package managers put their programs. Without relative ones such as
 * "./node_modules/.bin": we start programs in folders where agents write, and would run an agent's "git" there.
 */
export function withUsualFolders(path: string): string {
  const usual = ['/opt/homebrew/bin', '/usr/local/bin', join(homedir(), '.local/bin')]
  return [...new Set([...path.split(':').filter((folder) => folder.startsWith('/')), ...usual])].join(':')
}

/** For the start of each of our programs: whoever starts it may have relative folders in PATH. */
export function forgetRelativeFolders(env: Env): void {
  if (env['PATH'] !== undefined) env['PATH'] = withUsualFolders(env['PATH'])
}

async function readShellPaths(shell: string, timeoutMs: number): Promise<readonly string[]> {
  const name = join(tmpdir(), `kivo-path-${randomUUID()}`)
  let output: number | undefined
  try {
    // A file and no pipe: a job that the shell leaves in the background holds a pipe open, and we would wait for it.
    output = openSync(name, 'wx+', 0o600)
    rmSync(name)
    const child = spawn(shell, ['-ilc', `printf "${MARKER}%s${MARKER}%s${MARKER}" "$PATH" "$CDPATH"`], {
      stdio: ['ignore', output, 'ignore'],
      // Apple's zsh would take itself for the terminal we were started from, and save and end that one's session.
      env: { ...process.env, SHELL_SESSIONS_DISABLE: '1' },
      timeout: timeoutMs,
      // Interactive shells ignore SIGTERM.
      killSignal: 'SIGKILL',
      // One that shares our session would seize the terminal we were started from.
      detached: true,
    })
    const [status] = (await once(child, 'exit')) as [number | null]
    if (status !== 0) return []
    const text = Buffer.alloc(fstatSync(output).size)
    readSync(output, text, 0, text.length, 0)
    return new RegExp(`${MARKER}(.+?)${MARKER}(.*?)${MARKER}`).exec(text.toString('utf8'))?.slice(1) ?? []
  } catch {
    return []
  } finally {
    if (output !== undefined) closeSync(output)
  }
}

/** Removes in place what a package manager adds for its scripts. Registry, proxy and certificate settings stay. */
export function stripPackageManagerEnv(env: Env): Env {
  for (const name of Object.keys(env)) {
    const lower = name.toLowerCase()
    const setting = /^p?npm_config_(.+)$/.exec(lower)?.[1]?.replaceAll('-', '_')
    if (
      RUN_VARIABLES.has(lower) ||
      RUN_PREFIXES.some((prefix) => lower.startsWith(prefix)) ||
      (setting !== undefined && PNPM_SETTINGS.has(setting))
    ) {
      delete env[name]
    }
  }
  return env
}

/**
 * A folder for what sandboxed agents fetch and build: they may write to the temporary folder, but not to the usual caches in the
 * home folder. On Linux all users have the same one, and who could write into a cache would run programs as the user of that.
 */
export function agentCache(name: string): string {
  if (process.platform === 'darwin') return join(tmpdir(), name)
  const user = process.getuid?.()
  const own = join(tmpdir(), `${name}-${user}`)
  if (!entryAt(own)) mkdirSync(own, { recursive: true, mode: 0o700 })
  const found = entryAt(own)
  const isOurs = found?.isDirectory() && found.uid === user && (found.mode & 0o022) === 0
  return isOurs ? own : join(privateTempRoot(), name)
}

export const agentNpmCache = (): string => agentCache('kivo-npm-cache')

function withWritableNpmCache(env: Env): Env {
  const chosen = Object.entries(env).some(([name, value]) => name.toLowerCase() === 'npm_config_cache' && value)
  if (!chosen) env['npm_config_cache'] = agentNpmCache()
  return env
}

/** A fresh environment for agent programs and what is started for them. */
export function agentEnv(): Env {
  const env = withWritableNpmCache(stripPackageManagerEnv({ ...process.env }))
  for (const name of PROVIDER_VARIABLES) delete env[name]
  return env
}

/** A fresh environment for terminals and the user's own commands, as their own terminal would give it. */
export function terminalEnv(): Env {
  const env = Object.fromEntries(
    Object.entries(process.env).filter(
      ([name, value]) => value !== undefined && name !== 'CLAUDECODE' && !name.startsWith(OWN_PREFIX),
    ),
  )
  return { ...env, TERM: 'xterm-256color', COLORTERM: 'truecolor', TERM_PROGRAM: 'kivo' }
}
