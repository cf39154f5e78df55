/*
 * Settles a turn whose work is done. Without a review the task ends here; with one a reviewer
 * agent judges the change, and its verdict becomes an end state or the worker's next turn.
 * `reviewTurn` leads: it gets a verdict through `findVerdict` and `judge`, then asks in this order
 * whether the user has spoken, whether the change is approved and whether fix rounds are left.
 * `fixRound` sends the findings back to the same worker or to a more capable one. What one round
 * must know of another is in the shared `Progress`, which these functions change in place.
 */
import { adapterCapabilities } from '../../../shared/programs/index.ts'
import { cut, errorText } from '../../../shared/texts.ts'
import { latestRun, updateRun } from '../../db/runs.ts'
import { getTask } from '../../db/tasks.ts'
import { agentKey, label } from '../agentNames.ts'
import { finishWaiting, logOnLatestRun, setStatus } from '../control.ts'
import { runAgent } from '../attempts/runAgent.ts'
import {
  type ChangedFile,
  escalationFixPrompt,
  type EscalationPacket,
  fixPrompt,
  mayNeedNote,
} from '../prompts/fixes.ts'
import { reviewerFixPrompt, reviewerPrompt } from '../prompts/reviewer.ts'
import { parseReview } from '../replies.ts'
import { REVIEW_SCHEMA } from '../replySchemas.ts'
import { allThatWasSaid } from '../request.ts'
import { canReuseReviewer, reviewInlinePatch, validateReviewContext } from '../../review/reviewContext.ts'
import {
  type EscalationPick,
  findingsLedger,
  pickEscalatedWorker,
  resolvedFindings,
  reviewerFor,
  shouldEscalate,
} from '../routing.ts'
import { newFiles, steeredPrompt } from './steering.ts'
import type { Assignment, FinishedTurn, Progress, PromptBuilder, TaskRun, Turn } from '../taskRun.ts'
import type { AgentAttemptResult, ReviewVerdict, VerifyResult } from '../types.ts'
import type { InlinePatch } from '../../review/types.ts'
import { doubtAbout, openChecks, silenceOf } from '../verification/doubts.ts'
import { workspaceChangedFiles } from '../workspaceReport.ts'

/** Has a reviewer judge the change. Gives the worker's next turn, or nothing when the task is settled. */
export async function reviewTurn(
  run: TaskRun,
  assignment: Assignment,
  progress: Progress,
  turn: FinishedTurn,
): Promise<Turn | undefined> {
  const { control, task, project, isWorkspace } = run
  const { worker, sessionId, review } = turn
  if (!assignment.review) {
    if (isWorkspace) finishInPlace(task.id, 'Workspace changes are in place (no AI review).')
    else finishWaiting(task.id, cut(unreviewed(progress.report, turn.checks), 200))
    return undefined
  }

  // Loose files have no captured review context, so there the list rests on the paths in this
  // turn's report. `turn.report` is the latest turn's alone, while `progress.report` may also hold
  // the reports of repair turns.
  const changedFiles: readonly ChangedFile[] = isWorkspace
    ? workspaceChangedFiles(turn.report, project.path, run.repoCtx?.others ?? []).map((path) => ({ path }))
    : (review?.files ?? [])
  const { attempt, verdict } = await findVerdict(run, assignment, progress, turn, changedFiles)
  // A verdict ends the series of check repairs, so the fix that follows gets its full number of
  // retries again. `commitTurn` also looks at this count first: left above 0, it would label the
  // next review fix as a "verify fix".
  progress.verifyRetries = 0
  // These are stored before any of the returns below, whatever the verdict. The next
  // `captureReviewContext` takes both the previous review and its findings.
  progress.previousReview = review
  progress.findings = verdict.comments
  rememberReviewer(progress, attempt, sessionId)

  const { maxReviewRounds } = project.settings
  // `fixes` counts the rounds already handed out. With a limit of 2, the first two requests for
  // changes (`fixes` 0 and 1) go back to the worker, and the third (`fixes` 2) ends with the user.
  const mayFix = progress.fixes < maxReviewRounds
  const next = { worker, sessionId, selfContained: false }
  // Words that arrived during the review come before the verdict: even an approval doesn't settle
  // the task then. `steeredPrompt` empties the queue as soon as it is called, not when the prompt
  // is built, so it is called once and its builder must go into the turn that is returned.
  if (control.steering.length > 0) {
    const steered = steeredPrompt(run)
    if (verdict.verdict === 'approve' || !mayFix) return { ...next, prompt: steered }
    // This counts as a fix round, too, but it stays with the same worker and adds nothing to
    // `findingsHistory`.
    progress.fixes++
    return { ...next, prompt: (mode) => `${fixPrompt(verdict)}\n\n${steered(mode)}` }
  }
  if (verdict.verdict === 'approve') {
    const approved = `Reviewer approved${awaited(turn.checks)}: ${verdict.summary}`
    if (isWorkspace) finishInPlace(task.id, cut(`Workspace changes are already in place. ${approved}`, 300))
    else finishWaiting(task.id, cut(approved, 200))
    return undefined
  }
  if (!mayFix) {
    finishWaiting(task.id, `Reviewer still requests changes after ${progress.fixes} fix round(s). Your call.`)
    return undefined
  }
  return fixRound(run, assignment, progress, turn, verdict, changedFiles)
}

