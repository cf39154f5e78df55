/*
 * Measures how fast run events are stored while listeners are subscribed, then how long a filled
 * database takes to open and to read. The steps build on each other: twenty runs are timed, the
 * rest fills the store up to its full size, and the database is closed and opened again before the
 * reading. All of it is synchronous, so plain clock readings around the calls suffice.
 */
import { getDb, initDb, transaction } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { addRunEvent, createRun, listRunEvents } from '../src/main/db/runs.ts'
import { createTask, listTasks } from '../src/main/db/tasks.ts'
import { subscribe } from '../src/main/events.ts'
import type { Run } from '../src/shared/types.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const TASKS = 200
const EVENTS_PER_RUN = 1000

/** As many as listen in the running application: window, phones, pushes, watches, notices. */
const LISTENERS = 6

const event = { type: 'tool_result', output: 'line of output\n'.repeat(30), isError: false } as const

/** The store under a busy hour, and the start after it. */
export async function rows(): Promise<readonly BenchRow[]> {
  const folder = makeFolder()
  initDb(folder)
  const projectId = createProject('Bench', folder).id
  const runs = Array.from({ length: TASKS }, (_, i) => {
    const task = createTask({ projectId, title: `Task ${i}`, description: '' })
    return createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })
  })
  // 20 runs of 1000 events each, outside the transaction that wraps the rest.
  const storing = withListeners(() => seconds(() => addEvents(runs.slice(0, 20))))
  // The other 180 runs serve to fill the database. One transaction around them and no listeners
  // keep this untimed part short.
  transaction(() => addEvents(runs.slice(20)))
  getDb().close()
  const opening = seconds(() => initDb(folder))
  const reading = seconds(() => {
    listTasks(projectId)
    listRunEvents(runs[0]!.id)
  })
  getDb().close()
  // 20,000 events in half a second make 40,000 a second.
  const rate = Math.round((20 * EVENTS_PER_RUN) / storing)
  return [
    {
      name: `run events stored and published, 20 runs at once, ${LISTENERS} listeners`,
      value: rate,
      unit: 'a second',
    },
    { name: 'open a database of 200 tasks and 200,000 run events', value: opening * 1000, unit: 'ms' },
    { name: 'then list its tasks and the 1,000 events of a run', value: reading * 1000, unit: 'ms' },
  ]
}

/** The runs take turns, as agents that work side by side do. */
function addEvents(runs: readonly Run[]): void {
  for (let i = 0; i < EVENTS_PER_RUN; i++) {
    // The inner loop goes over the runs, so event 0 of every run comes before event 1 of any.
    for (const run of runs) addRunEvent(run.id, run.taskId, event)
  }
}

function withListeners<T>(work: () => T): T {
  const ends = Array.from({ length: LISTENERS }, () => subscribe(() => undefined))
  try {
    // The work must be synchronous: `finally` would unsubscribe before a promise had settled.
    return work()
  } finally {
    for (const end of ends) end()
  }
}

function seconds(work: () => void): number {
  const start = performance.now()
  work()
  return (performance.now() - start) / 1000
}
