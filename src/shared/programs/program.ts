import type { Tier } from '../settings.ts'

/** What an agent can do, as far as a launch depends on it. */
export interface AdapterCapabilities {
  /** MCP servers can be given to a single run. */
  readonly perRunMcp: boolean
  /** MCP servers that speak the old SSE transport can be among them. */
  readonly legacySse: boolean
  readonly projectTools: boolean
  /** The test runner comes as an MCP server; else as a command line in the instructions. */
  readonly testServer: boolean
  /** What keeps a read-only run from writing. */
  readonly readOnlyEnforcement:
    'tools-dontAsk' | 'sandbox-read-only' | 'api-tools-only' | 'settings-and-seatbelt' | 'mode-ask-and-seatbelt'
  readonly webSearchControl: 'explicit' | 'forced-off' | 'unsupported'
  /** It can be told to leave the project's instruction files alone. */
  readonly skipProjectDocs: boolean
  readonly codexAppsControl: 'optional' | 'forced-off' | 'unsupported'
  /** How files outside the working folder are opened to the agent. */
  readonly referenceAccess: 'add-dir' | 'read-only-fs'
  readonly noToolsMode: boolean
  /** A run can leave no stored session. */
  readonly ephemeralSession: boolean
  /** Its own file tools are known to read a complete review packet. */
  readonly nativeReview: boolean
  /** A reviewer's session may go on with the changes since its own review. */
  readonly reviewerReuse: boolean
  /** A sentence comes in many small pieces. */
  readonly streamsText: boolean
}

/** What runs an agent: an agent program, or kIVO itself for hosted models. */
export interface AgentRuntime {
  /** Of its dots and chips, and of nothing else. */
  readonly colour: string
  /** Stands above its models. */
  readonly modelsTitle: string
  /** What the refusal of a guarded run calls it. */
  readonly guardName: string
  readonly capabilities: AdapterCapabilities
  /** What the user reads before it is to draw images and can't. */
  readonly noBitmaps?: string
}

export interface ProgramModel {
  readonly label: string
  /** How cards and settings call it, where the program's own name for it is longer. */
  readonly shortLabel?: string
  readonly description?: string
  /** How capable it is. */
  readonly tier: Tier
}

export type ReportedCounter =
  'inputTokens' | 'cacheReadTokens' | 'cacheWriteTokens' | 'outputTokens' | 'reasoningTokens'

/** A command-line agent that users install and log in to themselves. */
export interface AgentProgram<Model extends string = string> extends AgentRuntime {
  readonly name: string
  readonly command: string
  /** What its subscription is called where there is little room, and in the settings. */
  readonly subscription: { readonly name: string; readonly title: string }
  /** In the order in which the user is offered them. */
  readonly models: Readonly<Record<Model, ProgramModel>>
  /** The model that stands in for another program's of the same tier. */
  readonly standIns: Readonly<Record<Tier, NoInfer<Model>>>

  /** Its names for the counters of a run, the preferred one first. A dot leads into a record. */
  readonly counters: Readonly<Record<ReportedCounter, readonly string[]>>
  /** Whether it counts cached tokens among the input or beside it; absent: nobody knows. */
  readonly cachedInput?: 'included' | 'beside'

  /** A tool call can be checked before it runs. Without, it works unguarded in Agent mode too. */
  readonly guarded: boolean
  /** What admits it for the work of Agent mode. */
  readonly admission: string

  /** The variable that leads it to the folder of an account. Absent: it knows one login only. */
  readonly accountVariable?: string
  /** Variables with which it would use another login than the account that the user has chosen. */
  readonly loginVariables: readonly string[]
  /** Where the user sets their used up limits back. */
  readonly resetHint?: string

  /** The instruction file that it reads by itself in its working folder; absent: none. */
  readonly instructionFile?: 'CLAUDE.md' | 'AGENTS.md'
  /** It reads that file in every folder above, too. */
  readonly readsFoldersAbove?: boolean
  /** Why it gets none of the user's MCP servers, where a single run can't be given any. */
  readonly withoutMcp?: string
}

/** Checks that every tier has a stand-in, and that it is one of the models. */
export function agentProgram<const Model extends string>(facts: AgentProgram<Model>): AgentProgram<Model> {
  return facts
}
