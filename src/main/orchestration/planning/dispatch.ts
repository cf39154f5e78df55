/*
 * Decides which repositories a task changes and acts on it. dispatchTask takes the plan saved by
 * an earlier start or asks the dispatcher, has missing repositories made, and then either binds
 * the task to the one repository or splits it into a child for each assignment. A question, from
 * the dispatcher or because a repository can't be made, goes back to the caller instead. The
 * dispatchPlan on the card carries the decision from start to start: it is written once the
 * dispatcher has chosen, and cleared when the task is bound or the choice has to be made anew.
 */
import { isRecord } from '../../../shared/json.ts'
import { cut } from '../../../shared/texts.ts'
import type { AgentConfig, Project, Task } from '../../../shared/types.ts'
import { getTask, splitTask } from '../../db/tasks.ts'
import { describeRepos } from '../../git/repos.ts'
import { projectToolsEnabled } from '../../toolServers/project/context.ts'
import { label } from '../agentNames.ts'
import { assertActive, lastWorker, logOnLatestRun, setStatus, startChildTask, writeTask } from '../control.ts'
import { runAgent } from '../attempts/runAgent.ts'
import { untilAssistantLeaves } from './assistantAtWork.ts'
import { createRepository, RepositoryPreparationError } from './newRepositories.ts'
import { folderInstructions, loadProjectContext } from '../../launch/projectContext.ts'
import { dispatchPrompt, repoTaskDescription } from '../prompts/dispatcher.ts'
import { assignedPlan, parseDispatch } from '../replies.ts'
import { dispatchSchema } from '../replySchemas.ts'
import { dropRequest, notePlan, readsLike, wordsOf } from '../request.ts'
import { pickWorker } from '../routing.ts'
import { inheritChildAttachments, prepareChildAttachments } from '../taskFiles.ts'
import type { RunFiles } from '../taskRun.ts'
import type { DispatchAssignment, DispatchPlan, OrchestratorPlan, PipelineControl, RunRequest } from '../types.ts'

/**
 * Longest status text for a split, since the names of many repositories would otherwise make it
 * grow without limit.
 */
const MAX_SPLIT_STATUS = 300

interface DispatchRequest {
  readonly control: PipelineControl
  readonly task: Task
  readonly project: Project
  /** The visible repositories. */
  readonly repos: readonly string[]
  readonly request: RunRequest
  /** What the task failed with before this start, or asked without getting an answer. */
  readonly previousFailure: string | undefined
  readonly files: RunFiles
}

/**
 * Callers look for needsInput first, then at split, which decides whether there are children or
 * one bound task.
 */
type DispatchOutcome =
  | { readonly needsInput: string }
  | { readonly split: true; readonly children: readonly Task[] }
  | {
      readonly split: false
      /** Bound to its repository. */
      readonly task: Task
      /** Unless the user has changed the card since. */
      readonly plan: OrchestratorPlan | undefined
      /** The repository was made just now. */
      readonly created: boolean
    }

// Dispatch

/** Decides which repositories a task changes: one, to which it is bound, or several, for which it is split. */
export async function dispatchTask(request: DispatchRequest): Promise<DispatchOutcome> {
  const { task, project, repos } = request
  const { workers } = project.settings.agents
  // The dispatcher is asked only when no saved plan can be used, so a restart after a later
  // failure doesn't need a second decision.
  const plan = savedPlan(request) ?? (await askDispatcher(request, workers))
  if (plan.question !== '') {
    logOnLatestRun(task.id, `Question for you: ${plan.question}`)
    return { needsInput: plan.question }
  }
  // Without a question and without an assignment there is nothing to go on with, so the start
  // fails and passes on the summary as the reason, if there is one.
  if (plan.assignments.length === 0) {
    const summary = plan.summary === '' ? '' : `: ${plan.summary}`
    throw new Error(
      `Dispatch repository failed in ${project.path}: orchestrator did not pick any repository for this task (and did not create a new one)${summary}`,
    )
  }
  // This stands before makeNewRepositories, so that a guarded task is refused before a folder is
  // made. Loose files are refused too, as they are not in the list of repositories.
  if (task.agentGuard && plan.assignments.some(({ repo, newRepo }) => newRepo || !repos.includes(repo))) {
    throw new Error(
      'Guarded tasks require an existing project repository; workspace and new repositories are not supported',
    )
  }

  // Direct holds only until a worker has been at the task. After that the tiers and executors of
  // the plan count.
  const direct = task.direct && !lastWorker(task.id, workers)
  if (direct) {
    logOnLatestRun(task.id, 'Direct: repository selection still uses the dispatcher; execution uses light-tier workers')
  }
  const assignments = direct ? plan.assignments.map(withLightWorker) : plan.assignments
  // Repositories are made before the task is bound or split, so that neither the task nor a child
  // is tied to one that could not be made.
  const refusal = await makeNewRepositories(request, assignments)
  if (refusal !== undefined) return { needsInput: refusal }

  const describe = (assignment: DispatchAssignment): string => describeAssignment(assignment, task, project, workers)
  const [only, ...others] = assignments
  if (only && others.length === 0) {
    logOnLatestRun(task.id, `Plan: ${plan.summary}\nRepository ${describe(only)}`)
    // With the repository set and the plan cleared, the next start finds the task bound and
    // doesn't come here again.
    const bound = writeTask(task.id, { repo: only.repo, dispatchPlan: null })
    const work = assignedPlan(only)
    // Noted with the card as it was when the dispatch began. If the user has edited it since, the
    // plan is held back, and the work is not handed out by an outdated text.
    notePlan(task, work)
    return { split: false, task: bound, plan: readsLike(task) ? work : undefined, created: only.newRepo }
  }
  const notes = assignments.map((assignment) => `- ${describe(assignment)}`).join('\n')
  const note = `Plan: ${plan.summary}\nSplit into ${assignments.length} tasks, one per repository:\n${notes}`
  return { split: true, children: await splitIntoChildren(request, { assignments, direct, note }) }
}