/**
 * Loose files are changed where they lie and nothing is left to apply, so the task goes straight
 * to "done" instead of waiting for the user.
 */
function finishInPlace(taskId: string, statusText: string): void {
  setStatus(taskId, statusText, { column: 'done', runState: 'idle' })
}

/** What has not passed. Whoever applies one part of a task first may find its check failing. */
function awaited(checks: readonly VerifyResult[]): string {
  // A check that may need another repository's part is named before the other open checks, and
  // only the first such check is told.
  const waiting = checks.find(({ mayNeed }) => mayNeed !== undefined)
  if (waiting?.mayNeed) return ` (${waiting.command} ${mayNeedNote(waiting.mayNeed)})`
  const open = openChecks(checks)
  return open ? ` (${open})` : ''
}

function unreviewed(report: string, checks: readonly VerifyResult[]): string {
  const [summary = ''] = report.trim().split('\n')
  return `Finished without AI review${verification(checks)}${summary === '' ? '.' : `: ${summary}`}`
}

/**
 * The order here is the order in the status line. With `npm test` failed and `npm run e2e` timed
 * out it reads " · verification failed: npm test · not verified, ran out of time: npm run e2e".
 */
const UNVERIFIED = [
  ['failed', 'verification failed'],
  ['not_reached', 'not reached yet'],
  ['failed_before', 'fails without this task, too'],
  ['timeout', 'not verified, ran out of time'],
] as const

/**
 * The cases exclude each other from top to bottom. Skipped checks are mentioned only when no check
 * has one of the `UNVERIFIED` states, and "verification passed" is left for when `doubtAbout` has
 * nothing to say either.
 */
function verification(checks: readonly VerifyResult[]): string {
  if (checks.length === 0) return ' · nothing was checked'
  const silence = silenceOf(checks)
  if (silence) return ` · ${silence}`
  const told = UNVERIFIED.flatMap(([wanted, name]) => {
    const commands = checks.filter(({ status }) => status === wanted).map(({ command }) => command)
    return commands.length > 0 ? [` · ${name}: ${commands.join(', ')}`] : []
  })
  if (told.length > 0) return told.join('')
  if (checks.some(({ status }) => status === 'skipped')) return ' · verification checks skipped'
  return ` · ${doubtAbout(checks) ?? 'verification passed'}`
}

// The reviewer

async function findVerdict(
  run: TaskRun,
  assignment: Assignment,
  progress: Progress,
  turn: FinishedTurn,
  changedFiles: readonly ChangedFile[],
): Promise<{ readonly attempt: AgentAttemptResult; readonly verdict: ReviewVerdict }> {
  try {
    const attempt = await judge(run, assignment, progress, turn, changedFiles)
    const verdict = parseReview(attempt.res)
    // A verdict on something else than the task holds now is worth nothing.
    if (turn.review) await validateReviewContext(turn.review)
    return { attempt, verdict }
  } catch (error) {
    // The reviewer's run may be saved as succeeded although its verdict is refused here, for
    // instance because the worktree has changed; the record is then set to failed. The role is
    // compared because `judge` can throw before a reviewer has run, and the latest run is then
    // another agent's. The error goes on to the caller in either case.
    const last = run.control.cancelled ? undefined : latestRun(run.task.id)
    if (last?.role === 'reviewer' && last.status === 'succeeded') {
      logOnLatestRun(run.task.id, errorText(error))
      updateRun(last.id, { status: 'failed' })
    }
    throw error
  }
}

