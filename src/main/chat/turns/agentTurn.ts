import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { ASSISTANT_TOOL_NAMES } from '../../../shared/assistantTools.ts'
import { errorText, isDiskFull } from '../../../shared/texts.ts'
import type { AgentConfig, AgentProvider, Project, TaskAttachment } from '../../../shared/types.ts'
import { isUnguardedProvider } from '../../agentGuard/admission.ts'
import { type PreparedGuard, prepareGuard } from '../../agentGuard/prepare.ts'
import { agentGuardScript } from '../../agentGuard/script.ts'
import type { PrivateFiles } from '../../agents/privateFiles.ts'
import { onceThereIsRoom } from '../../base/diskRoom.ts'
import { ServiceError } from '../../base/errors.ts'
import { operationsStopping } from '../../base/operationContext.ts'
import { readBundle } from '../../checkpoints/bundle.ts'
import { createCheckpoints, discardCheckpoints } from '../../checkpoints/create.ts'
import { releaseAllDatabases } from '../../checkpoints/databases.ts'
import { diffSinceCheckpoint } from '../../checkpoints/diff.ts'
import {
  type CheckpointBundle,
  type CheckpointCoverage,
  type CheckpointDiff,
  isTurnCheckpoint,
} from '../../checkpoints/types.ts'
import { whyNothingIsCovered } from '../../checkpoints/uncovered.ts'
import {
  getChatMessage,
  getChatTurnState,
  recoverStaleChatTurns,
  setChatProblem,
  setChatTurnChanges,
} from '../../db/chatMessages.ts'
import { transaction } from '../../db/open.ts'
import { getProject, listProjects } from '../../db/projects.ts'
import { isDeploying } from '../../git/repoActions.ts'
import type { ToolServer } from '../../mcp/builtIn.ts'
import { registerRepos } from '../../operations/repos.ts'
import { assistantToolsScript, prepareAssistantToolsContext } from '../actions/context.ts'
import { createAssistantTools } from '../actions/tools.ts'
import { readChatState, writeChatState } from '../schedules/state.ts'
import { addProgress, publishMessage, warn } from './activity.ts'
import { type ActiveChatTurn, assertCurrent, isCurrent } from './activeTurns.ts'
import { enterFolder, leaveFolder } from './agentFolders.ts'
import { AssistantToolError } from './assistantTools.ts'
import { admitAgents } from './availability.ts'
import { leaveToCards, leaveToOthers, noteReply } from './cardFiles.ts'
import { withChatProjectLock } from './projectLock.ts'
import { chatRuntime } from './runtime.ts'
import { keepSteps, keptSteps } from './steps.ts'

const POLL_MS = 100

/** The longest that a turn may act for. */
export const AGENT_TURN_TIMEOUT_MS = 30 * 60_000

/** What a turn in Agent mode has besides a reader's. */
export interface AgentMode {
  /** Those that may act. */
  readonly agents: readonly AgentConfig[]
  /** Gives one attempt its guard and its tools. What they consist of goes with `files`. */
  readonly equip: (provider: AgentProvider, files: PrivateFiles) => Promise<Equipment>
}

/** Empty for agent tools that have no place for a guard. */
export interface Equipment {
  readonly guard?: PreparedGuard
  readonly assistantTools?: ToolServer
}

/** Whether the turn may act at this moment. The user can take the right back while the agent is at work. */
export function authorizeTurn(turn: ActiveChatTurn): void {
  const project = listProjects().find(({ id }) => id === turn.projectId)
  const allowed = turn.mode === 'agent' && project?.settings.chatMode === 'agent'
  if (operationsStopping() || !isCurrent(turn) || !allowed) {
    throw new AssistantToolError('revoked', 'Agent turn is no longer authorized')
  }
}