/**
 * The decision of an earlier start. A follow-up may change it, unless the task is bound to that repository already:
 * then it belongs to a split, or was planned by another agent, and the worker hears the follow-up.
 */
function savedPlan({ task, request, files }: DispatchRequest): DispatchPlan | undefined {
  // The saved value comes from the database without a known type, so its shape is checked before
  // the cast. Anything without a list of assignments counts as no plan.
  if (!isRecord(task.dispatchPlan) || !Array.isArray(task.dispatchPlan['assignments'])) return undefined
  const plan = task.dispatchPlan as unknown as DispatchPlan
  const { images, documents } = files.followUp
  const followUp = wordsOf(request.said).trim() !== '' || images.length > 0 || documents.length > 0
  // A plan with one assignment for the repository the task already has is kept even when there is
  // a follow-up. Each child of a split starts with just such a plan.
  const bound = plan.assignments.length === 1 && plan.assignments[0]?.repo === task.repo
  if (!followUp || bound) return plan
  // The follow-up may change the choice, so the old plan is removed from the card and the
  // dispatcher is asked again.
  writeTask(task.id, { dispatchPlan: null })
  return undefined
}

async function askDispatcher(
  { control, task, project, repos, request, previousFailure, files }: DispatchRequest,
  workers: readonly AgentConfig[],
): Promise<DispatchPlan> {
  const { settings, path: folder } = project
  const { orchestrator } = settings.agents
  const [context, overviews] = await Promise.all([loadProjectContext(folder), describeRepos(folder, repos)])
  // The earlier failure or open question comes before the user's words, so that an answer follows
  // what it answers. Missing parts are left out.
  const text = [previousFailure, wordsOf(request.said)].filter(Boolean).join('\n\n')
  setStatus(task.id, `Orchestrator · ${label(orchestrator)} is choosing repositories…`)
  const { res } = await runAgent(control, task, 'orchestrator', orchestrator, {
    pinnedAgent: true,
    cwd: folder,
    promptKind: 'dispatcher',
    launchProfile: 'read-only',
    wantProjectTools: projectToolsEnabled(project),
    // The card is fetched when the prompt is built, not when the run is set up, so an edit made in
    // between is included.
    promptFor: (mode) =>
      dispatchPrompt(getTask(task.id), {
        repos: overviews,
        workers,
        followUp: { text, ...files.followUp },
        repoDescriptions: settings.repoDescriptions,
        mode,
      }),
    systemAppendFor: folderInstructions(context, folder),
    images: files.all.images,
    documents: files.all.documents,
    webSearch: true,
    jsonSchema: dispatchSchema(),
    readOnly: true,
  })
  const plan = parseDispatch(res, repos, { projectPath: folder, hidden: settings.hiddenRepos ?? [] })
  // Saved right away, before repositories are made: if a later step fails, the next start goes on
  // from this decision. A question is not saved, because its answer calls for a new plan.
  if (plan.question === '' && plan.assignments.length > 0) writeTask(task.id, { dispatchPlan: plan })
  return plan
}

/**
 * The index of -1 names no particular worker, so the tier decides. The executor is set as well, or
 * a plan for the orchestrator would bypass the light workers.
 */
function withLightWorker(assignment: DispatchAssignment): DispatchAssignment {
  return { ...assignment, tier: 'light', workerIndex: -1, executor: 'worker' }
}

