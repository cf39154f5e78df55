import type { ChatMode, TaskAttachment } from '../../../shared/types.ts'

export type AssistantToolErrorCode =
  | 'unauthorized'
  | 'revoked'
  | 'invalid_request'
  | 'not_found'
  | 'forbidden'
  | 'busy'
  | 'limit'
  | 'conflict'
  | 'internal'

/** Why a tool call of the chat's agent was refused or has failed, in a sentence for the agent. */
export class AssistantToolError extends Error {
  override readonly name = 'AssistantToolError'
  readonly code: AssistantToolErrorCode

  constructor(code: AssistantToolErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

/** The turn that a tool call belongs to. */
export interface AssistantToolSession {
  readonly projectId: string
  /** The reply that is being written. */
  readonly messageId: string
  readonly mode: ChatMode
  /** How many follow-ups have led to the turn, 0 to 5. */
  readonly depth: number
  /** Uses of each tool so far. One map for all agents of a turn: a fallback gets no second budget. */
  readonly counters: Map<string, number>
  /** Throws an AssistantToolError once the turn may no longer act. For after each wait, right before a side effect. */
  readonly authorize: () => void
}

/** The rights of one attempt. */
export interface AssistantToolLease {
  readonly url: string
  readonly token: string
  readonly revoke: () => void
}

/** What the actions need of the turn besides its session. */
export interface AssistantToolsOptions {
  /** Shows a notice on the desktop; false when none was shown. */
  readonly notify: (projectId: string, text: string) => boolean | Promise<boolean>
  /** Files of the user's message: created tasks get copies of them. */
  readonly attachments: readonly TaskAttachment[]
  /** Notes on the reply what went wrong beside an action that succeeded. */
  readonly warn: (text: string) => void
}

/** The way of the agent's tool calls into the core, for one turn. */
export interface AssistantTools {
  readonly lease: (session: AssistantToolSession) => Promise<AssistantToolLease>
  /** Resolves when no call is under way. */
  readonly drain: () => Promise<void>
  readonly close: () => Promise<void>
}
