/*
 * Handles one connection to the sandbox broker: the first frame must be a request, which is
 * checked, given the gate's rules and started with the launcher. Later frames steer that command
 * with input, signals and closed outputs, while its output goes back as frames until a final Q
 * frame tells how it ended. Both directions are held back when the receiving side is slow.
 * Whatever goes wrong before the start becomes a Refusal, answered as an error text and an exit
 * code. Running commands are entered in a set shared with the broker, which kills them when it
 * closes.
 */
import { timingSafeEqual } from 'node:crypto'
import { closeSync, constants, fstatSync, openSync, readFileSync } from 'node:fs'
import type { Socket } from 'node:net'
import { isAbsolute, resolve } from 'node:path'
import * as z from 'zod'
import { startProcess, type RunningProcess } from '../../base/processes.ts'
import { parseSandboxExecArgs, type RequestedProfile } from './callArguments.ts'
import { withoutBroker, type BrokerKey } from './environment.ts'
import {
  FORWARDED_SIGNALS,
  frame,
  frameReader,
  NESTING_DENIED,
  NESTING_DENIED_CODE,
  type BrokerRequest,
  type CallEnd,
  type ReplyFrame,
} from './protocol.ts'
import { isStrictlyLoopbackOutbound, MAX_PROFILE_BYTES, parseRequestedProfile } from './requestedProfile.ts'

interface CallRules extends BrokerKey {
  readonly launcher: string
  /** The rules that follow a requested profile. */
  readonly enforcement: string
  /** For a profile that opens ports of this computer only. */
  readonly loopbackEnforcement: string
  /**
   * Asked at each request, since the broker can close while a connection is already open.
   */
  readonly isClosed: () => boolean
  readonly running: Set<RunningProcess>
}

/**
 * Limits the characters of the whole presented list, not the number of tokens in it.
 */
const MAX_TOKENS = 4096

/** Answered to the caller as the tool itself would. */
class Refusal extends Error {
  readonly code: number
  constructor(code: number, message: string) {
    super(message)
    this.code = code
  }
}

const nestingDenied = (): Refusal => new Refusal(NESTING_DENIED_CODE, NESTING_DENIED)

/** Serves the one call of a connection. */
export function serveCall(socket: Socket, rules: CallRules): void {
  let command: RunningProcess | undefined
  let isFirst = true
  const send = (type: ReplyFrame, body: string | Uint8Array): boolean =>
    socket.destroyed || socket.write(frame(type, body))
  const end = (callEnd: CallEnd): void => {
    send('Q', JSON.stringify(callEnd))
    socket.end()
  }
  // The text has to go first, because end() closes the sending side.
  const refuse = (error: unknown): void => {
    const { code, message } = error instanceof Refusal ? error : failedStart(error as Error)
    send('e', message)
    end({ code, signal: null })
  }
  const start = (body: Buffer): void => {
    const passOn = (type: 'O' | 'e') => (piece: Buffer) => {
      // False means that the socket's buffer is full. The command's output then rests until the
      // socket drains. A destroyed socket counts as writable, so it holds nothing back.
      if (!send(type, piece)) command?.holdOutput(true)
    }
    const running = startCall(body, rules, passOn('O'), passOn('e'))
    command = running
    rules.running.add(running)
    running.end
      .then(({ code, signal, failure }) => {
        rules.running.delete(running)
        if (failure) refuse(failure)
        else end({ code, signal })
      })
      .catch((error: unknown) => console.error('Could not tell how a command in a sandbox ended', error))
  }
  const steer = (running: RunningProcess, type: string, body: Buffer): void => {
    if (type === 'I') {
      const { input } = running
      // The piece is written in any case. A listener for drain means that the caller has already
      // been told to pause, so H1 goes out once for each stall and H0 once it is over.
      if (!input?.writable || input.write(body) || input.listenerCount('drain') > 0) return
      send('H', '1')
      input.once('drain', () => send('H', '0'))
    } else if (type === 'E') running.input?.end()
    else if (type === 'C') running.closeOutput(body.toString() === 'e' ? 'stderr' : 'stdout')
    else if (type === 'K') {
      // Only the listed names are passed on; any other is ignored.
      const signal = FORWARDED_SIGNALS.find((name) => name === body.toString())
      if (signal) running.signal(signal)
    }
  }

  const read = frameReader(
    (type, body) => {
      if (command) return steer(command, type, body)
      // After a refused first frame there is no command, and whatever still arrives is dropped.
      if (!isFirst) return
      isFirst = false
      try {
        if (type !== 'R') throw nestingDenied()
        start(body)
      } catch (error) {
        refuse(error)
      }
    },
    () => socket.destroy(),
  )
  socket.on('data', read)
  socket.on('drain', () => command?.holdOutput(false))
  socket.on('error', () => undefined)
  // A caller that was killed can't send a signal any more, so its closed connection ends the
  // command.
  socket.once('close', () => command?.signal('SIGKILL'))
}

