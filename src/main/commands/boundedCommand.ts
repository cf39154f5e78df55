import { type CommandEnd, type LimitedCommand, startLimitedCommand } from './limitedCommand.ts'

export interface ShellResult {
  /** The command ended by itself, with code 0. */
  readonly ok: boolean
  readonly exitCode: number | null
  readonly timedOut: boolean
  /** Whoever asked for the command ended it, or quit did. */
  readonly cancelled?: boolean
  /** The end of what it printed, and a sentence about how it ended unless it succeeded. */
  readonly output: string
}

interface BoundedCommand extends Omit<LimitedCommand, 'timeoutMs' | 'graceMs' | 'endGroup' | 'killed'> {
  /** 0 for none. */
  readonly timeoutSec: number
  /** Says in the output that the command was cancelled. */
  readonly cancelledNote: string
  /** Stands before the reason why the command could not be started. */
  readonly failurePrefix?: string
}

export interface RunningCommand {
  /** Never rejects. */
  readonly result: Promise<ShellResult>
  readonly cancel: () => void
}

const GRACE_MS = 250

/** Runs a command for somebody who reads how it went. Its group ends with it. */
export function startBoundedCommand(command: BoundedCommand): RunningCommand {
  const { end, cancel } = startLimitedCommand({
    trailingOutputMs: GRACE_MS,
    ...command,
    timeoutMs: command.timeoutSec * 1000,
    graceMs: GRACE_MS,
    endGroup: true,
  })
  return { result: end.then((ended) => resultOf(ended, command)), cancel }
}

function resultOf(end: CommandEnd, command: BoundedCommand): ShellResult {
  const { code, endedBy } = end
  const ok = code === 0 && endedBy === undefined
  const output = [end.truncated ? 'Earlier output truncated.' : '', end.output.trim(), ok ? '' : closing(end, command)]
  return {
    ok,
    exitCode: code,
    timedOut: endedBy === 'time',
    ...(endedBy === 'caller' ? { cancelled: true } : {}),
    output: output.filter((part) => part !== '').join('\n'),
  }
}

function closing({ code, signal, failure, endedBy }: CommandEnd, command: BoundedCommand): string {
  if (failure) return `${command.failurePrefix ?? ''}${failure.message}`
  if (endedBy === 'caller') return command.cancelledNote
  if (endedBy === 'time') return `Command timed out after ${command.timeoutSec} seconds.`
  return signal === null ? `Command exited with code ${code}.` : `Command terminated by signal ${signal}.`
}
