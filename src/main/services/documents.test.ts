/*
 * Deletes a document on disk that two tasks point to, and removes one of the tasks while the
 * deletion is under way.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import { createTask, getTask, removeTask, updateTask } from '../db/tasks.ts'
import { documents } from './documents.ts'

useDatabase()

test('a deleted document leaves the tasks that named it, also when one of them goes meanwhile', async () => {
  const path = 'docs/plan.md'
  const project = newProject(makeFolder({ [path]: '# Plan' }))
  const [gone, kept] = ['First', 'Second'].map((title) => {
    const { id } = createTask({ projectId: project.id, title, description: '', mode: 'plan' })
    return updateTask(id, { documentPath: path }).id
  })
  // Not awaited yet: the service has read its tasks and waits for the file when the first task
  // goes. Updating from that earlier list would touch a task that is gone.
  const removal = documents.remove(project.id, path)
  removeTask(gone!)
  await removal
  expect(getTask(kept!).documentPath).toBeNull()
  expect(existsSync(join(project.path, path))).toBe(false)
})
