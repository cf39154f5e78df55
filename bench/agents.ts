/*
 * Measures how the core copes with a child process that prints about 50 MB of tool results. For
 * each of two result sizes, rows starts a Node program, has its lines parsed, stores the events
 * under a fresh run and takes the time. Meanwhile watchPauses keeps a chain of immediates going to
 * find the longest stretch in which nothing else got a turn. Both sizes share one database in a
 * temporary folder, which is closed at the end even after an error.
 */
import { parseClaudeLine } from '../src/main/agents/claude/lines.ts'
import { parserState } from '../src/main/agents/parsers.ts'
import { runProgram } from '../src/main/agents/run.ts'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { addRunEvent, createRun } from '../src/main/db/runs.ts'
import { createTask } from '../src/main/db/tasks.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

/**
 * Counts the content alone, the JSON around it comes on top: 100,000 lines at 500 bytes, 2,500 at
 * 20,000.
 */
const TOTAL_BYTES = 50e6

/** A program that prints tool results as fast as they are read. */
const printer = (resultBytes: number): string => `
  let left = ${Math.round(TOTAL_BYTES / resultBytes)}
  const content = 'x'.repeat(${resultBytes})
  const print = () => {
    while (left-- > 0) {
      const block = { type: 'tool_result', tool_use_id: String(left), content }
      const line = JSON.stringify({ type: 'user', message: { content: [block] } })
      if (!process.stdout.write(line + '\\n')) return process.stdout.once('drain', print)
    }
  }
  print()`

/** The core while an agent floods it with output. */
export async function rows(): Promise<readonly BenchRow[]> {
  const folder = makeFolder()
  try {
    initDb(folder)
    const projectId = createProject('Bench', folder).id
    const task = createTask({ projectId, title: 'Flood', description: '' })
    const found: BenchRow[] = []
    for (const resultBytes of [500, 20_000]) {
      const run = createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })
      // Begins before the program starts, and only longest() ends it. Without that call the
      // immediates would go on and keep the process alive.
      const pauses = watchPauses()
      const start = performance.now()
      const launch = { command: process.execPath, args: ['-e', printer(resultBytes)], cwd: folder, stdin: '' }
      // Status events stop at the && and are not stored.
      await runProgram(
        { ...launch, parse: parseClaudeLine, state: parserState() },
        (event) => event.type !== 'status' && addRunEvent(run.id, task.id, event),
        ({ exitCode, cancelled, failed }) => {
          const nothing = { sessionId: null, finalText: '', structured: null }
          return { ...nothing, exitCode, cancelled, isError: failed }
        },
      ).result
      const name = `50 MB of agent output in results of ${resultBytes} bytes`
      found.push(
        { name: `${name}, parsed, stored and published`, value: (performance.now() - start) / 1000, unit: 's' },
        { name: `${name}: longest pause of the core`, value: pauses.longest(), unit: 'ms', limit: 50 },
      )
    }
    return found
  } finally {
    getDb().close()
  }
}

/** How long anything else would have waited for its turn. */
function watchPauses(): { readonly longest: () => number } {
  let longest = 0
  let last = performance.now()
  let watching = true
  const turn = (): void => {
    const now = performance.now()
    // Turns at 10, 12 and 75 ms leave 63 here.
    longest = Math.max(longest, now - last)
    last = now
    if (watching) setImmediate(turn)
  }
  setImmediate(turn)
  return {
    // The turn already queued still runs once, then queues no other.
    longest: () => {
      watching = false
      return longest
    },
  }
}
