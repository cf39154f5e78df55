import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import type { TaskAttachment } from '../../shared/types.ts'
import { initAttachments, saveAttachments } from '../attachments.ts'
import { createTask, getTask, updateTask } from '../db/tasks.ts'
import { inheritChildAttachments, partitionTaskAttachments, prepareChildAttachments } from './taskFiles.ts'

const database = useDatabase()

test('children get copies of the files, and by path what could not be copied', async () => {
  initAttachments(join(database(), 'attachments'))
  const { id: projectId } = newProject()
  const { id } = createTask({ projectId, title: 'Parent', description: '' })
  const upload = (name: string, mimeType: string) => ({ name, mimeType, data: new Uint8Array([1]) })
  const attachments = await saveAttachments(id, [upload('a.png', 'image/png'), upload('b.pdf', '')], 'task')
  const [image, document] = attachments.map(({ path }) => path)
  const parent = updateTask(id, { attachments })
  const sent = makeFolder({ 'note.md': '', 'x.svg': '' })
  const extra = ['note.md', 'x.svg', 'gone.png'].map((name) => join(sent, name))

  expect(partitionTaskAttachments(parent, [...extra, extra[0]!], [extra[0]!])).toEqual({
    images: [image, extra[1]],
    documents: [document, extra[0]],
    feedbackImages: [extra[1]],
    feedbackDocuments: [extra[0]],
  })

  const prepared = prepareChildAttachments(parent, extra)
  expect(prepared.map(({ path }) => path)).toEqual([image, document, extra[0]])
  const child = createTask({ projectId, title: 'Child', description: '' })
  expect(inheritChildAttachments(child.id, prepared, extra)).toEqual({ images: [extra[1]], documents: [extra[0]] })
  expect(getTask(child.id).attachments.map(({ path }) => path.includes(child.id))).toEqual([true, true])

  const many = Array.from(
    { length: 21 },
    (_, index) => ({ ...attachments[0]!, path: `/${index}` }) satisfies TaskAttachment,
  )
  expect(() => prepareChildAttachments({ attachments: many }, [])).toThrow('A task can have at most 20 attachments.')
})
