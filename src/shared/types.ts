import type { SubscriptionProvider } from './programs/index.ts'
import type { AgentConfig, AgentProvider, ChatMode, ProjectSettingsData, TaskColumn, Tier } from './settings.ts'

/** A registered project folder. */
export interface Project {
  readonly id: string
  readonly name: string
  /** Absolute folder path. */
  readonly path: string
  /** With every default filled in. */
  readonly settings: ProjectSettingsData
  readonly createdAt: number
}

/** What the window may change of a project. */
export interface ProjectPatch {
  readonly name?: string
  readonly settings?: ProjectSettingsData
}

export interface ProjectContext {
  readonly claudeMd: string | null
  readonly agentsMd: string | null
  readonly isGitRepo: boolean
  /** Repositories below the folder, when asked for; "." is the folder itself. */
  readonly repos?: readonly string[]
  /** The repository further up to which the folder belongs, asked for with them. */
  readonly partOf?: string
}

// Tasks

export type TaskMode = 'implement' | 'plan'
export type RunState = 'idle' | 'running' | 'waiting' | 'needs_input' | 'failed'
export type NeedsInputKind = 'permission' | 'question'

/** One card of the board. */
export interface Task {
  readonly id: string
  readonly projectId: string
  readonly title: string
  readonly description: string
  readonly mode: TaskMode
  /** Project-relative path of the plan that a plan task has written. */
  readonly documentPath: string | null
  readonly column: TaskColumn
  readonly runState: RunState
  readonly needsInputKind: NeedsInputKind | null
  readonly statusText: string | null
  readonly order: number
  /** Project-relative repository path, "." for the project folder, "@workspace" for loose files, null while unbound. */
  readonly repo: string | null
  /** The orchestration's saved plan; nobody else reads it. */
  readonly dispatchPlan: unknown
  readonly parentId: string | null
  readonly skipReview: boolean
  readonly agentGuard: boolean
  readonly direct: boolean
  readonly branch: string | null
  readonly worktreePath: string | null
  readonly appliedCommit: string | null
  readonly attachments: readonly TaskAttachment[]
  readonly createdAt: number
  readonly updatedAt: number
}

export interface TaskCreateInput {
  readonly projectId: string
  readonly title: string
  readonly description: string
  /** Files of any attachable kind. */
  readonly images?: readonly AttachmentUpload[]
  readonly mode?: TaskMode
  readonly skipReview?: boolean
  /** Start with a light-tier worker, without an orchestrator. */
  readonly direct?: boolean
}

/** What the window may change of a task. */
export interface TaskPatch {
  readonly title?: string
  readonly description?: string
}

export interface TaskStartRequest {
  /** Index into the worker roster that `workers.get` gives: start with this worker, without an orchestrator. */
  readonly workerIndex?: number
}

export interface TaskStartResult {
  readonly taskId: string
  readonly startedAt: number
  readonly runState: RunState
}

export interface AttachmentUpload {
  readonly name: string
  /** As the sender reports it; may be empty. */
  readonly mimeType: string
  readonly data: Uint8Array
}

export interface TaskAttachment {
  readonly id: string
  readonly name: string
  readonly path: string
  readonly mimeType: string
  readonly size: number
  readonly createdAt: number
}

// Runs

export type AgentRole = 'orchestrator' | 'worker' | 'reviewer' | 'imageGenerator'
export type RunStatus = 'running' | 'succeeded' | 'failed' | 'cancelled'

/** One agent's attempt at a task. */
export interface Run {
  readonly id: string
  readonly taskId: string
  readonly role: AgentRole
  readonly provider: AgentProvider
  readonly model: string
  readonly cliSessionId: string | null
  readonly status: RunStatus
  readonly startedAt: number
  readonly endedAt: number | null
  readonly exitCode: number | null
}

/** The tokens of a finished run; a counter that the program did not report is absent. */
export interface UsageCounters {
  readonly inputTokens?: number
  readonly totalInputTokens?: number
  readonly uncachedInputTokens?: number
  readonly cacheReadTokens?: number
  readonly cacheWriteTokens?: number
  readonly outputTokens?: number
  readonly reasoningTokens?: number
  readonly costUsd?: number
  /** Absent: the cost is the program's own estimate. */
  readonly costKind?: 'billed'
}

