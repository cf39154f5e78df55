import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { TEST_TOOLS_CONTEXT_ENV, TEST_TOOLS_MAX_TIMEOUT_SEC } from '../../../shared/testTools.ts'
import { type Env, stripPackageManagerEnv, terminalEnv, withUsualFolders } from '../../base/env.ts'
import { SECRET_VARIABLE_PREFIX } from '../../mcp/agentConfig.ts'
import { withProjectTools } from '../../toolchain/projectTools.ts'
import type { TestCommand } from './context.ts'
import { hasLentDependencies } from '../../git/worktrees/lent/dependencies.ts'
import { borrowAllDependencies } from '../../git/worktrees/lent/repositoryPackages.ts'
import { formatTestRunResponse, type TestCommandResult } from './response.ts'
import { runCommand } from './runCommand.ts'

interface TestRunOptions {
  /** Where the commands run: a real path. */
  readonly cwd: string
  /** The folder that the agent works in. */
  readonly rootCwd: string
  /** The main checkout, whose installed packages a worktree without any may use. */
  readonly repoPath?: string | undefined
  /** In order. */
  readonly commands: readonly TestCommand[]
  /** For all commands together. */
  readonly timeoutMs: number
  readonly logDir: string
  readonly signal?: AbortSignal | undefined
}

interface TestRunOutcome {
  readonly status: 'passed' | 'failed'
  /** What the agent reads. */
  readonly text: string
  readonly results: readonly TestCommandResult[]
}

const PACKAGE_INSTALL_RE = /^\s*(?:pnpm|npm|yarn|bun)\s+(?:install|i|ci|add|remove|uninstall|update|up)\b/

/** More than it takes to end a command whose time is over. */
const KILL_MS = 10_000

/** Tells the logs of this process apart. */
let logSequence = 0

/** Runs the commands one after another. One that fails is a result; the run itself fails when it is cancelled. */
export async function runTests(options: TestRunOptions): Promise<TestRunOutcome> {
  const { rootCwd, repoPath, commands, signal } = options
  const budgetMs = Math.min(Math.max(1, options.timeoutMs), TEST_TOOLS_MAX_TIMEOUT_SEC * 1000)
  const deadline = Date.now() + budgetMs
  signal?.throwIfAborted()
  // Who installs packages wants them in the folder itself.
  const installs = commands.some(({ command }) => PACKAGE_INSTALL_RE.test(command))
  const giveBack =
    repoPath === undefined || installs ? undefined : await borrowAllDependencies(rootCwd, repoPath, budgetMs + KILL_MS)
  try {
    const results = await runInOrder(options, deadline)
    return { ...formatTestRunResponse(results, budgetMs), results }
  } finally {
    await giveBack?.()
  }
}

async function runInOrder(options: TestRunOptions, deadline: number): Promise<readonly TestCommandResult[]> {
  const { cwd, commands, logDir, signal } = options
  const env = testEnv(options)
  const results: TestCommandResult[] = []
  for (const [index, { command, reason }] of commands.entries()) {
    signal?.throwIfAborted()
    const notRun = { command, exitCode: null, durationMs: 0, logFile: null }
    if (reason !== undefined) {
      results.push({ ...notRun, status: 'skipped', reason })
      continue
    }
    if (Date.now() >= deadline) return [...results, { ...notRun, status: 'timeout' }]
    const logFile = createLogPath(logDir, index)
    const result = await runCommand({ command, cwd, env, logFile, deadline, signal })
    signal?.throwIfAborted()
    results.push(result)
    if (result.status === 'timeout') break
  }
  return results
}

/** As the project's checks get it, without colours: nobody sees them. The agent that started us has left its own there. */
function testEnv({ cwd, rootCwd }: TestRunOptions): Env {
  const isOwn = (name: string): boolean => name === TEST_TOOLS_CONTEXT_ENV || name.startsWith(SECRET_VARIABLE_PREFIX)
  const inherited = Object.fromEntries(
    Object.entries(stripPackageManagerEnv(terminalEnv())).filter(([name]) => !isOwn(name)),
  )
  const { env } = withProjectTools(cwd, { ...inherited, PATH: withUsualFolders(inherited['PATH'] ?? '') })
  return {
    ...env,
    CI: '1',
    NO_COLOR: '1',
    FORCE_COLOR: '0',
    // Lent packages look outdated to pnpm, which would install them anew before each script.
    ...([cwd, rootCwd].some(hasLentDependencies) ? { pnpm_config_verify_deps_before_run: 'false' } : {}),
  }
}

function createLogPath(logDir: string, index: number): string {
  mkdirSync(logDir, { recursive: true, mode: 0o700 })
  logSequence += 1
  return join(logDir, `${Date.now()}-${logSequence}-${index + 1}.log`)
}
