import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { startApp } from '../tests/support/app.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const LINES = 100_000
const ROUNDS = 5
const LIMIT = 100

/** The browser tells only of tasks that take longer. */
const SHORTEST = 50
/** Until the page has come to rest. */
const SETTLED_MS = 1000

/** How long the page answers nothing while it has much to show. */
export async function rows(): Promise<readonly BenchRow[]> {
  const home = makeFolder()
  fillProject(join(home, 'data'))
  const app = await startApp({ home })
  try {
    const { page } = app
    await page.setViewportSize({ width: 1480, height: 940 })
    await page.getByRole('tab', { name: 'Tasks' }).waitFor()
    await watch(page)
    return [
      await row(
        page,
        `a changed file of ${LINES.toLocaleString('en')} lines`,
        () => openDiff(page),
        () => closeDiff(page),
      ),
    ]
  } finally {
    await app.quit()
  }
}

function fillProject(data: string): void {
  const lines = Array.from({ length: LINES }, (_, at) => `  const value${at} = read(source, ${at}) // as before\n`)
  const repo = makeRepo({ 'large.ts': lines.join('') })
  repo.write({
    'large.ts': lines.map((line, at) => (at % 4 < 2 ? line : line.replace('read', 'write'))).join(''),
  })
  initDb(data)
  createProject('Large', repo.path)
  getDb().close()
}

async function openDiff(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Repos' }).click()
  await page.locator('pre code span').first().waitFor()
}

async function closeDiff(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await page.getByRole('region', { name: 'Backlog' }).waitFor()
}

/** The median of several rounds. */
async function row(
  page: Page,
  name: string,
  action: () => Promise<void>,
  undo: () => Promise<void>,
): Promise<BenchRow> {
  const standstills: number[] = []
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    await page.evaluate('standstills = []')
    const start = performance.now()
    await action()
    times.push(performance.now() - start)
    await delay(SETTLED_MS)
    standstills.push(Math.max(SHORTEST, ...(await page.evaluate<readonly number[]>('standstills'))))
    await undo()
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
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
}
