import type { Task } from '../../shared/types.ts'
import { getProject } from '../db/projects.ts'
import { getTask, listTasks } from '../db/tasks.ts'
import { openConflicts } from '../git/openConflicts.ts'
import { isMerging } from '../git/run.ts'
import { withInstalledAgents } from '../launch/installed.ts'
import { assignReview, assignWork } from './planning/assignment.ts'
import { bindTask, prepareRun } from './planning/binding.ts'
import { assertActive, setStatus, startChildTask, steerTask, writeTask } from './control.ts'
import { generateImages } from './planning/images.ts'
import { runPlanPipeline } from './planning/planMode.ts'
import { prepareSurroundings } from './planning/surroundings.ts'
import { conflictPrompt, lastFailureNote, steeringPrompt } from './prompts/worker.ts'
import { dropRequest } from './request.ts'
import { takeSteering } from './turns/steering.ts'
import { partitionTaskAttachments } from './taskFiles.ts'
import { type Assignment, type RunFiles, saysSomething, type TaskRun, type TaskStart } from './taskRun.ts'
import { ensureTitle, isBlankTitle, isTitlePending } from './planning/titles.ts'
import { runTurns } from './turns/turns.ts'
import type { ImageRequest, PipelineControl, RunRequest } from './types.ts'

/**
 * Takes a task from its start to a settled state. The stages stand in modules of their own: titles, binding (with
 * dispatch), assignment, images, and then turns, gate and review in a circle. Every agent that they need goes through
 * fallbackWalk and attempt; control starts, steers and stops the whole.
 *
 * Whoever starts a task reads its run state right afterwards, so nothing is awaited before it is "running".
 */
export async function runPipeline(control: PipelineControl, taskId: string, request: RunRequest): Promise<void> {
  const before = getTask(taskId)
  const start: TaskStart = {
    control,
    project: withInstalledAgents(getProject(before.projectId)),
    request,
    before,
    files: filesOf(before, request),
  }
  const children = saysSomething(start) ? [] : childrenOfSplit(before)
  if (children.length > 0) return restartChildren(control, before, children)

  setStatus(taskId, 'Preparing…', { column: 'in_progress', runState: 'running' })
  if (isTitlePending(taskId) || isBlankTitle(before.title)) {
    setStatus(taskId, 'Generating title…')
    await ensureTitle(taskId, control)
    assertActive(control)
  }
  const task = getTask(taskId)
  if (task.mode === 'plan') return runPlanPipeline(start, task)

  const bound = await bindTask(start, task)
  if (bound === 'asked') return
  if ('children' in bound) {
    handSteeringOn(control, bound.children)
    return dropRequest(taskId)
  }
  const run = await prepareRun(start, bound)
  const surroundings = await prepareSurroundings(run)
  const unreviewed = bound.plan ? undefined : assignReview(run)
  if (unreviewed) return runTurns(run, unreviewed, '')
  const assigned = await assignWork(run, bound.plan)
  if (!assigned) return
  const told = withLastFailure(run, assigned)
  const assignment = request.resolveConflicts ? told : await withOpenConflicts(run, told)
  const images = assignment.imageRequests.length > 0 ? await makeImages(run, assignment.imageRequests) : ''
  const steering = takeSteering(run, true)
  const opening = surroundings + images
  await runTurns(run, assignment, steering.length > 0 ? `${opening}\n\n${steeringPrompt(steering)}` : opening)
}

/** The next run would fail by the same thing, if it lies in the worktree: only the worker can remove it there. */
function withLastFailure({ before }: TaskRun, assignment: Assignment): Assignment {
  const { runState, statusText } = before
  if (runState !== 'failed' || !statusText) return assignment
  return { ...assignment, prompt: (mode) => `${assignment.prompt(mode)}\n\n${lastFailureNote(statusText)}` }
}

/** An agent that was to resolve conflicts may have failed or been stopped: nothing can be committed until they are gone. */
async function withOpenConflicts({ isWorkspace, cwd }: TaskRun, assignment: Assignment): Promise<Assignment> {
  const conflicts = !isWorkspace && isMerging(cwd) ? await openConflicts(cwd) : []
  if (conflicts.length === 0) return assignment
  return { ...assignment, prompt: (mode) => `${assignment.prompt(mode)}\n\n${conflictPrompt(conflicts)}` }
}

function filesOf(task: Task, { said }: RunRequest): RunFiles {
  const found = partitionTaskAttachments(
    task,
    said.flatMap(({ images }) => images),
    said.flatMap(({ documents }) => documents),
  )
  return {
    all: { images: [...found.images], documents: [...found.documents] },
    followUp: { images: [...found.feedbackImages], documents: [...found.feedbackDocuments] },
    steered: { images: [], documents: [] },
    steeredLater: { images: [], documents: [] },
  }
}

function makeImages(run: TaskRun, requests: readonly ImageRequest[]): Promise<string> {
  const { control, task, project, cwd, repoCtx, wantTools, systemAppendFor } = run
  return generateImages({
    control,
    task,
    generator: project.settings.agents.imageGenerator,
    cwd,
    requests,
    repoCtx,
    systemAppendFor: (agent, mode) => systemAppendFor(agent, mode, true),
    wantProjectTools: wantTools,
  })
}

// Tasks that were split, one for each repository

/** A split leaves its parent without repository and without plan. */
function childrenOfSplit({ id, projectId, mode, repo, dispatchPlan }: Task): readonly Task[] {
  if (mode === 'plan' || repo || dispatchPlan) return []
  return listTasks(projectId).filter(({ parentId }) => parentId === id)
}

async function restartChildren(control: PipelineControl, parent: Task, children: readonly Task[]): Promise<void> {
  writeTask(parent.id, { column: 'done', runState: 'idle' })
  for (const child of children) {
    if (child.column === 'in_progress' && child.runState !== 'needs_input') {
      await startChildTask(control, parent, child.id)
    }
  }
}

/** What the user said while the task was being split. Words that no child can hear any more stay with the parent. */
function handSteeringOn(control: PipelineControl, children: readonly Task[]): void {
  for (const message of control.steering.splice(0)) {
    const { text, images, documents, attachments } = message
    const heard = children.filter((child) => steerTask(child.id, text, images, documents, attachments))
    if (heard.length === 0) control.steering.push(message)
  }
}
