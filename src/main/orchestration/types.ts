import type { AgentConfig, AgentRole, TaskAttachment, Tier } from '../../shared/types.ts'
import type { ExhaustionTracker } from '../../shared/fallback.ts'
import type { AgentProcess, AgentResult, AgentRunOptions, LaunchProfile } from '../agents/contract.ts'
import type { InlinePatch, ReviewContext, ReviewRangeName } from '../review/types.ts'

// Records that several stages of the task pipeline pass to each other. Types only: tool servers import this file too.

// What agents answer, after it was sanitised

/** A file that a worker is to edit or create. */
export interface FileAnchor {
  readonly path: string
  /** May be empty. */
  readonly change: string
}

/** A bitmap that the image generator is to make before the worker starts. */
export interface ImageRequest {
  readonly path: string
  readonly prompt: string
}

/** Who does the work, and what the worker and the reviewer are told. */
export interface WorkPlan {
  readonly tier: Tier
  /** Index into the roster that the prompt showed, or -1. */
  readonly workerIndex: number
  readonly review: boolean
  readonly executor: 'worker' | 'orchestrator'
  readonly summary: string
  readonly instructions: string
  readonly acceptanceCriteria: readonly string[]
  readonly verificationCommands: readonly string[]
  readonly targetFiles: readonly FileAnchor[]
  readonly referenceFiles: readonly string[]
  readonly images: readonly ImageRequest[]
}

export interface OrchestratorPlan extends WorkPlan {
  /** Not empty: the orchestrator asks the user, and everything else holds defaults. */
  readonly question: string
}

export interface DispatchAssignment extends WorkPlan {
  /** Project-relative repository path, "." or "@workspace". */
  readonly repo: string
  readonly newRepo: boolean
  /** May be empty. */
  readonly title: string
}

/** Which repositories a task changes; saved with the task until it is bound or split. */
export interface DispatchPlan {
  readonly summary: string
  /** At most one for each repository. */
  readonly assignments: readonly DispatchAssignment[]
  readonly question: string
}

export interface ReviewVerdict {
  readonly verdict: 'approve' | 'changes'
  readonly summary: string
  readonly comments: readonly string[]
}

/** A Backlog task that a worker or planner asks for. */
export interface TaskRequest {
  readonly title: string
  readonly description: string
  readonly repo?: string
  readonly tier?: Tier
  readonly review?: boolean
}

export interface TaskRequestResult {
  /** The reply without its task blocks. */
  readonly markdown: string
  /** Null when there is no usable block. */
  readonly tasks: readonly TaskRequest[] | null
  /** Only when a block was found and refused. */
  readonly error?: string
}

// Checks

/** The outcome of one of the project's checks. */
export interface VerifyResult {
  readonly command: string
  readonly source?: 'settings' | 'default' | 'plan'
  /** "failed_before": it fails in the same way without the task. "not_reached": so it does, and the task is to mend that. */
  readonly status: 'passed' | 'failed' | 'failed_before' | 'not_reached' | 'timeout' | 'skipped'
  readonly exitCode: number | null
  readonly durationMs: number
  readonly summary: string
  readonly output: string
  /** What fails without the task, too. It is left out of the rest. */
  readonly before?: string
  /** It has ended at the first tests that fail: what the task breaks in the others is not known. */
  readonly isPartial?: boolean
  /** What has failed at first, and not when the check ran again. */
  readonly chance?: string
  /** Other repositories whose part of the same task it may need, which has not landed yet. */
  readonly mayNeed?: string
  /** All that has failed says this of a service, such as a database, that doesn't run here. */
  readonly missing?: string
  /** It fails without the task, too, before any test has passed, and tells nothing of the task. */
  readonly unchecked?: true
  /**
   * What it had copies of, as the user has it, because git ignores that. Of one that has passed: folders without which it fails. Of one
   * that has failed: also the files that it names.
   */
  readonly lent?: readonly string[]
  /** What the task has built its packages to before it changed them again. */
  readonly outdated?: readonly string[]
  /** Folders that were too large for that. */
  readonly leftOut?: readonly string[]
}

// Prompts

export type PromptKind = 'orchestrator' | 'dispatcher' | 'planner' | 'worker' | 'reviewer' | 'imageGenerator'

/** What a prompt must know of the attempt that sends it. */
export interface PromptMode {
  /** The project tools are attached. */
  readonly tools: boolean
  /** How the reviewer gets the change; takes the place of the diff. */
  readonly review?: string
  /** Documents attached since the session's previous attempt. */
  readonly documents?: readonly string[]
  /** The agent goes on in a session that knows everything said before. */
  readonly continuation?: boolean
  /** The agent is told everything again. */
  readonly fresh?: boolean
  /** Images sent with this prompt. */
  readonly images?: readonly string[]
}

