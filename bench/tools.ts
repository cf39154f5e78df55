/*
 * Measures the project tools from both sides: a server process that starts, answers and ends, and
 * direct calls for reading a large file and summing up a long history. An empty Node process
 * stands beside the server, to show how much of its time is the mere start. The database and the
 * file are filled first, and the cases are then awaited one after another, so none disturbs the
 * next.
 */
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { getDb, initDb, transaction } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { addRunEvent, createRun, updateRun } from '../src/main/db/runs.ts'
import { createTask } from '../src/main/db/tasks.ts'
import { buildProjectToolsContext } from '../src/main/toolServers/project/context.ts'
import { runHistorySummary } from '../src/main/toolServers/project/history.ts'
import { callTool } from '../src/main/toolServers/project/tools.ts'
import { buildProgram } from '../tests/support/program.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const ROUNDS = 9

/** What the project tools cost an agent, and the core before it starts one. */
export async function rows(): Promise<readonly BenchRow[]> {
  const folder = makeFolder()
  initDb(makeFolder())
  const project = createProject('Bench', folder)
  const task = createTask({ projectId: project.id, title: 'Long', description: '' })
  // Ten runs with 1500 pairs of events make 30,000 inserts, which one transaction keeps quick.
  transaction(() => {
    for (let run = 0; run < 10; run += 1) addLongRun(task.id)
  })
  // 32 characters a line times 32,768 lines are 1,048,576 bytes.
  writeFileSync(join(folder, 'large.txt'), 'A line of an ordinary text file\n'.repeat(32_768))
  const context = await buildProjectToolsContext(project, { cwd: folder, currentRepo: null, task })
  const script = buildProgram('src/main/toolServers/project/serverMain.ts')
  const server = (): void => {
    // `spawnSync` closes the input after this one request and returns when the process has ended,
    // so the figure covers the whole life of the server.
    spawnSync(process.execPath, [script], { input: '{"id":1,"method":"tools/list"}\n' })
  }
  const found = [
    ['Project tools server, one answer from start to end', await median(server)],
    [
      'The same for an empty Node process',
      await median(() => {
        spawnSync(process.execPath, ['-e', '0'])
      }),
    ],
    [
      'A file of 1 MiB, page by page',
      await median(async () => {
        let cursor: string | undefined
        do {
          const page = await callTool('read_file', { path: 'large.txt', limit: 5000, cursor }, context)
          // A reply without structured content, or without a next page, leaves the cursor
          // undefined and ends the loop.
          cursor = 'structuredContent' in page ? page.structuredContent.next?.cursor : undefined
        } while (cursor !== undefined)
      }),
    ],
    [
      'The history of ten runs with 3,000 events each',
      await median(() => {
        runHistorySummary(task.id)
      }),
    ],
  ] as const
  // Comes after the measurements, for the history is read from this database.
  getDb().close()
  return found.map(([name, value]) => ({ name, value, unit: 'ms' }))
}

function addLongRun(taskId: string): void {
  const { id } = createRun({ taskId, role: 'worker', provider: 'claude', model: 'm' })
  for (let event = 0; event < 1500; event += 1) {
    addRunEvent(id, taskId, { type: 'tool', name: 'Read', input: 'src/main.c' })
    addRunEvent(id, taskId, { type: 'tool_result', output: 'x'.repeat(2000), isError: false })
  }
  updateRun(id, { status: 'succeeded' })
}

async function median(work: () => void | Promise<void>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now()
    // Awaiting also serves the synchronous cases, for which it adds next to nothing.
    await work()
    times.push(performance.now() - start)
  }
  // Index 4 of nine. The number of rounds must stay odd, or the index would be a fraction and find
  // nothing.
  return times.sort((a, b) => a - b)[(ROUNDS - 1) / 2]!
}
