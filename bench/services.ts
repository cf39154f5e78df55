import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createFromPath, projects } from '../src/main/services/projects.ts'
import { makeEmptyRepo, makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FOLDERS = 600
const FILES_PER_FOLDER = 100

/** Typed letter by letter: what every file has, a path, letters in order, and what no file has. */
const TYPED = ['service', 'src/area42/file-7', 'sa5f9t', 'zzz']
const ROUNDS = 5

/** Mentioning a file of a large project. */
export async function rows(): Promise<readonly BenchRow[]> {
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
