import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { TEST_TOOLS_CONTEXT_ENV } from '../../../shared/testTools.ts'
import { isProgram } from '../../agentGuard/script.ts'
import { makePrivateTemp, removePrivateTemp, writePrivateFile } from '../../base/privateTemp.ts'
import { shellWord } from '../../base/shellQuote.ts'
import { ACCEPTED } from './commandPolicy.ts'
import type { TestToolsContext } from './context.ts'

/** What the test tools of one attempt work with. */
interface TestToolsRunDir {
  readonly contextFile: string
  /** A path in the folder of the logs, which the agent may read. There is no such file. */
  readonly readableLogAnchor: string
  /** For every way out. May be called more than once. */
  readonly cleanup: () => void
}

export function createTestToolsRunDir({
  cwd,
  defaultCommands,
  repoPath,
}: Omit<TestToolsContext, 'logDir'>): TestToolsRunDir {
  const folder = makePrivateTemp('tests')
  const cleanup = (): void => removePrivateTemp(folder)
  const [contextFile, logDir] = [join(folder, 'context.json'), join(folder, 'logs')]
  const context: TestToolsContext = { cwd, defaultCommands, logDir, ...(repoPath ? { repoPath } : {}) }
  try {
    mkdirSync(logDir, { mode: 0o700 })
    writePrivateFile(contextFile, JSON.stringify(context))
  } catch (error) {
    cleanup()
    throw error
  }
  return { contextFile, readableLogAnchor: join(logDir, 'output.log'), cleanup }
}

/** The server's program. The build puts it beside the core; there is none when the core runs from its sources. */
export function testToolsScript(): string | null {
  const path = fileURLToPath(new URL('toolServers/tests.js', import.meta.url))
  return isProgram(path) ? path : null
}

/** For agents that have the server. */
export function testMcpInstructions(): string {
  return [
    'Test runner: use `kivo_tests.run_tests` for project tests, typechecks, linters, and builds (e.g. `pnpm test`, `npm test`, `pytest`).',
    'Every command must pass the irreversible-command and path rules. Rejected commands require the normal shell approval flow. Passing runs return one concise line per command; failures return only failing details plus a full log path. The timeout is shared by all commands in a call.',
  ].join('\n')
}

/** For agents that can only run commands. */
export function testCliInstructions({
  contextFile,
  script,
  execPath = process.execPath,
}: {
  readonly contextFile: string
  readonly script: string
  readonly execPath?: string
}): string {
  const program = [`${TEST_TOOLS_CONTEXT_ENV}=${shellWord(contextFile)}`, shellWord(execPath), shellWord(script)]
  const call = [...program, 'run -- <command>'].join(' ')
  return [
    'Test runner (CLI fallback; no test MCP server is attached):',
    `Run tests, typechecks, linters, and builds via \`${call}\` (prefer targeted commands; omitting \`-- <command>\` runs project defaults, usually unnecessary as enabled verification gates run the project checks after your turn; optional \`--cwd <rel>\`, \`--timeout <sec>\` for the whole call) so passing runs return one line and failures return only extracted errors plus a full log path. ${ACCEPTED} Commands must pass the irreversible-command and path rules; use the normal shell approval flow for rejected commands.`,
  ].join('\n')
}
