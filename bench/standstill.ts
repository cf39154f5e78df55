/*
 * Finds the longest task that blocks the page's main thread during common actions on a very large
 * diff, a long document and a full board. Each project is written to the database before the
 * application starts on it. In the page an observer collects the durations of long tasks in a
 * global list, which every round empties, fills by one action and reads after a rest. Where an
 * action can be taken back, an undo step restores the view between rounds.
 */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { createTasks } from '../src/main/db/tasks.ts'
import { startApp } from '../tests/support/app.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const LINES = 100_000
const DOCUMENT_BYTES = 2_000_000
const CARDS = 1000
const ROUNDS = 5
const LIMIT = 100

/** The browser tells only of tasks that take longer. */
const SHORTEST = 50
/** Until the page has come to rest. */
const SETTLED_MS = 1000

/** How long the page answers nothing while it has much to show. */
export async function rows(): Promise<readonly BenchRow[]> {
  return [
    ...(await onProject(fillFiles, async (page) => [
      await row(page, `a changed file of ${LINES.toLocaleString('en')} lines`, openDiff, showBoard),
      await row(page, 'a document of 2 MB', openDocument, showBoard),
    ])),
    ...(await onProject(fillBoard, async (page) => [
      await row(page, `choose one of ${CARDS.toLocaleString('en')} cards`, chooseCard, closeDetails),
      await row(page, 'create one more', createCard),
      await row(page, 'drag one', dragCard),
    ])),
  ]
}

async function onProject(
  fill: () => void,
  measure: (page: Page) => Promise<readonly BenchRow[]>,
): Promise<readonly BenchRow[]> {
  const home = makeFolder()
  initDb(join(home, 'data'))
  fill()
  // Closed before the application opens the same data.
  getDb().close()
  const app = await startApp({ home })
  try {
    const { page } = app
    await page.setViewportSize({ width: 1480, height: 940 })
    await page.getByRole('region', { name: 'Backlog' }).waitFor()
    // Long tasks of the start should be over before the observer begins, or they would count
    // against the first action.
    await delay(SETTLED_MS)
    await watch(page)
    return await measure(page)
  } finally {
    await app.quit()
  }
}

function fillFiles(): void {
  const lines = Array.from({ length: LINES }, (_, at) => `  const value${at} = read(source, ${at}) // as before\n`)
  // The first state of the file, which `repo.write` below turns into a changed one.
  const repo = makeRepo({ 'large.ts': lines.join('') })
  const part = (at: number): string =>
    `## Part ${at}\n\nWhat **it** does, and \`why\`, in a sentence or two that fill a line.\n\n- one\n- another\n\n`
  // The quotient is cut to a whole number. It rests on part 0, the shortest, so longer part
  // numbers carry the text a little above two million characters.
  const parts = Array.from({ length: DOCUMENT_BYTES / part(0).length }, (_, at) => part(at))
  repo.write({
    'large.ts': lines.map((line, at) => (at % 4 < 2 ? line : line.replace('read', 'write'))).join(''),
    'docs/large.md': `# A large document\n\n${parts.join('')}`,
  })
  createProject('Large', repo.path)
}

function fillBoard(): void {
  const { id } = createProject('Full', makeRepo().path)
  createTasks(
    Array.from({ length: CARDS }, (_, at) => ({
      projectId: id,
      title: `Card ${at}`,
      description: 'What is to be done, in two lines or so.',
      column: (['backlog', 'review'] as const)[at % 2]!,
    })),
  )
}

async function openDiff(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Repos' }).click()
  await page.locator('pre code span').first().waitFor()
}

async function openDocument(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Documents' }).click()
  // No part number starts with a zero, so exactly one heading matches, as the locator demands.
  await page.getByRole('heading', { name: 'Part 0' }).waitFor()
}

async function showBoard(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await page.getByRole('region', { name: 'Backlog' }).waitFor()
}

async function chooseCard(page: Page): Promise<void> {
  await page.getByRole('article').nth(3).click()
  await page.getByRole('button', { name: 'Close' }).waitFor()
}

async function closeDetails(page: Page): Promise<void> {
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Close' }).waitFor({ state: 'detached' })
}

async function createCard(page: Page): Promise<void> {
  const cards = page.getByRole('article')
  const before = await cards.count()
  // Passed as text because `kivo` is a global of the page and unknown here.
  await page.evaluate(`(async () => {
    const [{ id: projectId }] = await kivo.projects.list()
    await kivo.tasks.create({ projectId, title: 'One more', description: '' })
  })()`)
  // `nth` counts from zero: with 1000 cards before, `nth(1000)` is the new one.
  await cards.nth(before).waitFor()
}

async function dragCard(page: Page): Promise<void> {
  // Both places are read before the button goes down, since cards may shift during the drag.
  const from = (await page.getByRole('article').nth(2).boundingBox())!
  const to = (await page.getByRole('region', { name: 'Review' }).getByRole('article').nth(2).boundingBox())!
  await page.mouse.move(from.x + 40, from.y + 15)
  await page.mouse.down()
  // The way is split into steps, so the page sees thirteen moves with the button held instead of
  // one jump.
  await page.mouse.move(from.x + 50, from.y + 25, { steps: 3 })
  await page.mouse.move(to.x + 40, to.y + 15, { steps: 10 })
  await page.mouse.up()
}

/** The median of several rounds. */
async function row(
  page: Page,
  name: string,
  action: (page: Page) => Promise<void>,
  undo: (page: Page) => Promise<void> = () => Promise.resolve(),
): Promise<BenchRow> {
  const standstills: number[] = []
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    // The observer looks the global up by name at each push, so it goes on with the new list.
    await page.evaluate('standstills = []')
    const start = performance.now()
    await action(page)
    times.push(performance.now() - start)
    // Late tasks, and the observer's report of them, need this time to arrive.
    await delay(SETTLED_MS)
    // An empty list gives 50, which means no more than that: `[62, 180]` gives 180.
    standstills.push(Math.max(SHORTEST, ...(await page.evaluate<readonly number[]>('standstills'))))
    await undo(page)
    // Long tasks of the undo must end before the next round empties the list.
    await delay(SETTLED_MS)
  }
  return {
    name: `longest standstill: ${name}`,
    value: median(standstills),
    unit: 'ms',
    limit: LIMIT,
    beside: `done after ${Math.round(median(times))} ms`,
  }
}

async function watch(page: Page): Promise<void> {
  await page.evaluate(`
    globalThis.standstills = []
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) standstills.push(duration)
    }).observe({ type: 'longtask' })
  `)
}

function median(values: readonly number[]): number {
  // Index 2 of five rounds. `toSorted` leaves the given list as it was.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
}
