/*
 * Drives a task from its first worker turn to its end. `runTurns` repeats `takeTurn` until that
 * gives no next turn; each one lets the agent work, commits what it left, and then deals with
 * interruption, steering, questions and open conflicts, in that order. Only a turn that passes all
 * of these reaches `examine`, which captures the change, runs the checks and either asks for a
 * repair or hands over to `reviewTurn`. One `Progress` object goes through all of it and holds the
 * counts, reports and failures already told. Loose files in a workspace skip the steps that need
 * git.
 */
import { extractNeedsInput } from '../../../shared/needsInput.ts'
import { getTask } from '../../db/tasks.ts'
import { GitError } from '../../git/run.ts'
import { type Conflict, openConflicts } from '../../git/openConflicts.ts'
import { commitAll, ConflictMarkersError } from '../../git/commitAll.ts'
import type { ReturnToBranch } from '../../git/taskBranch.ts'
import { besideRepository } from '../../git/worktrees/besideRepository.ts'
import { assertWorktree } from '../../git/worktrees/validate.ts'
import { agentKey } from '../agentNames.ts'
import { besideTask } from '../beside.ts'
import { countTasks, createWorkerTasks } from '../planning/childTasks.ts'
import { assertActive, finishNeedsInput, finishWaiting } from '../control.ts'
import { runAgent } from '../attempts/runAgent.ts'
import { runGate } from './gate.ts'
import { verificationFailurePrompt } from '../prompts/fixes.ts'
import { appliedPlace, bullets, DISCARDED_NOTE, LOOSE_FILES_REPORT } from '../prompts/blocks.ts'
import { bothSides, conflictPrompt, workerPrompt } from '../prompts/worker.ts'
import { settleSurroundings } from '../planning/surroundings.ts'
import { extractResults, extractTaskRequests } from '../replies.ts'
import { reviewTurn } from './review.ts'
import { captureReviewContext } from '../../review/reviewContext.ts'
import { interruptedPrompt, newFiles, steeredPrompt } from './steering.ts'
import { namedResults, noteResults, noteUnchecked, noteUnreviewed, readsLike, wordsOf } from '../request.ts'
import type { Assignment, Progress, PromptBuilder, TaskRun, Turn } from '../taskRun.ts'
import { doubtAbout } from '../verification/doubts.ts'
import type { AgentAttemptResult, PromptMode } from '../types.ts'

/**
 * Repair turns since the last review, which sets the count back to 0. Failures that only wait for
 * something else, and goals not reached, have limits of their own in `examine`.
 */
const MAX_VERIFY_RETRIES = 2

const UNDECIDED =
  'Main and the task contradict each other here, and the worker has not decided what is to stay. Which side do you want?'

/**
 * Lets the worker work, turn after turn, until the task is settled. `opening` goes to whoever starts without knowing the
 * task: the images made for it, and what the user said before the first turn.
 */
export async function runTurns(run: TaskRun, assignment: Assignment, opening: string): Promise<void> {
  // `read` is the task as it was when the run began. `stillMeant` compares against it later, so it
  // must not be refreshed between turns.
  const progress: Progress = {
    read: getTask(run.task.id),
    fixes: 0,
    verifyRetries: 0,
    report: '',
    findings: [],
    findingsHistory: [],
    previousReview: undefined,
    lastReviewer: null,
    lastGate: undefined,
    toldFailures: undefined,
    toldUnreached: false,
    noChecksReported: false,
    createdTitles: new Set(),
  }
  const { worker, sessionId, selfContained, note } = assignment
  const prompt: PromptBuilder = (mode) => assignment.prompt(mode) + opening
  let turn: Turn | undefined = { worker, sessionId, selfContained, prompt, note }
  // Work that was reported earlier but not yet reviewed goes straight to the checks, without a
  // worker turn first. An empty report counts as well, hence the comparison with `undefined`. If
  // `examine` settles the task, `turn` is undefined and the loop below never starts.
  if (assignment.unreviewed !== undefined) {
    progress.report = assignment.unreviewed
    const next = { worker, sessionId, selfContained: false }
    // Somebody may have changed files since, or merged main.
    const conflicts = run.isWorkspace ? [] : await commitTurn(run, progress, false)
    turn =
      conflicts.length > 0
        ? { ...next, prompt: () => conflictPrompt(conflicts) }
        : await examine(run, assignment, progress, next, progress.report)
  }
  while (turn) turn = await takeTurn(run, assignment, opening, progress, turn)
}

