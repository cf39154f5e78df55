import { errorText } from '../../../shared/texts.ts'
import type { AgentConfig, AgentProvider } from '../../../shared/types.ts'
import type { PreparedGuard } from '../../agentGuard/prepare.ts'
import type { PrivateFiles } from '../../agents/privateFiles.ts'
import { operationsStopping } from '../../base/operationContext.ts'
import { diffSinceCheckpoint } from '../../checkpoints/diff.ts'
import { getChatMessage, setChatTurnCheckpoints } from '../../db/chatMessages.ts'
import { listProjects } from '../../db/projects.ts'
import type { ToolServer } from '../../mcp/builtIn.ts'
import { publishMessage, warn } from './activity.ts'
import { type ActiveChatTurn, isCurrent } from './activeTurns.ts'
import { AgentToolError } from './agentTools.ts'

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
  readonly agentTools?: ToolServer
}

/** Whether the turn may act at this moment. The user can take the right back while the agent is at work. */
export function authorizeTurn(turn: ActiveChatTurn): void {
  const project = listProjects().find(({ id }) => id === turn.projectId)
  const allowed = turn.mode === 'agent' && project?.settings.chatMode === 'agent'
  if (operationsStopping() || !isCurrent(turn) || !allowed) {
    throw new AgentToolError('revoked', 'Agent turn is no longer authorized')
  }
}

/** Nothing carries out the actions of an agent yet, so that no turn may begin to act. */
export async function enterAgentMode(turn: ActiveChatTurn): Promise<AgentMode> {
  authorizeTurn(turn)
  throw new Error('The chat can read, but not act yet. Set its mode to Consult in the project settings.')
}

/**
 * Takes the agent's rights, waits for what it has under way, and records what it has changed. The changes belong to the
 * reply, however the turn has ended. Answers only when they could not be told: then the turn has failed.
 */
export async function leaveAgentMode(turn: ActiveChatTurn): Promise<{ readonly failure: unknown } | undefined> {
  const { messageId, checkpoint } = turn
  turn.lease?.revoke()
  try {
    await turn.tools?.close()
  } catch (error) {
    warn(messageId, `Agent bridge cleanup failed: ${errorText(error)}`)
  }
  if (!checkpoint) return undefined
  try {
    const { warnings } = await diffSinceCheckpoint(checkpoint, { messageId })
    publishMessage(getChatMessage(messageId))
    for (const warning of warnings) warn(messageId, warning)
    return undefined
  } catch (failure) {
    try {
      publishMessage(setChatTurnCheckpoints(messageId, []))
    } catch (error) {
      warn(messageId, `Could not invalidate checkpoints: ${errorText(error)}`)
    }
    warn(messageId, `Could not determine turn changes: ${errorText(failure)}`)
    return { failure }
  }
}
