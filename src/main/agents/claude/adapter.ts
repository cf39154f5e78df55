import { dirname } from 'node:path'
import type { AgentFailure } from '../../../shared/fallback.ts'
import { PROJECT_TOOLS_SERVER } from '../../../shared/projectTools.ts'
import { CLAUDE_DENY_RULES } from '../../agentGuard/denyRules.ts'
import { CLAUDE_SHELL_START, type ClaudeMcpConfig, claudeMcpConfig } from '../../mcp/agentConfig.ts'
import { guardedGitEnv } from '../../agentGuard/gitEnvironment.ts'
import {
  ASSISTANT_TOOLS_SERVER,
  BROWSER_TOOLS_SERVER,
  TEST_TOOLS_CALL_TIMEOUT_MS,
  TEST_TOOLS_SERVER,
} from '../../mcp/builtIn.ts'
import type { ResolvedMcpServer } from '../../mcp/inject.ts'
import { accountEnv, accountExists, activeAccountId } from '../../accounts/store.ts'
import { recordClaudeRateLimitEvent } from '../../accounts/usage/usage.ts'
import type { Env } from '../../base/env.ts'
import { claudeGuardSettings, mcpPrivateDirs } from './guard.ts'
import type { AgentAdapter, AgentListener, AgentProcess, AgentRunOptions } from '../contract.ts'
import { toldFailure } from '../failure.ts'
import { parseClaudeLine } from './lines.ts'
import { noteServers, serverWait } from './toolServers.ts'
import { type LineParser, parserState } from '../parsers.ts'
import { permittedMcpServers } from '../permittedServers.ts'
import { type PrivateFiles, privateFiles } from '../privateFiles.ts'
import {
  errorMessage,
  isGuardedRun,
  launchGuarded,
  readableFolderArgs,
  refuseForeignSession,
  runProgram,
  safeListener,
  withInstructions,
} from '../run.ts'

const WEB_TOOLS = ['WebSearch', 'WebFetch']
const READING_TOOLS = ['Read', 'Grep', 'Glob']
const WRITING_TOOLS = ['Bash', 'Edit', 'Write', 'MultiEdit', 'NotebookEdit']
const GUARDED_BASE_TOOLS = [...WRITING_TOOLS, 'Read', 'Glob', 'Grep', 'TodoWrite']
const UNFIT_TOOLS = [
  // It leads into a worktree beside the user's own checkout, where nobody looks for the work.
  'EnterWorktree',
  // It goes on after the answer, and each line that it sees is one more request.
  'Monitor',
]
/** All worktrees share the user's list of stashes. Looking at it is harmless. */
const STASHING = ['', ' -*', ' push:*', ' save:*', ' pop:*', ' apply:*', ' drop:*', ' clear:*', ' branch:*'].map(
  (rest) => `Bash(git stash${rest})`,
)
const GUARDED_DISALLOWED_BUILTINS = [
  'Agent',
  'Task',
  'PowerShell',
  'Skill',
  'SlashCommand',
  ...UNFIT_TOOLS,
  'CronCreate',
  'RemoteTrigger',
]

/** Servers whose tools a writing run may call without asking. */
const PRE_ALLOWED_SERVERS = [PROJECT_TOOLS_SERVER, BROWSER_TOOLS_SERVER, TEST_TOOLS_SERVER]

