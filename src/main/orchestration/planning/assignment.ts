/*
 * Turns a prepared run into an assignment: which worker goes on, in which session, with what
 * prompt, and whether a review follows. assignWork takes the first case that fits, in this order:
 * conflicts with main, the answer to a worker's question, a dispatcher's plan, a worker chosen by
 * index, a direct task, a warm session, and at last the orchestrator. Undefined comes back when
 * main merged cleanly or the orchestrator has a question for the user. The first and continued
 * prompts are closures that read the card anew when they are called, so later edits of the card
 * still get in.
 */
import type { AgentConfig } from '../../../shared/types.ts'
import { getGlobalWorkers } from '../../db/workers.ts'
import { listRuns } from '../../db/runs.ts'
import { getTask } from '../../db/tasks.ts'
import { mergeMainIntoWorktree } from '../../git/landing/mergeMain.ts'
import { readTask } from '../../git/landing/prepare.ts'
import { commitAll } from '../../git/commitAll.ts'
import { openConflicts } from '../../git/openConflicts.ts'
import { withWorktreeLock } from '../../git/worktrees/lock.ts'
import { agentKey, label } from '../agentNames.ts'
import { surround } from '../verification/place.ts'
import { finishWaiting, lastWorker, logOnLatestRun, setStatus } from '../control.ts'
import { runAgent } from '../attempts/runAgent.ts'
import { orchestratorPrompt } from '../prompts/orchestrator.ts'
import { conflictPrompt, humanFeedbackPrompt, workerPrompt } from '../prompts/worker.ts'
import { askUser } from '../question.ts'
import { parsePlan } from '../replies.ts'
import { ORCHESTRATOR_SCHEMA } from '../replySchemas.ts'
import { latestWords, notePlan, readsLike, saidBefore, unreviewedWork, wordsOf } from '../request.ts'
import { followUpRoute, pickWorker } from '../routing.ts'
import { type Assignment, isFollowUp, type PromptBuilder, type TaskRun } from '../taskRun.ts'
import type { OrchestratorPlan, PreviousWorker, RunRequest } from '../types.ts'

/**
 * Defaults for work without a plan. It is spread first, so whatever follows it in an object
 * literal wins: the hand-picked worker sets byHand to true and the conflict case sets
 * selfContained to false.
 */
const ON_ITS_OWN = { selfContained: true, imageRequests: [], byHand: false, byOrchestrator: false } as const

/** Decides who does the work and what the first turn is told. Nothing comes back when the task is settled already. */
export async function assignWork(run: TaskRun, dispatched?: OrchestratorPlan): Promise<Assignment | undefined> {
  const { task, request, before, workers, files, earlierWork } = run
  // Without earlier work there is nothing to go on with, so the worker of an older run is not even
  // looked up.
  const previous = earlierWork === 'none' ? null : lastWorker(task.id, workers)
  if (request.resolveConflicts && !run.isWorkspace) return resolveConflicts(run, previous)

  const followsUp = isFollowUp(run)
  const note = followUpNote(run)
  const review = !task.skipReview
  // The role of the latest run tells who asked the open question. An answer to the orchestrator
  // must not land in the worker's session.
  const asker = before.runState === 'needs_input' ? listRuns(task.id).at(-1)?.role : undefined
  // The worker that asked gets the answer in its own session, with no new plan in between. A fresh
  // dispatcher's plan rules this out, since it may name another worker.
  if (followsUp && asker === 'worker' && previous && !dispatched) {
    return { ...ON_ITS_OWN, ...previous, prompt: continuedPrompt(run, previous.sessionId), review, note }
  }
  if (dispatched) return { ...planned(run, dispatched), prompt: firstPrompt(run, dispatched), note }

  // An index that no longer exists in the global list gives undefined, and the choice falls
  // through to the cases below.
  const chosen = request.workerIndex === undefined ? undefined : getGlobalWorkers()[request.workerIndex]
  if (chosen) {
    return { ...ON_ITS_OWN, worker: chosen, sessionId: null, prompt: firstPrompt(run), review, byHand: true }
  }
  if (task.direct && !followsUp) {
    const { worker } = pickWorker(workers, 'light')
    const route = `Direct: orchestrator skipped · light → ${label(worker)}`
    return { ...ON_ITS_OWN, worker, sessionId: null, prompt: firstPrompt(run), review, note: route }
  }

  // Attachments count for the route as well as words do, because a follow-up may consist of files
  // alone.
  const fileCount = files.followUp.images.length + files.followUp.documents.length
  // A session is warm only if its worker can simply go on: it has a session id, its work still
  // lies in the worktree, and the open question, if there is one, did not come from the
  // orchestrator.
  const warm = followsUp && previous?.sessionId && earlierWork === 'in place' && asker !== 'orchestrator'
  if (warm && followUpRoute(unheardWords(request), fileCount) === 'resume') {
    const route = `Follow-up sent to warm session · ${label(previous.worker)} (orchestrator skipped)`
    const prompt = continuedPrompt(run, previous.sessionId)
    return { ...ON_ITS_OWN, ...previous, prompt, review, note: note ? `${note}\n${route}` : route }
  }
  return orchestrate(run, previous)
}

