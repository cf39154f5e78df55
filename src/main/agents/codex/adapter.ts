import { existsSync, mkdirSync, readFileSync, rmdirSync } from 'node:fs'
import { join } from 'node:path'
import { guardedGitEnv } from '../../agentGuard/gitEnvironment.ts'
import { gitMetadataDirs } from '../../agentGuard/gitMetadata.ts'
import { codexMcpConfig } from '../../mcp/agentConfig.ts'
import { readIfExists } from '../../base/files.ts'
import { makePrivateFile } from '../../base/privateTemp.ts'
import type { PreparedGuard } from '../../agentGuard/prepare.ts'
import { canonicalPath, inside, targetAt } from '../../base/paths.ts'
import { codexDefaultHome } from '../../accounts/programs/codexLogin.ts'
import { accountEnv } from '../../accounts/store.ts'
import { compilerCaches, sandboxGoCache, userGoCaches } from '../../toolchain/buildCaches.ts'
import { hookCall } from '../claude/guard.ts'
import { createCodexHomeOverlay } from './overlay.ts'
import type { AgentAdapter, AgentListener, AgentProcess, AgentResult, AgentRunOptions } from '../contract.ts'
import { toldFailure } from '../failure.ts'
import { codexLineParser, plainLogLine } from './lines.ts'
import { codexSessionUsage } from './session.ts'
import { parserState } from '../parsers.ts'
import { permittedCodexMcpServers } from '../permittedServers.ts'
import { type PrivateFiles, privateFiles } from '../privateFiles.ts'
import {
  errorMessage,
  isGuardedRun,
  launchGuarded,
  parseStructured,
  refuseForeignSession,
  runProgram,
  safeListener,
  withInstructions,
} from '../run.ts'

/** That it reads the prompt, and each try to renew its login: what comes of those stands among its lines. */
const STDERR_NOISE = /^(?:reading (?:additional )?(?:input|prompt) from stdin|\S+ +ERROR codex_login::)/i

export const codexAdapter: AgentAdapter = {
  provider: 'codex',
  run: (options, onEvent) => {
    refuseForeignSession(options)
    return launchGuarded('codex', options, () => launchTwice(options, onEvent))
  },
}

/** What Codex says when it can't renew the login. */
const NOT_RENEWED = /please log out and sign in again/i

/**
 * Each Codex renews the login by itself, and that works once: of those that start together, all but the first are refused.
 * By then the new login is there for them.
 */
function launchTwice(options: AgentRunOptions, onEvent: AgentListener): AgentProcess {
  const tell = safeListener(onEvent)
  const before = storedLogin(options)
  let running = launch(options, onEvent)
  const finish = async (): Promise<AgentResult> => {
    let result = await running.result
    if (!result.cancelled && NOT_RENEWED.test(result.errorMessage ?? '') && storedLogin(options) !== before) {
      tell({ type: 'system', text: 'The login has been renewed meanwhile — starting again' })
      running = launch(options, onEvent)
      result = await running.result
    }
    tell({ type: 'result', text: result.finalText, isError: result.isError })
    return result
  }
  return { result: finish(), cancel: () => running.cancel() }
}

function homeOf({ accountId }: AgentRunOptions): string {
  return accountEnv('codex', accountId)['CODEX_HOME'] ?? codexDefaultHome()
}

function storedLogin(options: AgentRunOptions): string | undefined {
  try {
    return readFileSync(join(homeOf(options), 'auth.json'), 'utf8')
  } catch {
    return undefined
  }
}

function launch(options: AgentRunOptions, onEvent: AgentListener): AgentProcess {
  const { cwd, guard, jsonSchema, resumeSessionId, systemAppend = '' } = options
  if (guard && guard.codexRules.trim() === '') throw new Error('Codex guard rules are required')
  const files = privateFiles()
  const state = parserState(options.resumeSessionId)
  if (!options.readOnly) {
    removeShields(cwd)
    files.add(() => removeShields(cwd))
  }
  try {
    const mcp = codexMcpConfig(permittedCodexMcpServers(options, isGuardedRun(options)))
    const account = accountEnv('codex', options.accountId)
    const home = homeOf(options)
    const guarded = guard ? { ...guardedGitEnv(), GOCACHE: sandboxGoCache() } : {}
    const env: Record<string, string | undefined> = { ...mcp.env, ...account, ...guarded }
    let places = guard ? writablePlaces(guard) : options.readOnly ? [] : buildPlaces(home, cwd)
    if (guard) {
      const overlay = createCodexHomeOverlay(home, {
        rules: guard.codexRules,
        project: canonicalPath(cwd),
        places,
        ...(guard.codexHook ? { hook: codexHookCommand(guard) } : {}),
      })
      files.add(overlay.cleanup)
      env['CODEX_HOME'] = overlay.home
      // The user may move or delete a repository meanwhile. On Linux Codex would run no command any more, but for links.
      if (process.platform === 'linux') places = overlay.links
    }
    const args = [...optionArgs(options, places), ...schemaArgs(jsonSchema, files), ...mcp.args, '-']
    return runProgram(
      {
        command: 'codex',
        args,
        cwd,
        stdin: withInstructions([systemAppend], options.prompt),
        env,
        parse: codexLineParser(resumeSessionId ? codexSessionUsage(home, resumeSessionId) : {}),
        state,
        filterStderr: withoutNoise,
      },
      onEvent,
      ({ exitCode, cancelled, lastWords, failed }) => {
        files.removeAll()
        const { sessionId, finalText } = state
        return {
          exitCode,
          sessionId,
          finalText,
          structured: jsonSchema ? parseStructured(finalText) : null,
          isError: failed,
          cancelled,
          ...(failed ? toldFailure('codex', errorMessage(state.errorMessage, lastWords), state.refusal) : {}),
        }
      },
    )
  } catch (error) {
    files.removeAll()
    throw error
  }
}

