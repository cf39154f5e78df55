import { cut, cutFront } from '../../shared/texts.ts'
import { ServiceError } from '../base/errors.ts'
import { operationContext } from '../base/operationContext.ts'
import { type BusEvent, subscribe } from '../events.ts'
import { Scrollback } from '../terminal/scrollback.ts'
import { ensureTerminal, hasTerminal, killTerminal, resizeTerminal, writeTerminal } from '../terminal/terminals.ts'
import { requireDevice, requireProject } from './devices.ts'
import { getSettings, onRemoteAccessSaved } from './settings.ts'

/** The way to the phones. Each connection to the relay has its own; shells outlive it. */
interface RemoteTerminalSender {
  readonly hasSession: (deviceId: string) => boolean
  /** Resolves with false when the phone has not got the event. */
  readonly event: (deviceId: string, name: string, data: object) => Promise<boolean>
}

/** A shell that a phone has opened, and what it has printed since the last event. */
interface Binding {
  readonly id: string
  readonly deviceId: string
  readonly projectId: string
  pending: string
  sending: boolean
  timer?: NodeJS.Timeout | undefined
  exitCode?: number
}

const PREFIX = 'remote:'
const PENDING_LIMIT = 262_144
const TRUNCATED = '\r\n[… output truncated …]\r\n'
const FLUSH_MS = 250
const SHOWN_SCROLLBACK = 65_536

/** One event has room for so many characters, and an encrypted message for so many bytes of JSON. */
const MAX_PIECE = 32_768
const MAX_PIECE_BYTES = 153_600

const bindings = new Map<string, Binding>()
let sender: RemoteTerminalSender | undefined
let endSubscriptions: (() => void) | undefined

/** One for each phone and project. */
export function remoteTerminalId(deviceId: string, projectId: string): string {
  return `${PREFIX}${deviceId}:${projectId}`
}

export function requireTerminalAccess(): void {
  const { enabled, terminal } = getSettings()
  if (enabled && terminal) return
  throw new ServiceError('terminal_disabled', 'Remote terminal is disabled in kIVO settings.')
}

export interface OpenedTerminal {
  readonly terminalId: string
  /** The end of what the shell has printed so far. */
  readonly buffer: string
  readonly cwd: string
  readonly created: boolean
}

interface TerminalSize {
  readonly cols: number
  readonly rows: number
}

/** Starts a shell in the project's folder, or finds the one that runs there for this phone. */
export function openRemoteTerminal(
  deviceId: string,
  projectId: string,
  cwd: string,
  { cols, rows }: TerminalSize,
): OpenedTerminal {
  const id = remoteTerminalId(deviceId, projectId)
  const created = !hasTerminal(id)
  // A new one also for a running shell: what the old one has not sent yet stands in the buffer.
  const earlier = bindings.get(id)
  const binding: Binding = { id, deviceId, projectId, pending: '', sending: false }
  bindings.set(id, binding)
  if (earlier) clearTimeout(earlier.timer)
  // The shell outlives the command that has opened it, and so does the subscription.
  return operationContext.runOutside(() => {
    endSubscriptions ??= follow()
    try {
      const shown = new Scrollback(SHOWN_SCROLLBACK)
      shown.append(ensureTerminal(id, cwd))
      resizeTerminal(id, cols, rows)
      return { terminalId: id, buffer: shown.text(), cwd, created }
    } catch (error) {
      if (created) unbind(binding)
      throw error
    }
  })
}

export function writeRemoteTerminal(id: string, data: string): void {
  requireRunning(id)
  writeTerminal(id, data)
}

export function resizeRemoteTerminal(id: string, { cols, rows }: TerminalSize): void {
  requireRunning(id)
  resizeTerminal(id, cols, rows)
}

/** The phone hears of the shell's end. */
export function closeRemoteTerminal(id: string): void {
  killTerminal(id)
}

/** Gives the function that takes the sender away again, unless another has come in its place. */
export function setRemoteTerminalSender(next: RemoteTerminalSender): () => void {
  sender = next
  return () => {
    if (sender !== next) return
    sender = undefined
    discardRemoteTerminalOutput()
  }
}