/** All at once, for the input and the signals of the call follow right behind it. */
function startCall(
  body: Buffer,
  rules: CallRules,
  onStdout: (piece: Buffer) => void,
  onStderr: (piece: Buffer) => void,
): RunningProcess {
  const request = parseRequest(body)
  // A malformed request, a closed broker and a wrong token all get the same answer, which doesn't
  // tell them apart.
  if (!request || rules.isClosed() || !hasValidToken(request.token, rules.token)) throw nestingDenied()
  const call = parseSandboxExecArgs(request.argv0, request.args)
  if (!call.ok) throw new Refusal(call.exitCode, call.stderr)
  const requested = readProfile(call.profile, request.cwd)
  // The order matters: in a sandbox profile the last matching rule decides, so the gate's rules
  // must stand behind the requested ones.
  const profile = `${requested}\n${enforcementFor(requested, rules)}\n`
  return startProcess(rules.launcher, ['-p', profile, ...call.defines, '--', ...call.command], {
    cwd: request.cwd,
    env: withoutBroker(request.env, rules),
    openInput: true,
    onStdout,
    onStderr,
    // What the command leaves behind ends with it.
    trailingOutputMs: 0,
    endGroup: true,
  })
}

function enforcementFor(profile: string, { enforcement, loopbackEnforcement }: CallRules): string {
  try {
    // Parsing comes first for every profile, so one that isn't purely declarative is refused here
    // with code 65, whichever rules would have followed.
    return isStrictlyLoopbackOutbound(parseRequestedProfile(profile)) ? loopbackEnforcement : enforcement
  } catch (error) {
    const problem = (error as Error).message
    throw new Refusal(65, `sandbox-exec: kIVO verification gate accepts only declarative nested profiles: ${problem}\n`)
  }
}

function readProfile(profile: RequestedProfile, cwd: string): string {
  if ('inline' in profile) return profile.inline
  const refuse = (reason: string): Refusal => new Refusal(65, `sandbox-exec: ${profile.file}: ${reason}\n`)
  let file: number | undefined
  try {
    // Opening a pipe would otherwise wait for its writer.
    file = openSync(resolve(cwd, profile.file), constants.O_RDONLY | constants.O_NONBLOCK)
    // Looks at the opened file, not at the path again, so the type and size belong to what is read
    // below.
    const found = fstatSync(file)
    if (!found.isFile()) throw refuse('Cannot read file')
    if (found.size > MAX_PROFILE_BYTES) throw refuse('Profile too large')
    return readFileSync(file, 'utf8')
  } catch (error) {
    // The refusals thrown above land here too and keep their own reason.
    if (error instanceof Refusal) throw error
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') throw refuse('No such file or directory')
    throw refuse(code === 'EACCES' || code === 'EPERM' ? 'Permission denied' : 'Cannot read file')
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

function failedStart({ message }: Error): Refusal {
  return new Refusal(NESTING_DENIED_CODE, `sandbox-exec: ${message}\n`)
}

/**
 * A NUL would end an argument or a variable early, as the system's strings stop there.
 */
const text = z.string().refine((value) => !value.includes('\0'))
const requestSchema: z.ZodType<BrokerRequest> = z.object({
  token: text,
  argv0: text,
  args: z.array(text),
  cwd: text.refine(isAbsolute),
  env: z.record(
    text.refine((name) => !name.includes('=')),
    text,
  ),
})

function parseRequest(body: Buffer): BrokerRequest | undefined {
  try {
    // On a mismatch safeParse doesn't throw but leaves data undefined, the same result as for
    // broken JSON.
    return requestSchema.safeParse(JSON.parse(body.toString('utf8'))).data
  } catch {
    return undefined
  }
}

function hasValidToken(presented: string, expected: string): boolean {
  if (presented.length > MAX_TOKENS) return false
  const own = Buffer.from(expected)
  // The lengths are compared first because timingSafeEqual throws when they differ. In
  // "other,<token>" the first part fails on its length and the second matches.
  return presented
    .split(',')
    .map((token) => Buffer.from(token))
    .some((token) => token.length === own.length && timingSafeEqual(token, own))
}