/** One turn with all that follows from it. Gives the next turn, or nothing when the task is settled. */
async function takeTurn(
  run: TaskRun,
  assignment: Assignment,
  opening: string,
  progress: Progress,
  turn: Turn,
): Promise<Turn | undefined> {
  const { control, task, project, isWorkspace } = run
  if (!isWorkspace) await assertWorktree(run.repoPath, run.cwd, task.branch)
  // What a worker leaves that is stopped, fails or asks can land, too.
  noteUnchecked(task.id, run.gate && 'no check has run on the latest work')
  const { res, agent, interrupted, back } = await letWork(run, stillMeant(assignment, progress), opening, turn)
  await settleSurroundings(run)
  if (!isWorkspace) noteResults(task.id, extractResults(res.finalText))
  // Another agent may have stepped in for the one that was asked, and the next turn goes to
  // whoever ran. If no session came back, the old one is kept only for the same agent, because
  // another agent couldn't resume it.
  const sameAgent = agentKey(agent) === agentKey(turn.worker)
  const next = { worker: agent, sessionId: res.sessionId ?? (sameAgent ? turn.sessionId : null), selfContained: false }

  // The text of an interrupted worker is not searched for a question, since its turn starts over
  // with the user's words.
  const question = interrupted ? null : extractNeedsInput(res.finalText)
  const unfinished = interrupted === true || question !== null || control.steering.length > 0
  // Comes before all the returns below, so that the work of a stopped or asking worker is
  // committed, too, where git allows it. `unfinished` only makes `commitTurn` more lenient.
  const conflicts = isWorkspace ? [] : await commitTurn(run, progress, unfinished)
  const left = [...(conflicts.length > 0 ? [conflictPrompt(conflicts)] : []), ...(back ? [back.note] : [])]
  // Must be looked at before the steering: this prompt repeats what the turn was to do, while the
  // next line would pass on the user's words alone.
  if (interrupted) return { ...next, prompt: interruptedPrompt(run, turn, left) }
  if (control.steering.length > 0) return { ...next, prompt: steeredPrompt(run, left) }
  if (question) {
    finishNeedsInput(task.id, question.question, question.kind)
    return undefined
  }
  // Reached only when the worker has ended by itself and asked nothing, yet conflicts are still
  // open. Checking or reviewing such a state would be pointless, so the user has to choose.
  if (conflicts.length > 0) {
    finishNeedsInput(task.id, `${UNDECIDED}\n\n${bullets(conflicts.map(bothSides))}`)
    return undefined
  }
  // The task would be judged by what it had before.
  if (back?.astray) throw new Error(`${back.note} Start the task again, or bring them over yourself.`)

  const requests = extractTaskRequests(res.finalText)
  await createWorkerTasks(control, task, project, requests, progress.createdTitles)
  const report = requests.markdown
  const retry = `Verification retry ${progress.verifyRetries}:\n${report}`
  // A repair is added to the earlier report, so that the reviewer still reads what the actual work
  // was. "Added the form" followed by a first repair "Fixed the import" becomes "Added the form",
  // then "Verification retry 1:" with "Fixed the import". Any other turn replaces the report.
  progress.report = turn.repairsChecks ? [progress.report, retry].filter(Boolean).join('\n\n') : report
  return examine(run, assignment, progress, next, report)
}

