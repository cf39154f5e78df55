import { standIn, SUBSCRIPTION_ORDER, type SubscriptionProvider } from './programs/index.ts'

/** The four difficulty tiers, lowest first. The hints are part of what agents are told. */
export const TIERS = [
  { id: 'trivial', title: 'Trivial', hint: 'typos, renames, one-line config changes' },
  { id: 'light', title: 'Light', hint: 'small, well-scoped changes in one or two files' },
  { id: 'standard', title: 'Standard', hint: 'typical feature work or bug fix across several files' },
  { id: 'hard', title: 'Hard', hint: 'architecture, tricky bugs, large refactors, unclear requirements' },
] as const

export type Tier = (typeof TIERS)[number]['id']

/** The board's columns in board order. */
export const COLUMNS = [
  { id: 'backlog', title: 'Backlog' },
  { id: 'in_progress', title: 'In Progress' },
  { id: 'review', title: 'Review' },
  { id: 'done', title: 'Done' },
] as const

export type TaskColumn = (typeof COLUMNS)[number]['id']

/** The repository value of a task that edits the loose files of a project folder in place, without git. */
export const WORKSPACE_TARGET = '@workspace'

/** The agent programs, and hosted models. */
export type AgentProvider = SubscriptionProvider | 'openrouter'

export const AGENT_PROVIDERS: readonly AgentProvider[] = [...SUBSCRIPTION_ORDER, 'openrouter']

/** One agent choice: who runs, with which model. */
export interface AgentConfig {
  readonly provider: AgentProvider
  readonly model: string
  readonly tier?: Tier
  readonly label?: string
}

export interface ProjectAgents {
  readonly orchestrator: AgentConfig
  readonly workers: readonly AgentConfig[]
  readonly reviewer: AgentConfig
  readonly imageGenerator: AgentConfig
}

export type ChatMode = 'consult' | 'agent'
export type ApplyStrategy = 'squash' | 'merge'

/** A project's settings, stored whole. An absent optional field has a fixed meaning; nothing writes that meaning out. */
export interface ProjectSettingsData {
  /** Absent: "consult". */
  readonly chatMode?: ChatMode
  /** Absent: on. */
  readonly agentWatch?: boolean
  /** Absent: on. New projects are created with `false`. */
  readonly codexApps?: boolean
  /** Project-relative folder for documents; always read through `docsDir`. */
  readonly docsDir?: string
  readonly mcpOverrides?: Readonly<Record<string, boolean>>
  /** Absent: the orchestrator answers the chat. */
  readonly chatAgent?: AgentConfig
  readonly agents: ProjectAgents
  readonly maxReviewRounds: number
  readonly applyStrategy: ApplyStrategy
  /** A task moved into In Progress starts at once. */
  readonly autoStart: boolean
  /** Repository paths below the project folder, "." for the folder itself; written by the repository scan only. */
  readonly repos?: readonly string[]
  readonly hiddenRepos?: readonly string[]
  readonly deployCommands?: Readonly<Record<string, string>>
  /** One command per line; blank lines and lines that begin with "#" don't count. */
  readonly verifyCommands?: Readonly<Record<string, string>>
  /** Absent: on. */
  readonly verifyGates?: boolean
  readonly repoDescriptions?: Readonly<Record<string, string>>
  /** Always read through `repoScanDepth`. */
  readonly repoScanDepth?: number
  /** Absent: on. */
  readonly projectTools?: boolean
  /** Absent: on. */
  readonly crossFamilyReview?: boolean
  /** Absent: on. */
  readonly tierEscalation?: boolean
}

export const DEFAULT_SETTINGS: ProjectSettingsData = {
  agents: {
    orchestrator: standIn('claude', 'hard'),
    workers: [
      { ...standIn('codex', 'hard'), tier: 'hard' },
      { ...standIn('claude', 'standard'), tier: 'standard' },
      { ...standIn('codex', 'light'), tier: 'light' },
      { ...standIn('claude', 'trivial'), tier: 'trivial' },
      { ...standIn('codex', 'trivial'), tier: 'trivial' },
    ],
    reviewer: standIn('claude', 'hard'),
    imageGenerator: standIn('codex', 'hard'),
  },
  maxReviewRounds: 2,
  applyStrategy: 'squash',
  autoStart: true,
}

/** Whether the chat's agent looks into failed tasks by itself. */
export function effectiveAgentWatch({
  chatMode,
  agentWatch,
}: Pick<ProjectSettingsData, 'chatMode' | 'agentWatch'>): boolean {
  return chatMode === 'agent' && agentWatch !== false
}

/** The project-relative documents folder in forward-slash form. */
export function docsDir(settings: Pick<ProjectSettingsData, 'docsDir'>): string {
  return normalizeDocsDir(settings.docsDir) ?? 'docs'
}

/** A safe project-relative folder, or null. */
export function normalizeDocsDir(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const path = value
    .trim()
    .replaceAll('\\', '/')
    .replace(/^(\.\/)+/, '')
    .replace(/\/+$/, '')
  if (path === '' || path === '.' || path.startsWith('/') || /^[a-z]:/i.test(path)) return null
  // eslint-disable-next-line no-control-regex
  if (/[\u0000-\u001f\u007f]/.test(path) || path.toLowerCase().startsWith('.git')) return null
  const segments = path.split('/')
  if (segments.some((segment) => segment === '..' || segment.toLowerCase() === '.git')) return null
  return segments.filter((segment) => segment !== '' && segment !== '.').join('/') || null
}

/** How many folder levels the repository scan descends: 1 to 5. */
export function repoScanDepth(settings: { readonly repoScanDepth?: unknown }): number {
  const depth = settings.repoScanDepth
  if (typeof depth !== 'number' || !Number.isFinite(depth)) return 1
  return Math.min(5, Math.max(1, Math.trunc(depth)))
}
