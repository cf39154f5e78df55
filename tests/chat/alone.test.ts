/*
 * Checks what the chat does without being asked: scheduled turns, reactions to failed tasks,
 * follow-ups and notices. A test puts a schedule or a task into the database, moves the faked
 * clock and calls `look`, which starts what is due and waits until the replies have ended. `turns`
 * then lists the prompts that nobody typed, and `act` plays an agent calling a tool in a turn of a
 * given origin. Database, notices and the listener for task changes are shared by all tests, so
 * each works in a project of its own.
 */
import { spawnSync } from 'node:child_process'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AssistantToolName } from '../../src/shared/assistantTools.ts'
import type { ChatMessage, ChatSource, Project, ProjectSettingsData } from '../../src/shared/types.ts'
import { createAssistantToolActions } from '../../src/main/chat/actions/actions.ts'
import { notifyChatResult, setChatViewState, startChatNotifications } from '../../src/main/chat/notifications.ts'
import { recoverScheduledTurns } from '../../src/main/chat/schedules/scheduledTurns.ts'
import { runDueTurns, startChatScheduler } from '../../src/main/chat/schedules/scheduler.ts'
import { startTaskTransitions } from '../../src/main/chat/taskTransitions.ts'
import { chatsEnded } from '../../src/main/chat/turns/service.ts'
import { getChatMessage, recoverStaleChatTurns } from '../../src/main/db/chatMessages.ts'
import { createChatSchedule, getChatSchedule } from '../../src/main/db/chatSchedules.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { getDb } from '../../src/main/db/open.ts'
import { createTask, updateTask } from '../../src/main/db/tasks.ts'
import { subscribe } from '../../src/main/events.ts'
import { chat } from '../../src/main/services/chat.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { joinChannels } from '../../src/platform/channels.ts'
import { replyTo } from '../support/chat.ts'
import { startCore } from '../support/core.ts'
import { makeProgram } from '../support/program.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const HOUR = 3_600_000

const core = startCore()
/**
 * Can be replaced, because one test stops the listener and starts it anew.
 */
let stopTransitions = startTaskTransitions()
// Just the date is faked. Real timers keep running, so agents and promises still make progress
// while the clock stands still until a test moves it.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})
afterAll(async () => {
  stopTransitions()
  await core.close()
})

/**
 * Collects project ids from a reached budget and reasons from a missing agent in one list.
 */
const notices: string[] = []
const look = async (): Promise<void> => {
  await runDueTurns({
    budgetReached: (projectId) => notices.push(projectId),
    agentUnavailable: (_id, reason) => notices.push(reason),
  })
  // Starting a turn doesn't wait for its reply, so without this a test would go on while the agent
  // is still at work.
  await chatsEnded()
}

/** The turns of a project that nobody has typed, with what they were told. */
function turns({ id }: Project): readonly string[] {
  // `pluck` gives the bare text of each row instead of an object.
  return getDb()
    .prepare("SELECT content FROM chat_messages WHERE project_id = ? AND role = 'user' AND source != 'user'")
    .pluck()
    .all(id) as string[]
}

function schedule({ id }: Project, spec: Parameters<typeof createChatSchedule>[0]['spec'], dueSince: number) {
  // `dueSince` counts milliseconds into the past: `HOUR` means due an hour ago, and a negative
  // value lies in the future.
  return createChatSchedule({ projectId: id, title: 'Look', prompt: 'Look', spec, nextRunAt: Date.now() - dueSince })
}

const newProject = (settings: Partial<ProjectSettingsData> = {}, folder = makeFolder()): Project =>
  core.project(folder, { chatMode: 'agent', ...settings })

