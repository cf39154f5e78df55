/*
 * Runs planning tasks with scripted planners and checks the Markdown documents they leave in the
 * project folder. A reply goes through the task service, is stripped of its task block and saved
 * under docs with the date and title in its name; the block becomes child tasks. Follow-ups and
 * steering run the planner again with the current document in its prompt. Where the timing
 * matters, a planner waits for a marker file, so that the test can act in the middle of a run.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { createTask, listTasks } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Task } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, openRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

// No midnight comes while plans are written.
vi.useFakeTimers({ toFake: ['Date'] })
/**
 * Only Date is faked, so real timers still run and waiting works. The slice keeps the day in UTC,
 * as 2031-05-09 from 2031-05-09T12:00:00.000Z.
 */
const today = new Date().toISOString().slice(0, 10)

function newPlanTask(folder = makeFolder()): Task {
  const project = core.project(folder)
  return createTask({ projectId: project.id, title: 'Grow the garden', description: 'Plan it', mode: 'plan' })
}

/**
 * A null path leaves the folder itself, which cannot be read as a file, so a missing document
 * makes the test fail.
 */
const textOf = (folder: string, path: string | null): string => readFileSync(join(folder, path ?? ''), 'utf8')

test('a plan becomes a document and, on request, tasks; a follow-up rewrites it', async () => {
  const folder = makeFolder()
  openRepo(folder).git('init', '--quiet', 'web')
  const wanted = ['One', 'Two', 'Three'].map((title) => ({ title, description: 'Dig', repo: 'web', tier: 'light' }))
  const block = `<create_tasks>${JSON.stringify(wanted)}</create_tasks>`
  // The narrower rule has to come first: the follow-up also has the planner role, and would
  // otherwise get the first plan again.
  core.agents.play({
    rules: [
      { when: { text: 'Add a pond' }, reply: '# Plan with a pond' },
      { when: { role: 'planner' }, reply: `# Plan\n\nDig.\n\n${block}` },
    ],
  })
  const task = newPlanTask(folder)
  await tasks.start(task.id)
  const path = `docs/${today}-grow-the-garden.md`
  expect(await core.settled(task.id)).toMatchObject({
    column: 'done',
    documentPath: path,
    statusText: `Plan saved to ${path} · Created 3 tasks`,
    repo: null,
    worktreePath: null,
  })
  // The task block and the blank line before it are gone, and the document ends in a single
  // newline.
  expect(textOf(folder, path)).toBe('# Plan\n\nDig.\n')
  const children = listTasks(task.projectId).filter(({ parentId }) => parentId === task.id)
  // The children are listed in the reverse of their order in the plan.
  expect(children.map(({ title, column }) => `${title} ${column}`)).toEqual([
    'Three backlog',
    'Two backlog',
    'One backlog',
  ])
  expect(core.timeline(task.id)[0]?.notes.at(-1)).toMatch(/^Created tasks:\n- One \(web · light, preplanned\)/)

  await tasks.requestChanges(task.id, 'Add a pond')
  // This reply has no task block, so the status names no created tasks. The file is as the first
  // run left it and is therefore overwritten in place.
  expect(await core.settled(task.id)).toMatchObject({ documentPath: path, statusText: `Plan saved to ${path}` })
  expect(textOf(folder, path)).toBe('# Plan with a pond\n')
  const revision = core.played(folder).at(-1)?.prompt
  expect(revision).toContain('<current_document>\n# Plan\n\nDig.\n')
  expect(revision).toContain('only add tasks that are new):\n- Three')

  // The same title on the same day leads to a name that is taken, so the new document gets the
  // suffix -2 and the first one is kept.
  const second = createTask({ projectId: task.projectId, title: task.title, description: 'Again', mode: 'plan' })
  await tasks.start(second.id)
  expect((await core.settled(second.id)).documentPath).toBe(`docs/${today}-grow-the-garden-2.md`)
})

test('only the plan that answers the latest steering is saved', async () => {
  const folder = makeFolder()
  // The marker lies outside the project folder, so it is not among the files that the planning
  // task works with.
  const steered = join(makeFolder(), 'steered')
  core.agents.play({
    rules: [
      { when: { text: 'Roses only' }, reply: '# Roses' },
      { when: { role: 'planner' }, do: [{ until: steered }], reply: '# Tulips' },
    ],
  })
  const task = newPlanTask(folder)
  await tasks.start(task.id)
  // Steering has to arrive while the first planner is still writing. The marker is written only
  // afterwards, so the tulips come as a late answer to an outdated request.
  await core.when(task.id, ({ statusText }) => statusText?.includes('is writing the plan') ?? false)
  await tasks.steer(task.id, 'Roses only')
  writeFileSync(steered, '')
  const { documentPath } = await core.settled(task.id)
  expect(textOf(folder, documentPath)).toBe('# Roses\n')
  expect(core.played(folder).map(({ role }) => role)).toEqual(['planner', 'planner'])
  // The outdated reply is not lost: the second run gets it as the current document, though it was
  // not the one saved in the end.
  expect(core.played(folder)[1]?.prompt).toContain('<current_document>\n# Tulips\n')
})

test('a plan that the user edits while it is revised keeps their words, and the revision gets a file of its own', async () => {
  const folder = makeFolder()
  const edited = join(makeFolder(), 'edited')
  core.agents.play({
    rules: [
      { when: { text: 'Add a pond' }, do: [{ until: edited }], reply: '# Plan with a pond' },
      { when: { text: 'Add a bench' }, reply: '# Plan with a bench' },
      { when: { role: 'planner' }, reply: '# Plan' },
    ],
  })
  const task = newPlanTask(folder)
  await tasks.start(task.id)
  const { documentPath: path } = await core.settled(task.id)
  await tasks.requestChanges(task.id, 'Add a pond')
  await core.when(task.id, ({ statusText }) => statusText?.includes('is writing the plan') ?? false)
  // The edit falls between the start of the revision and its reply, so the file no longer holds
  // what the plan had written when the reply is to be saved.
  writeFileSync(join(folder, path!), '# My own plan\n')
  writeFileSync(edited, '')

  const revision = `docs/${today}-grow-the-garden-2.md`
  expect(await core.settled(task.id)).toMatchObject({
    documentPath: revision,
    statusText: `Plan saved to ${revision} · ${path} was changed meanwhile and stays as it is`,
  })
  expect([textOf(folder, path), textOf(folder, revision)]).toEqual(['# My own plan\n', '# Plan with a pond\n'])

  // The task now points to its second file, which nobody has edited, so this revision replaces it
  // and no third file is made.
  await tasks.requestChanges(task.id, 'Add a bench')
  expect(await core.settled(task.id)).toMatchObject({ documentPath: revision })
  expect(textOf(folder, revision)).toBe('# Plan with a bench\n')
})

test('a question of the planner waits for the answer, and an empty plan fails', async () => {
  const folder = makeFolder()
  // The answer brings a Markdown fence with nothing in it. Once the fence is taken off, no text is
  // left to save, and the task fails without a document.
  core.agents.play({
    rules: [
      { when: { text: 'South' }, reply: '```markdown\n```' },
      { when: { role: 'planner' }, reply: '<needs_input>North or south?</needs_input>' },
    ],
  })
  const task = newPlanTask(folder)
  await tasks.start(task.id)
  expect(await core.settled(task.id)).toMatchObject({ runState: 'needs_input', statusText: 'North or south?' })
  await tasks.requestChanges(task.id, 'South')
  expect(await core.settled(task.id)).toMatchObject({
    runState: 'failed',
    statusText: 'The planner returned an empty Markdown document. Please try again.',
    documentPath: null,
  })
})
