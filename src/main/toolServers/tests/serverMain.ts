/**
 * The test tools server: a program that a worker starts beside itself to run the project's tests quietly. It speaks
 * JSON-RPC on its standard streams, line by line, and ends with its input. With the argument "run" it runs one command
 * and prints what the tool would answer, for agents that can't be given a server.
 */
import { readFileSync } from 'node:fs'
import { forgetRelativeFolders } from '../../base/env.ts'
import { TEST_TOOLS_CONTEXT_ENV } from '../../../shared/testTools.ts'
import { TEST_TOOLS_SERVER } from '../../mcp/builtIn.ts'
import { inputLines } from '../inputLines.ts'
import { handleLine } from '../rpc.ts'
import { parseRunArgs } from './commandLine.ts'
import type { TestToolsContext } from './context.ts'
import { testToolsSession } from './session.ts'
import { callTool } from './tools.ts'

const END_SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const

function report(problem: string): void {
  process.stderr.write(`${TEST_TOOLS_SERVER}: ${problem}\n`)
}

/** Without a context the server still runs and says so to whoever calls a tool. */
function loadContext(): TestToolsContext | undefined {
  const file = process.env[TEST_TOOLS_CONTEXT_ENV]
  if (!file) {
    report(`${TEST_TOOLS_CONTEXT_ENV} is not set`)
    return undefined
  }
  try {
    return (JSON.parse(readFileSync(file, 'utf8')) as TestToolsContext | null) ?? undefined
  } catch (error) {
    report(`cannot read context: ${(error as Error).message}`)
    return undefined
  }
}

/** Lines are answered side by side, each as soon as its answer is there. */
async function serve(): Promise<void> {
  const session = testToolsSession(loadContext())
  let ending = false
  const end = (): void => {
    if (ending) return
    ending = true
    session
      .close()
      .catch(reportFailure)
      .finally(() => process.exit(0))
  }
  for (const signal of END_SIGNALS) process.on(signal, end)
  // The agent has gone without closing our input.
  process.stdout.on('error', end)

  const answer = async (line: string): Promise<void> => {
    const text = await handleLine(line, session.handle)
    if (text !== undefined && !ending) process.stdout.write(`${text}\n`)
  }
  try {
    for await (const line of inputLines()) if (!ending) answer(line).catch(reportFailure)
  } finally {
    end()
  }
}

async function runOnce(args: readonly string[]): Promise<void> {
  const context = loadContext()
  process.exitCode = 1
  if (!context) return
  const cancel = new AbortController()
  for (const signal of END_SIGNALS) process.once(signal, () => cancel.abort(new Error(`Cancelled by ${signal}`)))
  const { content, isError, structuredContent } = await callTool(
    'run_tests',
    parseRunArgs(args),
    context,
    cancel.signal,
  )
  process.stdout.write(`${content.map(({ text }) => text).join('\n')}\n`)
  if (!isError && structuredContent?.status === 'passed') process.exitCode = 0
}

function reportFailure(error: unknown): void {
  report(error instanceof Error ? (error.stack ?? error.message) : String(error))
}

forgetRelativeFolders(process.env)
const [mode, ...args] = process.argv.slice(2)
if (mode === 'run') runOnce(args).catch((error: unknown) => report((error as Error).message))
else serve().catch(reportFailure)