/** Has the project's checks and a reviewer look at what the task holds now. */
async function examine(
  run: TaskRun,
  assignment: Assignment,
  progress: Progress,
  next: Omit<Turn, 'prompt'>,
  report: string,
): Promise<Turn | undefined> {
  const { control, task } = run
  assertActive(control)
  // Else a stop from here on would leave these words to the reviewer alone.
  if (control.steering.length > 0) return { ...next, prompt: steeredPrompt(run) }
  const { worker, sessionId } = next
  const { plan, byHand, byOrchestrator } = assignment
  // Noted before the checks and the review, which can take long, so that the report is not lost
  // when a stop or an error ends them.
  noteUnreviewed(progress.read, run.request, {
    worker,
    sessionId,
    plan,
    byHand,
    byOrchestrator,
    report: progress.report,
  })
  // For loose files `review` stays undefined. The comparison with 0 below is then false and no
  // check runs, so they go on to `reviewTurn` even if nothing has changed.
  const review = run.isWorkspace
    ? undefined
    : await captureReviewContext(run.repoPath, run.cwd, progress.previousReview, progress.findings)
  if (review?.files.length === 0) {
    finishWaiting(task.id, nothingChanged(progress.createdTitles.size, namedResults(task.id).length > 0))
    return undefined
  }

  const checks = run.gate && review ? await runGate(run, assignment, progress, review) : []
  noteUnchecked(task.id, run.gate && (checks.length === 0 || doubtAbout(checks)))
  assertActive(control)
  if (control.steering.length > 0) return { ...next, prompt: steeredPrompt(run) }
  // Many tools say how long it took.
  const failed = checks.filter(({ status }) => status === 'failed')
  // "3 failed in 1.2s" and "3 failed in 1.4s" both become "# failed in #.#s" and count as the same
  // failure.
  const failures = failed.map(({ command, summary }) => [command, summary.replaceAll(/\d+/g, '#')])
  // The head commit is part of the comparison: the same failures after a new commit are told
  // again, but not when the worker has committed nothing since.
  const told = JSON.stringify([review?.cumulative.headCommit, failures])
  // A worker that could do nothing about it would only hear the same again.
  const waits = failed.every(({ mayNeed, missing }) => (mayNeed ?? missing) !== undefined)
  // Failures that all wait for another part or a missing service are told only while no repair
  // turn has been given in this run. The others get up to two retries, as long as commit or
  // failures differ from the last time. `waits` is also true without any failure, which is why the
  // condition below asks for `failures.length`.
  const mayRepair = waits
    ? progress.toldFailures === undefined
    : progress.verifyRetries < MAX_VERIFY_RETRIES && progress.toldFailures !== told
  // Told once in a run, and even when the retries are used up.
  const isUnreached =
    !progress.toldUnreached && checks.some(({ status, isPartial }) => status === 'not_reached' || isPartial)
  if ((failures.length > 0 && mayRepair) || isUnreached) {
    progress.verifyRetries++
    progress.toldFailures = told
    progress.toldUnreached ||= isUnreached
    return { ...next, prompt: (mode) => verificationFailurePrompt(checks, newFiles(mode)), repairsChecks: true }
  }
  // Failures that are not to be repaired any more don't end the task: they go along in `checks`,
  // and the reviewer or the status line tells of them.
  return reviewTurn(run, stillMeant(assignment, progress), progress, { ...next, report, review, checks })
}

/** Without its plan, once the user has changed what that was made for. */
function stillMeant(assignment: Assignment, { read }: Progress): Assignment {
  // With the plan goes its decision about the review; the task's own `skipReview` takes its place.
  return readsLike(read) ? assignment : { ...assignment, plan: undefined, review: !read.skipReview }
}

async function letWork(
  run: TaskRun,
  assignment: Assignment,
  opening: string,
  turn: Turn,
): Promise<AgentAttemptResult & { readonly back: ReturnToBranch | undefined }> {
  const { control, task, files, repoCtx, repoDesc } = run
  const { prompt, selfContained, worker, sessionId, note } = turn
  // A worker that goes on in its session is told only what is new, and its latest report is what counts.
  const continued: PromptBuilder = (mode) =>
    run.isWorkspace && mode.continuation ? `${prompt(mode)}\n\n${LOOSE_FILES_REPORT}` : prompt(mode)
  // For an agent that can't continue the session: first the whole task, then where the earlier
  // work is, and last what this turn is about.
  const introduced: PromptBuilder = (mode) =>
    [introduction(run, assignment, mode) + opening, earlierWorkNote(run), prompt(mode)].join('\n\n')
  // Filled by the callback while the attempts run, so it can be read only after `runAgent` has
  // ended. If there are several returns, the last one counts.
  let back: ReturnToBranch | undefined
  const beside = { ...besideTask(run), onReturn: (found: typeof back) => void (back = found) }
  // A self-contained prompt already tells the whole task, so a fresh agent gets it without the
  // introduction.
  const result = await runAgent(control, task, 'worker', worker, {
    pinnedAgent: assignment.byHand || assignment.byOrchestrator,
    cwd: run.cwd,
    promptKind: 'worker',
    launchProfile: 'worker',
    readOnly: false,
    wantProjectTools: run.wantTools,
    promptFor: continued,
    freshPromptFor: selfContained ? prompt : introduced,
    systemAppendFor: run.systemAppendFor,
    webSearch: true,
    ...files.all,
    planInstructions: assignment.plan?.instructions,
    verificationCommands: assignment.plan?.verificationCommands,
    repoPath: run.isWorkspace ? undefined : run.repoPath,
    resumeSessionId: sessionId,
    repoCtx,
    repoDesc,
    note,
    beside: run.isWorkspace ? undefined : (work) => besideRepository(beside, work),
  })
  return { ...result, back }
}

