/*
 * Describes the run_tests tool and carries out calls to it. A call passes through checks of its
 * name, context, arguments, folder and command, in this order, and the first that fails ends it
 * with a refusal. What is left goes to runTests, and its outcome is returned both as text and as
 * structured data. Refusals set isError; failed tests don't, since the tool itself has done its
 * work.
 */
import { isRecord } from '../../../shared/json.ts'
import { TEST_TOOLS_MAX_TIMEOUT_SEC } from '../../../shared/testTools.ts'
import { ACCEPTED, validateTestCommand } from './commandPolicy.ts'
import type { TestToolsContext } from './context.ts'
import type { TestCommandResult } from './response.ts'
import { runTests } from './runner.ts'
import { resolveTestCwd } from './testFolder.ts'

const DEFAULT_TIMEOUT_SEC = 600

const RUN_TESTS = {
  name: 'run_tests',
  description: `Use instead of Bash for project tests, typechecks, linters and builds whose full output is not needed. ${ACCEPTED} Every command must pass the irreversible-command and path rules; rejected commands require the normal shell approval flow. On success it returns one concise PASSED line per command; on failure it returns only the failing tests and error messages plus a full log path that can be read for more.`,
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    properties: {
      command: {
        type: 'string',
        description:
          'Command to validate and run (e.g. "pnpm test", "npm test -- src/foo.test.ts", "pytest tests/test_x.py -k name"). Prefer targeted commands. Omitting it runs the default verification commands; when verification gates are on, kIVO runs the project checks automatically after your turn, so that is usually unnecessary.',
      },
      cwd: {
        type: 'string',
        description: 'Working directory relative to the run root. Must stay inside the run directory.',
      },
      timeoutSec: {
        type: 'integer',
        minimum: 1,
        maximum: TEST_TOOLS_MAX_TIMEOUT_SEC,
        description: `Total timeout for the entire call, shared by all commands, in seconds (1..${TEST_TOOLS_MAX_TIMEOUT_SEC}, default ${DEFAULT_TIMEOUT_SEC}).`,
      },
    },
  },
}

export interface ToolResult {
  readonly content: readonly { readonly type: 'text'; readonly text: string }[]
  readonly isError: boolean
  /** Agent programs tell the model this and not the text, so it holds the text too. */
  readonly structuredContent?: {
    readonly status: 'passed' | 'failed'
    readonly content: string
    readonly results: readonly Pick<TestCommandResult, 'command' | 'status' | 'exitCode' | 'durationMs' | 'logFile'>[]
  }
}

export function listTools(): readonly object[] {
  return [RUN_TESTS]
}

/** What the agent can mend is an answer; a call that was cancelled or could not run at all fails. */
export async function callTool(
  name: string,
  args: unknown,
  context: TestToolsContext | undefined,
  signal?: AbortSignal,
): Promise<ToolResult> {
  if (name !== RUN_TESTS.name) return refusal(`Unknown tool: ${name}`)
  if (!context) return refusal('Test runner context is unavailable.')
  if (args !== undefined && !isRecord(args)) return refusal('Invalid arguments: expected an object.')
  // An empty command stands for the default ones, so a missing one is treated the same.
  const { command = '', cwd: folder, timeoutSec = DEFAULT_TIMEOUT_SEC } = args ?? {}
  if (typeof command !== 'string') return refusal('Invalid "command": expected a string.')
  if (folder !== undefined && typeof folder !== 'string') return refusal('Invalid "cwd": expected a string.')
  // Written as a negated range so that NaN, for which every comparison is false, is refused too.
  if (typeof timeoutSec !== 'number' || !(timeoutSec >= 1 && timeoutSec <= TEST_TOOLS_MAX_TIMEOUT_SEC)) {
    return refusal(`Invalid "timeoutSec": expected a number between 1 and ${TEST_TOOLS_MAX_TIMEOUT_SEC}.`)
  }
  let cwd: string
  try {
    // Resolved before the command is judged, because the command's rules are applied to the real
    // folder.
    cwd = resolveTestCwd(context.cwd, folder)
  } catch (error) {
    return refusal(`Invalid "cwd": ${(error as Error).message}`)
  }
  const wanted = command.trim()
  if (wanted === '' && context.defaultCommands.length === 0) return NO_COMMANDS
  try {
    // The project's own checks run after the turn anyway, whatever they are.
    const isOwnCheck = wanted === '' || context.defaultCommands.some((check) => check.command === wanted)
    if (!isOwnCheck) validateTestCommand(wanted, context, cwd)
  } catch (error) {
    return refusal(`Command rejected: ${(error as Error).message}`)
  }
  // Stands outside the try blocks, so a cancelled run rejects and the caller can tell it from a
  // refusal. Fractions of a second are dropped: 1.5 gives 1000 ms, and as the least accepted value
  // is 1, the time never becomes 0.
  const { status, text, results } = await runTests({
    cwd,
    rootCwd: context.cwd,
    repoPath: context.repoPath,
    commands: wanted === '' ? context.defaultCommands : [{ command: wanted }],
    timeoutMs: Math.floor(timeoutSec) * 1000,
    logDir: context.logDir,
    signal,
  })
  return report(status, text, results)
}

/**
 * Built once when the module loads, which works above the definition of report because function
 * declarations are hoisted. It counts as failed, so the command line doesn't exit with 0 when
 * nothing was run.
 */
const NO_COMMANDS = report(
  'failed',
  'No default test commands are configured or detected for this project. Pass a "command" argument (for example "npm test" or "pytest").',
  [],
)

function report(status: 'passed' | 'failed', text: string, results: readonly TestCommandResult[]): ToolResult {
  // The same text goes into both places, so a client that reads only one of them misses nothing of
  // it.
  return { ...answer(text), structuredContent: { status, content: text, results: results.map(inShort) } }
}

function answer(text: string): ToolResult {
  return { content: [{ type: 'text', text }], isError: false }
}

function refusal(text: string): ToolResult {
  return { ...answer(text), isError: true }
}

/**
 * Picks the fields by name, so others, such as the reason of a skipped command, don't get into the
 * structured data. The text is built from the full results.
 */
function inShort({ command, status, exitCode, durationMs, logFile }: TestCommandResult) {
  return { command, status, exitCode, durationMs, logFile }
}