/** What any agent tells while it works, whatever program it is. */
export type AgentEvent =
  | { readonly type: 'session'; readonly sessionId: string }
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'thinking'; readonly text: string }
  | { readonly type: 'tool'; readonly name: string; readonly input: string }
  | { readonly type: 'tool_result'; readonly output: string; readonly isError: boolean }
  | ({ readonly type: 'usage' } & UsageCounters)
  | { readonly type: 'result'; readonly text: string; readonly isError: boolean }
  | { readonly type: 'system'; readonly text: string }
  | { readonly type: 'stderr'; readonly text: string }
  /** What the agent waits for just now. Shown while it holds, never stored. */
  | { readonly type: 'status'; readonly text: string }

/** The figures of one attempt; the store and the window read only its type. */
export interface AttemptMetricsEvent {
  readonly type: 'attempt_metrics'
  readonly [field: string]: unknown
}

export type StoredEvent = Exclude<AgentEvent, { readonly type: 'status' }> | AttemptMetricsEvent

export interface RunEvent {
  readonly id: number
  readonly runId: string
  readonly ts: number
  readonly event: StoredEvent
}

/** A run event as it is announced, with its task. */
export type LiveRunEvent = RunEvent & { readonly taskId: string }

// Git

export interface DiffFile {
  readonly path: string
  readonly insertions: number
  readonly deletions: number
}

export interface DiffSummary {
  readonly files: readonly DiffFile[]
  readonly insertions: number
  readonly deletions: number
  /** There is something to land. */
  readonly hasChanges: boolean
  /** True where no check is configured or was found. Else what the checks could not say of the task. */
  readonly unchecked?: true | string
  /** Absent when there are none. */
  readonly results?: readonly TaskResult[]
}

/** Something that git ignores and the worker has named as a result of the task: it comes along when the task lands. */
export interface TaskResult {
  /** A file or a folder in the repository. */
  readonly path: string
  /** How many files of the folder this is about. */
  readonly files?: number
  /** Where it lies instead, because its own place was taken. */
  readonly place?: string
  /** Where the user's earlier one is kept, whose place it takes. */
  readonly former?: string
  /** Why it stays behind. */
  readonly left?: string
}

export interface ConflictReport {
  /** Paths that would conflict if the branch were merged into the main checkout now. */
  readonly withMain: readonly string[]
  /** Paths with unmerged entries in the task's worktree. */
  readonly inWorktree: readonly string[]
}

export type LandingRefusal =
  | { readonly ok: false; readonly reason: 'dirty'; readonly files: readonly string[] }
  | {
      readonly ok: false
      readonly reason: 'error'
      readonly message: string
      /** The main checkout is still to be taken back: by the next Apply, or the next start. */
      readonly unsettled?: true
      /** How much of the task is in main all the same. */
      readonly landed?: 'all' | 'some'
    }

export type ApplyResult =
  | {
      readonly ok: true
      readonly commit: string
      /** What the user should know of it. */
      readonly note?: string
    }
  | { readonly ok: false; readonly reason: 'conflict'; readonly files: readonly string[] }
  | LandingRefusal

export type CopyResult =
  { readonly ok: true; readonly conflicts: readonly string[]; readonly warning?: string } | LandingRefusal

export interface LandingRequest {
  /** Set uncommitted changes of the main checkout aside and bring them back afterwards. */
  readonly stash?: boolean
}

export type ConflictMode = 'agent' | 'manual'

export interface RepoFile {
  readonly path: string
  /** The source of a rename. */
  readonly origPath?: string
  /** Status letter of the index side, "." for unchanged. */
  readonly index: string
  /** Status letter of the working tree, "." for unchanged, "?" for untracked. */
  readonly worktree: string
  readonly staged: boolean
  readonly unstaged: boolean
  readonly untracked: boolean
  readonly conflicted: boolean
}

export interface RepoStatus {
  readonly path: string
  readonly absPath: string
  readonly name: string
  readonly branch: string | null
  readonly detached: boolean
  readonly upstream: string | null
  readonly ahead: number
  readonly behind: number
  readonly hasCommits: boolean
  readonly hasOrigin: boolean
  /** In the middle of a merge, which a commit concludes also when it changes nothing. */
  readonly merging?: true
  /** Its deploy command runs, whoever has started it. */
  readonly deploying?: true
  readonly files: readonly RepoFile[]
  /** Stays the same while no file has changed, so that nobody has to read the diff again. */
  readonly contents?: string
  readonly error?: string
}

