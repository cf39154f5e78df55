import { lstatSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import type { AgentProvider } from '../../shared/types.ts'
import { isGitFolder } from '../base/gitFolders.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { makePrivateTemp, removePrivateTemp, writePrivateFile } from '../base/privateTemp.ts'
import { requireGuardCompatibility } from './admission.ts'
import { GUARD_INPUT_LIMIT, validateGuardContext, type GuardContext } from './context.ts'
import { codexRules } from './denyRules.ts'
import { gitMetadataDirs } from './gitMetadata.ts'
import { agentGuardScript, isProgram } from './script.ts'
import { systemTempRoots } from './tempRoots.ts'

/** All that an adapter needs to launch its agent guarded. */
export interface PreparedGuard {
  /** The hook's only argument. Its folder is private to the run. */
  readonly contextFile: string
  /** The hook, a script for `execPath`. */
  readonly script: string
  readonly execPath: string
  /** The rules file for Codex. */
  readonly codexRules: string
  /** The installed Codex asks the hook before each command. Older ones have only the rules. */
  readonly codexHook: boolean
  /** Git folders and what leads to them: no command of the agent may write there, though they can lie inside the roots. */
  readonly sandboxDenyWrite: readonly string[]
  /**
   * Temporary folders that commands may write; and inside the roots, the repositories with the folders that lead to them.
   * Each is a place of its own in the sandboxes of Linux then, and can't be moved away to put another in its place.
   */
  readonly sandboxAllowWrite: readonly string[]
  /** Where the agent may work. */
  readonly roots: readonly string[]
  /** For the end of the run: until then every tool call reads the context file. */
  readonly cleanup: () => void
}

interface GuardOptions {
  readonly provider: AgentProvider
  /** As the admission of the runtime gave it. */
  readonly cliVersion: string
  readonly profile: string
  readonly context: GuardContext
  /** All repositories inside the roots, also those that no checkpoint covers: no command may change their git folders. */
  readonly checkouts?: readonly string[]
  /** The hook of the application's build, when absent. */
  readonly script?: string
  /** The program that runs the core, when absent. */
  readonly execPath?: string
}

/** Makes the guard of one agent attempt. It leaves nothing behind when it throws. */
export function prepareGuard(options: GuardOptions): PreparedGuard {
  const context = validateGuardContext(options.context)
  const script = options.script ?? agentGuardScript()
  if (script === undefined || !isProgram(script)) {
    throw new Error('Agent guard artifact is missing; build the application first')
  }
  requireGuardCompatibility(options.provider, options.cliVersion, options.profile)

  const folder = makePrivateTemp('agent-guard')
  const cleanup = (): void => removePrivateTemp(folder)
  try {
    const written = canonicalContext(context, [folder, script, dirname(script)])
    const contextFile = join(folder, 'context.json')
    const text = JSON.stringify(written)
    if (Buffer.byteLength(text) > GUARD_INPUT_LIMIT) throw new Error('Guard context is too large')
    writePrivateFile(contextFile, text)
    const others = (options.checkouts ?? []).filter((path) => !written.repos.includes(path))
    const codexHook = options.provider === 'codex' && codexAsksHook(options.cliVersion)
    return {
      contextFile,
      script,
      execPath: options.execPath ?? process.execPath,
      codexRules: codexRules(context, codexHook),
      codexHook,
      sandboxDenyWrite: distinct([
        ...written.repos.flatMap(gitPlaces),
        ...others.flatMap(otherGitPlaces),
        ...written.uncoveredPaths.filter((path) => basename(path) === '.git' || isGitFolder(path)),
      ]),
      sandboxAllowWrite: distinct([
        ...written.tempRoots.map(canonicalPath),
        ...[...written.repos, ...others].flatMap((path) => foldersTo(path, written.roots)),
      ]),
      roots: written.roots,
      cleanup,
    }
  } catch (error) {
    cleanup()
    throw error
  }
}

/** The oldest release that was seen to obey the hook. */
const FIRST_CODEX_WITH_HOOK = [0, 150]

function codexAsksHook(version: string): boolean {
  const [major = 0, minor = 0] = version.split('.').map((part) => Number.parseInt(part, 10))
  const [firstMajor = 0, firstMinor = 0] = FIRST_CODEX_WITH_HOOK
  return major > firstMajor || (major === firstMajor && minor >= firstMinor)
}

function gitPlaces(repository: string): readonly string[] {
  const folders = gitMetadataDirs(repository)
  // In a linked worktree this is a file: a command that changed it could lead the core's git to settings of its own.
  return folders.length === 0 ? [] : [...folders, join(repository, '.git')]
}

/** Also where a ".git" is a link, and of nothing that git can't read either: no checkpoint rests on these. */
function otherGitPlaces(repository: string): readonly string[] {
  try {
    const isFile = lstatSync(join(repository, '.git')).isFile()
    return [...gitMetadataDirs(repository, 'followed'), ...(isFile ? [join(repository, '.git')] : [])]
  } catch {
    return []
  }
}

/** The folders that lead from a root to the path, with the path but without the root. */
export function foldersTo(path: string, roots: readonly string[]): readonly string[] {
  const isInRoot = roots.some((root) => root !== path && inside(root, path))
  return isInRoot ? [...foldersTo(dirname(path), roots), path] : []
}

function canonicalContext(context: Required<GuardContext>, guardPaths: readonly string[]): Required<GuardContext> {
  return {
    roots: context.roots.map(canonicalPath),
    repos: context.repos.map(canonicalPath),
    forbiddenRoots: [...context.forbiddenRoots, ...guardPaths].map(canonicalPath),
    uncoveredPaths: context.uncoveredPaths.map(canonicalPath),
    allowGitCommit: context.allowGitCommit,
    looseSnapshot: context.looseSnapshot,
    canAsk: context.canAsk,
    tempRoots: distinct(
      [...context.tempRoots, ...systemTempRoots()].flatMap((path) => [resolve(path), canonicalPath(path)]),
    ),
  }
}

function distinct(paths: readonly string[]): readonly string[] {
  return [...new Set(paths)]
}
