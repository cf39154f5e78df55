/*
 * Checks how titles are derived from descriptions and agent replies, and how a generation in
 * progress gets along with a user's rename and a stop. The two tables call pure functions; the
 * later tests share one started core with scripted agents, closed after the last test.
 */
import { afterAll, expect, test } from 'vitest'
import { startCore } from '../../../../tests/support/core.ts'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { createTask, getTask, updateTask } from '../../db/tasks.ts'
import { awaitTitle, ensureTitle, extractTitle, fallbackTitle, generateTitle, isTitlePending } from './titles.ts'
import type { PipelineControl } from '../types.ts'

/**
 * It has 65 characters, so the limit of 60 falls inside "before", and the provisional title ends
 * at the space in front of that word.
 */
const words = 'Make the settings dialog remember the tab that was open before it'

test.each([
  ['\n ## Fix login\nmore', 'Fix login'],
  ['- * > Fix   the\tlogin', 'Fix the login'],
  [' \n', 'Untitled task'],
  [words, 'Make the settings dialog remember the tab that was open…'],
  [`Short ${'x'.repeat(70)}`, `Short ${'x'.repeat(54)}…`],
])('the description %j gives %j', (description, title) => {
  expect(fallbackTitle(description)).toBe(title)
})

test.each([
  [{ title: ' “Add  dark mode”. ' }, '', 'Add dark mode'],
  [null, 'Sure: {"title": "Add dark mode"} {}', 'Add dark mode'],
  [{ title: ' ' }, '\n"Add dark mode."\nBecause {it} is dark', 'Add dark mode'],
  [null, 'x'.repeat(100), 'x'.repeat(80)],
  [null, '', ''],
  [{ title: '' }, '{"title": ""}', ''],
])('the answer %j with the text %j is the title %j', (structured, finalText, title) => {
  expect(extractTitle({ structured, finalText })).toBe(title)
})

const core = startCore()
afterAll(core.close)

const control = (): PipelineControl => ({ current: null, cancelled: false }) as PipelineControl
const newTask = (title = '') => {
  const project = core.project(makeFolder())
  return createTask({ projectId: project.id, title, description: words }).id
}

test('an agent titles a task, falls back when it is out of usage, and never undoes the user', async () => {
  core.agents.play({
    rules: [
      { when: { tool: 'claude' }, end: 'quota' },
      { when: { role: 'title' }, reply: { title: 'Remember the open tab' } },
    ],
  })
  const id = newTask()
  await ensureTitle(id, control())
  expect(getTask(id).title).toBe('Remember the open tab')
  expect(core.agents.runs().map(({ tool }) => tool)).toEqual(['claude', 'codex'])

  const renamed = newTask()
  generateTitle(renamed)
  // The rename comes while the generation is pending, so writeTitle later finds a title that is
  // neither blank nor provisional.
  updateTask(renamed, { title: 'My own words' })
  await awaitTitle(renamed)
  expect(getTask(renamed).title).toBe('My own words')
})

test('a stop does not wait for the title', async () => {
  core.agents.play({ rules: [{ do: [{ sleep: 1 }] }] })
  const id = newTask()
  const stopped = control()
  const waiting = ensureTitle(id, stopped)
  // ensureTitle runs synchronously as far as its race, so the cancel function is already in place
  // here.
  stopped.current?.cancel()
  await waiting
  // The stop has ended the wait only; the agent goes on in the background.
  expect(isTitlePending(id)).toBe(true)
  expect(stopped.current).toBeNull()
  expect(getTask(id).title).toBe(fallbackTitle(words))
  // Lets that generation end before the core closes.
  await awaitTitle(id)
})
