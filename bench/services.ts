import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createFromPath, projects } from '../src/main/services/projects.ts'
import { startApp } from '../tests/support/app.ts'
import { makeEmptyRepo, makeFolder } from '../tests/support/repos.ts'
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
    const listing = await time(() => projects.searchFiles(id, ''))
    const texts = TYPED.flatMap((word) => Array.from(word, (_letter, at) => word.slice(0, at + 1)))
    let slowest = 0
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
    /** The longest wait of other requests until the terminal has done what it was told. */
    const longestWait = (command: string): Promise<number> =>
      app.kivo(async (kivo, command) => {
        let ended = false
        const unsubscribe = kivo.on.terminalData(({ data }) => (ended ||= data.includes('the end')))
        kivo.terminal.write('chatty', `${command}; echo "the" end\n`)
        let longest = 0
        while (!ended) {
          const asked = performance.now()
          await kivo.projects.list()
          longest = Math.max(longest, performance.now() - asked)
          await new Promise((resolve) => setTimeout(resolve, 10))
        }
        unsubscribe()
        return longest
      }, command)

    await app.kivo((kivo, folder) => kivo.terminal.ensure('chatty', folder), app.home)
    const quiet = await longestWait('sleep 10')
    const busy = await longestWait(`yes A line of output as a build prints it | head -c ${PRINTED_BYTES}`)
    return [
      {
        name: 'longest wait of a request while a terminal prints 50 MB',
        value: busy,
        unit: 'ms',
        limit: 100,
        beside: `${Math.round(quiet)} ms beside a silent one`,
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
