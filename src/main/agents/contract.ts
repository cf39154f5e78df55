import type { AgentFailure } from '../../shared/fallback.ts'
import type { AgentEvent, AgentProvider } from '../../shared/types.ts'
import type { PreparedGuard } from '../agentGuard/prepare.ts'
import type { ResolvedMcpServer } from '../mcp/inject.ts'

/** The kind of launch; it decides which tools and permissions an agent gets. */
export type LaunchProfile = 'title' | 'chat' | 'agent' | 'read-only' | 'image' | 'worker'

export interface AgentRunOptions {
  /** Absolute working folder of the agent. */
  readonly cwd: string
  readonly model: string
  readonly prompt: string
  readonly profile?: LaunchProfile
  readonly readOnly?: boolean
  readonly guard?: PreparedGuard
  /** The final answer must be a JSON value of this schema. */
  readonly jsonSchema?: object
  /** Extra system instructions. */
  readonly systemAppend?: string
  /** Image files the agent is to look at. */
  readonly images?: readonly string[]
  /** Files outside the working folder that the agent may read. */
  readonly readablePaths?: readonly string[]
  /** Files that the agent must be able to read, such as a private review packet. */
  readonly referenceFiles?: readonly string[]
  readonly resumeSessionId?: string | null
  /** What earlier runs have told of the resumed session's cost. */
  readonly toldCostUsd?: number
  /** The subscription account to run under; absent: the active one. */
  readonly accountId?: string
  readonly effort?: string
  /** Absent: the program's own default. */
  readonly webSearch?: boolean
  /** Leave out the repository's own instruction documents. */
  readonly skipProjectDocs?: boolean
  readonly codexApps?: boolean
  readonly imageGeneration?: boolean
  /** Built-in tool servers first. */
  readonly mcpServers?: readonly ResolvedMcpServer[]
  /** Names of the user's MCP servers that a guarded run may keep. */
  readonly agentAllowedMcp?: readonly string[]
}

export interface AgentResult {
  /** Null when a signal ended the process; 127 when it could not be started. */
  readonly exitCode: number | null
  /** The session to resume next time. */
  readonly sessionId: string | null
  readonly finalText: string
  /** The answer to `jsonSchema`, else null. */
  readonly structured: unknown
  readonly isError: boolean
  /** `cancel` reached the run while it lived. */
  readonly cancelled: boolean
  /** Only with `isError`. */
  readonly errorMessage?: string
  /** Why it has failed, unless it failed in an ordinary way. */
  readonly refusal?: AgentFailure
}

export interface AgentProcess {
  /**
   * Resolves when the run has ended, failed or not. It rejects only where `run` would throw, for a guarded run that is
   * refused before its agent starts: whether the installed program may run guarded takes a moment to find out.
   */
  readonly result: Promise<AgentResult>
  /** May be called at any time and more than once. */
  readonly cancel: () => void
}

export type AgentListener = (event: AgentEvent) => void

/** One agent provider. `run` throws when the run is refused or can't be prepared; nothing has been started then. */
export interface AgentAdapter {
  readonly provider: AgentProvider
  readonly run: (options: AgentRunOptions, onEvent: AgentListener) => AgentProcess
}
