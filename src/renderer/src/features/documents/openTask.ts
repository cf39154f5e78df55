/*
 * Switches the project to its tasks tab, then selects the task.
 */
import { useStore } from '../../store/useStore.ts'

export function openTask(projectId: string, taskId: string): void {
  const { setProjectTab, selectTask } = useStore.getState()
  setProjectTab(projectId, 'tasks')
  selectTask(taskId)
}
