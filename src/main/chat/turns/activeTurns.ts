import type { ChatMode, ChatSource } from '../../../shared/types.ts'
import type { AgentProcess } from '../../agents/contract.ts'
import type { CheckpointBundle } from '../../checkpoints/types.ts'
import type { ChatTurnMeta } from '../../db/chatTurns.ts'
import type { AssistantTools, AssistantToolLease } from './assistantTools.ts'
import type { Step } from './steps.ts'

/** What starts a turn. */
export interface TurnOrigin extends ChatTurnMeta {
  readonly source: ChatSource
  /** How many follow-ups lead here, 0 to 5. */
  readonly depth?: number
}

export type StopReason = 'user' | 'timeout'

/** A turn from its acceptance until its reply is final. */
export interface ActiveChatTurn {
  readonly projectId: string
  /** Of the reply. Empty, as is the conversation if none was named, until the turn is in the store. */
  messageId: string
  conversationId: string
  /** What is asked, or what the turn is about when nobody has asked. */
  readonly content: string
  readonly mode: ChatMode
  readonly origin: TurnOrigin
  /** The agents have done their part: nothing of theirs counts any more. */
  finalizing: boolean
  /** Set once. */
  stopping?: StopReason
  /** Uses of each tool, by all agents of the turn together. */
  readonly counters: Map<string, number>
  checkpoint?: CheckpointBundle
  /** All that there were when the first guarded agent began. */
  checkouts?: readonly string[]
  /** Some agent of the turn may have changed files. Without one, whatever has changed is the user's. */
  mayHaveWritten?: boolean
  /** Those of all its agents that have ended. */
  steps?: readonly Step[]
  tools?: AssistantTools
  /** The rights of the agent that is at work now. */
  lease?: AssistantToolLease | undefined
  process?: AgentProcess | undefined
  /** Hears of the stop also while the turn still waits to begin. */
  stopped?: () => void
  /** Resolves when the reply is final. */
  ended: Promise<void>
}

const active = new Map<string, ActiveChatTurn>()

/** The one turn that a project can have. */
export function activeTurn(projectId: string): ActiveChatTurn | undefined {
  return active.get(projectId)
}

export function activeTurns(): readonly ActiveChatTurn[] {
  return [...active.values()]
}

export function enterTurn(turn: ActiveChatTurn): void {
  active.set(turn.projectId, turn)
}

export function leaveTurn(turn: ActiveChatTurn): void {
  if (active.get(turn.projectId) === turn) active.delete(turn.projectId)
}

/** Whether the reply is still being worked on, and nobody has stopped it. */
export function isCurrent(turn: ActiveChatTurn): boolean {
  return active.get(turn.projectId) === turn && turn.stopping === undefined && !turn.finalizing
}

/** Stands for the end of a turn that was stopped; how it ends is told by `stopping`. */
class TurnStopped extends Error {
  override readonly name = 'TurnStopped'
}

/** Belongs after each wait of a turn: a stopped one starts nothing more. */
export function assertCurrent(turn: ActiveChatTurn): void {
  if (!isCurrent(turn)) throw new TurnStopped('The turn has been stopped')
}

/** Takes the agent's rights first, so that it can't use its last moments. The first reason counts. */
export function stopTurn(turn: ActiveChatTurn, reason: StopReason): void {
  if (turn.stopping !== undefined) return
  turn.stopping = reason
  turn.lease?.revoke()
  turn.process?.cancel()
  turn.stopped?.()
}
