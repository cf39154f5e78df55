import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { startBrowser } from '../src/platform/browser.ts'
import { standInAgents } from '../tests/support/agents/standIns.ts'
import { launch, startApp, type App } from '../tests/support/app.ts'
import { startKeychain } from '../tests/support/keychain.ts'
import { TestRelay } from '../tests/support/relay/relay.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const STARTS = 5
/** Longer than any start takes. */
const PAINTED_MS = 5000
/**
 * Has to divide TASKS_A_DAY: ten rounds of ten make exactly 100 tasks.
 */
const TASKS_AT_ONCE = 10
/**
 * Only the first five rounds count for the answer times. An odd number leaves one true middle,
 * index 2 of 0 to 4.
 */
const BUSY_ROUNDS = 5
const TASKS_A_DAY = 100
/**
 * Each text is followed by a sleep of 5, so the sleeps of one task add up to 1,500.
 */
const EVENTS_PER_TASK = 300

/** The whole application as its user has it: from the start, over ten agents at work, to the end of a long day. */
export async function rows(): Promise<readonly BenchRow[]> {
  return [...(await coldStart()), ...(await workingDay())]
}

async function coldStart(): Promise<readonly BenchRow[]> {
  // The first start makes the build.
  await (await startApp()).quit()
  // The quickest of several, for the machine has other work too.
  let [first, daily, bare] = [Infinity, Infinity, Infinity]
  // The three kinds take turns within a round, so a busy spell of the machine does not fall on one
  // kind alone.
  for (let start = 0; start < STARTS; start += 1) {
    const home = makeFolder()
    // This start has to come before the next line: it fills the folder that the later start then
    // finds in use.
    first = Math.min(first, await timeToWindow(home))
    daily = Math.min(daily, await timeToWindow(home))
    bare = Math.min(bare, await timeToEmptyWindow())
  }
  const beside = `${Math.round(bare)} ms for an empty window that a Node program opens`
  return [
    { name: 'first start on a new folder until the window can be used', value: first, unit: 'ms', beside },
    { name: 'first start beside an empty window', value: first / bare, unit: 'times', limit: 1.5 },
    { name: 'each later start', value: daily, unit: 'ms' },
  ]
}

async function timeToWindow(home: string): Promise<number> {
  // Wall clock, because the end is told by another process. Its timeOrigin counts epoch
  // milliseconds too, while performance.now() counts from each process's own beginning.
  const start = Date.now()
  const app = launch(home, { env: { KIVO_DEBUG_PORT: '0' } })
  const time = (await lastPaint(join(home, 'data/browser'), 'largest-contentful-paint')) - start
  // The kill only asks for the end. Waiting for the exit keeps this run from overlapping with the
  // next start on the same folder.
  app.kill()
  await once(app, 'exit')
  return time
}

async function timeToEmptyWindow(): Promise<number> {
  const profile = join(makeFolder(), 'browser')
  const start = Date.now()
  // Blocks until a Node process that does nothing has ended, so the bare figure holds one start of
  // Node besides that of the browser.
  execFileSync(process.execPath, ['--eval', ''])
  const options = { profile, size: { width: 1480, height: 940 }, background: '#15151c', headless: true, debugPort: '0' }
  const browser = startBrowser(options, () => undefined)
  const time = (await lastPaint(profile, 'paint')) - start
  await browser.close()
  return time
}

/** When the window was painted. The browser remembers it, and is asked much later: a debugger would slow it down. */
async function lastPaint(profile: string, type: 'paint' | 'largest-contentful-paint'): Promise<number> {
  // Nothing below polls: when this wait is over, the port file must exist and the paint must have
  // happened.
  await delay(PAINTED_MS)
  // With port 0 the browser picks a free one and writes it as the first line of this file.
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const time = await browser
    .contexts()[0]!
    .pages()[0]!
    .evaluate(
      (type) =>
        new Promise<number>((resolve) => {
          // Takes the last entry, since a larger paint can follow an earlier candidate. timeOrigin
          // plus startTime turns it into epoch time, which the callers can subtract their start
          // from.
          const observer = new PerformanceObserver((list) =>
            resolve(performance.timeOrigin + list.getEntries().at(-1)!.startTime),
          )
          // Without buffered, the observer would hear nothing of paints that came before it.
          observer.observe({ type, buffered: true })
        }),
      type,
    )
  // Ends the connection only; the callers end the browser or the application themselves.
  await browser.close()
  return time
}