/** Where a task works, among which neighbours. None for a project folder that is itself the repository. */
export interface RepoContext {
  /** Project-relative path, or "@workspace". */
  readonly repo: string
  readonly branch: string | null
  readonly others: readonly string[]
  readonly isNew?: boolean
}

/** What the user says of a repository. */
export interface RepoDescription {
  readonly repo: string
  readonly text: string
}

// Pipeline

/** What the user says to a task while its agents work. */
export interface SteeringMessage {
  readonly text: string
  readonly images: readonly string[]
  readonly documents: readonly string[]
  readonly attachments: readonly TaskAttachment[]
}

/** What a start asks for. */
export interface TaskStartOptions {
  /** The user's new words: a follow-up, or the answer to the task's question. */
  readonly feedback?: string
  readonly feedbackImages?: readonly string[]
  readonly feedbackDocuments?: readonly string[]
  /** The saved records of those files. */
  readonly feedbackAttachments?: readonly TaskAttachment[]
  /** Start with this worker of the global roster, without an orchestrator. */
  readonly workerIndex?: number
  readonly resolveConflicts?: boolean
}

/** What a run is to do: what its start has asked for, and what earlier ones have left undone. */
export interface RunRequest extends Pick<TaskStartOptions, 'workerIndex' | 'resolveConflicts'> {
  /** What the user has said and no run has finished, oldest first. */
  readonly said: readonly SteeringMessage[]
  /** The last of them, when this start has brought it. Without one all of them are as good as new. */
  readonly latest?: SteeringMessage
  /** How many of them a worker has heard already. */
  readonly heard: number
  /** What the task itself describes is still to be done; the words only add to it. */
  readonly wholeTask: boolean
  /** Of an earlier start that was stopped or has failed. Nothing has been said since. */
  readonly plan?: OrchestratorPlan
  /** What the user said earlier and runs have dealt with. The task's result must stay true to it. */
  readonly answered: string
}

/** One running pipeline, as whoever stops or steers it sees it. Stages read it between their steps. */
export interface PipelineControl {
  /** When the user has started the task. What they do in their checkout from then on is no matter to it. */
  readonly startedAt: number
  /** Set once, never cleared. */
  cancelled: boolean
  /** Whether the task was guarded when the pipeline started. */
  readonly agentGuard: boolean
  /** What a stop ends: the agent at work, or a wait for one. */
  current: Pick<AgentProcess, 'cancel'> | null
  currentRole: AgentRole | null
  /** Shared by all attempts, so that no stage tries what another found exhausted. */
  readonly exhausted: ExhaustionTracker
  /** Oldest first. */
  readonly steering: SteeringMessage[]
  /** A worker was stopped to hear the user's steering. */
  interrupted: boolean
  /** Ends the checks that are running. */
  verification: AbortController | null
}

export interface PreviousWorker {
  readonly worker: AgentConfig
  readonly sessionId: string | null
}

type AdapterOptions = Pick<
  AgentRunOptions,
  'cwd' | 'jsonSchema' | 'readablePaths' | 'resumeSessionId' | 'accountId' | 'webSearch' | 'effort' | 'imageGeneration'
>

/** Everything one role needs, whichever agent takes it in the end. */
export interface AgentAttemptOptions extends AdapterOptions {
  readonly readOnly: boolean
  readonly images?: readonly string[]
  readonly documents?: readonly string[]
  /** The first system event of the attempt. */
  readonly note?: string | undefined
  readonly promptKind: PromptKind
  readonly launchProfile: LaunchProfile
  readonly wantProjectTools: boolean
  readonly promptFor: (mode: PromptMode) => string
  /** The prompt for an agent that can't continue a session. Absent: `promptFor`. */
  readonly freshPromptFor?: (mode: PromptMode) => string
  readonly systemAppendFor: (agent: AgentConfig, mode: PromptMode) => string
  /** It was another agent that was asked for. */
  readonly standsIn?: boolean
  /** Chosen by the user or by the settings: tried before any other agent. */
  readonly pinnedAgent?: boolean
  readonly reviewContext?: ReviewContext | undefined
  readonly reviewInline?: InlinePatch | undefined
  readonly reviewFixInline?: InlinePatch | undefined
  readonly reviewRange?: ReviewRangeName
  readonly repoCtx?: RepoContext | undefined
  readonly repoDesc?: RepoDescription | undefined
  readonly planInstructions?: string | undefined
  readonly acceptanceCriteria?: readonly string[]
  /** The plan's own checks. */
  readonly verificationCommands?: readonly string[] | undefined
  /** The main checkout. Absent for loose files. */
  readonly repoPath?: string | undefined
  /** Runs each attempt, and sets right what it has done. */
  readonly beside?: (<T>(work: () => Promise<T>) => Promise<T>) | undefined
}

export interface AgentAttemptResult {
  readonly res: AgentResult
  /** Who ran in the end. */
  readonly agent: AgentConfig
  readonly resumed: boolean
  /** The user interrupted the worker by steering. */
  readonly interrupted?: true
}
