/*
 * Compares the processor time that one run event costs the core with nobody listening and with ten
 * paired phones following. Both cases go through the same measuring function and differ in the
 * check that tells when the events have arrived. The phones live in a forked program, which first
 * reports the relay's address and then answers one message at a time.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { initDb } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { addRunEvent, createRun } from '../src/main/db/runs.ts'
import { createTask } from '../src/main/db/tasks.ts'
import { currentSeq } from '../src/main/events.ts'
import { startRemoteAccess } from '../tests/support/remoteAccess.ts'
import { buildRelayProgram } from '../tests/support/relay/build.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const PHONES = 10
const EVENTS = 1000

const event = { type: 'tool_result', output: 'line of output\n'.repeat(30), isError: false } as const

/** Phones that follow an agent at work. */
export async function rows(): Promise<readonly BenchRow[]> {
  const folder = makeFolder()
  initDb(folder)
  const task = createTask({ projectId: createProject('Bench', folder).id, title: 'Task', description: '' })
  const run = createRun({ taskId: task.id, role: 'worker', provider: 'claude', model: 'm' })
  /** Microseconds of the processor for one event. */
  const measure = async (hasArrived: () => Promise<boolean>): Promise<number> => {
    // Counts this process alone, in microseconds, so the forked phones stay out of the figure:
    // 150,000 µs over 1000 events make 150.
    const before = process.cpuUsage()
    for (let i = 0; i < EVENTS; i++) {
      addRunEvent(run.id, task.id, event)
      // An agent leaves the core time between two events.
      if (i % 10 === 0) await delay(1)
    }
    // The wait lies inside the measured span, so work still going on after the last event counts
    // too.
    while (!(await hasArrived())) await delay(20)
    const { user, system } = process.cpuUsage(before)
    return (user + system) / EVENTS
  }
  // A pass whose result is dropped, so that first-time costs do not fall into the next one.
  await measure(async () => true)
  const alone = await measure(async () => true)

  // In a process of their own, as in life: what is measured is the core's work alone.
  const phones = fork(await buildRelayProgram('followersProgram'))
  const [relayUrl] = (await once(phones, 'message')) as [string]
  const access = await startRemoteAccess(relayUrl, folder)
  for (let i = 0; i < PHONES; i++) {
    // The answer is awaited before the next pairing starts, so phones join one by one.
    phones.send((await access.startPairing()).qrDataUrl)
    await once(phones, 'message')
  }
  const followed = (): Promise<number> =>
    measure(async () => {
      phones.send('how far')
      // `once` yields the list of arguments, hence the `[0]`.
      return Number((await once(phones, 'message'))[0]) >= currentSeq()
    })
  await followed()
  const cost = await followed()
  access.stop()
  phones.kill()
  return [
    {
      name: `processor time of a run event that ${PHONES} phones follow`,
      value: cost,
      unit: 'µs',
      beside: `without phones ${Math.round(alone)}`,
    },
  ]
}