/** Else the program goes on after its answer, for as long as a command in the background runs or until a time it has set. */
const ENDS_WITH_ITS_ANSWER = { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1', CLAUDE_CODE_DISABLE_CRON: '1' }

/** A key in the user's own settings would take the place of the subscription, and cost money unseen. */
const NO_KEYS = JSON.stringify({ env: { ANTHROPIC_API_KEY: '', ANTHROPIC_AUTH_TOKEN: '' }, apiKeyHelper: '' })

/** Linux refuses a program whose single argument is longer than this, with its closing NUL. */
const MAX_ARGUMENT_BYTES = 131_071

export const claudeAdapter: AgentAdapter = {
  provider: 'claude',
  run: (options, onEvent) => {
    refuseForeignSession(options)
    return launchGuarded('claude', options, () => launch(options, onEvent))
  },
}

const WRITING_MODE = 'auto'
const UNFIT_MODEL: AgentFailure = { kind: 'unavailable', ofModel: true }

/** On Linux, Claude Code's sandbox covers these names with empty files, so that no command can make them. */
const SANDBOX_FILES =
  process.platform === 'linux'
    ? 'Your sandbox shows files in the working folder that do not exist: `git status` may list .bash_profile, .bashrc, .claude, .gitconfig, .gitmodules, .idea, .mcp.json, .profile, .ripgreprc, .vscode, .zprofile and .zshrc as untracked. Ignore those that it lists so, and never name them as changed files.'
    : ''

/** Claude Code takes another mode without a word where the model or the user's settings don't allow the one it was given. */
const MAY_NOT_WRITE =
  'Claude Code may not change files here: its "auto" permission mode is not available for this model, or is turned off in your settings.'

function launch(options: AgentRunOptions, onEvent: AgentListener): AgentProcess {
  const guarded = isGuardedRun(options)
  const files = privateFiles()
  const toldCostUsd = options.resumeSessionId ? options.toldCostUsd : 0
  const state = parserState(null, rateLimitRecorder(options.accountId), toldCostUsd)
  // What can't stand on the command line is told with the prompt: a long text, or one that was never UTF-8.
  const systemAppend = [options.systemAppend ?? '', guarded && !options.readOnly ? SANDBOX_FILES : '']
    .filter((text) => text !== '')
    .join('\n\n')
  const appendFits = Buffer.byteLength(systemAppend) <= MAX_ARGUMENT_BYTES && !systemAppend.includes('\0')
  let stoppedBy: 'user' | 'mode' | undefined
  const startedAt = performance.now()
  const parse: LineParser = (line) => {
    const hadBegun = state.sessionId !== null
    const events = parseClaudeLine(line, state)
    if (!hadBegun && state.sessionId !== null) noteServers(state.toolServers, performance.now() - startedAt)
    const { permissionMode = WRITING_MODE } = state
    if (options.readOnly || stoppedBy || permissionMode === WRITING_MODE) return events
    stoppedBy = 'mode'
    running.cancel()
    return [...events, { type: 'stderr', text: MAY_NOT_WRITE }]
  }
  let running: AgentProcess
  try {
    const servers = permittedMcpServers(options, guarded)
    const mcp = claudeMcpConfig(servers)
    files.add(mcp.cleanup)
    tellOfWait(servers, onEvent)
    running = runProgram(
      {
        command: 'claude',
        args: [
          ...modelArgs(options, mcp),
          ...guardArgs(options, servers, mcp, files),
          ...(options.readOnly ? readOnlyArgs(options, guarded, servers) : writingArgs(options, guarded, servers)),
          ...(systemAppend !== '' && appendFits ? ['--append-system-prompt', systemAppend] : []),
          ...(options.jsonSchema ? ['--json-schema', JSON.stringify(options.jsonSchema)] : []),
          ...(guarded ? [] : readableFolderArgs(options)),
          ...(options.resumeSessionId ? ['--resume', options.resumeSessionId] : []),
        ],
        cwd: options.cwd,
        stdin: appendFits ? options.prompt : withInstructions([systemAppend], options.prompt),
        env: runEnvironment(options, servers, mcp),
        parse,
        state,
        filterStderr: withoutNoise,
      },
      onEvent,
      ({ exitCode, cancelled, lastWords, failed }) => {
        files.removeAll()
        const { sessionId, finalText, structured } = state
        const mayNotWrite = stoppedBy === 'mode'
        const named = mayNotWrite ? UNFIT_MODEL : (state.refusal ?? state.limit)
        const reported = mayNotWrite ? MAY_NOT_WRITE : state.errorMessage
        return {
          exitCode,
          sessionId,
          finalText,
          structured,
          isError: failed,
          cancelled: cancelled && !mayNotWrite,
          ...(failed ? toldFailure('claude', errorMessage(reported, lastWords), named) : {}),
        }
      },
    )
    const cancel = (): void => {
      stoppedBy = 'user'
      running.cancel()
      // A guarded agent keeps its confinement for as long as it lives.
      if (!guarded) files.removeAll()
    }
    return { result: running.result, cancel }
  } catch (error) {
    files.removeAll()
    throw error
  }
}

/** Claude Code says nothing until the last of its servers has answered, or half a minute is over. */
function tellOfWait(servers: readonly ResolvedMcpServer[], onEvent: AgentListener): void {
  const builtIn = [...PRE_ALLOWED_SERVERS, ASSISTANT_TOOLS_SERVER]
  const names = servers.map(({ name }) => name).filter((name) => !builtIn.includes(name))
  if (names.length > 0) safeListener(onEvent)({ type: 'status', text: `Waiting for MCP servers: ${names.join(', ')}` })
}

function modelArgs({ model }: AgentRunOptions, { file }: ClaudeMcpConfig): readonly string[] {
  const output = ['-p', '--output-format', 'stream-json', '--verbose']
  return [...output, '--model', model, ...(file ? ['--mcp-config', file] : [])]
}

function runEnvironment(
  { accountId, effort, guard }: AgentRunOptions,
  servers: readonly ResolvedMcpServer[],
  mcp: ClaudeMcpConfig,
): Env {
  return {
    ...ENDS_WITH_ITS_ANSWER,
    ...serverWait(),
    ...mcp.env,
    // The sandbox of a guarded run keeps the credentials from its commands.
    ...(guard ? guardedGitEnv() : mcp.shellStart ? { [CLAUDE_SHELL_START]: mcp.shellStart } : {}),
    ...accountEnv('claude', accountId),
    ...(effort ? { CLAUDE_CODE_EFFORT_LEVEL: effort } : {}),
    ...(servers.some(({ name }) => name === TEST_TOOLS_SERVER) ? { MCP_TOOL_TIMEOUT: toolTimeout() } : {}),
  }
}

function guardArgs(
  { guard }: AgentRunOptions,
  servers: readonly ResolvedMcpServer[],
  mcp: ClaudeMcpConfig,
  files: PrivateFiles,
): readonly string[] {
  if (!guard) return ['--settings', NO_KEYS]
  const privateFolders = [...(mcp.file ? [dirname(mcp.file)] : []), ...mcpPrivateDirs(servers)]
  const settings = claudeGuardSettings(guard, privateFolders, Object.keys(mcp.env))
  files.add(settings.cleanup)
  return ['--setting-sources', '', '--settings', settings.file]
}

function readOnlyArgs(
  { profile, webSearch }: AgentRunOptions,
  guarded: boolean,
  servers: readonly ResolvedMcpServer[],
): readonly string[] {
  const isTitle = profile === 'title'
  const tools = isTitle ? [] : [...READING_TOOLS, ...(webSearch ? WEB_TOOLS : [])]
  const allowed = [...(webSearch ? tools : []), ...servers.map(({ name }) => `mcp__${name}`)]
  return [
    '--tools',
    tools.join(','),
    '--permission-mode',
    'dontAsk',
    ...(isTitle || guarded ? ['--disable-slash-commands'] : []),
    ...(isTitle ? ['--no-session-persistence'] : []),
    ...(guarded ? ['--strict-mcp-config', '--disallowedTools', disallowed(webSearch, WRITING_TOOLS)] : []),
    ...(allowed.length > 0 ? ['--allowedTools', allowed.join(',')] : []),
  ]
}

function writingArgs(
  { webSearch }: AgentRunOptions,
  guarded: boolean,
  servers: readonly ResolvedMcpServer[],
): readonly string[] {
  const web = webSearch ? WEB_TOOLS : []
  const preAllowed = guarded ? [...PRE_ALLOWED_SERVERS, ASSISTANT_TOOLS_SERVER] : PRE_ALLOWED_SERVERS
  const trusted = servers.filter(({ name }) => preAllowed.includes(name))
  const allowed = [...web, ...trusted.map(({ name }) => `mcp__${name}`)]
  return [
    '--permission-mode',
    WRITING_MODE,
    ...(guarded ? ['--tools', [...GUARDED_BASE_TOOLS, ...web].join(','), '--disable-slash-commands'] : []),
    ...(guarded ? ['--strict-mcp-config'] : []),
    '--disallowedTools',
    guarded ? disallowed(webSearch) : [...UNFIT_TOOLS, ...STASHING].join(','),
    ...(allowed.length > 0 ? ['--allowedTools', allowed.join(',')] : []),
  ]
}

function disallowed(webSearch: boolean | undefined, writingTools: readonly string[] = []): string {
  const web = webSearch ? [] : WEB_TOOLS
  return [...writingTools, ...GUARDED_DISALLOWED_BUILTINS, ...web, ...CLAUDE_DENY_RULES].join(',')
}

/** Claude Code says in each guarded run that its sandbox keeps logins from commands, which is what it is for. */
function withoutNoise(text: string): string {
  const lines = text.split('\n').filter((line) => !line.startsWith('⚠ Sandboxed commands can'))
  return lines.join('\n').trim()
}

function toolTimeout(): string {
  return String(Math.max(Number(process.env['MCP_TOOL_TIMEOUT']) || 0, TEST_TOOLS_CALL_TIMEOUT_MS))
}

/** Limits count for the account that was active when the run began, whatever becomes active meanwhile. */
function rateLimitRecorder(accountId: string | undefined): (info: object) => void {
  const account = accountId && accountExists(accountId, 'claude') ? accountId : activeAccountId('claude')
  return (info) => recordClaudeRateLimitEvent(info, account)
}