/** An earlier run has done the work, and only its review is missing. */
export function assignReview(run: TaskRun): Assignment | undefined {
  // Resolving conflicts is work of its own, so a run that asks for it never takes the shortcut to
  // the review.
  const work = run.request.resolveConflicts ? undefined : unreviewedWork(run.task.id)
  if (!work) return undefined
  // The report goes into unreviewed, while the remaining fields name who did the work and by which
  // plan.
  const { report, ...assigned } = work
  return {
    ...ON_ITS_OWN,
    ...assigned,
    prompt: firstPrompt(run, work.plan),
    review: !run.task.skipReview,
    unreviewed: report,
  }
}

/**
 * The follow-up is fixed when the builder is made, but the card is fetched at the call, so a later
 * turn sees the text as it is then.
 */
function firstPrompt(run: TaskRun, plan?: OrchestratorPlan): PromptBuilder {
  const { task, request, files, landedNote, repoCtx, repoDesc, checks, repoPath: checkout } = run
  const followUp = { text: wordsOf(request.said), answered: request.answered, ...files.followUp }
  return (mode) =>
    workerPrompt(getTask(task.id), { plan, followUp, landedNote, repoCtx, repoDesc, mode, checks, checkout })
}

/** For a worker that is to go on with what it or another one has done. */
function continuedPrompt(run: TaskRun, sessionId: string | null, plan?: OrchestratorPlan): PromptBuilder {
  // In a continuation the agent knows the earlier messages, so it is told only the unheard ones. A
  // fresh mode counts as not resumed even when there is a session id.
  const { task, request, files, repoCtx, repoDesc, earlierWork, beganWithout, landedNote } = run
  return (mode) =>
    humanFeedbackPrompt(getTask(task.id), mode.continuation ? unheardWords(request) : wordsOf(request.said), {
      ...files.followUp,
      applied: earlierWork === 'on main',
      beganWithout,
      landedNote,
      resumed: sessionId !== null && !mode.fresh,
      saidBefore: saidBefore(task.id),
      repoCtx,
      repoDesc,
      plan,
      mode,
    })
}

/**
 * The number heard marks how far the messages have been passed on: with three said and two heard,
 * only the third is left. When all are heard the slice is empty.
 */
function unheardWords({ said, heard }: RunRequest): string {
  return wordsOf(said.slice(heard))
}

/**
 * Gives the timeline entry for what the user said last, with one image and two documents adding "3
 * attachment(s)". When there are no words there is no note, even if files came along.
 */
function followUpNote({ request, files }: TaskRun): string | undefined {
  const said = latestWords(request)
  if (said === '') return undefined
  const count = files.followUp.images.length + files.followUp.documents.length
  return `You: ${said}${count > 0 ? `\n📎 ${count} attachment(s)` : ''}`
}

// Conflicts with main

async function resolveConflicts(run: TaskRun, previous: PreviousWorker | null): Promise<Assignment | undefined> {
  const { task, repoPath, cwd, workers } = run
  setStatus(task.id, 'Merging main into the worktree…')
  // Merge, check and commit stay under one lock, so that nothing else that takes the lock for this
  // worktree comes between them. Open conflicts leave early without a commit, as the worker has to
  // resolve them first.
  const conflicts = await withWorktreeLock(cwd, async () => {
    await mergeMainIntoWorktree(repoPath, cwd)
    const open = await openConflicts(cwd)
    if (open.length > 0) return open
    await commitAll(cwd, `kivo: merge main into ${task.branch}`)
    // An agent may have committed some by itself.
    const { marked } = await readTask(repoPath, cwd)
    // These files are committed but still carry conflict markers. They get the same shape as open
    // conflicts, with no versions to show, so that one prompt serves both.
    return marked.map((path) => ({ path, marked: true, versions: {} }))
  })
  // Neither open nor marked files are left, so no agent is needed: the task is finished here and
  // the caller gets nothing to assign.
  if (conflicts.length === 0) {
    finishWaiting(task.id, 'Main merged cleanly. Ready to apply.')
    return undefined
  }
  await surround(repoPath, cwd, task.agentGuard)
  // Whoever did the work knows best what it meant, so that worker and session go on. Otherwise a
  // standard worker starts without a session.
  const { worker, sessionId } = previous ?? { worker: pickWorker(workers, 'standard').worker, sessionId: null }
  const prompt = (): string => conflictPrompt(conflicts)
  return { ...ON_ITS_OWN, worker, sessionId, prompt, selfContained: false, review: !task.skipReview }
}

