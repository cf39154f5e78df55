import type { Task, TaskColumn, TaskMode } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'
import { emit } from '../events.ts'
import { newId } from './ids.ts'
import { sql, transaction } from './open.ts'
import { type Patch, Table } from './table.ts'

/** A task to be created. It goes to the top of its column. */
interface NewTask {
  readonly projectId: string
  readonly title: string
  readonly description: string
  readonly mode?: TaskMode
  readonly column?: TaskColumn
  readonly repo?: string | null
  readonly dispatchPlan?: unknown
  readonly parentId?: string | null
  readonly skipReview?: boolean
  readonly agentGuard?: boolean
  readonly direct?: boolean
}

export type TaskChange = Patch<Omit<Task, 'id' | 'projectId' | 'createdAt' | 'updatedAt'>>

const table = new Table<Task>('tasks', {
  id: 'plain',
  projectId: 'plain',
  title: 'plain',
  description: 'plain',
  mode: 'plain',
  documentPath: 'plain',
  column: 'plain',
  runState: 'plain',
  needsInputKind: 'plain',
  statusText: 'plain',
  order: 'plain',
  repo: 'plain',
  dispatchPlan: 'json',
  parentId: 'plain',
  skipReview: 'flag',
  direct: 'flag',
  agentGuard: 'flag',
  branch: 'plain',
  worktreePath: 'plain',
  appliedCommit: 'plain',
  attachments: 'json',
  createdAt: 'plain',
  updatedAt: 'plain',
})

export function listTasks(projectId: string): readonly Task[] {
  return table.list('project_id = ? ORDER BY "order", created_at', projectId).map(normalised)
}

export function getTask(id: string): Task {
  const task = findTask(id)
  if (!task) throw new ServiceError('not_found', `Task ${id} not found`)
  return task
}

export function findTask(id: string): Task | undefined {
  const task = table.get(id)
  return task && normalised(task)
}

/** Inserts without telling anybody; for use inside a transaction whose owner publishes the task. */
export function insertTask(input: NewTask, id = newId(10)): Task {
  const parent = input.parentId ? findTask(input.parentId) : undefined
  if (parent && parent.projectId !== input.projectId) throw new Error('Parent task belongs to another project')
  const column = input.column ?? 'backlog'
  const now = Date.now()
  const task: Task = {
    id,
    projectId: input.projectId,
    title: input.title,
    description: input.description,
    mode: input.mode ?? 'implement',
    documentPath: null,
    column,
    runState: 'idle',
    needsInputKind: null,
    statusText: null,
    order: topOf(column, input.projectId),
    repo: input.repo ?? null,
    dispatchPlan: input.dispatchPlan ?? null,
    parentId: input.parentId ?? null,
    skipReview: input.skipReview ?? false,
    agentGuard: (input.agentGuard ?? false) || (parent?.agentGuard ?? false),
    direct: input.direct ?? false,
    branch: null,
    worktreePath: null,
    appliedCommit: null,
    attachments: [],
    createdAt: now,
    updatedAt: now,
  }
  table.insert(task)
  return task
}

export function createTask(input: NewTask, id?: string): Task {
  const task = transaction(() => insertTask(input, id))
  emit.taskChanged(task)
  return task
}

/** All or none. The last one ends on top. */
export function createTasks(inputs: readonly NewTask[]): readonly Task[] {
  const tasks = transaction(() => inputs.map((input) => insertTask(input)))
  for (const task of tasks) emit.taskChanged(task)
  return tasks
}

/** Creates the children and closes the parent in one step. */
export function splitTask(parentId: string, inputs: readonly NewTask[], statusText: string): readonly Task[] {
  const children = transaction(() => {
    const parent = findTask(parentId)
    if (!parent) throw new Error('Parent task not found')
    const tasks = inputs.map((input) => insertTask({ ...input, parentId }))
    table.update(parentId, {
      column: 'done',
      order: orderInDone(parent),
      runState: 'idle',
      needsInputKind: null,
      statusText,
      dispatchPlan: null,
      updatedAt: Date.now(),
    })
    return tasks
  })
  for (const child of children) emit.taskChanged(child)
  emit.taskChanged(getTask(parentId))
  return children
}

/** An empty patch stamps the task and tells everybody about it again. */
export function updateTask(id: string, patch: TaskChange): Task {
  transaction(() => {
    const asksNothing = patch.runState !== undefined && patch.runState !== 'needs_input'
    table.update(id, {
      ...patch,
      needsInputKind: asksNothing && patch.needsInputKind === undefined ? null : patch.needsInputKind,
      order: patch.order ?? (patch.column === 'done' ? orderInDone(getTask(id)) : undefined),
      updatedAt: Date.now(),
    })
  })
  const task = getTask(id)
  emit.taskChanged(task)
  return task
}

/** Numbers a column anew and tells everybody. Who only makes room there has not changed since: its time stays. */
export function reorderColumn(column: TaskColumn, orderedIds: readonly string[]): void {
  transaction(() => {
    for (const [order, id] of orderedIds.entries()) {
      const updatedAt = getTask(id).column === column ? undefined : Date.now()
      table.update(id, { column, order, updatedAt })
    }
  })
  for (const id of orderedIds) emit.taskChanged(getTask(id))
}

export function removeTask(id: string): void {
  const { projectId } = getTask(id)
  sql('DELETE FROM tasks WHERE id = ?').run(id)
  emit.taskRemoved(id, projectId)
}

/** What the orchestration keeps of the user's request, or null. Stands beside the record; nobody is told of a change. */
export function savedRequest(id: string): unknown {
  const text = sql('SELECT request FROM tasks WHERE id = ?').pluck().get(id) as string | null | undefined
  return text ? JSON.parse(text) : null
}

export function saveRequest(id: string, request: unknown): void {
  sql('UPDATE tasks SET request = ? WHERE id = ?').run(request === null ? null : JSON.stringify(request), id)
}

/** What is to be set right in a task's repository, should this core not live to see the end of the work. */
export function workNote(id: string): unknown {
  const text = sql('SELECT at_work FROM tasks WHERE id = ?').pluck().get(id) as string | null | undefined
  return text ? JSON.parse(text) : undefined
}

export function saveWorkNote(id: string, note: unknown): void {
  sql('UPDATE tasks SET at_work = ? WHERE id = ?').run(note === undefined ? null : JSON.stringify(note), id)
}

/** Those that have such a note. The user may have moved one elsewhere while its agents were still ending. */
export function tasksAtWork(): readonly string[] {
  return sql('SELECT id FROM tasks WHERE at_work IS NOT NULL').pluck().all() as readonly string[]
}

/** The order that puts a task above all others of a column. */
function topOf(column: TaskColumn, projectId: string): number {
  const lowest = sql('SELECT MIN("order") FROM tasks WHERE project_id = ? AND "column" = ?')
    .pluck()
    .get(projectId, column) as number | null
  return Math.min(0, lowest ?? 0) - 1
}

/** A task that comes to Done goes on top; one that is there already keeps its place. */
function orderInDone(task: Task): number {
  return task.column === 'done' ? task.order : topOf('done', task.projectId)
}

function normalised(task: Task): Task {
  const { needsInputKind: kind, attachments } = task
  return {
    ...task,
    needsInputKind: kind === 'permission' || kind === 'question' ? kind : null,
    attachments: Array.isArray(attachments) ? attachments : [],
  }
}