async function judge(
  run: TaskRun,
  { plan }: Assignment,
  progress: Progress,
  { worker, sessionId, review, checks }: FinishedTurn,
  changedFiles: readonly ChangedFile[],
): Promise<AgentAttemptResult> {
  const { control, task, project, files, repoCtx, repoDesc, isWorkspace } = run
  const { settings } = project
  const configured = settings.agents.reviewer
  // Only an explicit `false` turns the cross-family choice off; a missing setting counts as on. A
  // reviewer other than the configured one is not pinned in the attempt below.
  const reviewer = reviewerFor(configured, worker, run.workers, settings.crossFamilyReview !== false)
  const isConfigured = agentKey(reviewer) === agentKey(configured)
  if (!isConfigured) {
    logOnLatestRun(task.id, `Reviewer: ${label(reviewer)} (cross-family; worker is ${label(worker)})`)
  }

  const { lastReviewer } = progress
  // Decides whether the last reviewer's session goes on. At the first review `lastReviewer` is
  // null, so there is neither an agent nor a session to go on with.
  const goesOn = canReuseReviewer({
    enabled: adapterCapabilities(reviewer.provider).reviewerReuse,
    reused: lastReviewer?.reused ?? 0,
    previous: lastReviewer?.agent,
    current: reviewer,
    sessionId: lastReviewer?.sessionId,
    workerSessionId: sessionId,
    compatible: !isWorkspace,
    validFixRange: review?.fix !== undefined,
  })
  // The whole change is prepared even when a session goes on, since the attempt may still have to
  // start afresh. The patch of the last fix is needed only for a session that knows the rest.
  const inline = review && (await reviewInlinePatch(review, 'cumulative'))
  const fixInline = review?.fix && goesOn ? await reviewInlinePatch(review, 'fix') : undefined

  // Builds the full prompt when an attempt asks for it, and reads the task anew, so that edits
  // made in the meantime are in it.
  const whole: PromptBuilder = (mode) => {
    // A patch that is not inline gives an empty diff. Without `mode.review`, which says how to get
    // the change, the reviewer would judge nothing.
    if (inline?.inline === false && !mode.review) {
      throw new Error('Review context could not be delivered: neither inline patch nor review retrieval was prepared.')
    }
    return reviewerPrompt(getTask(task.id), {
      diff: inline ? patchText(inline) : reportedFiles(changedFiles),
      workerReport: progress.report,
      followUp: {
        text: allThatWasSaid(task.id),
        images: [...files.followUp.images, ...files.steered.images],
        documents: [...files.followUp.documents, ...files.steered.documents],
      },
      applied: run.landedNote !== '' && !run.request.wholeTask,
      landedNote: run.landedNote,
      repoCtx,
      repoDesc,
      mode,
      planInstructions: plan?.instructions,
      acceptanceCriteria: plan?.acceptanceCriteria ?? [],
      targetFiles: plan?.targetFiles ?? [],
      referenceFiles: plan?.referenceFiles ?? [],
      checks,
      changedFiles,
    })
  }
  // The short prompt is fit only for a session that remembers the first one. If the attempt
  // doesn't continue it after all, the full prompt is sent.
  const sinceLastReview: PromptBuilder = (mode) =>
    mode.continuation && review?.fix
      ? reviewerFixPrompt({
          fixRange: review.fix,
          cumulativeRange: review.cumulative,
          workerReport: progress.report,
          acceptanceCriteria: plan?.acceptanceCriteria ?? [],
          checks,
          outstandingFindings: progress.findings,
          documents: files.all.documents,
          delivery: mode.review ?? (fixInline ? patchText(fixInline) : ''),
        })
      : whole(mode)

  // `goesOn` decides the prompt, the range and the resumed session together. They must agree, or a
  // fresh reviewer would be shown the last fix alone.
  return runAgent(control, task, 'reviewer', reviewer, {
    pinnedAgent: isConfigured,
    cwd: run.cwd,
    promptKind: 'reviewer',
    launchProfile: 'read-only',
    wantProjectTools: run.wantTools,
    promptFor: goesOn ? sinceLastReview : whole,
    freshPromptFor: whole,
    systemAppendFor: run.systemAppendFor,
    webSearch: true,
    reviewContext: review,
    reviewInline: inline,
    reviewFixInline: fixInline,
    reviewRange: goesOn ? 'fix' : 'cumulative',
    resumeSessionId: goesOn && lastReviewer ? lastReviewer.sessionId : null,
    ...files.all,
    planInstructions: plan?.instructions,
    acceptanceCriteria: plan?.acceptanceCriteria ?? [],
    repoCtx,
    repoDesc,
    jsonSchema: REVIEW_SCHEMA,
    readOnly: true,
  })
}

