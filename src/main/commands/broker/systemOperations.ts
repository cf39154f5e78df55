import { probe } from '../../base/processes.ts'
import {
  GATE_DENIED_OPERATIONS,
  GATE_FILE_LOCK_OPERATIONS,
  GATE_PROCESS_INFO_OPERATIONS,
} from '../../agentGuard/gateEnforcement.ts'

/** A profile that names an operation which the system does not know is refused as a whole. */
interface SupportedOperations {
  readonly denied: readonly string[]
  readonly processInfo: readonly string[]
  readonly locks: readonly string[]
}

const PROBE_TIMEOUT_MS = 10_000

let supported: Promise<SupportedOperations> | undefined

/** Those operations of the gate's lists that this system knows. Found out once. */
export function gateSupportedOperations(launcher: string): Promise<SupportedOperations> {
  supported ??= findSupported(launcher)
  return supported
}

async function findSupported(launcher: string): Promise<SupportedOperations> {
  return {
    denied: await filterSupported(GATE_DENIED_OPERATIONS, launcher),
    processInfo: await filterSupported(GATE_PROCESS_INFO_OPERATIONS, launcher),
    locks: await filterSupported(GATE_FILE_LOCK_OPERATIONS, launcher),
  }
}

export async function filterSupported(all: readonly string[], launcher: string): Promise<readonly string[]> {
  if ((await tryDenying(all, launcher)) === 'accepted') return all
  const answers = await Promise.all(all.map((operation) => tryDenying([operation], launcher)))
  // Whatever else went wrong says nothing about the name, and leaving it out would open what it closes.
  return all.filter((_, index) => answers[index] !== 'unknown')
}

async function tryDenying(operations: readonly string[], launcher: string): Promise<'accepted' | 'unknown' | 'failed'> {
  const profile = ['(version 1)', '(allow default)', ...operations.map((operation) => `(deny ${operation})`)]
  const { code, stderr } = await probe(launcher, ['-p', profile.join('\n'), '/usr/bin/true'], {
    timeoutMs: PROBE_TIMEOUT_MS,
  })
  if (code === 0) return 'accepted'
  return stderr.includes('unbound variable') ? 'unknown' : 'failed'
}