test('a schedule that is due runs once, also when the core is killed in the moment that it starts', async () => {
  const project = newProject()
  const { id } = schedule(project, { kind: 'interval', everyMinutes: 60 }, HOUR)
  // A second process opens the same database and kills itself at the first change of a schedule,
  // so nothing after that moment can be tidied up. If no such change comes, it ends with code 1
  // and the check of the signal fails.
  const program = await makeProgram(`
    import { initDb } from './src/main/db/open.ts'
    import { subscribe } from './src/main/events.ts'
    import { runDueTurns, startChatScheduler } from './src/main/chat/schedules/scheduler.ts'
    initDb(process.argv[2])
    subscribe(({ type }) => type === 'chatScheduleChanged' && process.kill(process.pid, 'SIGKILL'))
    runDueTurns({}).then(() => process.exit(1))`)
  const killed = spawnSync(process.execPath, [program.path, process.env['KIVO_USER_DATA']!], { env: program.env })
  expect([killed.signal, String(killed.stderr)]).toEqual(['SIGKILL', ''])
  // These two do the work of the next start on what the killed process has left behind.
  recoverStaleChatTurns()
  recoverScheduledTurns()
  expect(getChatSchedule(id)).toMatchObject({ lastStatus: 'interrupted', nextRunAt: expect.any(Number) as number })
  await look()
  // The one turn is the one that the killed process recorded. The `look` before it adds none,
  // since the schedule has already moved on.
  expect(turns(project)).toEqual(['Look'])
  // Two hours take the clock past the next hourly run, so the schedule is still alive after the
  // interruption.
  vi.advanceTimersByTime(2 * HOUR)
  await look()
  expect(turns(project)).toEqual(['Look', 'Look'])
})

test('what is due beside a lively chat takes the next free moment', async () => {
  // Intervals are faked as well and the clock isn't advanced, so the waiting turns can't be
  // started by an interval. They have to come from the end of the chat before them.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
  const project = newProject({ chatMode: 'consult' })
  const first = await chat.send(project.id, 'Mine')
  for (const prompt of ['One', 'Two']) {
    const spec = { kind: 'once', at: Date.now() } as const
    createChatSchedule({ projectId: project.id, title: prompt, prompt, spec, nextRunAt: Date.now() })
  }
  const stop = startChatScheduler({ budgetReached: vi.fn(), agentUnavailable: vi.fn() })
  // Both schedules are due, but the user's own turn is still being answered.
  expect(turns(project)).toEqual([])
  await replyTo(first)
  await new Promise<void>((resolve) => {
    const unsubscribe = subscribe(({ type }) => {
      // Changes of the chat are also reported for other reasons, so it waits until the second
      // prompt is there.
      if (type !== 'chatChanged' || turns(project).length < 2) return
      unsubscribe()
      resolve()
    })
  })
  expect(turns(project)).toEqual(['One', 'Two'])
  stop()
  await chatsEnded()
})

test('what is more than a day late is left out', async () => {
  const project = newProject()
  // Four days ahead is the same weekday as three days ago: on a Wednesday, 3, this gives 0, a
  // Sunday. The missed run below thus fell on a permitted day, and the next one isn't today.
  const weekdays = [(new Date().getDay() + 4) % 7]
  const daily = schedule(project, { kind: 'daily', time: '08:00', weekdays }, 3 * 24 * HOUR)
  // 25 hours is just over the limit of a day. A single run has no next time and is finished, while
  // the daily one stays active and moves on.
  const once = schedule(project, { kind: 'once', at: 1 }, 25 * HOUR)
  await look()
  expect(turns(project)).toEqual([])
  expect(getChatSchedule(once.id)).toMatchObject({ status: 'finished', lastStatus: 'interrupted', nextRunAt: null })
  const { status, lastStatus, nextRunAt } = getChatSchedule(daily.id)!
  expect({ status, lastStatus }).toEqual({ status: 'active', lastStatus: 'interrupted' })
  expect(nextRunAt).toBeGreaterThan(Date.now())
})

test('of the runs that were missed over a weekend the latest is made up for, once', async () => {
  const project = newProject()
  // Months count from 0, so this is Monday, 12 January 2026, at 9:05. The runs of Saturday, Sunday
  // and Monday at nine are missed, and Monday's is five minutes old.
  vi.setSystemTime(new Date(2026, 0, 12, 9, 5))
  const due = Date.now() - new Date(2026, 0, 10, 9).getTime()
  const { id } = schedule(project, { kind: 'daily', time: '09:00' }, due)
  // Due at the same moment on Saturday but repeated every five days, so its latest missed run is
  // two days old and is left out. That is why one prompt is expected and not two.
  schedule(project, { kind: 'interval', everyMinutes: 5 * 24 * 60 }, due)
  await look()
  await look()
  expect(turns(project)).toEqual(['Look'])
  // The next run is Tuesday at nine, counted from the daily time and not from the moment of the
  // late run.
  expect(getChatSchedule(id)?.nextRunAt).toBe(new Date(2026, 0, 13, 9).getTime())
})