/** Finds out who may act, and remembers every file that they may touch before anybody does. */
export async function enterAgentMode(
  project: Project,
  turn: ActiveChatTurn,
  chain: readonly AgentConfig[],
  attachments: readonly TaskAttachment[],
): Promise<AgentMode> {
  const { messageId } = turn
  authorizeTurn(turn)
  const { admitted, cliVersions, refusal } = await admitAgents(chain)
  assertCurrent(turn)
  if (admitted.length === 0) throw new Error(refusal)
  const script = assistantToolsScript()
  if (script === null || agentGuardScript() === undefined) {
    throw new Error('Agent guard or kivo_agent artifact is missing; build the application first.')
  }

  // The agent can ask for a commit only in those that the project knows.
  await registerRepos(project.id)
  assertCurrent(turn)
  await deploymentsEnded(project, turn)
  await noteReply(project, messageId, true)
  const bundle = await createCheckpoints(project)
  turn.checkpoint = bundle
  if (bundle.checkpoints.length === 0) throw new Error(whyNothingIsCovered(bundle))
  publishMessage(setChatTurnChanges(messageId, [], bundle.checkpoints))
  assertCurrent(turn)
  turn.tools = createAssistantTools({
    notify: (projectId, text) => chatRuntime().notify?.(projectId, text) ?? false,
    attachments,
    warn: (text) => warn(messageId, text),
  })
  const { coverage } = bundle
  return {
    agents: admitted,
    equip: (provider, files) =>
      isUnguardedProvider(provider)
        ? Promise.resolve({})
        : equip({ project, turn, coverage, script, files }, provider, cliVersions.get(provider)!),
  }
}

/** No checkpoint is made while the user deploys. That can take long, so the reply says so and can be stopped. */
async function deploymentsEnded({ id, path, settings }: Project, turn: ActiveChatTurn): Promise<void> {
  for (const repo of settings.repos ?? []) {
    if (!isDeploying(id, repo)) continue
    addProgress(turn.messageId, `Waiting for the deployment of ${basename(join(path, repo))} to end`)
    while (isDeploying(id, repo)) {
      await delay(POLL_MS)
      assertCurrent(turn)
    }
  }
}

interface Attempt {
  readonly project: Project
  readonly turn: ActiveChatTurn
  readonly coverage: CheckpointCoverage
  /** The program of the agent's tools. */
  readonly script: string
  readonly files: PrivateFiles
}

async function equip(
  { project, turn, coverage, script, files }: Attempt,
  provider: AgentProvider,
  cliVersion: string,
): Promise<Equipment> {
  const { projectId, messageId, origin, counters } = turn
  turn.checkouts ??= await enterFolder(project.path)
  assertCurrent(turn)
  const guard = prepareGuard({
    provider,
    cliVersion,
    profile: 'agent',
    context: { ...coverage, allowGitCommit: false },
    checkouts: turn.checkouts,
  })
  files.add(guard.cleanup)
  const authorize = (): void => authorizeTurn(turn)
  const session = { projectId, messageId, mode: 'agent', depth: origin.depth ?? 0, counters, authorize } as const
  turn.lease = await turn.tools!.lease(session)
  assertCurrent(turn)
  const { url, token } = turn.lease
  const context = prepareAssistantToolsContext({
    url,
    token,
    projectName: project.name,
    tools: [...ASSISTANT_TOOL_NAMES],
  })
  files.add(context.cleanup)
  return { guard, assistantTools: { file: context.file, script } }
}

/**
 * Takes the agent's rights, waits for what it has under way, and records what it has changed. The changes belong to the
 * reply, however the turn has ended.
 */
export async function leaveAgentMode(turn: ActiveChatTurn): Promise<void> {
  const { messageId, checkpoint } = turn
  turn.lease?.revoke()
  try {
    await turn.tools?.close()
  } catch (error) {
    warn(messageId, `Agent bridge cleanup failed: ${errorText(error)}`)
  }
  if (!checkpoint) return
  await onceThereIsRoom(() => leaveFolder(checkpoint.projectPath)).catch((error: unknown) => {
    warn(messageId, `Could not look for repositories that the agent has left: ${errorText(error)}`)
  })
  if (!turn.mayHaveWritten) {
    await onceThereIsRoom(() => publishMessage(setChatTurnChanges(messageId, [], [])))
    await discardCheckpoints(checkpoint).catch((error: unknown) => {
      console.error('Could not remove the checkpoint of a reply', error)
    })
    return
  }
  await tellChanges(messageId, () => {
    if (turn.steps) keepSteps(checkpoint, turn.steps)
    return checkpoint
  })
}

/** The replies whose agents may have changed something that nobody has been told of. */
const UNTOLD = 'untoldChanges'

function untoldReplies(): readonly string[] {
  return readChatState<readonly string[]>(UNTOLD) ?? []
}

