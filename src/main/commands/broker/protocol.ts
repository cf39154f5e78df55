/** What the broker and its stand-in inside a check say to each other. Both import this, so it must stay small. */

/** The sandbox tool that checks call, and the only one that the broker runs. */
export const REAL_SANDBOX_EXEC = '/usr/bin/sandbox-exec'

/** Holds the tokens of all brokers that a process may ask, the nearest first, separated by commas. */
export const TOKEN_ENV = 'KIVO_VERIFY_SANDBOX_TOKEN'

/** "1": the token was added on the way, and the command must not see it. */
export const STRIP_TOKEN_ENV = 'KIVO_VSB_STRIP_TOKEN'

/** What the tool itself prints inside a sandbox. */
export const NESTING_DENIED = 'sandbox-exec: sandbox_apply: Operation not permitted\n'
export const NESTING_DENIED_CODE = 71

export const FORWARDED_SIGNALS = [
  'SIGTERM',
  'SIGINT',
  'SIGHUP',
  'SIGQUIT',
  'SIGUSR2',
  'SIGALRM',
  'SIGWINCH',
] as const satisfies readonly NodeJS.Signals[]

/** The names of what lies in the broker's folder. */
export const BROKER_FILES = {
  socket: 's',
  shim: 'shim.js',
  intercept: 'intercept.js',
  /** Comes first on PATH. */
  programs: 'bin',
} as const

export interface BrokerRequest {
  readonly token: string
  /** The name that the caller used for the tool. */
  readonly argv0: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
}

export interface CallEnd {
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
}

/** To the broker. */
export type CallFrame =
  /** The request as JSON: the first frame, and only that. */
  | 'R'
  /** Input for the command, and its end. */
  | 'I'
  | 'E'
  /** The name of a signal. */
  | 'K'
  /** Nobody reads the command's output ("O") or errors ("e") any more. */
  | 'C'

/** From the broker. */
export type ReplyFrame =
  /** What the command prints, and its errors. */
  | 'O'
  | 'e'
  /** The command does not read: send no more input for now ("1"), go on ("0"). */
  | 'H'
  /** How the command ended, as JSON: the last frame. */
  | 'Q'

export const MAX_FRAME = 16_777_216
const HEADER = 5

/** One letter, the length of the body in four bytes, the body. */
export function frame(type: CallFrame | ReplyFrame, body: string | Uint8Array = ''): Buffer {
  const bytes = typeof body === 'string' ? Buffer.from(body) : body
  const header = Buffer.alloc(HEADER)
  header.write(type, 'latin1')
  header.writeUInt32BE(bytes.length, 1)
  return Buffer.concat([header, bytes])
}

/** Takes the pieces of a stream as they come. After a frame that is too long it takes nothing more. */
export function frameReader(
  onFrame: (type: string, body: Buffer) => void,
  onTooLong: () => void,
): (piece: Buffer) => void {
  let pieces: Buffer[] = []
  let size = 0
  /** Joining the pieces earlier would copy a long frame again and again. */
  let needed = HEADER
  return (piece) => {
    pieces.push(piece)
    size += piece.length
    if (size < needed) return
    let pending = Buffer.concat(pieces)
    needed = HEADER
    while (pending.length >= HEADER) {
      const end = HEADER + pending.readUInt32BE(1)
      if (end > HEADER + MAX_FRAME) {
        needed = Infinity
        pieces = []
        return onTooLong()
      }
      needed = end
      if (pending.length < end) break
      onFrame(String.fromCharCode(pending[0]!), pending.subarray(HEADER, end))
      pending = pending.subarray(end)
      needed = HEADER
    }
    pieces = [pending]
    size = pending.length
  }
}
