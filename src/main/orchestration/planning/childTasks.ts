import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { Project, Task } from '../../../shared/types.ts'
import { createTasks } from '../../db/tasks.ts'
import { isRepositoryRoot } from '../../git/run.ts'
import { assertActive, logOnLatestRun } from '../control.ts'
import { visibleRepos } from '../../launch/projectContext.ts'
import type { DispatchPlan, PipelineControl, TaskRequest, TaskRequestResult } from '../types.ts'

const MAX_WORKER_CREATED_TASKS = 20

// Tasks that agents ask for.

interface ChildTaskOptions {
  /** The repositories that a request may name. */
  readonly repos: readonly string[]
  /** For requests that name none of them. */
  readonly defaultRepo: string | null
  /** Bind each task to its repository right away. */
  readonly bindRepo: boolean
  /** Throws when the run was stopped. Asked right before the tasks are created. */
  readonly ensureActive: () => void
}

/** Creates the requested tasks in Backlog, all or none. */
export async function createChildTasks(
  parent: Task,
  project: Project,
  requests: readonly TaskRequest[],
  { repos, defaultRepo, bindRepo, ensureActive }: ChildTaskOptions,
): Promise<readonly Task[]> {
  const isSingleRepo = await isRepositoryRoot(project.path)
  const targetOf = ({ repo }: TaskRequest): string | null => {
    if (isSingleRepo) return '.'
    return repo && (repo === WORKSPACE_TARGET || repos.includes(repo)) ? repo : defaultRepo
  }
  ensureActive()
  return createTasks(
    requests.map((request) => {
      const repo = targetOf(request)
      return {
        projectId: project.id,
        parentId: parent.id,
        title: request.title,
        description: request.description,
        mode: 'implement',
        dispatchPlan: repo && request.tier ? preplanned(request, request.tier, repo) : null,
        ...(bindRepo ? { repo } : {}),
      }
    }),
  )
}

/** Lets a worker begin without a dispatcher: the task's own description says everything else. */
function preplanned(
  { title, review }: TaskRequest,
  tier: NonNullable<TaskRequest['tier']>,
  repo: string,
): DispatchPlan {
  return {
    summary: title,
    question: '',
    assignments: [
      {
        repo,
        newRepo: false,
        title,
        tier,
        workerIndex: -1,
        review: review !== false,
        executor: 'worker',
        summary: title,
        instructions: '',
        acceptanceCriteria: [],
        verificationCommands: [],
        targetFiles: [],
        referenceFiles: [],
        images: [],
      },
    ],
  }
}

/** Creates what a worker's reply asks for, and notes on its run what became of it. */
export async function createWorkerTasks(
  control: PipelineControl,
  task: Task,
  project: Project,
  { tasks, error }: TaskRequestResult,
  createdTitles: Set<string>,
): Promise<void> {
  if (error !== undefined) logOnLatestRun(task.id, `Task request ignored: ${error}. No tasks were created.`)
  if (!tasks) return
  const fresh = new Map(
    tasks.filter(({ title }) => !createdTitles.has(title)).map((request) => [request.title, request]),
  )
  const room = MAX_WORKER_CREATED_TASKS - createdTitles.size
  const accepted = [...fresh.values()].slice(0, room)
  const ignored = [...fresh.keys()].slice(room)

  if (accepted.length > 0) {
    const created = await createChildTasks(task, project, accepted, {
      repos: await visibleRepos(project),
      defaultRepo: task.repo,
      bindRepo: true,
      ensureActive: () => assertActive(control),
    })
    for (const { title } of accepted) createdTitles.add(title)
    logOnLatestRun(task.id, `Worker created ${countTasks(created.length)}:\n${createdTaskList(created)}`)
  }
  if (ignored.length > 0) {
    const titles = ignored.map((title) => `- ${title}`).join('\n')
    const limit = `a run can create at most ${MAX_WORKER_CREATED_TASKS} tasks`
    logOnLatestRun(task.id, `Task request ignored: ${limit}. Not created:\n${titles}`)
  }
}

export function countTasks(count: number): string {
  return count === 1 ? '1 task' : `${count} tasks`
}

export function createdTaskList(tasks: readonly Task[]): string {
  return tasks
    .map(({ title, dispatchPlan }) => {
      const [assignment] = (dispatchPlan as DispatchPlan | null)?.assignments ?? []
      return assignment ? `- ${title} (${assignment.repo} · ${assignment.tier}, preplanned)` : `- ${title}`
    })
    .join('\n')
}