/** For the next start. */
function noteUntold(ids: readonly string[]): void {
  if (ids.length > 0) writeChatState(UNTOLD, [...new Set([...untoldReplies(), ...ids])])
}

/** Closes the replies that a killed core has left open. */
export function closeStaleReplies(): void {
  transaction(() => noteUntold(recoverStaleChatTurns()))
}

/**
 * Gives those replies the changes that their agents had made until then. Doesn't wait for room on a full disk. No other may be
 * at work.
 */
export async function recoverTurnChanges(): Promise<void> {
  for (const id of untoldReplies()) {
    await new Promise<void>((goOn) => {
      recoverChanges(id, goOn)
        .catch((error: unknown) => console.error('Could not recover the changes of a reply', error))
        .finally(goOn)
    })
  }
  releaseAllDatabases()
}

async function recoverChanges(id: string, onFull: () => void): Promise<void> {
  const projectId = getChatMessage(id)?.projectId
  const { changes = [], checkpoints = [] } = getChatTurnState(id) ?? {}
  const checkpoint = checkpoints.find((each: unknown) => isTurnCheckpoint(each))
  if (projectId !== undefined && checkpoint && changes.length === 0) {
    // The next agent's changes would count as this one's.
    await withChatProjectLock(projectId, () => tellChanges(id, () => readBundle(checkpoint), onFull))
  }
  if (!operationsStopping()) {
    writeChatState(
      UNTOLD,
      untoldReplies().filter((each) => each !== id),
    )
  }
}

/** Looks again at a reply whose changes could not be told. The caller holds the project's chat lock. */
export async function tellUntoldChanges(messageId: string): Promise<void> {
  const { checkpoints = [] } = getChatTurnState(messageId) ?? {}
  const checkpoint = checkpoints.find(({ comparedAt }) => comparedAt === null)
  if (!isTurnCheckpoint(checkpoint)) return
  const problem = await tellChanges(messageId, () => readBundle(checkpoint))
  if (problem !== undefined) throw new ServiceError('conflict', problem)
  publishMessage(setChatProblem(messageId, null))
}

/**
 * Finds out what a reply has changed. Answers why that has failed, if it has: the reply has been paid for and stands all the
 * same, and its Undo looks again.
 */
async function tellChanges(
  messageId: string,
  findBundle: () => CheckpointBundle,
  onFull?: () => void,
): Promise<string | undefined> {
  const record = async (): Promise<CheckpointDiff> => {
    const bundle = findBundle()
    const diff = await recordChanges(bundle, messageId)
    // After a kill the user may have worked on for hours.
    await leaveToOthers(messageId, keptSteps(bundle) ?? [{ from: 0, to: bundle.createdAt + AGENT_TURN_TIMEOUT_MS }])
    return diff
  }
  try {
    const { warnings } = await onceThereIsRoom(record, onFull)
    publishMessage(getChatMessage(messageId))
    await leaveToCards(messageId)
    for (const warning of warnings) warn(messageId, warning)
    return undefined
  } catch (failure) {
    const problem = `Could not determine turn changes: ${errorText(failure)}`
    try {
      if (operationsStopping() && isDiskFull(failure)) noteUntold([messageId])
      else noteProblem(messageId, problem)
    } catch (error) {
      console.error('Could not note what a reply may have changed', error)
    }
    return problem
  }
}

function noteProblem(messageId: string, problem: string): void {
  const { changes = [], checkpoints = [] } = getChatTurnState(messageId) ?? {}
  const isCompared = checkpoints.every(({ comparedAt }) => typeof comparedAt === 'number')
  if (!isCompared) {
    const untold = checkpoints.map((checkpoint) => ({ ...checkpoint, comparedAt: null }))
    setChatTurnChanges(messageId, changes, untold)
  }
  setChatProblem(messageId, problem)
  warn(messageId, problem)
}

async function recordChanges(checkpoint: CheckpointBundle, messageId: string): Promise<CheckpointDiff> {
  const compare = (): Promise<CheckpointDiff> => diffSinceCheckpoint(checkpoint, { messageId })
  const diff = await compare().catch((error: unknown) => {
    if (!operationsStopping()) throw error
    // Quit stops all processes once, also a git that was just looking.
    return compare()
  })
  await noteReply(getProject(checkpoint.projectId), messageId, false)
  return diff
}