async function workingDay(): Promise<readonly BenchRow[]> {
  const agents = standInAgents(makeFolder(), {
    rules: [
      {
        when: { role: 'worker' },
        do: [
          ...Array.from({ length: EVENTS_PER_TASK }, (_, at) => [{ say: `Step ${at}` }, { sleep: 5 }]).flat(),
          { run: 'date +%N > "$$.txt"' },
        ],
      },
    ],
  })
  const relay = await TestRelay.start()
  // Elsewhere it would be the user's own.
  const keychain = process.platform === 'linux' ? { DBUS_SESSION_BUS_ADDRESS: await startKeychain() } : undefined
  const env = { ...agents.env, ...keychain, KIVO_RELAY_URL: relay.url }
  const app = await startApp({ path: agents.path, env })
  try {
    app.answerDialog(makeRepo().path)
    await app.page.getByRole('button', { name: 'Add project folder' }).last().click()
    await app.page.getByRole('tab', { name: 'Tasks' }).waitFor()
    await switchAllOn(app, keychain !== undefined)
    // Time for what was just switched on to settle before the memory is read.
    await delay(3000)
    const idle = memory(app)
    // No tasks: these times are what the busy ones are compared with.
    const quiet = await answerTimes(app, 0)
    const busy: number[] = []
    // All ten rounds run, though only the first ones are kept as times. The others make up the day
    // for the last memory figure.
    for (let done = 0; done < TASKS_A_DAY; done += TASKS_AT_ONCE) {
      const times = await answerTimes(app, TASKS_AT_ONCE)
      if (busy.length < BUSY_ROUNDS) busy.push(near99(times))
    }
    const remote = keychain ? ' and remote access' : ''
    return [
      {
        name: `requests of the window while ${TASKS_AT_ONCE} tasks start and run, 99 % of them`,
        value: busy.toSorted((a, b) => a - b)[Math.floor(BUSY_ROUNDS / 2)]!,
        unit: 'ms',
        limit: 50,
        beside: `${near99(quiet).toFixed(1)} ms beside none`,
      },
      { name: `memory of the idle core with chat, schedules${remote}`, value: idle, unit: 'MB', limit: 150 },
      { name: `the same after ${TASKS_A_DAY} tasks`, value: memory(app), unit: 'MB' },
    ]
  } finally {
    // The application goes first, while the relay it talks to is still there.
    await app.quit()
    relay.close()
  }
}

/** A chat in Agent mode that has answered once, a schedule, and a line to the relay. */
async function switchAllOn(app: App, withRemoteAccess: boolean): Promise<void> {
  await app.kivo(async ({ chat, projects, remoteAccess }, remote) => {
    const { id, settings } = (await projects.list())[0]!
    // The mode is set before the message is sent, so that the message is answered in it.
    await projects.update(id, { settings: { ...settings, chatMode: 'agent' } })
    await chat.send(id, 'What does this project do?', [])
    await chat.createSchedule({
      projectId: id,
      title: 'Every day',
      prompt: 'Look around',
      mode: 'agent',
      spec: { kind: 'daily', time: '03:00' },
    })
    if (!remote) return
    await remoteAccess.setSettings({ ...(await remoteAccess.getSettings()), enabled: true })
    // Returns only once the line to the relay stands, so the memory read later includes it.
    while ((await remoteAccess.getStatus()).state !== 'connected')
      await new Promise((resolve) => setTimeout(resolve, 50))
  }, withRemoteAccess)
}

/** Starts tasks and asks for the board again and again, from the first start until they have ended. */
function answerTimes(app: App, tasks: number): Promise<readonly number[]> {
  return app.kivo(async (kivo, count) => {
    const projectId = (await kivo.projects.list())[0]!.id
    const startAll = async (): Promise<void> => {
      for (let task = 0; task < count; task += 1) {
        const { id } = await kivo.tasks.create({ projectId, title: `Task ${task}`, description: '' })
        await kivo.tasks.start(id)
      }
    }
    // Covers the time before the first task is listed as running; without it the loop could end
    // too early.
    let starting = true
    const started = startAll().finally(() => (starting = false))
    const times: number[] = []
    // Goes on until the starts are through, the latest answer shows no running task and there are
    // 200 times. Without tasks it is the 200 that decides.
    for (let running = true; starting || running || times.length < 200;) {
      const asked = performance.now()
      const found = await kivo.tasks.list(projectId)
      times.push(performance.now() - asked)
      running = found.some(({ runState }) => runState === 'running')
      await new Promise((resolve) => setTimeout(resolve, 10))
    }
    // The finally above clears the flag but passes an error on, so a start that failed throws
    // here.
    await started
    return times
  }, tasks)
}

function memory({ process: { pid } }: App): number {
  // ps tells the resident size in units of 1,024 bytes: 204,800 becomes 200 MB. It covers this one
  // process, not its children.
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024
}

function near99(times: readonly number[]): number {
  // Of 200 times this is index 198, the second longest.
  return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.99)]!
}
