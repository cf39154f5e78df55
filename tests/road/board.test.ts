/*
 * Drives the `tasks` service through the life of a card: creating, ordering, attaching files, and
 * running ten of them at once. Each test makes its own project on a core that they share, and
 * scripts the agents with `core.agents.play` where their conduct matters. Refusals are checked by
 * their code or message, successes by the returned task, by events or by what git and the disk
 * show.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { removeProject } from '../../src/main/db/projects.ts'
import { subscribe } from '../../src/main/events.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Project, Task } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
// Runs after every test, so whatever is left over fails the test that left it.
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

function card(project: Project, title: string): Promise<Task> {
  return tasks.create({ projectId: project.id, title, description: '' })
}

const refused = (code: string, message: string): object => expect.objectContaining({ code, message })

test('cards are created with a title or a description, and keep their title when it is emptied', async () => {
  // The agent that would write a title fails, so `Fix login` can only come from the first line of
  // the description, without its heading marks.
  core.agents.play({ rules: [{ when: { role: 'title' }, end: 'fail' }] })
  const project = core.project(makeFolder())
  const create = (title: string, description: string): Promise<Task> =>
    tasks.create({ projectId: project.id, title, description })
  expect(await create(' ', '## Fix login\n\nIt fails.')).toMatchObject({ title: 'Fix login' })
  await expect(create(' ', '\n')).rejects.toEqual(refused('invalid_request', 'A task needs a title or a description'))
  const { id } = await create('Keep me', '')
  expect(await tasks.update(id, { title: '  ', description: 'More' })).toMatchObject({
    title: 'Keep me',
    description: 'More',
  })
})

test('a move names the whole column, is told to everybody, and puts finished cards on top', async () => {
  // Without automatic starts a card in `in_progress` stays idle, and no run moves cards about
  // during the test.
  const project = core.project(makeFolder(), { autoStart: false })
  const [a, b, moved] = [await card(project, 'a'), await card(project, 'b'), await card(project, 'moved')]
  await tasks.move(a.id, 'done', [a.id])
  await tasks.move(b.id, 'done', [b.id, a.id])
  // The three refusals differ in what the list gets wrong: here it lacks the moved card itself,
  // next it lacks b, which already stands in the column, and last it is complete but names a card
  // of another project.
  await expect(tasks.move(moved.id, 'done', [a.id])).rejects.toEqual(refused('invalid_request', 'Invalid task order.'))
  await expect(tasks.move(moved.id, 'done', [a.id, moved.id])).rejects.toEqual(
    refused('conflict', 'Column has changed. Refresh the task order.'),
  )
  const stranger = await card(core.project(makeFolder()), 'stranger')
  await expect(tasks.move(moved.id, 'done', [a.id, b.id, moved.id, stranger.id])).rejects.toEqual(
    refused('forbidden', 'Task does not belong to this project.'),
  )

  const told: string[] = []
  const stop = subscribe(({ type, payload }) => {
    if (type === 'taskChanged') told.push(`${payload.title} ${payload.column} ${payload.order}`)
  })
  // The card asks for the place between a and b and gets 0 all the same, since finished cards go
  // on top. The others follow in the order of the list, a at 1 and b at 2, though b was put above
  // a before.
  expect(await tasks.move(moved.id, 'done', [a.id, moved.id, b.id])).toMatchObject({ order: 0, runState: 'idle' })
  expect(told.slice(0, 3)).toEqual(['moved done 0', 'a done 1', 'b done 2'])
  // Emptied so that the next check sees this move alone: the cards left behind in `done` are not
  // told again.
  told.length = 0
  expect(await tasks.move(moved.id, 'in_progress', [moved.id])).toMatchObject({ runState: 'idle' })
  expect(told).toEqual(['moved in_progress 0'])
  stop()
})

test('attachments are limited, readable and removable', async () => {
  const { id } = await card(core.project(makeFolder()), 'files')
  const file = (name: string): { name: string; mimeType: string; data: Uint8Array } => ({
    name,
    mimeType: '',
    data: Buffer.from('text'),
  })
  const files = Array.from({ length: 9 }, (_, index) => file(`${index}.txt`))
  await tasks.addAttachments(id, files)
  // The same nine names again are added, not replaced, which makes 18; three more would pass the
  // limit of 20 with 21.
  const { attachments } = await tasks.addAttachments(id, files)
  expect(attachments).toHaveLength(18)
  await expect(tasks.addAttachments(id, files.slice(0, 3))).rejects.toThrow('A task can have at most 20 attachments.')
  const { id: first } = attachments[0]!
  expect(tasks.attachmentData(id, first)).toBe('data:text/plain;base64,dGV4dA==')
  expect((await tasks.removeAttachment(id, first)).attachments).toHaveLength(17)
  expect(() => tasks.attachmentData(id, first)).toThrow('Attachment not found.')
})

test('files whose project goes while they are written go too', async () => {
  const project = core.project(makeFolder())
  const root = join(process.env['KIVO_USER_DATA']!, 'attachments')
  const before = readdirSync(root)
  const images = [{ name: 'a.txt', mimeType: '', data: Buffer.from('text') }]
  // Not awaited, so the project is removed while the creation is still under way.
  const creating = tasks.create({ projectId: project.id, title: 'Late', description: '', images })
  removeProject(project.id)
  await expect(creating).rejects.toThrow(`Project ${project.id} not found`)
  expect(readdirSync(root)).toEqual(before)
})

test('a task that never ran has nothing to apply and no conflicts for an agent', async () => {
  const project = core.project(makeRepo().path)
  const { id } = await card(project, 'new')
  expect(await tasks.apply(id)).toEqual({ ok: false, reason: 'error', message: 'This task has no worktree.' })
  expect(await tasks.resolveConflicts(id, 'agent')).toEqual({ conflicts: [] })
  expect(tasks.list(project.id)).toMatchObject([{ column: 'backlog', runState: 'idle' }])
  expect(await tasks.diffSummary(id)).toMatchObject({ hasChanges: false })
})

test('many tasks work side by side in one repository', async () => {
  const started = join(makeFolder(), 'started')
  // Each worker waits for the file `started`, which is written after the last move, so no card
  // finishes while the column is being filled.
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ until: started }, { run: 'echo done > done.txt' }] }] })
  const repo = makeRepo()
  const project = core.project(repo.path, { autoStart: true })
  const cards = await Promise.all(Array.from({ length: 10 }, (_, index) => card(project, `Task ${index}`)))
  const order: string[] = []
  for (const { id } of cards) await tasks.move(id, 'in_progress', [...order, id]).then(() => order.push(id))
  // Whoever is done leaves the column, whose whole order each move has to name.
  writeFileSync(started, '')
  const settled = await Promise.all(cards.map(({ id }) => core.settled(id)))
  expect(new Set(settled.map(({ statusText }) => statusText))).toEqual(new Set(['Reviewer approved: Looks good']))
  // Ten worktrees and the main checkout.
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(11)
})