function patchText(patch: InlinePatch): string {
  return patch.inline ? patch.patch : ''
}

function reportedFiles(files: readonly ChangedFile[]): string {
  const paths = JSON.stringify(files.map(({ path }) => path))
  return `Workspace files reported by worker (validated paths; not proof of complete change discovery): ${paths}. Read them directly against request and worker report; no Git baseline exists.`
}

function rememberReviewer(
  progress: Progress,
  { res, agent, resumed }: AgentAttemptResult,
  workerSession: string | null,
) {
  const { lastReviewer } = progress
  const { sessionId } = res
  // A missing session, or one that is the worker's own, is not kept for the next review. A new
  // session starts with `reused` 0; when the next review resumes the same one, it becomes 1.
  if (!sessionId || sessionId === workerSession) progress.lastReviewer = null
  else if (resumed && lastReviewer?.sessionId === sessionId) lastReviewer.reused++
  else progress.lastReviewer = { agent, sessionId, reused: 0 }
}

// Fix rounds

function fixRound(
  run: TaskRun,
  assignment: Assignment,
  progress: Progress,
  { worker, sessionId }: FinishedTurn,
  verdict: ReviewVerdict,
  changedFiles: readonly ChangedFile[],
): Turn {
  const { task } = run
  // The value before the increment: at the first request for changes `fixRounds` is 0 and
  // `progress.fixes` becomes 1. Escalation thus counts the rounds that are already over.
  const fixRounds = progress.fixes++
  // Copied before the new comments are added. Otherwise they would be among the earlier findings
  // as well, and the ledger would compare them with themselves.
  const earlier = [...progress.findingsHistory]
  progress.findingsHistory.push(verdict.comments)
  const escalation = escalate(run, assignment, worker, fixRounds)
  if (!escalation) {
    return { worker, sessionId, selfContained: false, prompt: (mode) => fixPrompt(verdict, newFiles(mode)) }
  }

  const { from, to } = escalation
  const ledger = findingsLedger(earlier, verdict.comments)
  const packet: EscalationPacket = {
    fromLabel: label(worker),
    fromTier: from,
    toTier: to,
    fixRounds,
    changedFiles,
    verification: progress.report,
    ledger,
    resolved: resolvedFindings(earlier, verdict.comments),
  }
  const repeated = ledger.filter(({ status }) => status === 'repeated').length
  const again = repeated > 0 ? `, ${repeated} repeated finding(s)` : ''
  logOnLatestRun(
    task.id,
    `Escalating worker: ${from} → ${to} · ${label(escalation.worker)} (after ${fixRounds} failed fix round(s)${again})`,
  )
  // The new worker has no session in this task. As the prompt is not self-contained, `letWork`
  // puts an introduction to the whole task before it.
  return {
    worker: escalation.worker,
    sessionId: null,
    selfContained: false,
    prompt: (mode) => escalationFixPrompt(verdict, packet, newFiles(mode)),
  }
}

/** A more capable worker, when this one has had its chance and nobody insisted on it. */
function escalate(
  { project, workers }: TaskRun,
  { byHand, byOrchestrator }: Assignment,
  worker: Turn['worker'],
  fixesCompleted: number,
): EscalationPick | null {
  const { settings } = project
  // A worker that is the same agent as the orchestrator counts as the orchestrator's own work,
  // even if the assignment doesn't say so. On null, `fixRound` stays with the present worker.
  const allowed = shouldEscalate({
    enabled: settings.tierEscalation !== false,
    fixesCompleted,
    manualWorker: byHand,
    orchestratorExecutor: byOrchestrator || agentKey(worker) === agentKey(settings.agents.orchestrator),
  })
  return allowed ? pickEscalatedWorker(workers, worker) : null
}
