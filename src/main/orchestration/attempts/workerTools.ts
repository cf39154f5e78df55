/*
 * Gathers the browser and test tools of one worker attempt as server settings, readable paths and
 * prompt instructions. Each builder gives NONE when its script is absent; otherwise it creates a
 * run folder, hands the cleanup to `files` and offers the tool as a server or as a command line
 * program, depending on the provider's adapter. The two results are then merged.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { adapterCapabilities } from '../../../shared/programs/index.ts'
import { getVerifyCommands } from '../../../shared/repoSettings.ts'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { AgentConfig, Project, Task } from '../../../shared/types.ts'
import type { PrivateFiles } from '../../agents/privateFiles.ts'
import { cachedModels } from '../../openrouter/catalog.ts'
import type { McpRunRequest } from '../../mcp/inject.ts'
import {
  browserCliInstructions,
  browserMcpInstructions,
  browserToolsScript,
  createBrowserRunDir,
} from '../../toolServers/browser/runFolder.ts'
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
interface WorkerTools {
  /**
   * Has no entry for a tool that the provider can't take as a server; the agent then learns of it
   * from `instructions` alone.
   */
  readonly servers: Pick<McpRunRequest, 'browserTools' | 'testTools'>
  /** Logs and pictures that the tools leave for the agent. */
  readonly readablePaths: readonly string[]
  readonly instructions: readonly string[]
}

/**
 * One shared value for every refusal. The merge below builds new objects and arrays, so it stays
 * empty.
 */
const NONE: WorkerTools = { servers: {}, readablePaths: [], instructions: [] }

/** Guarded workers get none: the programs that these tools start would run outside the guard. */
export function prepareWorkerTools(
  project: Project,
  task: Task,
  agent: AgentConfig,
  options: AgentAttemptOptions,
  files: PrivateFiles,
): WorkerTools {
  // Leaves before any run folder exists, so there is nothing to clean up.
  if (task.agentGuard || options.launchProfile !== 'worker') return NONE
  const browser = browserTools(agent, files)
  // A read-only attempt keeps the browser but gets no test commands.
  const tests = options.readOnly ? NONE : testTools(project, task, agent, options, files)
  return {
    servers: { ...browser.servers, ...tests.servers },
    readablePaths: [...browser.readablePaths, ...tests.readablePaths],
    instructions: [...browser.instructions, ...tests.instructions],
  }
}

function browserTools({ provider, model }: AgentConfig, files: PrivateFiles): WorkerTools {
  const script = browserToolsScript()
  if (script === null) return NONE
  const { outputDir, temporaryDir, readableAnchor, cleanup } = createBrowserRunDir()
  // Handed over right after the folder is made, so a failure further down does not lose the
  // cleanup.
  files.add(cleanup)
  const asServer = adapterCapabilities(provider).perRunMcp
  // Only openrouter models are looked up; with other providers the model is taken to see images.
  const seesImages = provider !== 'openrouter' || hostedModelSeesImages(model)
  const imageResponses = seesImages ? 'allow' : 'omit'
  return {
    servers: asServer ? { browserTools: { outputDir, temporaryDir, script, imageResponses } } : {},
    readablePaths: [readableAnchor],
    instructions: [
      asServer ? browserMcpInstructions(outputDir, !seesImages) : browserCliInstructions(outputDir, script),
    ],
  }
}

function hostedModelSeesImages(model: string): boolean {
  // The lookup reads the cached catalog only. A model that is not in it, or has no openrouter
  // details, counts as blind, so its pictures are omitted.
  const known = cachedModels().find((entry) => entry.model === model)
  return known?.openrouter?.inputModalities.includes('image') ?? false
}

function testTools(
  project: Project,
  task: Task,
  { provider }: AgentConfig,
  options: AgentAttemptOptions,
  files: PrivateFiles,
): WorkerTools {
  const script = testToolsScript()
  if (script === null) return NONE
  const { cwd, repoPath } = options
  // `repoPath` is passed on only when it differs from `cwd`: '/repo' with a worktree at '/work' is
  // passed, '/repo' with '/repo' is left out.
  const { contextFile, readableLogAnchor, cleanup } = createTestToolsRunDir({
    cwd,
    defaultCommands: defaultCommands(project, task, options),
    ...(repoPath === undefined || repoPath === cwd ? {} : { repoPath }),
  })
  files.add(cleanup)
  // A different capability from the browser's, so one provider may get a server for one tool and
  // command line instructions for the other.
  const asServer = adapterCapabilities(provider).testServer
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
  // Commands configured for the repository win over those in the options; detection runs only when
  // both lists are empty.
  const chosen = configured.length > 0 ? configured : verificationCommands
  if (chosen.length > 0) return chosen.map((command) => ({ command }))
  // A worktree without packages borrows those of the main checkout.
  const borrows = repoPath !== cwd && existsSync(join(repoPath, 'node_modules'))
  // With '/repo/node_modules' present and work in '/work', a detected command loses its `reason`.
  // Without a separate `repoPath` the reason stays.
  return detectDefaultVerifyCommands(cwd, []).map(({ command, reason }) =>
    reason === undefined || borrows ? { command } : { command, reason },
  )
}
