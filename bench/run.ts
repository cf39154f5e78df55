import { fork } from 'node:child_process'
import { readdirSync } from 'node:fs'

/** One measured figure. */
export interface BenchRow {
  readonly name: string
  readonly value: number
  readonly unit: string
  /** What the figure must not exceed. */
  readonly limit?: number
  /** What it is to be compared with, measured on the same machine. */
  readonly beside?: string
}

/** Measures the named topics, or all of them, one after the other, and prints one table. */
export async function measureAll(chosen: readonly string[]): Promise<void> {
  const topics = readdirSync(import.meta.dirname)
    .filter((file) => file.endsWith('.ts') && file !== 'run.ts')
    .map((file) => file.slice(0, -'.ts'.length))
    .filter((topic) => chosen.length === 0 || chosen.includes(topic))
  for (const topic of topics) {
    console.log(`\n${topic}`)
    for (const row of await measureApart(topic)) console.log(line(row))
  }
}

/** Each topic gets a process of its own, for the core's state belongs to its modules. */
function measureApart(topic: string): Promise<readonly BenchRow[]> {
  return new Promise((resolve, reject) => {
    const child = fork(process.argv[1]!, [topic])
    child.once('message', (rows) => resolve(rows as readonly BenchRow[]))
    child.once('exit', (code) => reject(new Error(`${topic} ended with ${code} and no figures`)))
  })
}

function line({ name, value, unit, limit, beside }: BenchRow): string {
  const figure = value.toLocaleString(
    'en',
    value < 1000 ? { maximumSignificantDigits: 3 } : { maximumFractionDigits: 0 },
  )
  const over = limit !== undefined && value > limit ? '  OVER' : ''
  const notes = [...(limit === undefined ? [] : [`at most ${limit}`]), ...(beside === undefined ? [] : [beside])]
  return `  ${name.padEnd(64)} ${figure.padStart(10)} ${unit.padEnd(12)} ${notes.join(', ')}${over}`.trimEnd()
}