/** Makes the repositories that don't exist yet, or gives the question for the user when one can't be made. */
async function makeNewRepositories(
  { control, task, project }: DispatchRequest,
  assignments: readonly DispatchAssignment[],
): Promise<string | undefined> {
  // Several assignments may name the same new repository. The set makes sure it is created only
  // once.
  const paths = new Set(assignments.filter(({ newRepo }) => newRepo).map(({ repo }) => repo))
  if (paths.size > 0) await untilAssistantLeaves(control, task.id, project.path)
  for (const path of paths) {
    // Asked again before each one, so that a stop between two repositories keeps the next from
    // being made.
    assertActive(control)
    try {
      await createRepository(project, path)
    } catch (error) {
      // Only this kind of error can be solved by another choice of the user. Others go up and fail
      // the start.
      if (!(error instanceof RepositoryPreparationError)) throw error
      // The plan names a folder that can't be used. Left on the card, it would be taken again on a
      // plain restart and fail in the same way.
      writeTask(task.id, { dispatchPlan: null })
      return `${error.message}\nWhich different folder name or existing repository from Repos should this task use? Send your choice in a follow-up. Files and history were kept.`
    }
    logOnLatestRun(task.id, `Prepared new repository ${path} (local only, no remote)`)
  }
  return undefined
}

function describeAssignment(
  { repo, newRepo, summary, title, executor, tier, workerIndex, review }: DispatchAssignment,
  task: Task,
  { settings }: Project,
  workers: readonly AgentConfig[],
): string {
  // Picks the worker by the same tier and index as the later assignment does, so that the timeline
  // names the one the plan leads to.
  const who =
    executor === 'orchestrator'
      ? `Executor: orchestrator (${label(settings.agents.orchestrator)})`
      : `tier: ${tier} → ${label(pickWorker(workers, tier, workerIndex).worker)}`
  const unreviewed = task.skipReview || !review ? ' · no AI review' : ''
  return `${named(repo, newRepo)}: ${summary || title} (${who}${unreviewed})`
}

function named(repo: string, isNew: boolean): string {
  return isNew ? `${repo} (new)` : repo
}

// Split

interface Split {
  /**
   * One child is made for each entry. The plans are already adapted for a direct task, and the
   * flag is passed on besides so that the children are direct as well.
   */
  readonly assignments: readonly DispatchAssignment[]
  readonly direct: boolean
  /** For the timeline of the task. */
  readonly note: string
}

/** Closes the task and starts one child for each repository, with its files and with what the user has said since. */
async function splitIntoChildren(
  { control, task, project, request, files }: DispatchRequest,
  { assignments, direct, note }: Split,
): Promise<readonly Task[]> {
  // The last chance to stop before the task is split. From here on messages are taken out of the
  // queue and children are written.
  assertActive(control)
  // Empties the queue in place. The messages now belong to the children, and the parent's run must
  // not hear them a second time.
  const steering = control.steering.splice(0)
  const extraPaths = [
    ...files.followUp.images,
    ...files.followUp.documents,
    ...steering.flatMap(({ images, documents }) => [...images, ...documents]),
  ]
  // Prepared before splitTask, so that a failure with the files leaves the task unsplit.
  const attachments = prepareChildAttachments(
    task,
    extraPaths,
    [...request.said, ...steering].flatMap((message) => message.attachments),
  )

  // Each child is told of the other repositories, so with web, api and docs the one for web hears
  // of api and docs.
  const repos = assignments.map(({ repo }) => repo)
  const names = assignments.map(({ repo, newRepo }) => named(repo, newRepo)).join(', ')
  const children = splitTask(
    task.id,
    assignments.map((assignment) => ({
      projectId: project.id,
      title: assignment.title.trim() || `${task.title} (${assignment.repo})`,
      description: repoTaskDescription(
        getTask(task.id),
        assignment,
        repos.filter((repo) => repo !== assignment.repo),
      ),
      column: 'in_progress',
      repo: assignment.repo,
      skipReview: task.skipReview,
      direct,
      dispatchPlan: childPlan(assignment),
    })),
    cut(`Split into ${assignments.length} repository tasks: ${names}`, MAX_SPLIT_STATUS),
  )
  // The children have it now: a plain restart of the task goes on with them instead of splitting it anew.
  dropRequest(task.id)
  logOnLatestRun(task.id, note)

  // Only the words from the queue become feedback, as they came too late for the dispatcher.
  const feedback = wordsOf(steering)
  // The children are started one after another, in the order of the assignments. Fields without
  // content are left out rather than passed empty.
  for (const child of children) {
    const { images, documents } = inheritChildAttachments(child.id, attachments, extraPaths)
    await startChildTask(control, task, child.id, {
      ...(feedback === '' ? {} : { feedback }),
      ...(images.length > 0 ? { feedbackImages: images } : {}),
      ...(documents.length > 0 ? { feedbackDocuments: documents } : {}),
    })
  }
  return children
}

/** The child's description carries what is left out here. */
function childPlan(assignment: DispatchAssignment): DispatchPlan {
  // The repository has been made by now, so it is no longer new to the child. The assignment keeps
  // its repository, which lets savedPlan recognise the child as bound and use this plan without
  // asking the dispatcher.
  const rest = { newRepo: false, instructions: '', targetFiles: [], referenceFiles: [] }
  return { summary: assignment.summary, assignments: [{ ...assignment, ...rest }], question: '' }
}
