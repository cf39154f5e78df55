import { readFile } from 'node:fs/promises'
import { asRecord, type JsonRecord } from '../../../shared/json.ts'
import type { LoginStatus, SubscriptionUsage } from '../../../shared/types.ts'
import { agentEnv } from '../../base/env.ts'
import { probe, type ProbeResult } from '../../base/processes.ts'

/** Whether a program is logged in, read from its own store or told by the program itself. */
export interface AccountInfo {
  readonly status: LoginStatus
  readonly email?: string
  readonly plan?: string
}

/** What the accounts need of one agent program. */
export interface ProgramAccounts {
  /** Its arguments that begin a login. */
  readonly login: readonly string[]
  readonly logout: readonly string[]
  /** Without a folder: of the system's own login. */
  readonly info: (accountFolder?: string) => Promise<AccountInfo>
  /** How much of the active account is used. */
  readonly usage: () => Promise<SubscriptionUsage>
  /** The user's own configuration, which every added account begins with. */
  readonly configuration?: () => { readonly folder: string; readonly files: readonly string[] }
  /** Removes what the login of an added account has left outside its folder. */
  readonly forget?: (accountFolder: string) => Promise<void>
  /** Why no account can be added. */
  readonly singleLogin?: string
}

const STATUS_TIMEOUT_MS = 10_000

/** Words that tell a failed sign-in from any other failure. */
export const SIGN_IN_FAILURE = /auth|login|log in|sign in|not logged|credential|unauthenticated/i

type ProgramAnswer =
  { readonly failed: false; readonly fields: JsonRecord } | { readonly failed: true; readonly result: ProbeResult }

/** Asks an agent program for one JSON object, in the environment that its runs get. */
export async function askProgram(command: string, args: readonly string[]): Promise<ProgramAnswer> {
  const result = await probe(command, args, { env: agentEnv(), timeoutMs: STATUS_TIMEOUT_MS })
  if (result.code === 0) {
    try {
      return { failed: false, fields: asRecord(JSON.parse(result.stdout)) }
    } catch {
      // Not JSON: a failure like any other.
    }
  }
  return { failed: true, result }
}

export function isMissingProgram(result: ProbeResult): boolean {
  return (result.failure as NodeJS.ErrnoException | undefined)?.code === 'ENOENT'
}

export function isSignInFailure(result: ProbeResult): boolean {
  return SIGN_IN_FAILURE.test([result.stderr, result.stdout, result.failure?.message ?? ''].join(' '))
}

export function loginStatusOfFailure(result: ProbeResult): LoginStatus {
  return isMissingProgram(result) || isSignInFailure(result) ? 'logged-out' : 'unknown'
}

export async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8')) as unknown
}
