import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { getDb, initDb } from '../src/main/db/open.ts'
import { openRouterClient } from '../src/main/openrouter/client.ts'
import { systemMessage, userMessage } from '../src/main/openrouter/messages.ts'
import { persistSession } from '../src/main/openrouter/sessions.ts'
import { leadServiceTo } from '../tests/support/openrouter/dispatcher.ts'
import { enterKey } from '../tests/support/openrouter/key.ts'
import { makeProgram } from '../tests/support/program.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const MODEL = 'openai/stand-in'
/** One piece of the answer is about so long, of which seven characters are the model's. */
const PIECE_BYTES = 190
const ANSWER_BYTES = 5_000_000
const HISTORY_BYTES = 4_000_000
const WAIT_LIMIT = 50

/** What the core does for hosted models, and how long everybody else has to wait for it. */
export async function rows(): Promise<readonly BenchRow[]> {
  initDb(makeFolder())
  // repeat drops the fraction: 5,000,000 / 190 makes 26,315 pieces of seven characters, 184,205 in
  // all. What surrounds them on the way makes up the rest of the 5 MB.
  const text = 'a word '.repeat(ANSWER_BYTES / PIECE_BYTES)
  const service = await startServiceApart(text)
  const leave = leadServiceTo(service.port)
  try {
    await enterKey()
    const ask = async (): Promise<void> => {
      const request = { model: MODEL, stream: true, messages: [userMessage('Go on')] }
      const { content } = await openRouterClient.complete({ model: MODEL, request })
      // An answer cut short would come sooner and pass for a better time.
      if (content !== text) throw new Error('Not the whole answer')
    }
    // Not timed, to keep the costs of a first request out of the figure.
    await ask()
    const answer = await measure(ask)
    const messages = [systemMessage('Rules'), ...Array.from({ length: 1000 }, (_, at) => userMessage(line(at)))]
    // Saves the same history with another last message each time, so the conversation does not
    // grow from turn to turn. Promise.resolve only gives the call the form that measure expects.
    const keep = (more: string): Promise<void> =>
      Promise.resolve(persistSession('session', MODEL, [...messages, userMessage(more)]))
    const kept: number[] = []
    for (let turn = 0; turn < 9; turn += 1) kept.push((await measure(() => keep(`Turn ${turn}`))).total)
    // The middle of the nine times for keeping is index 4 once they are sorted.
    return [
      { name: 'an answer that comes as 5 MB in small pieces', value: answer.total, unit: 'ms' },
      { name: 'longest wait of others meanwhile', value: answer.wait, unit: 'ms', limit: WAIT_LIMIT },
      {
        name: 'a conversation of 4 MB is kept after another turn',
        value: kept.toSorted((one, other) => one - other)[4]!,
        unit: 'ms',
        limit: WAIT_LIMIT,
      },
    ]
  } finally {
    leave()
    service.end()
    getDb().close()
  }
}

/**
 * The fraction of 285.7 is dropped here too: message 500 repeats 13 characters 285 times, which
 * makes 3,705.
 */
const line = (at: number): string => `${at} said so. `.repeat(HISTORY_BYTES / 1000 / 14)

async function measure(work: () => Promise<void>): Promise<{ readonly total: number; readonly wait: number }> {
  // Samples the loop every millisecond, so work that blocks it shows up as a delay.
  const waits = monitorEventLoopDelay({ resolution: 1 })
  waits.enable()
  const start = performance.now()
  await work()
  const total = performance.now() - start
  waits.disable()
  // The delay is told in nanoseconds: 62,000,000 become 62 ms.
  return { total, wait: waits.max / 1e6 }
}

/** In its own process, so that only the core's work is measured. */
async function startServiceApart(text: string): Promise<{ readonly port: number; readonly end: () => void }> {
  // JSON.stringify makes the text a quoted literal within the source of the program.
  const { path, env } = await makeProgram(`
    import { startService } from './tests/support/openrouter/service.ts'
    startService([{ text: ${JSON.stringify(text)} }]).then(({ port }) => console.log(port))`)
  const child = spawn(process.execPath, [path], { env, stdio: ['ignore', 'pipe', 'inherit'] })
  // The program prints its port once the service has started, so this also waits until it can be
  // asked. Number ignores the line break at the end.
  const [port] = (await once(child.stdout, 'data')) as [Buffer]
  return { port: Number(port.toString()), end: () => void child.kill() }
}