test('a daily run keeps to the local time when the computer comes to another time zone', async () => {
  const project = newProject()
  vi.setSystemTime('2026-01-15T07:00Z')
  vi.stubEnv('TZ', 'Europe/Berlin')
  // It is 8:00 in Berlin, so nine o'clock is an hour ahead, at 08:00 UTC.
  const { id } = schedule(project, { kind: 'daily', time: '09:00' }, -HOUR)
  vi.stubEnv('TZ', 'America/New_York')
  // The stored moment passed an hour ago, but in New York it is 4:00 in the morning. Nothing runs,
  // and the next run moves to 9:00 there, which is 14:00 UTC.
  vi.setSystemTime('2026-01-15T09:00Z')
  await look()
  expect([turns(project), getChatSchedule(id)?.nextRunAt]).toEqual([[], Date.parse('2026-01-15T14:00Z')])
  vi.setSystemTime('2026-01-15T14:00Z')
  await look()
  expect(turns(project)).toHaveLength(1)
})

test('a daily run that was put to another time comes then', async () => {
  const project = newProject()
  await look()
  // The stored moment is a minute ago and need not agree with 09:00. One turn is expected all the
  // same.
  schedule(project, { kind: 'daily', time: '09:00' }, 60_000)
  await look()
  expect(turns(project)).toHaveLength(1)
})

test('after fifty turns of a day the next one waits, and the user hears of it once', async () => {
  const project = newProject()
  const agent = project.settings.agents.orchestrator
  // Written straight into the database, with a trigger key of its own for each turn, to fill the
  // day without running an agent fifty times.
  for (let count = 0; count < 50; count += 1) {
    recordChatTurn(project.id, 'Look', agent, { source: 'schedule', triggerKey: `turn ${count}` })
  }
  schedule(project, { kind: 'interval', everyMinutes: 15 }, 0)
  // Emptied because earlier tests write to the same list.
  notices.length = 0
  await look()
  await look()
  // The schedule is due at both looks, but no turn is added and a single notice is given.
  expect([turns(project).length, notices]).toEqual([50, [project.id]])
  // A day later the fifty turns no longer count, and the schedule that was held back gets its
  // turn.
  vi.advanceTimersByTime(24 * HOUR)
  await look()
  expect(turns(project)).toHaveLength(51)
})

/** Calls a tool as an agent of a turn that has started in this way. */
async function act(project: Project, source: ChatSource, tool: AssistantToolName, input: object): Promise<object> {
  // The random key keeps turns of the same origin apart.
  const origin = { source, mode: 'agent', triggerKey: String(Math.random()) } as const
  const [, { id }] = recordChatTurn(project.id, 'Go', project.settings.agents.orchestrator, origin)
  // A new turn and new counters for each call, so limits per turn don't carry over. Whatever is
  // refused below is refused for the task's history.
  const session = {
    projectId: project.id,
    messageId: id,
    mode: 'agent',
    depth: 0,
    counters: new Map(),
    authorize: () => undefined,
  } as const
  return createAssistantToolActions({ notify: () => true, attachments: [], warn: () => undefined })(
    session,
    tool,
    input,
  )
}