/** The whole task, for a worker that takes over in the middle of it. */
function introduction(run: TaskRun, { plan }: Assignment, mode: PromptMode): string {
  const { task, request, files, landedNote, repoCtx, repoDesc, checks } = run
  // The task is read anew for its current text. Of the steered files only the later ones are
  // listed, because what came before the first turn is left to `opening`.
  return workerPrompt(getTask(task.id), {
    plan: plan?.instructions ? plan : undefined,
    followUp: {
      text: wordsOf(request.said),
      answered: request.answered,
      images: [...files.followUp.images, ...files.steeredLater.images],
      documents: [...files.followUp.documents, ...files.steeredLater.documents],
    },
    landedNote,
    repoCtx,
    repoDesc,
    mode,
    checks,
    checkout: run.repoPath,
  })
}

function earlierWorkNote({ isWorkspace, earlierWork, beganWithout, lostSinceLanding }: TaskRun): string {
  if (isWorkspace) {
    return 'Note: earlier changes may already exist in the workspace; inspect the files before continuing.'
  }
  // Every value other than "on main" is told as work committed in this worktree. That earlier
  // changes were discarded is mentioned only for work that was applied.
  return earlierWork === 'on main'
    ? `Note: earlier changes were already applied${appliedPlace(beganWithout, ' to main; this worktree is a fresh branch from main containing them')}.${lostSinceLanding ? ` ${DISCARDED_NOTE}` : ''}`
    : 'Note: earlier work is committed in this worktree; inspect `git log` and `git diff` before continuing.'
}

/**
 * Commits whatever the turn has left. A worker that was stopped, or that asks, may be in the middle of something that
 * can't be committed yet. Of a merge, the conflicts that are still open come back.
 */
async function commitTurn(run: TaskRun, progress: Progress, unfinished: boolean): Promise<readonly Conflict[]> {
  const { task, repoPath, cwd } = run
  const { verifyRetries, fixes } = progress
  // A repair of checks takes precedence in the message: with `verifyRetries` 1 and `fixes` 2 it
  // ends in "(verify fix 1)", and in "(fix 2)" once a review has set the retries back.
  const round = verifyRetries > 0 ? ` (verify fix ${verifyRetries})` : fixes > 0 ? ` (fix ${fixes})` : ''
  // Checked again although `takeTurn` did so before the turn, because an agent has worked there
  // since.
  await assertWorktree(repoPath, cwd, task.branch)
  try {
    await commitAll(cwd, `kivo: ${task.title}${round}`)
    return []
  } catch (error) {
    // Open conflicts are reported for finished and unfinished turns alike; the caller decides who
    // hears of them.
    if (error instanceof ConflictMarkersError) return openConflicts(cwd)
    // Only a git error of an unfinished turn is passed over, and its changes then stay
    // uncommitted. An empty list therefore means that no conflict was found, not that a commit was
    // made.
    if (!unfinished || !(error instanceof GitError)) throw error
    return []
  }
}

/**
 * Created tasks are told as well, since a worker that only planned further work has changed no
 * files either.
 */
function nothingChanged(createdTasks: number, hasResults: boolean): string {
  const outcome = hasResults
    ? 'Worker finished with results that git ignores'
    : 'Worker finished without changing any files'
  return createdTasks === 0 ? `${outcome}.` : `${outcome} · Created ${countTasks(createdTasks)}`
}
