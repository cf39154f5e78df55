import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { getVerifyCommands } from '../../../shared/repoSettings.ts'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { AgentProvider, Project, Task } from '../../../shared/types.ts'
import type { PrivateFiles } from '../../agents/privateFiles.ts'
import { adapterCapabilities } from '../../launch/launchPolicy.ts'
import type { McpRunRequest } from '../../mcp/inject.ts'
import type { TestCommand } from '../../toolServers/tests/context.ts'
import {
  createTestToolsRunDir,
  testCliInstructions,
  testMcpInstructions,
  testToolsScript,
} from '../../toolServers/tests/runFolder.ts'
import type { AgentAttemptOptions } from '../types.ts'
import { detectDefaultVerifyCommands } from '../verification/verificationCommands.ts'

/** The tools with which a worker tries out what it makes. */
export interface WorkerTools {
  readonly servers: Pick<McpRunRequest, 'testTools'>
  /** Logs and pictures that the tools leave for the agent. */
  readonly readablePaths: readonly string[]
  readonly instructions: readonly string[]
}

const NONE: WorkerTools = { servers: {}, readablePaths: [], instructions: [] }

/** Guarded workers get none: the programs that these tools start would run outside the guard. */
export function prepareWorkerTools(
  project: Project,
  task: Task,
  provider: AgentProvider,
  options: AgentAttemptOptions,
  files: PrivateFiles,
): WorkerTools {
  if (task.agentGuard || options.launchProfile !== 'worker') return NONE
  return options.readOnly ? NONE : testTools(project, task, provider, options, files)
}

function testTools(
  project: Project,
  task: Task,
  provider: AgentProvider,
  options: AgentAttemptOptions,
  files: PrivateFiles,
): WorkerTools {
  const script = testToolsScript()
  if (script === null) return NONE
  const { cwd, repoPath } = options
  const { contextFile, readableLogAnchor, cleanup } = createTestToolsRunDir({
    cwd,
    defaultCommands: defaultCommands(project, task, options),
    ...(repoPath === undefined || repoPath === cwd ? {} : { repoPath }),
  })
  files.add(cleanup)
  // Codex gets the test runner as a command line instead.
  const asServer = adapterCapabilities(provider).perRunMcp && provider !== 'codex'
  return {
    servers: asServer ? { testTools: { file: contextFile, script } } : {},
    readablePaths: [readableLogAnchor],
    instructions: [asServer ? testMcpInstructions() : testCliInstructions({ contextFile, script })],
  }
}

/** The checks that the worker's turn is judged by. */
function defaultCommands(
  project: Project,
  task: Task,
  { cwd, repoPath = cwd, verificationCommands = [] }: AgentAttemptOptions,
): readonly TestCommand[] {
  const inRepository = task.repo !== null && task.repo !== WORKSPACE_TARGET
  const configured = inRepository ? getVerifyCommands(project.settings.verifyCommands, task.repo) : []
  const chosen = configured.length > 0 ? configured : verificationCommands
  if (chosen.length > 0) return chosen.map((command) => ({ command }))
  // A worktree without packages borrows those of the main checkout.
  const borrows = repoPath !== cwd && existsSync(join(repoPath, 'node_modules'))
  return detectDefaultVerifyCommands(cwd, []).map(({ command, reason }) =>
    reason === undefined || borrows ? { command } : { command, reason },
  )
}