test('the chat looks into a failure once, and mends it once without the user', async () => {
  core.agents.play({ rules: [{ end: 'fail', message: 'The press is jammed' }] })
  const project = newProject({}, makeRepo().path)
  const card = { title: 'Print', description: '', start: true }
  const { taskId } = (await act(project, 'user', 'create_task', card)) as { taskId: string }
  const restart = async (source: ChatSource): Promise<void> => {
    await act(project, source, 'start_task', { taskId })
    expect((await core.settled(taskId)).runState).toBe('failed')
  }
  expect((await core.settled(taskId)).runState).toBe('failed')
  // The failure is fresh, so nothing is said yet. After a minute on the clock it leads to one
  // turn.
  await look()
  expect(turns(project)).toEqual([])
  vi.advanceTimersByTime(60_000)
  await look()
  expect(turns(project)).toEqual([expect.stringMatching(`^Task ${taskId} failed unexpectedly.`)])

  // The one restart that the chat may make by itself. It fails again.
  await restart('watch')
  // Starting the listener anew stands for a restart of the application, after which the second
  // failure must still not lead to another turn.
  stopTransitions()
  stopTransitions = startTaskTransitions()
  vi.advanceTimersByTime(60_000)
  await look()
  // `act` records its own prompt "Go" with an origin other than the user, so that is taken out
  // before counting. The first failure's prompt remains.
  expect(turns(project).filter((text) => text !== 'Go')).toHaveLength(1)
  // A different origin doesn't help: the restart by `watch` has used up what is allowed without
  // the user. The user can still start the task, as the next line shows.
  await expect(restart('follow_up')).rejects.toMatchObject({ code: 'limit' })
  await restart('user')
})

test('a follow-up comes after the task has settled, also when it never got as far as a run', async () => {
  // Replaces the failing rules of the test before, which would otherwise still hold.
  core.agents.play({})
  const prompt = { followUp: true, followUpPrompt: 'How did it go?' }
  const start = { title: 'Write', description: '', start: true, ...prompt }
  const project = newProject({}, makeRepo().path)
  const made = (await act(project, 'user', 'create_task', start)) as { taskId: string; followUpScheduleId: string }
  // It has no time yet, because it waits for the task and not for the clock.
  expect(getChatSchedule(made.followUpScheduleId)).toMatchObject({ status: 'active', nextRunAt: null })
  await core.settled(made.taskId)
  await look()
  expect(turns(project)).toEqual(['How did it go?'])

  const { id: lost } = createTask({ projectId: project.id, title: 'Lost', description: '' })
  // No such repository exists, so the task fails while it is being prepared. The empty timeline
  // below shows that no run was recorded.
  updateTask(lost, { repo: 'nowhere' })
  await act(project, 'user', 'start_task', { taskId: lost, ...prompt })
  expect(await core.settled(lost)).toMatchObject({ runState: 'failed' })
  expect(core.timeline(lost)).toEqual([])
  await look()
  expect(turns(project)).toHaveLength(2)

  // The faked clock stands still by itself, so without this step the third start would bear the
  // same time as the second.
  vi.advanceTimersByTime(1)
  const again = (await act(project, 'user', 'start_task', { taskId: lost, ...prompt })) as typeof made
  // With its task gone the follow-up has nothing left to ask about: it ends without having run.
  await tasks.remove(lost)
  expect(getChatSchedule(again.followUpScheduleId)).toMatchObject({ status: 'finished', lastRunAt: null })
})

test('a reply that nobody waits for is told once, unless the user is looking at it', () => {
  const shown: unknown[] = []
  const leave = joinChannels({ deliver: ([, , notice]) => shown.push((notice as { body: string }).body) })
  const stop = startChatNotifications(() => Promise.resolve())
  // Drops whatever starting the notifications may have shown.
  shown.length = 0
  const project = newProject()
  const reply = (source: ChatSource): ChatMessage => {
    const origin = { source, triggerKey: String(shown.length + Math.random()) }
    const [, { id }] = recordChatTurn(project.id, 'Go', project.settings.agents.orchestrator, origin)
    // Only this copy is marked as completed. The stored message stays as it was recorded.
    return { ...getChatMessage(id)!, status: 'completed', content: `To ${source}` }
  }
  const [mine, seen, unseen] = [reply('user'), reply('schedule'), reply('follow_up')]
  setChatViewState(project.id, seen.conversationId)
  // Reported while the user is looking at its conversation, so it isn't shown. It counts as told
  // from then on, and reporting it again below with no view open shows nothing either.
  notifyChatResult(seen)
  setChatViewState(null)
  // Of these four just one is shown: `mine` answers the user's own message, `seen` was told
  // before, and the second `unseen` repeats the first.
  for (const message of [mine, seen, unseen, unseen]) notifyChatResult(message)
  expect(shown).toEqual(['To follow_up'])
  expect(() => setChatViewState(' ')).toThrow('Invalid chat view state')
  stop()
  leave()
})
