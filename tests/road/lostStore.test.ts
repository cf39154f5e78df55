import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { approve, requestApproval } from '../../src/main/chat/approvals/approvals.ts'
import { settleScheduledTurn } from '../../src/main/chat/schedules/scheduledTurns.ts'
import { runDueTurns } from '../../src/main/chat/schedules/scheduler.ts'
import { configureChatRuntime } from '../../src/main/chat/turns/runtime.ts'
import { cancelChat } from '../../src/main/chat/turns/service.ts'
import { getChatApproval } from '../../src/main/db/chatApprovals.ts'
import { getChatMessage } from '../../src/main/db/chatMessages.ts'
import { createChatSchedule, getChatSchedule } from '../../src/main/db/chatSchedules.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { getDb } from '../../src/main/db/open.ts'
import { listRuns } from '../../src/main/db/runs.ts'
import { createTask, getTask } from '../../src/main/db/tasks.ts'
import { isRunning } from '../../src/main/orchestration/control.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()

const TABLES = ['tasks', 'runs', 'chat_messages', 'chat_approvals', 'chat_schedules']

/** Lets every change of a task, a run or the chat need more room than there is. Gives what makes room again. */
function fillDisk(): () => void {
  const db = getDb()
  const needRoom = TABLES.map(
    (table) =>
      `CREATE TRIGGER full_${table} BEFORE UPDATE ON ${table} BEGIN INSERT INTO ballast VALUES (zeroblob(1000000)); END;`,
  )
  db.exec(`CREATE TABLE ballast (data); ${needRoom.join('')}`)
  const size = Number(db.pragma('page_count', { simple: true }))
  db.pragma(`max_page_count = ${size}`)
  return () => {
    db.pragma(`max_page_count = ${size * 1000}`)
    db.exec(`${TABLES.map((table) => `DROP TRIGGER full_${table};`).join('')} DROP TABLE ballast`)
  }
}

test('agents can be stopped while the disk is full, and their cards say how they ended once it is not', async () => {
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ hang: true }] }] })
  const start = async (title: string): Promise<{ readonly id: string; readonly pid: number }> => {
    const { path } = makeRepo()
    const { id } = createTask({ projectId: core.project(path).id, title, description: '' })
    await tasks.start(id)
    const hung = (): number | undefined => {
      const worker = core.played(path).find(({ role }) => role === 'worker')?.pid
      return core.agents.journal().find(({ event, pid }) => event === 'hang' && pid === worker)?.pid
    }
    return { id, pid: (await vi.waitUntil(hung, PATIENCE))! }
  }
  const [stopped, killed] = [await start('Stopped'), await start('Killed')]
  const makeRoom = fillDisk()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  await tasks.cancel(stopped.id)
  process.kill(killed.pid)
  for (const { id } of [stopped, killed]) {
    await core.settled(id)
    expect(getTask(id).runState).toBe('running')
  }

  makeRoom()
  expect(await core.when(stopped.id, ({ runState }) => runState !== 'running')).toMatchObject({ statusText: 'Stopped' })
  expect(await core.when(killed.id, ({ runState }) => runState !== 'running')).toMatchObject({
    runState: 'failed',
    statusText: 'The disk is full. Free some space and try again.',
  })
  const ends = [stopped, killed].map(({ id }) => listRuns(id).at(-1)?.status)
  expect(ends).toEqual(['cancelled', 'failed'])
})

test('what ends in the chat while the disk is full is told once it is not', async () => {
  const goOn = join(makeFolder(), 'go-on')
  const wait = `until [ -e '${goOn}' ]; do sleep 0.05; done; echo done`
  core.agents.play({ rules: [{ when: { role: 'chat' }, do: [{ run: wait }], reply: { reply: 'Here.', tasks: [] } }] })
  configureChatRuntime({ settled: settleScheduledTurn })
  const { id: projectId } = core.project(makeRepo().path)
  const spec = { kind: 'interval', everyMinutes: 60 } as const
  const schedule = createChatSchedule({ projectId, title: 'Look', prompt: 'Look', spec, nextRunAt: Date.now() })
  await runDueTurns({ budgetReached: vi.fn(), agentUnavailable: vi.fn() })
  const { lastMessageId } = getChatSchedule(schedule.id)!

  const other = core.project(makeRepo().path, { repos: ['.'], deployCommands: { '.': wait } })
  const [, asking] = recordChatTurn(other.id, 'Go', other.settings.agents.orchestrator)
  const action = { kind: 'repo_deploy', repo: '.' } as const
  const { id } = await requestApproval(other.id, asking.id, { title: 'Wait', reason: 'You asked for it.', action })
  approve(id)
  await vi.waitUntil(() => getChatApproval(id)?.status === 'running', PATIENCE)
  await vi.waitUntil(() => getChatMessage(lastMessageId!)!.activity.length > 0, PATIENCE)

  const makeRoom = fillDisk()
  vi.spyOn(console, 'error').mockReturnValue()
  const told = vi.spyOn(console, 'warn').mockReturnValue()
  writeFileSync(goOn, '')
  await vi.waitUntil(() => told.mock.calls.length >= 2, PATIENCE)
  cancelChat(projectId)
  makeRoom()
  await vi.waitUntil(() => getChatSchedule(schedule.id)?.lastStatus === 'completed', PATIENCE)
  expect(getChatMessage(lastMessageId!)).toMatchObject({ status: 'completed', content: 'Here.' })
  await vi.waitUntil(() => getChatApproval(id)?.status === 'succeeded', PATIENCE)
})

test('a task that has filled the disk can be discarded, which makes room', async () => {
  core.agents.play({})
  const { id, worktreePath } = await core.run(makeRepo().path, 'Large')
  const makeRoom = fillDisk()
  const discarded = tasks.discard(id)
  await Promise.race([discarded, vi.waitUntil(() => !existsSync(worktreePath!), { ...PATIENCE, interval: 1 })])
  makeRoom()
  await discarded
  expect(getTask(id)).toMatchObject({ statusText: 'Changes discarded', worktreePath: null, branch: null })
})

test('a task whose end cannot be stored still ends, and nothing else with it', async () => {
  core.agents.play({})
  const { id } = createTask({ projectId: core.project(makeRepo().path).id, title: 'Lost', description: '' })
  const told = vi.spyOn(console, 'error').mockReturnValue()
  await tasks.start(id)
  getDb().close()
  // An error that nobody catches would fail the test.
  await vi.waitUntil(() => !isRunning(id), PATIENCE)
  expect(told).toHaveBeenCalledWith('A task could not be settled', expect.any(Error))
})