// The orchestrator's plan

async function orchestrate(run: TaskRun, previous: PreviousWorker | null): Promise<Assignment | undefined> {
  // A plan that came with the request is used without asking, as long as the card still reads as
  // it did before the run.
  let { plan } = run.request
  let read = run.before
  // What the user writes on the card meanwhile asks for another plan.
  while (!plan || !readsLike(read)) {
    // The card is read before the orchestrator is asked. Read afterwards, it would already contain
    // an edit made meanwhile, the loop would see no difference, and a plan for the old text would
    // pass.
    read = getTask(run.task.id)
    plan = await askOrchestrator(run, previous)
    if (!plan) return undefined
  }
  notePlan(read, plan)
  const work = planned(run, plan)
  if (!isFollowUp(run) || !previous) return { ...work, prompt: firstPrompt(run, plan) }
  // A session belongs to the agent that held it. If the plan picks another one, the id becomes
  // null and the prompt tells the newcomer what was done instead of relying on its memory.
  const sessionId = agentKey(previous.worker) === agentKey(work.worker) ? previous.sessionId : null
  return { ...work, sessionId, prompt: continuedPrompt(run, sessionId, plan) }
}

/** Nothing comes back when it has a question for the user. */
async function askOrchestrator(run: TaskRun, previous: PreviousWorker | null): Promise<OrchestratorPlan | undefined> {
  const { control, task, project, request, workers, files, repoDesc, earlierWork } = run
  const followsUp = isFollowUp(run)
  // Work that is on main counts even if no worker is known. Work in place counts only together
  // with the worker that did it.
  const hasEarlierWork = earlierWork !== 'none' && (previous !== null || earlierWork !== 'in place')
  const { orchestrator } = project.settings.agents
  const prompt: PromptBuilder = (mode) =>
    orchestratorPrompt(getTask(task.id), {
      workers,
      followUp: { text: wordsOf(request.said), answered: request.answered, ...files.followUp },
      earlierWork:
        earlierWork !== 'none' && followsUp && hasEarlierWork && !request.wholeTask
          ? { place: earlierWork, beganWithout: run.beganWithout, discarded: run.lostSinceLanding }
          : undefined,
      landedNote: run.landedNote,
      repoDesc,
      mode,
      checks: run.checks,
    })
  const { res } = await runAgent(control, task, 'orchestrator', orchestrator, {
    pinnedAgent: true,
    cwd: run.cwd,
    promptKind: 'orchestrator',
    launchProfile: 'read-only',
    wantProjectTools: run.wantTools,
    promptFor: prompt,
    systemAppendFor: run.systemAppendFor,
    webSearch: true,
    ...files.all,
    repoCtx: run.repoCtx,
    repoDesc,
    note: followUpNote(run),
    jsonSchema: ORCHESTRATOR_SCHEMA,
    readOnly: true,
  })

  const plan = parsePlan(res)
  // A question ends the planning: it is noted on the run and put to the user, and undefined
  // travels up through orchestrate to the caller of assignWork.
  if (plan.question !== '') {
    logOnLatestRun(task.id, `Question for you: ${plan.question}`)
    askUser(task.id, plan.question, followsUp && hasEarlierWork ? wordsOf(request.said) : '')
    return undefined
  }

  // Computed here for the log only. orchestrate derives the assignment again from the plan that is
  // returned.
  const work = planned(run, plan)
  const executor = work.byOrchestrator
    ? `Executor: orchestrator (${label(orchestrator)})`
    : `Tier: ${plan.tier} → ${label(work.worker)}`
  logOnLatestRun(task.id, `Plan: ${plan.summary}${work.review ? '' : ' · no AI review'}\n${executor}`)
  return plan
}

/**
 * Translates a plan into an assignment without prompt and note, which the callers add. The session
 * starts as null, and a review takes place only if both the card and the plan want one.
 */
function planned({ task, project, workers }: TaskRun, plan: OrchestratorPlan): Omit<Assignment, 'prompt' | 'note'> {
  const byOrchestrator = plan.executor === 'orchestrator'
  const worker: AgentConfig = byOrchestrator
    ? project.settings.agents.orchestrator
    : pickWorker(workers, plan.tier, plan.workerIndex).worker
  return {
    worker,
    sessionId: null,
    selfContained: true,
    plan,
    imageRequests: plan.images,
    review: !task.skipReview && plan.review,
    byHand: false,
    byOrchestrator,
  }
}
