/**
 * Stands in for one call of the sandbox tool inside a check. The broker runs the call; this program passes on its input,
 * output and signals, and ends as the command has ended.
 */
import { connect } from 'node:net'
import { constants } from 'node:os'
import { join } from 'node:path'
import type { Writable } from 'node:stream'
import {
  BROKER_FILES,
  FORWARDED_SIGNALS,
  frame,
  frameReader,
  NESTING_DENIED,
  NESTING_DENIED_CODE,
  STRIP_TOKEN_ENV,
  TOKEN_ENV,
  type CallEnd,
  type CallFrame,
} from './protocol.ts'

const SIGNAL_TIME_LIMIT = 200

const [, , name, ...args] = process.argv
const { [TOKEN_ENV]: token = '', ...others } = process.env
const { [STRIP_TOKEN_ENV]: strip, ...callerEnv } = others
const env = strip === '1' ? callerEnv : process.env

const socket = connect(join(__dirname, BROKER_FILES.socket))
let ending = false
/** Pieces of output that the system has not taken yet. */
let unwritten = 0
let whenWritten: (() => void) | undefined

// What is sent before the connection stands waits for it, in order.
const send = (type: CallFrame, body?: string | Uint8Array): boolean => ending || socket.write(frame(type, body))

send('R', JSON.stringify({ token, argv0: name || 'sandbox-exec', args, cwd: process.cwd(), env }))
for (const signal of FORWARDED_SIGNALS) process.on(signal, () => send('K', signal))

let inputHeld = false
let inputWaits = false
const steerInput = (): void => {
  if (inputHeld || inputWaits) process.stdin.pause()
  else process.stdin.resume()
}
process.stdin.on('data', (piece: Buffer) => {
  inputWaits = !send('I', piece)
  steerInput()
})
socket.on('drain', () => {
  inputWaits = false
  steerInput()
})
process.stdin.once('end', () => send('E'))
process.stdin.once('error', () => send('E'))

const output = passOn(process.stdout, 'O')
const errors = passOn(process.stderr, 'e')

const read = frameReader(
  (type, body) => {
    if (type === 'O') output(body)
    else if (type === 'e') errors(body)
    else if (type === 'H') {
      inputHeld = body.toString() === '1'
      steerInput()
    } else if (type === 'Q') end(JSON.parse(body.toString()) as CallEnd)
  },
  () => socket.destroy(),
)
socket.on('data', read)
socket.on('error', () => undefined)
socket.once('close', () => {
  if (ending) return
  errors(Buffer.from(NESTING_DENIED))
  end({ code: NESTING_DENIED_CODE, signal: null })
})

function passOn(stream: Writable, type: 'O' | 'e'): (piece: Buffer) => void {
  let isClosed = false
  stream.on('error', () => undefined)
  return (piece) => {
    if (isClosed) return
    unwritten += 1
    const hasRoom = stream.write(piece, (error) => {
      if (error && !isClosed) {
        isClosed = true
        send('C', type)
      }
      unwritten -= 1
      if (unwritten > 0) return
      socket.resume()
      whenWritten?.()
    })
    if (!hasRoom) socket.pause()
  }
}

function end({ code, signal }: CallEnd): void {
  if (ending) return
  ending = true
  process.stdin.destroy()
  whenWritten = () => {
    if (signal === null) process.exit(code ?? 1)
    for (const forwarded of FORWARDED_SIGNALS) process.removeAllListeners(forwarded)
    // Some signals end nothing.
    setTimeout(() => process.exit(128 + (constants.signals[signal] ?? 0)), SIGNAL_TIME_LIMIT)
    process.kill(process.pid, signal)
  }
  if (unwritten === 0) whenWritten()
}