/**
 * While a command runs, Codex covers these folders, and makes those that are missing. One that was killed leaves them, and
 * the next would warn of a project's own configuration. What has anything in it stays.
 */
function removeShields(cwd: string): void {
  for (const name of ['.agents', '.aws', '.codex']) {
    try {
      rmdirSync(join(cwd, name))
    } catch {
      // Missing, or in use.
    }
  }
}

/** Of a hook that fails, Codex wants to hear why: without a text, exit code 2 blocks nothing in older versions. */
function codexHookCommand(guard: PreparedGuard): string {
  return `${hookCall(guard)} || sh -c 'echo "The agent guard failed." >&2; exit 2'`
}

/** Codex closes the git folder of each place where it may write, and of no other. */
function writablePlaces({ sandboxAllowWrite, roots }: PreparedGuard): readonly string[] {
  return sandboxAllowWrite.filter((path) => roots.some((root) => inside(root, path)))
}

/**
 * Go and ccache can build nothing without writing into their caches. Places named on the command line stand in for those where the user lets
 * Codex write, so these are named again.
 */
function buildPlaces(home: string, cwd: string): readonly string[] {
  const caches = userGoCaches()
  const submodules = submodulePlace(cwd)
  const needed = [...(existsSync(join(cwd, 'go.mod')) ? caches : []), ...submodules]
  for (const folder of needed) mkdirSync(folder, { recursive: true })
  // On Linux Codex runs no command where one of its places is missing.
  const places = [...caches, ...compilerCaches(), ...submodules].filter((folder) => existsSync(folder))
  return places.length > 0 ? [...userPlaces(readIfExists(join(home, 'config.toml')) ?? ''), ...places] : []
}

/** Where git keeps the submodules of a linked worktree, which begins without any. */
function submodulePlace(cwd: string): readonly string[] {
  const isLinked = targetAt(join(cwd, '.git'))?.isFile()
  const [own] = isLinked && existsSync(join(cwd, '.gitmodules')) ? gitMetadataDirs(cwd) : []
  return own === undefined ? [] : [join(own, 'modules')]
}

function userPlaces(config: string): readonly string[] {
  const [, list = ''] = /^[^#\n]*\bwritable_roots\s*=\s*\[([^\]]*)\]/m.exec(config) ?? []
  return [...list.matchAll(/"([^"\n]*)"|'([^'\n]*)'/g)].map(([, plain, literal]) => plain ?? literal ?? '')
}

function optionArgs(options: AgentRunOptions, places: readonly string[]): readonly string[] {
  const { resumeSessionId, readOnly, profile, webSearch, images = [] } = options
  const mode = readOnly ? 'read-only' : 'workspace-write'
  const withoutApps = options.codexApps === false || profile === 'title' || profile === 'agent' || isGuardedRun(options)
  return [
    'exec',
    // The hook of our own home for the run; without this flag Codex leaves it out, and says nothing.
    ...(options.guard?.codexHook ? ['--dangerously-bypass-hook-trust'] : []),
    ...(resumeSessionId
      ? ['resume', resumeSessionId, ...override('sandbox_mode', mode)]
      : ['--sandbox', mode, '-C', options.cwd]),
    // Nobody is there to ask. Codex would say so on its error output in every run.
    ...override('approval_policy', 'never'),
    ...(readOnly ? [] : override('sandbox_workspace_write.network_access', true)),
    ...(places.length > 0 ? override('sandbox_workspace_write.writable_roots', places) : []),
    ...(withoutApps ? ['--disable', 'apps'] : []),
    ...(webSearch === undefined ? [] : override('web_search', webSearch ? 'live' : 'disabled')),
    ...(options.skipProjectDocs ? override('project_doc_max_bytes', 0) : []),
    ...(options.effort ? override('model_reasoning_effort', options.effort) : []),
    ...(profile === 'title' && !resumeSessionId ? ['--ephemeral'] : []),
    ...(options.imageGeneration ? ['--enable', 'image_generation'] : []),
    ...images.flatMap((path) => ['--image', path]),
    '--json',
    '--skip-git-repo-check',
    '-m',
    options.model,
  ]
}

function override(key: string, value: string | number | boolean | readonly string[]): readonly string[] {
  return ['-c', `${key}=${JSON.stringify(value)}`]
}

function schemaArgs(schema: object | undefined, files: PrivateFiles): readonly string[] {
  if (!schema) return []
  const { file, cleanup } = makePrivateFile('schema', 'schema.json', JSON.stringify(schema))
  files.add(cleanup)
  return ['--output-schema', file]
}

function withoutNoise(text: string): string {
  const lines = text.split('\n').filter((line) => line.trim() !== '' && !STDERR_NOISE.test(line.trim()))
  return lines.map(plainLogLine).join('\n')
}