export interface RepoActionResult {
  readonly ok: boolean
  readonly message: string
}

export type FileSelection = readonly string[] | 'all'

export interface FileDiffRequest {
  readonly file?: string
  readonly staged?: boolean
  readonly untracked?: boolean
}

// Documents

export interface DocumentEntry {
  readonly path: string
  readonly name: string
  readonly title: string
  readonly size: number
  readonly modifiedAt: number
  /** The plan task that wrote it. */
  readonly taskId: string | null
}

// Agents, accounts, usage

export interface RoleDefaults {
  readonly orchestrator: AgentConfig
  readonly reviewer: AgentConfig
}

export interface OpenRouterModelMetadata {
  readonly contextLength: number
  readonly maxCompletionTokens: number | null
  readonly inputModalities: readonly string[]
  readonly outputModalities: readonly string[]
  readonly supportedParameters: readonly string[]
  readonly endpoints?: readonly string[]
  /** Amounts in US dollars, as exact decimal texts. */
  readonly pricing: Readonly<Record<string, string>>
  /** Other prices, for prompts from a certain length on or for some hours of the day. */
  readonly priceOverrides?: readonly {
    readonly pricing: Readonly<Record<string, string>>
    readonly minPromptTokens?: number
  }[]
  readonly reasoning?: { readonly supportsMaxTokens: boolean; readonly mandatory: boolean }
}

export interface ModelOption {
  readonly provider: AgentProvider
  readonly model: string
  readonly label: string
  readonly description?: string
  readonly openrouter?: OpenRouterModelMetadata
}

export type LoginStatus = 'ok' | 'expired' | 'logged-out' | 'unknown'

export interface SubscriptionAccount {
  readonly id: string
  readonly provider: SubscriptionProvider
  readonly label: string
  /** Null for the program's own system login. */
  readonly configDir: string | null
  readonly status: LoginStatus
  readonly email?: string
  readonly plan?: string
  readonly active: boolean
  readonly isDefault: boolean
  readonly message?: string
}

export type AccountListing = Readonly<Record<SubscriptionProvider, readonly SubscriptionAccount[]>>

/** A login that runs in a terminal of its own. */
export interface AccountLogin {
  readonly terminalId: string
  /** What the terminal has printed so far. */
  readonly buffer: string
}

export interface UsageWindow {
  /** 0 to 100. */
  readonly usedPercent: number
  readonly resetsAt: number | null
  readonly windowMinutes?: number
}

export interface UsageResets {
  readonly available: number
  readonly usableNow?: boolean
  readonly expiresAt: number | null
}

export interface QuotaGroup {
  readonly id: string
  readonly label: string
  readonly fiveHour: UsageWindow | null
  readonly weekly: UsageWindow | null
}

export interface SubscriptionUsage {
  readonly provider: SubscriptionProvider
  readonly status: 'ok' | 'unavailable' | 'error'
  readonly fiveHour: UsageWindow | null
  readonly weekly: UsageWindow | null
  readonly fetchedAt: number
  readonly accountLabel?: string
  readonly plan?: string
  readonly message?: string
  readonly source?: 'api' | 'stream' | 'session-log'
  readonly resets?: UsageResets
  readonly quotaGroups?: readonly QuotaGroup[]
}

export interface UsageRequest {
  readonly force?: boolean
  /** The user has asked for it, and may be asked for the keychain's password in turn. */
  readonly pressed?: boolean
}

export type SubscriptionUsageReport = Readonly<Record<SubscriptionProvider, SubscriptionUsage>>

export interface KeepAwakeState {
  readonly enabled: boolean
  readonly supported: true
  readonly untilFinished: boolean
}

// Backup

export interface BackupResult {
  readonly path: string
  readonly sizeBytes: number
  readonly createdAt: number
}

export interface RestorePreview {
  readonly stagingId: string
  readonly createdAt: number
  readonly appVersion: string
  readonly platform: string
  readonly sameMachine: boolean
  readonly counts: { readonly projects: number; readonly tasks: number; readonly chatMessages: number }
  readonly sizeBytes: number
  readonly warnings: readonly string[]
}

