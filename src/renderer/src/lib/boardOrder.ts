import type { Task, TaskColumn } from '../../../shared/types.ts'

/** The ids of one column, from top to bottom. */
export function columnIds(
  tasks: Readonly<Record<string, Task>>,
  projectId: string,
  column: TaskColumn,
): readonly string[] {
  return Object.values(tasks)
    .filter((task) => task.projectId === projectId && task.column === column)
    .sort((a, b) => a.order - b.order || a.createdAt - b.createdAt)
    .map(({ id }) => id)
}
