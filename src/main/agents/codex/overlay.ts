import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { replaceText } from '../../base/files.ts'
import { canonicalPath, entryAt, inside, targetAt } from '../../base/paths.ts'
import { tomlString } from '../../mcp/agentConfig.ts'
import { writePrivateFile } from '../../base/privateTemp.ts'
import { userDataDir } from '../../base/userData.ts'

const LOGIN_FILE = 'auth.json'

/** What a guarded run shares with the user's own Codex home. */
const PRESERVED_ENTRIES = [
  LOGIN_FILE,
  'sessions',
  'archived_sessions',
  'history.jsonl',
  'models_cache.json',
  'version.json',
]

const OVERLAY_PREFIX = 'overlay-'

const MAX_CONFIG_BYTES = 262_144

interface CodexHomeOverlay {
  readonly home: string
  readonly rulesFile: string
  /** One to each place. */
  readonly links: readonly string[]
  readonly cleanup: () => void
}

/** Outside the temporary folder: Codex lets its agents write there, and they could change their own rules. */
function overlayRoot(): string {
  return join(userDataDir(), 'codex-overlays')
}

interface CodexGuard {
  readonly rules: string
  /** The command line that Codex is to ask before each command. */
  readonly hook?: string
  /** The folder that the agent works in. */
  readonly project: string
  /** What the run gets links to. */
  readonly places?: readonly string[]
}

/**
 * A private Codex home for one guarded run: the user's login and sessions, our command rules and hook, and nothing of the
 * user's own permissions.
 */
export function createCodexHomeOverlay(
  baseHome: string,
  { rules, hook, project, places = [] }: CodexGuard,
  root: string = overlayRoot(),
): CodexHomeOverlay {
  if (baseHome.trim() === '' || baseHome.includes('\0')) throw new Error('Invalid Codex base home path')
  if (rules.trim() === '' || rules.includes('\0')) throw new Error('Codex guard rules are required')
  const base = resolve(baseHome)
  const requireOutside = (folder: string): void => {
    if (inside(canonicalPath(base), canonicalPath(folder))) {
      throw new Error('Codex overlay directory must be outside base CODEX_HOME')
    }
  }
  requireOutside(root)
  mkdirSync(root, { recursive: true, mode: 0o700 })
  chmodSync(root, 0o700)
  const home = mkdtempSync(join(root, OVERLAY_PREFIX))
  const cleanup = (): void => removeOverlay(home, base)
  try {
    requireOutside(home)
    const baseExists = targetAt(base)?.isDirectory() ?? false
    if (baseExists) linkPreservedEntries(base, home)
    writePrivateFile(join(home, 'config.toml'), sanitizedConfigToml(base, baseExists, project))
    if (hook !== undefined) writePrivateFile(join(home, 'hooks.json'), hooksJson(hook))
    const rulesFile = join(home, 'rules', 'kivo-agent.rules')
    mkdirSync(dirname(rulesFile), { mode: 0o700 })
    writePrivateFile(rulesFile, rules)
    const links = places.map((place, at) => {
      const link = join(home, `place-${at}`)
      symlinkSync(place, link)
      return link
    })
    return { home, rulesFile, links, cleanup }
  } catch (error) {
    cleanup()
    throw error
  }
}

function linkPreservedEntries(base: string, home: string): void {
  mkdirSync(join(base, 'sessions'), { recursive: true, mode: 0o700 })
  for (const name of PRESERVED_ENTRIES) {
    const source = join(base, name)
    if (targetAt(source)) symlinkSync(source, join(home, name))
  }
}

function removeOverlay(home: string, base: string): void {
  keepRefreshedLogin(join(home, LOGIN_FILE), join(base, LOGIN_FILE))
  for (const name of PRESERVED_ENTRIES) {
    const path = join(home, name)
    if (entryAt(path)?.isSymbolicLink()) unlinkSync(path)
  }
  rmSync(home, { recursive: true, force: true })
}

/**
 * Some versions of Codex save a refreshed login by renaming a new file over the link. Refresh tokens work once: with
 * that file lost, the user would be logged out.
 */
function keepRefreshedLogin(overlayFile: string, baseFile: string): void {
  const refreshed = entryAt(overlayFile)
  const known = targetAt(baseFile)
  if (!refreshed?.isFile() || !known || known.mtimeMs > refreshed.mtimeMs) return
  replaceText(realpathSync(baseFile), readFileSync(overlayFile), 0o600)
}

/** Removes the overlays that a core that was killed has left behind. Only for the holder of the instance lock. */
export function removeLeftoverOverlays(root: string = overlayRoot()): void {
  if (!targetAt(root)) return
  for (const name of readdirSync(root).filter((entry) => entry.startsWith(OVERLAY_PREFIX))) {
    const home = join(root, name)
    const sessions = join(home, 'sessions')
    try {
      const linked = entryAt(sessions)?.isSymbolicLink()
      removeOverlay(home, linked ? dirname(readlinkSync(sessions)) : home)
    } catch (error) {
      // Worth another try at the next start, but not the start itself.
      console.warn('Could not remove a left over Codex home', error)
    }
  }
}

/** Codex lets a command run when its hook fails without a word on the error output, unless it is told to block it. */
function hooksJson(command: string): string {
  const hook = { type: 'command', command, onFailure: 'block' }
  return JSON.stringify({ hooks: { PreToolUse: [{ matcher: '^Bash$', hooks: [hook] }] } })
}

/**
 * No `sqlite_home` of the user: Codex notes there where a session's file lies, and would look for it in this home when it
 * is gone. An agent could write hooks into a project that counts as trusted, and some versions trust one unasked.
 */
export function sanitizedConfigToml(baseHome: string, baseExists: boolean, project: string): string {
  const store = baseExists ? credentialsStore(join(baseHome, 'config.toml')) : undefined
  return [
    '# Generated by kIVO agent guard overlay; user permission overrides are not inherited.',
    ...(store === undefined ? [] : [`cli_auth_credentials_store = "${store}"`]),
    '',
    '[agents]',
    'enabled = false',
    '',
    `[projects.${tomlString(project)}]`,
    'trust_level = "untrusted"',
    '',
  ].join('\n')
}

/** Where the user's Codex keeps its login: without this one setting, the run might not find it. */
function credentialsStore(configFile: string): string | undefined {
  let lines: readonly string[]
  try {
    const file = statSync(configFile)
    if (!file.isFile() || file.size > MAX_CONFIG_BYTES) return undefined
    lines = readFileSync(configFile, 'utf8').split(/\r?\n/)
  } catch {
    return undefined
  }
  const table = lines.findIndex((line) => line.startsWith('['))
  const topLevel = table === -1 ? lines : lines.slice(0, table)
  const setting = /^\s*cli_auth_credentials_store\s*=\s*(["'])(auto|file|keyring)\1\s*(?:#.*)?$/
  return topLevel.map((line) => setting.exec(line)?.[2]).find((store) => store !== undefined)
}