// Chat

export type ChatSource = 'user' | 'schedule' | 'follow_up' | 'watch'
export type ChatStatus = 'completed' | 'running' | 'failed' | 'cancelled' | 'interrupted'

export interface ChatConversation {
  readonly id: string
  readonly projectId: string
  readonly title: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly messageCount: number
  readonly revision: number
}

export interface ChatActivity {
  readonly kind: 'tool' | 'progress' | 'error'
  readonly text: string
  readonly ts: number
}

export interface ChatAction {
  readonly ts: number
  readonly tool: string
  readonly ok: boolean
  readonly summary: string
  readonly taskId?: string
  readonly scheduleId?: string
  readonly approvalId?: string
}

/** One file that a chat turn has changed. */
export interface ChangeRecord {
  /** Project-relative repository path, "." or "@workspace". */
  readonly repo: string
  /** A new folder that git ignores ends with a "/". */
  readonly path: string
  readonly status: 'added' | 'deleted' | 'modified'
}

export interface ChatMessage {
  readonly id: string
  readonly projectId: string
  readonly conversationId: string
  readonly sequence: number
  readonly role: 'user' | 'assistant'
  readonly content: string
  readonly attachments: readonly TaskAttachment[]
  readonly status: ChatStatus
  readonly provider: AgentProvider
  readonly model: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly activity: readonly ChatActivity[]
  readonly createdTaskIds: readonly string[]
  readonly error: string | null
  readonly revision: number
  readonly source: ChatSource
  readonly scheduleId: string | null
  readonly approvalId: string | null
  readonly mode: ChatMode
  readonly actions: readonly ChatAction[]
  readonly changes: readonly ChangeRecord[]
  readonly changesTruncated: boolean
  readonly undoable: boolean
  readonly undoneAt: number | null
  /** Where the files are that Undo has taken away, relative to the project. */
  readonly undoneFolder: string | null
}

export interface ChatSnapshot {
  readonly conversationId: string | null
  readonly conversations: readonly ChatConversation[]
  readonly messages: readonly ChatMessage[]
  readonly activeMessageId: string | null
  readonly activeConversationId: string | null
}

export type ScheduleSpec =
  | { readonly kind: 'once'; readonly at: number }
  | { readonly kind: 'interval'; readonly everyMinutes: number }
  | { readonly kind: 'daily'; readonly time: string; readonly weekdays?: readonly number[] }
  | { readonly kind: 'onTaskSettled'; readonly taskId: string; readonly startedAt: number }

export interface ChatSchedule {
  readonly id: string
  readonly projectId: string
  readonly conversationId: string | null
  readonly purpose: 'recurring' | 'follow_up'
  readonly title: string
  readonly prompt: string
  readonly spec: ScheduleSpec
  readonly mode: ChatMode
  readonly status: 'active' | 'paused' | 'pending_approval' | 'finished'
  readonly createdBy: 'user' | 'agent' | 'system'
  readonly depth: number
  readonly approvalId: string | null
  readonly nextRunAt: number | null
  readonly lastRunAt: number | null
  readonly lastMessageId: string | null
  readonly lastStatus: ChatStatus | null
  readonly createdAt: number
  readonly updatedAt: number
  readonly revision: number
}

export type ApprovalStatus =
  'pending' | 'approved' | 'running' | 'succeeded' | 'failed' | 'rejected' | 'expired' | 'stale'

/** What an approval will do once the user agrees. The store reads its kind, and the command of a "command". */
export interface ApprovalAction {
  readonly kind: string
  readonly [field: string]: unknown
}

export interface ChatApproval {
  readonly id: string
  readonly projectId: string
  readonly conversationId: string | null
  readonly messageId: string
  readonly title: string
  readonly reason: string
  readonly action: ApprovalAction
  readonly preview: string
  readonly status: ApprovalStatus
  readonly result: string | null
  readonly continueAfter: boolean
  readonly createdAt: number
  readonly decidedAt: number | null
  readonly finishedAt: number | null
  readonly expiresAt: number
  readonly revision: number
}

export type { AgentConfig, AgentProvider, ChatMode, ProjectSettingsData, SubscriptionProvider, TaskColumn, Tier }
