import { StringDecoder } from 'node:string_decoder'
import { agentEnv, type Env } from '../env.ts'
import { startProcess } from '../processes.ts'
import { withProjectRuby } from '../toolchain/ruby.ts'

export interface LineOptions {
  readonly cwd: string
  readonly stdin?: string
  /** Laid over the agent environment. */
  readonly env?: Env
}

export interface LineProcess {
  /** The exit code; null when a signal ended the process, 127 when it could not be started. Never rejects. */
  readonly exit: Promise<number | null>
  /** `kill` reached the process while it lived. */
  readonly wasKilled: () => boolean
  /** Ends the process and everything it has started. */
  readonly kill: () => void
}

/** Runs an agent tool and hands on its output: standard output line by line, standard error as it comes. */
export function spawnLines(
  command: string,
  args: readonly string[],
  { cwd, stdin = '', env = {} }: LineOptions,
  onLine: (line: string) => void,
  onStderr: (text: string) => void,
): LineProcess {
  const deliveries = deliveryQueue()
  const lines = lineSplitter((line) => deliveries.add(() => onLine(line)))
  const errorText = new StringDecoder('utf8')
  const deliverError = (text: string): void => {
    if (text !== '') deliveries.add(() => onStderr(text))
  }

  let killed = false
  const running = startProcess(command, args, {
    cwd,
    env: { ...withProjectRuby(cwd, agentEnv()).env, ...env },
    stdin,
    onStdout: (chunk) => lines.push(chunk),
    onStderr: (chunk) => deliverError(errorText.write(chunk)),
  })
  const exit = running.end.then(async ({ code, failure, stopped }) => {
    killed = stopped
    lines.end()
    deliverError(errorText.end())
    if (failure) deliverError('code' in failure ? `Failed to start ${command}: ${failure.message}` : failure.message)
    await deliveries.empty()
    return failure ? 127 : code
  })
  return { exit, wasKilled: () => killed, kill: running.stop }
}

const LINE_FEED = 0x0a

/** Cuts a byte stream into lines without surrounding white space; blank ones are left out. Lines may be of any length. */
export function lineSplitter(onLine: (line: string) => void): {
  readonly push: (chunk: Buffer) => void
  readonly end: () => void
} {
  let unfinished: Buffer[] = []
  const finish = (last: Buffer): void => {
    // Decoded only when whole: a chunk may end inside a character.
    const line = (unfinished.length === 0 ? last : Buffer.concat([...unfinished, last])).toString('utf8').trim()
    unfinished = []
    if (line !== '') onLine(line)
  }
  return {
    push: (chunk) => {
      let from = 0
      for (let at = chunk.indexOf(LINE_FEED); at !== -1; at = chunk.indexOf(LINE_FEED, from)) {
        finish(chunk.subarray(from, at))
        from = at + 1
      }
      if (from < chunk.length) unfinished.push(chunk.subarray(from))
    },
    end: () => finish(Buffer.alloc(0)),
  }
}

const SLICE_MS = 8

/**
 * Delivers in order, a few milliseconds at a time: a busy agent prints megabytes at once, and everything else that the
 * core does would wait for them.
 */
function deliveryQueue(): { readonly add: (delivery: () => void) => void; readonly empty: () => Promise<void> } {
  const waiting: (() => void)[] = []
  let scheduled = false
  let onEmpty: (() => void) | undefined

  const deliver = (): void => {
    const until = performance.now() + SLICE_MS
    let done = 0
    while (done < waiting.length && performance.now() < until) {
      try {
        waiting[done]?.()
      } catch (error) {
        // One line that nobody could take must not end the run, let alone the application.
        console.error('Agent output listener failed', error)
      }
      done++
    }
    waiting.splice(0, done)
    scheduled = waiting.length > 0
    if (scheduled) setImmediate(deliver)
    else onEmpty?.()
  }
  return {
    add: (delivery) => {
      waiting.push(delivery)
      if (!scheduled) setImmediate(deliver)
      scheduled = true
    },
    empty: () => new Promise((resolve) => (scheduled ? (onEmpty = resolve) : resolve())),
  }
}
