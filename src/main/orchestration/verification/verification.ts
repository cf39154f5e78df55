import { startSandboxBroker, type SandboxBroker } from '../../commands/broker/broker.ts'
import { NO_SANDBOX, projectShellCommand, userShell, type ShellCommand } from '../../commands/shell.ts'
import { terminalEnv, type Env } from '../../base/env.ts'
import { probe } from '../../base/processes.ts'
import { canonicalPath } from '../../base/paths.ts'
import { makeSocketTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { clipExcerpt } from '../../commands/outputs/failureExcerpt.ts'
import { withProjectTools } from '../../toolchain/projectTools.ts'
import { withSandboxTools } from '../../toolchain/sandboxTools.ts'
import type { RubyToolchain } from '../../toolchain/ruby.ts'
import type { VerifyResult } from '../types.ts'
import { type CheckEnd, type CheckOutcome, isInQuestion, judge, runCheck } from './check.ts'
import {
  hasLentDependencies,
  localizeDependencies,
  type ReturnDependencies,
} from '../../git/worktrees/lent/dependencies.ts'
import { preparesOthers, type VerifyCommandSpec } from './verificationCommands.ts'

export type ProjectRuby = Omit<RubyToolchain, 'env'>

export interface VerifyRunOptions {
  /** Where the checks run: the task's worktree. */
  readonly cwd: string
  readonly commands: readonly VerifyCommandSpec[]
  readonly signal?: AbortSignal
  /** The only folder that the checks may write. Absent: they run without a sandbox. */
  readonly sandboxRoot?: string
  /** For each command. */
  readonly timeoutMs?: number
  /** Runs them, some alone, and sets right what they have done. Absent: they may write whatever they like. */
  readonly beside?: (work: () => Promise<readonly RanCheck[]>, isAlone: boolean) => Promise<readonly RanCheck[]>
  /** Called with each command before it runs or is skipped. */
  readonly onProgress?: (command: string) => void
  /** Tells how the checks end without the task, when some have failed and that can be found out. */
  readonly withoutTask?: (ran: readonly RanCheck[]) => Promise<EndsByCommand>
  /** Called with all that a check has printed. */
  readonly onEnd?: (ran: RanCheck) => void
  /** Called once, when the project asks for a Ruby. */
  readonly onToolchain?: (ruby: ProjectRuby) => void
}

export interface RanCheck {
  readonly check: VerifyCommandSpec
  readonly end: CheckEnd
}

export type EndsByCommand = ReadonlyMap<string, CheckEnd>

/** For each command, unless the caller says otherwise. */
const VERIFY_TIMEOUT_MS = 600_000
export const MAX_CHECKS = 6
/** Of all checks together, each of which can run once more without the task, and again with it. */
export const LONGEST_GATE_MS = 3 * MAX_CHECKS * VERIFY_TIMEOUT_MS
const RUBY_LIMIT_MS = 10_000
const MAX_EXCERPT = 3000
const MAX_EXCERPTS = 8000

/** Runs the checks one after another. A check that fails is a result; the run itself fails when it is aborted. */
export async function runVerifyCommands(options: VerifyRunOptions): Promise<readonly VerifyResult[]> {
  const { commands, beside = (work) => work() } = options
  const ran = await beside(() => runPrepared(options), false)
  const hasFailed = ran.some(({ end }) => isInQuestion(end))
  const without = hasFailed ? await options.withoutTask?.(ran) : undefined
  const again = without ? await runAgain(options, ran, without) : []
  const excerptLimit = Math.min(MAX_EXCERPT, Math.floor(MAX_EXCERPTS / Math.max(1, commands.length)))
  return commands.map((check) => {
    const { command, source, reason = refusalOf(options) ?? '' } = check
    const about = { command, ...(source ? { source } : {}) }
    const end = ran.find((one) => one.check === check)?.end
    if (!end) return { ...about, status: 'skipped', exitCode: null, durationMs: 0, summary: reason, output: '' }
    const first = judgeAgainst(without, check, end)
    const second = again.find((one) => one.check === check)?.end
    const outcome = first.status === 'failed' && second ? judgeAgainst(without, check, second) : first
    const chance = outcome.status === first.status ? {} : { chance: first.summary }
    return { ...about, ...outcome, ...chance, output: clipExcerpt(outcome.output, excerptLimit) }
  })
}

function judgeAgainst(without: EndsByCommand | undefined, { command }: VerifyCommandSpec, end: CheckEnd): CheckOutcome {
  return judge(end, isInQuestion(end) ? without?.get(command) : undefined)
}

/** Some tests fail by chance, and some only beside others: what a task is blamed for has failed once more, and alone. */
async function runAgain(
  options: VerifyRunOptions,
  ran: readonly RanCheck[],
  without: EndsByCommand,
): Promise<readonly RanCheck[]> {
  const { cwd, beside = (work) => work() } = options
  const blamed = ran.filter(
    ({ check, end }) => end.status === 'failed' && judgeAgainst(without, check, end).status === 'failed',
  )
  if (blamed.length === 0) return []
  const commands = leadingTo(blamed, ran, cwd).map(({ check }) => check)
  const again = await beside(() => runPrepared({ ...options, commands }), true)
  return again.filter(({ end }) => end.status !== 'timeout')
}

/** Some checks, and those before them that write what they may need. */
export function leadingTo(some: readonly RanCheck[], ran: readonly RanCheck[], cwd: string): readonly RanCheck[] {
  return ran
    .slice(0, ran.indexOf(some.at(-1)!) + 1)
    .filter((one) => some.includes(one) || preparesOthers(cwd, one.check))
}

/** Only macOS has the sandbox. The task goes on without its checks, or no guarded one would ever reach its reviewer. */
function refusalOf({ sandboxRoot }: VerifyRunOptions): string | undefined {
  return sandboxRoot !== undefined && process.platform !== 'darwin' ? NO_SANDBOX : undefined
}

async function runPrepared(options: VerifyRunOptions): Promise<readonly RanCheck[]> {
  const { cwd, sandboxRoot } = options
  let restoreDependencies: ReturnDependencies | undefined
  let scratch: string | undefined
  let broker: SandboxBroker | undefined
  try {
    restoreDependencies = await localizeDependencies(canonicalPath(sandboxRoot ?? cwd), LONGEST_GATE_MS)
    scratch = sandboxRoot === undefined ? undefined : makeSocketTemp('verify')
    if (sandboxRoot !== undefined && scratch !== undefined) broker = await openBroker(sandboxRoot, scratch)
    return await runInOrder(options, scratch, broker)
  } finally {
    await broker?.close().catch((error: unknown) => console.warn('Could not close the sandbox broker', error))
    await restoreDependencies?.()
    orWarn('Could not remove the scratch folder of the checks', () => {
      if (scratch !== undefined) removePrivateTemp(scratch)
    })
  }
}

/** Without it only those checks fail that start a sandbox of their own. Other systems than macOS have no such sandbox. */
async function openBroker(root: string, scratchDir: string): Promise<SandboxBroker | undefined> {
  if (process.platform !== 'darwin') return undefined
  try {
    return await startSandboxBroker({ root, scratchDir })
  } catch (error) {
    console.warn(`Nested sandbox-exec is unavailable in this verification run: ${(error as Error).message}`)
    return undefined
  }
}

async function runInOrder(
  options: VerifyRunOptions,
  scratch: string | undefined,
  broker: SandboxBroker | undefined,
): Promise<readonly RanCheck[]> {
  const { cwd, commands, signal, timeoutMs = VERIFY_TIMEOUT_MS } = options
  const ownEnv = await checkEnvironment(options, scratch)
  const env = broker?.env(ownEnv) ?? ownEnv
  const sandbox = { loopback: true, ...(broker ? { brokerSocket: broker.socketPath } : {}) }
  const ran: RanCheck[] = []
  for (const check of commands) {
    signal?.throwIfAborted()
    options.onProgress?.(check.command)
    if ((check.reason ?? refusalOf(options)) !== undefined) continue
    const launch: ShellCommand =
      options.sandboxRoot === undefined || scratch === undefined
        ? { cwd, executable: userShell(), args: ['-c', check.command] }
        : projectShellCommand(options.sandboxRoot, cwd, check.command, { ...sandbox, scratchDir: scratch })
    const end = await runCheck(launch, env, { timeoutMs, signal })
    broker?.terminate()
    signal?.throwIfAborted()
    ran.push({ check, end })
    options.onEnd?.({ check, end })
  }
  return ran
}

async function checkEnvironment({ cwd, onToolchain }: VerifyRunOptions, scratch: string | undefined): Promise<Env> {
  const { env, ruby, missing } = withProjectTools(cwd, {
    ...terminalEnv(),
    CI: '1',
    // A test file that can't be loaded, for want of a secret or a package, would keep pytest from running the others.
    PYTEST_ADDOPTS: [process.env['PYTEST_ADDOPTS'], '--continue-on-collection-errors'].filter(Boolean).join(' '),
    // By its name alone nobody learns why a test has failed.
    CTEST_OUTPUT_ON_FAILURE: '1',
    // A command that make echoes tells of no failure, and a task can change it.
    GNUMAKEFLAGS: [process.env['GNUMAKEFLAGS'], '-s'].filter(Boolean).join(' '),
    // At the first package that fails, pnpm would end the tests of all others.
    pnpm_config_bail: 'false',
    // Lent packages look outdated to pnpm, which would install them anew before each script.
    ...(hasLentDependencies(cwd) ? { pnpm_config_verify_deps_before_run: 'false' } : {}),
  })
  if (ruby) onToolchain?.({ ruby })
  else if (missing && onToolchain && !(await isSystemRuby(missing.version, env))) onToolchain({ missing })
  if (scratch === undefined) return env
  // With these a check could act as the application.
  const { KIVO_OPENROUTER_GATEWAY_TOKEN: _token, KIVO_DEBUG_PORT: _port, ...harmless } = env
  const tools = process.platform === 'darwin' ? await withSandboxTools(harmless) : harmless
  return { ...tools, TMPDIR: scratch }
}

async function isSystemRuby(version: string, env: Env): Promise<boolean> {
  const { stdout } = await probe('ruby', ['-e', 'print RUBY_VERSION'], { env, timeoutMs: RUBY_LIMIT_MS })
  return `${stdout}.`.startsWith(`${version}.`)
}

/** What fails here must not keep the worktree from being restored. */
function orWarn(warning: string, action: () => void): void {
  try {
    action()
  } catch (error) {
    console.warn(warning, error)
  }
}
