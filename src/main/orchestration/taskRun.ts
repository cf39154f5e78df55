import type { AgentConfig, Project, Task } from '../../shared/types.ts'
import type {
  ImageRequest,
  OrchestratorPlan,
  PipelineControl,
  PromptMode,
  RepoContext,
  RepoDescription,
  RunRequest,
  VerifyResult,
} from './types.ts'
import type { ReviewContext } from '../review/types.ts'

/** What is known of a start before the task has its place to work in. */
export interface TaskStart {
  readonly control: PipelineControl
  readonly project: Project
  readonly request: RunRequest
  /** The task as the start found it. */
  readonly before: Task
  readonly files: RunFiles
}

/** What all stages work with, once the task has its place. */
export interface TaskRun extends TaskStart {
  readonly task: Task
  readonly workers: readonly AgentConfig[]
  /** The task edits loose files of a project folder: no repository, no worktree, no commits. */
  readonly isWorkspace: boolean
  /** The main checkout, or the project folder of loose files. */
  readonly repoPath: string
  /** Where the agents work. */
  readonly cwd: string
  /** Where the work is that was done before this start. */
  readonly earlierWork: 'none' | 'in place' | 'on main'
  /** The branch from which the worktree comes, where that may lack the work that has landed. */
  readonly beganWithout: string | undefined
  /** What agents have to know of work that has landed; empty when none has. */
  readonly landedNote: string
  /** What was done after the part that is on main was thrown away. */
  readonly lostSinceLanding: boolean
  /** None for a project folder that is itself the repository. */
  readonly repoCtx: RepoContext | undefined
  readonly repoDesc: RepoDescription
  readonly wantTools: boolean
  readonly systemAppendFor: SystemAppend
  /** The project's checks run after each worker turn. */
  readonly gate: boolean
  /** Those that are known, whatever the plan may add. */
  readonly checks: readonly string[]
}

export type SystemAppend = (agent: AgentConfig, mode: PromptMode, includeContract?: boolean) => string
export type PromptBuilder = (mode: PromptMode) => string

type Said = Pick<TaskStart, 'request' | 'files'>

/** The start brings words or files of the user. */
export function saysSomething({ request, files: { followUp } }: Said): boolean {
  return request.said.some(({ text }) => text !== '') || followUp.images.length + followUp.documents.length > 0
}

/** The words are new, or all that is left to do. Old ones alone are part of a task that is done from its beginning. */
export function isFollowUp(start: Said): boolean {
  const { resolveConflicts, wholeTask, latest } = start.request
  return !resolveConflicts && saysSomething(start) && (latest !== undefined || !wholeTask)
}

// Files

export interface FileLists {
  readonly images: string[]
  readonly documents: string[]
}

/** Absolute paths of files that exist, each once. */
export interface RunFiles {
  /** Everything that the agents may look at. */
  readonly all: FileLists
  /** Sent with the follow-up that started the run. */
  readonly followUp: FileLists
  readonly steered: FileLists
  /** Steered after the first worker turn had begun, whose prompt could not name them. */
  readonly steeredLater: FileLists
}

// Work

/** Who does the work and by which plan. */
export interface Assignment {
  readonly worker: AgentConfig
  /** The agent session that the worker goes on in. */
  readonly sessionId: string | null
  /** The first turn's prompt. */
  readonly prompt: PromptBuilder
  /** The prompt tells the whole task; any other needs an introduction when the session can't be continued. */
  readonly selfContained: boolean
  readonly plan?: OrchestratorPlan | undefined
  readonly imageRequests: readonly ImageRequest[]
  readonly review: boolean
  /** The user chose the worker. */
  readonly byHand: boolean
  /** The orchestrator does the work itself. */
  readonly byOrchestrator: boolean
  /** What the worker has reported, when only the review of its work is missing. */
  readonly unreviewed?: string
  /** For the timeline of the first worker run. */
  readonly note?: string | undefined
}

/** One worker turn to come. */
export interface Turn {
  readonly worker: AgentConfig
  readonly sessionId: string | null
  readonly prompt: PromptBuilder
  readonly selfContained: boolean
  readonly note?: string | undefined
  /** The worker is to repair failed checks. */
  readonly repairsChecks?: true
}

interface ReviewerSession {
  readonly agent: AgentConfig
  readonly sessionId: string
  reused: number
}

/** How far the worker and the reviewer have come with each other. */
export interface Progress {
  /** The card as it was when the first turn began. */
  readonly read: Task
  /** Fix rounds begun. */
  fixes: number
  /** Turns spent on failed checks since the last review. */
  verifyRetries: number
  /** What the worker has reported since its last turn for a reviewer or the user. */
  report: string
  /** What the reviewer still asks for. */
  findings: readonly string[]
  /** What it asked for in each fix round. */
  readonly findingsHistory: (readonly string[])[]
  previousReview: ReviewContext | undefined
  lastReviewer: ReviewerSession | null
  lastGate: { readonly head: string; readonly commands: string; readonly results: readonly VerifyResult[] } | undefined
  /** The commit and the failures that the worker was last sent back for. */
  toldFailures: string | undefined
  /** The worker has heard that the task's own checks fail as before, or that not all tests have run. */
  toldUnreached: boolean
  noChecksReported: boolean
  /** Titles of the tasks that the worker has had created. */
  readonly createdTitles: Set<string>
}

/** A worker turn that is done, committed and checked. */
export interface FinishedTurn {
  readonly worker: AgentConfig
  readonly sessionId: string | null
  readonly report: string
  /** The change to be judged; none for loose files. */
  readonly review: ReviewContext | undefined
  /** Failed ones included, once the worker has had its tries. */
  readonly checks: readonly VerifyResult[]
}