/** Drops what a phone, or any phone, has not got yet: when it comes back it gets the end of the scrollback. */
export function discardRemoteTerminalOutput(deviceId?: string): void {
  for (const binding of bindings.values()) {
    if (deviceId !== undefined && binding.deviceId !== deviceId) continue
    binding.pending = ''
    clearTimeout(binding.timer)
    binding.timer = undefined
    if (binding.exitCode !== undefined) unbind(binding)
  }
}

/** Ends the shells of a phone or a project, or all of them, without a word to the phones. */
export function killRemoteTerminals(scope: { readonly deviceId?: string; readonly projectId?: string } = {}): void {
  for (const binding of bindings.values()) {
    if (scope.deviceId !== undefined && binding.deviceId !== scope.deviceId) continue
    if (scope.projectId !== undefined && binding.projectId !== scope.projectId) continue
    unbind(binding)
    killTerminal(binding.id)
  }
}

function requireRunning(id: string): void {
  if (!hasTerminal(id)) throw new ServiceError('not_found', 'Terminal is not running.')
}

function follow(): () => void {
  const ends = [
    subscribe(hear),
    onRemoteAccessSaved(({ enabled, terminal }) => {
      if (!enabled || !terminal) killRemoteTerminals()
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

function unbind(binding: Binding): void {
  clearTimeout(binding.timer)
  binding.timer = undefined
  if (bindings.get(binding.id) === binding) bindings.delete(binding.id)
  if (bindings.size > 0) return
  endSubscriptions?.()
  endSubscriptions = undefined
}

function hear(event: BusEvent): void {
  if (event.type === 'projectRemoved') return killRemoteTerminals({ projectId: event.payload.id })
  if (event.type !== 'terminalData' && event.type !== 'terminalExit') return
  const binding = bindings.get(event.payload.id)
  if (!binding) return
  if (event.type === 'terminalExit') {
    binding.exitCode = event.payload.code
    if (!binding.timer && !binding.sending) flush(binding)
    return
  }
  if (!sender?.hasSession(binding.deviceId)) {
    binding.pending = ''
    return
  }
  const pending = binding.pending + event.payload.data
  binding.pending =
    pending.length > PENDING_LIMIT ? TRUNCATED + cutFront(pending, PENDING_LIMIT - TRUNCATED.length) : pending
  if (!binding.timer && !binding.sending) flushSoon(binding)
}

function flushSoon(binding: Binding): void {
  binding.timer = setTimeout(() => flush(binding), FLUSH_MS)
}

function flush(binding: Binding): void {
  binding.timer = undefined
  binding.sending = true
  sendNext(binding)
    .catch(() => false)
    .then((sent) => {
      binding.sending = false
      if (!sent) binding.pending = ''
      if (!isCurrent(binding)) return
      if (binding.pending !== '') flushSoon(binding)
      else if (binding.exitCode !== undefined) unbind(binding)
    })
    .catch((error: unknown) => console.error('The output of a terminal could not be sent to its phone', error))
}

/** False when the phone may not get what is pending, or has not got it. */
async function sendNext(binding: Binding): Promise<boolean> {
  const { id: terminalId, deviceId, projectId } = binding
  const current = sender
  requireTerminalAccess()
  requireProject(requireDevice(deviceId, 'control'), projectId)
  if (!current?.hasSession(deviceId)) return false
  if (binding.pending !== '') {
    const data = nextPiece(binding.pending)
    binding.pending = binding.pending.slice(data.length)
    if (!(await current.event(deviceId, 'terminal.output', { terminalId, data }))) return false
  }
  const isOver = binding.exitCode !== undefined && binding.pending === ''
  if (!isOver || !isCurrent(binding) || sender !== current) return true
  return current.event(deviceId, 'terminal.exit', { terminalId, code: binding.exitCode })
}

function isCurrent(binding: Binding): boolean {
  return bindings.get(binding.id) === binding
}

/** Control characters take up to six bytes each in JSON. */
function nextPiece(text: string): string {
  let piece = cut(text, MAX_PIECE)
  for (;;) {
    const size = Buffer.byteLength(JSON.stringify(piece))
    if (size <= MAX_PIECE_BYTES) return piece
    piece = cut(piece, Math.floor((piece.length * MAX_PIECE_BYTES) / size))
  }
}
