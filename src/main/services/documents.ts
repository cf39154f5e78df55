/*
 * Lists, reads, deletes and reveals the documents of a project. The project and its tasks are
 * looked up anew on each call and passed to the document functions, which work out the file.
 */
import type { DocumentEntry, Task } from '../../shared/types.ts'
import { revealFile } from '../../platform/shell.ts'
import { documentFile, listDocuments, projectRelative, readDocument, removeDocument } from '../documents/documents.ts'
import { getProject } from '../db/projects.ts'
import { listTasks, updateTask } from '../db/tasks.ts'
import { isRunning } from '../orchestration/control.ts'
import { ServiceError } from '../base/errors.ts'

export const documents = {
  list: (projectId: string): Promise<readonly DocumentEntry[]> =>
    listDocuments(getProject(projectId), listTasks(projectId)),

  read: (projectId: string, path: string): Promise<string> =>
    readDocument(getProject(projectId), path, listTasks(projectId)),

  remove: async (projectId: string, path: string): Promise<void> => {
    const project = getProject(projectId)
    const tasks = listTasks(projectId)
    // Tasks are matched by the path relative to the project, so the given path is brought into
    // that form first.
    const file = projectRelative(project, documentFile(project, path, tasks))
    const isLinked = ({ documentPath }: Task): boolean => documentPath === file
    // Checked before the file is touched: one running task that is linked to the document stops
    // the whole deletion.
    if (tasks.filter(isLinked).some((task) => isRunning(task.id))) {
      throw new ServiceError('busy', 'Stop the planner before deleting its document.')
    }
    await removeDocument(project, path, tasks)
    // The tasks are read again because they may have changed during the wait.
    for (const task of listTasks(projectId).filter(isLinked)) updateTask(task.id, { documentPath: null })
  },

  reveal: (projectId: string, path: string): void => {
    revealFile(documentFile(getProject(projectId), path, listTasks(projectId)))
  },
}
