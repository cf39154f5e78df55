/*
 * Measures two kinds of waiting: for a file search in a very large repository, and for ordinary
 * requests while a terminal prints without pause. The search calls the service directly on a
 * database of its own, whereas the terminal needs the whole application with its window. They run
 * one after the other, and each cleans up in its `finally` before the figures are returned.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createFromPath, projects } from '../src/main/services/projects.ts'
import { startApp } from '../tests/support/app.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FOLDERS = 600
const FILES_PER_FOLDER = 100

/** Typed letter by letter: what every file has, a path, letters in order, and what no file has. */
const TYPED = ['service', 'src/area42/file-7', 'sa5f9t', 'zzz']
const ROUNDS = 5

const PRINTED_BYTES = 50_000_000

/** What the user types and asks for while the core has much to do. */
export async function rows(): Promise<readonly BenchRow[]> {
  return [...(await searchFiles()), ...(await askBesideTerminal())]
}

async function searchFiles(): Promise<readonly BenchRow[]> {
  initDb(makeFolder())
  try {
    const { id } = await createFromPath(makeLargeRepo())
    // Has to come before the other searches and is timed once, because a repetition would no
    // longer be a first search.
    const listing = await time(() => projects.searchFiles(id, ''))
    // Every beginning of every word, so `zzz` gives `z`, `zz` and `zzz`. The four words make 33
    // texts.
    const texts = TYPED.flatMap((word) => Array.from(word, (_letter, at) => word.slice(0, at + 1)))
    let slowest = 0
    // The best round for each text removes chance delays, and the maximum over the texts keeps the
    // one that is hardest to search.
    for (const text of texts) slowest = Math.max(slowest, await bestTime(() => projects.searchFiles(id, text)))
    return [
      { name: `first file search among ${FOLDERS * FILES_PER_FOLDER} files`, value: listing, unit: 'ms' },
      { name: 'each later key, the slowest text', value: slowest, unit: 'ms', limit: 16 },
    ]
  } finally {
    getDb().close()
  }
}

async function askBesideTerminal(): Promise<readonly BenchRow[]> {
  const app = await startApp()
  try {
    // The answer must be ready before the click that opens the dialog.
    app.answerDialog(makeRepo().path)
    // The terminal that the window shows, so that it has to draw all that is printed.
    await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
    await app.page.locator('.xterm-screen').waitFor()
    const terminal = await app.kivo(async (kivo) => `project:${(await kivo.projects.list())[0]!.id}`)

    /** How long the terminal took for what it was told, and what 95 % of the other requests took until then. */
    const run = (command: string): Promise<{ readonly whole: number; readonly wait: number }> =>
      app.kivo(
        async (kivo, { terminal, command }) => {
          let ended = false
          const unsubscribe = kivo.on.terminalData(({ data }) => (ended ||= data.includes('the end')))
          const started = performance.now()
          // The terminal also shows the typed command, where quotes stand around `the`. The plain
          // words `the end` therefore appear first when the echo really runs, after the command
          // has finished.
          kivo.terminal.write(terminal, `${command}; echo "the" end\n`)
          const waits: number[] = []
          while (!ended) {
            const asked = performance.now()
            await kivo.projects.list()
            waits.push(performance.now() - asked)
            // A short rest, so that the requests do not themselves become the load.
            await new Promise((resolve) => setTimeout(resolve, 10))
          }
          unsubscribe()
          // With 200 waits this takes index 190 of the sorted list. No waits at all give 0.
          const wait = waits.toSorted((a, b) => a - b)[Math.floor(waits.length * 0.95)] ?? 0
          return { whole: performance.now() - started, wait }
        },
        { terminal, command },
      )

    // Silent for five seconds, as the measure for the busy run.
    const quiet = await run('sleep 5')
    // `head` stops after the given bytes, and the closed pipe ends `yes`.
    const busy = await run(`yes A line of output as a build prints it | head -c ${PRINTED_BYTES}`)
    return [
      { name: 'a terminal prints 50 MB into the window', value: busy.whole / 1000, unit: 's' },
      {
        name: 'requests meanwhile, 95 % of them',
        value: busy.wait,
        unit: 'ms',
        limit: 100,
        beside: `${Math.round(quiet.wait)} ms beside a silent one`,
      },
    ]
  } finally {
    await app.quit()
  }
}

function makeLargeRepo(): string {
  const { path } = makeEmptyRepo()
  for (let area = 0; area < FOLDERS; area += 1) {
    const folder = join(path, 'src', `area${area}`)
    mkdirSync(folder, { recursive: true })
    // Every name contains `service`, the broadest of the typed words. Eleven paths begin with
    // `src/area42/file-7`: file 7 itself and 70 to 79.
    for (let file = 0; file < FILES_PER_FOLDER; file += 1) writeFileSync(join(folder, `file-${file}.service.ts`), '')
  }
  return path
}

/** Of several, for the machine has other work too. */
async function bestTime(work: () => Promise<unknown>): Promise<number> {
  let best = Infinity
  for (let round = 0; round < ROUNDS; round += 1) best = Math.min(best, await time(work))
  return best
}

async function time(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}
