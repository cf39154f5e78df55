/*
 * Removes a project while its agent is at work and a terminal is open, and checks that processes,
 * terminals and rows are gone. The worker is played so that it neither heeds the signal to end nor
 * finishes by itself. The removal returns before all of that has ended, so the test waits for the
 * run and then for the terminals before it looks at the process and the tables.
 */
import { expect, test, vi } from 'vitest'
import { getDb } from '../../src/main/db/open.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { isRunning } from '../../src/main/orchestration/control.ts'
import { projects } from '../../src/main/services/projects.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { ensureTerminal, hasTerminal, terminalsEnded } from '../../src/main/terminal/terminals.ts'
import { worktreeTerminalId } from '../../src/shared/terminalIds.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeRepo } from '../support/repos.ts'

/** Goes on talking after it was told to stop. */
const STUBBORN = [
  { ignoreTerm: true },
  ...Array(100)
    .fill([{ say: 'Still here' }, { sleep: 20 }])
    .flat(),
  { hang: true },
]

const core = startCore({ rules: [{ when: { role: 'worker' }, do: STUBBORN }] })

/** The tables that still hold anything. */
function filledTables(): readonly string[] {
  const names = getDb().prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").pluck().all() as string[]
  // One row is enough to tell, so nothing is counted.
  return names.filter((name) => getDb().prepare(`SELECT 1 FROM ${name} LIMIT 1`).get() !== undefined)
}

test('a project that is removed in mid-work takes its agent, its terminals and all its rows along, but not what was spent', async () => {
  const { id: projectId, path } = core.project(makeRepo().path)
  const { id } = createTask({ projectId, title: 'Work', description: 'Do it.' })
  // The one row that has to outlive the project.
  getDb()
    .prepare(
      "INSERT INTO openrouter_requests (id, credential_id, week_start, model, reserved_units, created_at) VALUES ('r', 'c', 0, 'm', 5, 0)",
    )
    .run()
  await tasks.start(id)
  const spoken = getDb().prepare("SELECT 1 FROM run_events WHERE event LIKE '%Still here%'")
  // Once its words are stored, the agent is surely running and already deaf to the signal.
  await vi.waitUntil(() => spoken.get() !== undefined, PATIENCE)
  const agent = core.played(path).find(({ role }) => role === 'worker')!
  ensureTerminal(worktreeTerminalId(id), path)

  projects.remove(projectId)
  // An error that nobody catches would fail the test.
  await vi.waitUntil(() => !isRunning(id), PATIENCE)
  expect(hasTerminal(worktreeTerminalId(id))).toBe(false)
  await terminalsEnded()
  // Signal 0 sends nothing and merely asks whether the process exists; ESRCH means that it
  // doesn't.
  expect(() => process.kill(agent.pid, 0)).toThrow('ESRCH')
  // Tables whose names begin with sqlite_ are SQLite's own and may keep rows.
  expect(filledTables().filter((name) => !name.startsWith('sqlite_'))).toEqual(['openrouter_requests'])
  expect(core.leftovers()).toEqual([])
  await core.close()
})
