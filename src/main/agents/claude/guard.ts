import { readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { isKivoPrivateTempName } from '../../agentGuard/tempRoots.ts'
import type { PreparedGuard } from '../../agentGuard/prepare.ts'
import { canonicalPath, inside } from '../../base/paths.ts'
import type { ResolvedMcpServer } from '../../mcp/inject.ts'
import { makePrivateTemp, privateTempRoots, removePrivateTemp, writePrivateFile } from '../../base/privateTemp.ts'
import { shellQuote } from '../../base/shellQuote.ts'

/** The settings that confine one Claude Code run: its own sandbox for commands, and our hook before every tool call. */
export function claudeGuardSettings(
  guard: PreparedGuard,
  privateFolders: readonly string[],
  secretVariables: readonly string[] = [],
): { readonly file: string; readonly cleanup: () => void } {
  validateClaudeGuard(guard)
  const folder = makePrivateTemp('claude-settings')
  const cleanup = (): void => removePrivateTemp(folder)
  try {
    const file = join(folder, 'settings.json')
    writePrivateFile(file, JSON.stringify(settingsFor(guard, [folder, ...privateFolders], secretVariables)))
    return { file, cleanup }
  } catch (error) {
    cleanup()
    throw error
  }
}

function settingsFor(
  guard: PreparedGuard,
  privateFolders: readonly string[],
  secretVariables: readonly string[],
): object {
  // Else a call runs when the hook takes too long, or when the shell that runs it is killed.
  const hook = { type: 'command', command: hookCommand(guard), onFailure: 'block' }
  const privatePlaces = kivoPrivateSandboxDenies(guard, privateFolders)
  const denied = new Set([...guard.sandboxDenyWrite, ...privatePlaces])
  return {
    disableAllHooks: false,
    sandbox: {
      enabled: true,
      allowUnsandboxedCommands: false,
      failIfUnavailable: true,
      excludedCommands: [],
      filesystem: { allowWrite: guard.sandboxAllowWrite, denyWrite: [...denied], denyRead: privatePlaces },
      // The tool servers get their credentials all the same: they run outside.
      credentials: { envVars: secretVariables.map((name) => ({ name, mode: 'deny' })) },
      network: { allowedDomains: ['registry.npmjs.org'], strictAllowlist: true, allowLocalBinding: true },
    },
    hooks: {
      PreToolUse: [
        { matcher: 'Bash|Edit|Write|MultiEdit|NotebookEdit', hooks: [hook] },
        { matcher: 'Read|Glob|Grep', hooks: [hook] },
      ],
    },
  }
}

/**
 * Claude Code blocks a call when the hook denies it or exits with 2, and lets it run after any other failure.
 * So a hook that is missing, crashes or is killed has to end in 2.
 */
function hookCommand(guard: PreparedGuard): string {
  return `${hookCall(guard)} || exit 2`
}

export function hookCall({ execPath, script, contextFile }: PreparedGuard): string {
  return [execPath, script, contextFile].map(shellQuote).join(' ')
}

function validateClaudeGuard(guard: PreparedGuard): void {
  const require = (field: keyof PreparedGuard, valid: boolean): void => {
    if (!valid) throw new Error(`Invalid Claude agent guard ${field}`)
  }
  const usable = (path: string): boolean => isAbsolute(path) && !path.includes('\0')
  for (const field of ['contextFile', 'script', 'execPath'] as const) require(field, usable(guard[field]))
  require('sandboxDenyWrite', guard.sandboxDenyWrite.every(usable))
  require('sandboxAllowWrite', guard.sandboxAllowWrite.every(
    (path) => usable(path) && resolve(path) !== '/' && canonicalPath(path) !== '/',
  ))
}

/** The private folders that the environments of MCP servers point at. */
export function mcpPrivateDirs(servers: readonly ResolvedMcpServer[]): readonly string[] {
  const values = servers.flatMap(({ env = {} }) => Object.values(env)).filter((value) => isAbsolute(value))
  return [...new Set(values.flatMap((value) => [value, dirname(value)]).filter(isPrivateEntry))]
}

/**
 * What the sandbox must not write although it lies in the temporary folder, which agents may use: all private data of
 * this application, but not the folder that the run itself works in.
 */
export function kivoPrivateSandboxDenies(guard: PreparedGuard, privateFolders: readonly string[]): readonly string[] {
  const roots = guard.roots.map(canonicalPath)
  const outsideRoots = (path: string): readonly string[] => {
    const place = canonicalPath(path)
    if (roots.some((root) => inside(root, place))) return []
    return roots.some((root) => inside(place, root)) ? entriesOf(path).flatMap(outsideRoots) : [path]
  }
  const found = [...new Set([tmpdir(), canonicalPath(tmpdir()), '/tmp', '/private/tmp'])]
    .flatMap(entriesOf)
    .filter(isPrivateEntry)
    .flatMap(outsideRoots)
  const known = [dirname(guard.contextFile), ...privateFolders].filter(isPrivateEntry)
  const denied = [...privateTempRoots(), ...known, ...found]
  return [...new Set(denied.flatMap((path) => [resolve(path), canonicalPath(path)]))]
}

function isPrivateEntry(path: string): boolean {
  return isKivoPrivateTempName(basename(path))
}

function entriesOf(folder: string): readonly string[] {
  try {
    return readdirSync(folder).map((name) => join(folder, name))
  } catch {
    return []
  }
}
