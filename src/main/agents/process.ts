import { StringDecoder } from 'node:string_decoder'
import type { Env } from '../base/env.ts'
import { startProcess } from '../base/processes.ts'
import { agentProjectEnv } from '../toolchain/projectTools.ts'

interface LineOptions {
  readonly cwd: string
  readonly stdin?: string
  /** Laid over the agent environment. */
  readonly env?: Env
  /** Called with the commands that would have gone on without the agent. */
  readonly onLeft?: (commands: readonly string[]) => void
}

export interface LineProcess {
  /** The exit code; null when a signal ended the process, 127 when it could not be started. Never rejects. */
  readonly exit: Promise<number | null>
  /** `kill` reached the process while it lived. */
  readonly wasKilled: () => boolean
  /** Ends the process and everything it has started. */
  readonly kill: () => void
}

/** Runs an agent program and hands on its output: standard output line by line, standard error as it comes. */
export function spawnLines(
  command: string,
  args: readonly string[],
  { cwd, stdin = '', env = {}, onLeft }: LineOptions,
  onLine: (line: string) => void,
  onStderr: (text: string) => void,
): LineProcess {
  const output = deliveryQueue((full) => running.holdOutput(full))
  const split = lineSplitter()
  const errorText = new StringDecoder('utf8')
  const tellError = (text: string): void => output.add(text === '' ? [] : [text], onStderr)

  let killed = false
  const running = startProcess(command, args, {
    cwd,
    env: { ...agentProjectEnv(cwd), ...env },
    stdin,
    endDescendants: true,
    ...(onLeft ? { onLeft } : {}),
    onStdout: (chunk) => output.add(split(chunk), onLine),
    onStderr: (chunk) => tellError(errorText.write(chunk)),
  })
  const exit = running.end.then(async ({ code, failure, stopped }) => {
    killed = stopped
    output.add(split(Buffer.from('\n')), onLine)
    tellError(errorText.end())
    if (failure) tellError('code' in failure ? `Failed to start ${command}: ${failure.message}` : MISSING_FOLDER)
    await output.empty()
    return failure ? 127 : code
  })
  return { exit, wasKilled: () => killed, kill: running.stop }
}

/** Without the folder's name: a "quota" or "model" in it would read as a failure of the agent. */
export const MISSING_FOLDER = 'The working folder does not exist.'

/** No text can be much longer, and taking one apart holds up the core for seconds. */
const MAX_LINE = 100_000_000

/**
 * Cuts a byte stream into lines without surrounding white space; blank ones are left out. Lines may be long, so each
 * piece is decoded as it comes: a long line all at once would hold up everything else. One beyond the limit is replaced
 * by a note. The last one may lack its line feed: give one at the end.
 */
export function lineSplitter(limit = MAX_LINE): (chunk: Buffer) => Iterable<string> {
  const decoder = new StringDecoder('utf8')
  let unfinished: string[] = []
  let length = 0
  const add = (piece: string): void => {
    length += piece.length
    if (length > limit) unfinished = []
    else if (piece !== '') unfinished.push(piece)
  }
  const finish = (): string => {
    const line = length > limit ? `A line of ${length} characters was left out.` : unfinished.join('').trim()
    unfinished = []
    length = 0
    return line
  }
  return function* (chunk) {
    const text = decoder.write(chunk)
    let from = 0
    for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', from)) {
      add(text.slice(from, at))
      from = at + 1
      const line = finish()
      if (line !== '') yield line
    }
    add(text.slice(from))
  }
}

const SLICE_MS = 8

/** In pieces of at most 64 KiB, as a pipe gives them. */
const MAX_WAITING = 8

interface Delivery {
  readonly texts: Iterator<string, unknown>
  readonly listener: (text: string) => void
}

interface DeliveryQueue {
  readonly add: (texts: Iterable<string>, listener: Delivery['listener']) => void
  readonly empty: () => Promise<void>
}

/**
 * Delivers in order, a few milliseconds at a time: a busy agent prints megabytes at once, and everything else that the
 * core does would wait for them. One that prints faster than its output can be taken is made to wait.
 */
function deliveryQueue(onFull: (full: boolean) => void): DeliveryQueue {
  const waiting: Delivery[] = []
  let scheduled = false
  let onEmpty: (() => void) | undefined

  const deliver = (): void => {
    const until = performance.now() + SLICE_MS
    for (let next = waiting[0]; next && performance.now() < until; next = waiting[0]) {
      try {
        const { done, value } = next.texts.next()
        if (done) waiting.shift()
        else next.listener(value)
      } catch (error) {
        // One line that nobody could take must not end the run, let alone the application.
        console.error('Agent output listener failed', error)
      }
    }
    onFull(waiting.length > MAX_WAITING)
    scheduled = waiting.length > 0
    if (scheduled) setImmediate(deliver)
    else onEmpty?.()
  }
  return {
    add: (texts, listener) => {
      waiting.push({ texts: texts[Symbol.iterator](), listener })
      if (waiting.length > MAX_WAITING) onFull(true)
      if (!scheduled) setImmediate(deliver)
      scheduled = true
    },
    empty: () => new Promise((resolve) => (scheduled ? (onEmpty = resolve) : resolve())),
  }
}
