import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)

async function startTask(): Promise<string> {
  const { id } = createTask({ projectId: core.project(makeRepo().path).id, title: 'Wait', description: 'Do it.' })
  await tasks.start(id)
  return id
}

test('a card says what its agent waits for, until the agent goes on', async () => {
  const retry = { type: 'system', subtype: 'api_retry', attempt: 3, max_retries: 10, error: 'overloaded' }
  const seen = [0, 1].map((look) => join(makeFolder(), `seen${look}`)) as [string, string]
  const steps = [{ raw: `${JSON.stringify(retry)}\n` }, { until: seen[0] }, { say: 'On' }, { until: seen[1] }]
  core.agents.play({ rules: [{ when: { role: 'orchestrator' }, do: steps }] })
  const id = await startTask()
  const told: (string | null)[] = []
  const ends = ['Trying again (3 of 10): the server is overloaded', 'is planning…']
  for (const [look, end] of ends.entries()) {
    told.push((await core.when(id, ({ statusText }) => statusText?.endsWith(end) ?? false)).statusText)
    writeFileSync(seen[look]!, '')
  }
  expect(told).toEqual([
    'Orchestrator · Opus 5.5 · Trying again (3 of 10): the server is overloaded',
    'Orchestrator · Opus 5.5 is planning…',
  ])
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
})

test('a card shows what a tool says that waits for a login', async () => {
  const login = 'Please visit https://login.example and enter the code 4711'
  const folder = makeFolder({ claude: `#!/bin/sh\necho "${login}" >&2\nexec sleep 600\n` })
  chmodSync(`${folder}/claude`, 0o755)
  const { PATH } = process.env
  process.env['PATH'] = `${folder}:${PATH}`
  const id = await startTask()
  const { statusText } = await core.when(id, (task) => task.statusText?.includes('4711') ?? false)
  process.env['PATH'] = PATH
  expect(statusText).toBe(`Orchestrator · Opus 5.5 · ${login}`)
  await tasks.cancel(id)
  await core.settled(id)
})
