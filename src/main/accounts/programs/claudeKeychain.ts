import { asRecord, textOf } from '../../../shared/json.ts'
import { probe, type ProbeResult } from '../../base/processes.ts'

/** The login that Claude Code keeps. Its tokens never leave the core. */
export interface ClaudeLogin {
  readonly accessToken: string
  readonly refreshToken?: unknown
  readonly expiresAt?: unknown
  readonly subscriptionType?: unknown
}

export interface ClaudeCredentials {
  readonly login: ClaudeLogin | null
  /** The keychain could not be read: that no login was found proves nothing. */
  readonly uncertain: boolean
}

/** For a user who has to unlock the keychain first. */
const PATIENCE_MS = 30_000
const NO_SUCH_ITEM = 44
const UNREAD: ClaudeCredentials = { login: null, uncertain: true }

/** What was found in each item, and what it looked like then. */
const known = new Map<string, { readonly item: string; readonly found: ClaudeCredentials }>()
let refused = false
let lastTurn: Promise<unknown> = Promise.resolve()

/**
 * The user has pressed what needs the keychain: who has refused before, or said nothing, is asked again. Answers whether
 * there was such a refusal.
 */
export function askKeychainAgain(): boolean {
  const before = refused
  refused = false
  return before
}

/**
 * Reads a login from a Mac's keychain. What an item looks like can be seen without a prompt, so that the secret is only
 * asked for when it has changed. One after the other: who refuses one prompt gets no second.
 */
export function readKeychain(service: string): Promise<ClaudeCredentials> {
  const turn = lastTurn.then(() => readItem(service))
  lastTurn = turn.catch(() => undefined)
  return turn
}

async function readItem(service: string): Promise<ClaudeCredentials> {
  const find = ['find-generic-password', '-s', service]
  const item = await security(find)
  const last = known.get(service)
  if (item.code === 0 && last?.item === item.stdout) return last.found
  if (refused && item.code !== NO_SUCH_ITEM) return UNREAD
  const { code, stdout } = item.code === 0 ? await security([...find, '-w']) : item
  if (code === NO_SUCH_ITEM) return { login: null, uncertain: false }
  refused = code !== 0
  if (refused) return UNREAD
  const found = loginIn(stdout)
  known.set(service, { item: item.stdout, found })
  return found
}

function loginIn(secret: string): ClaudeCredentials {
  try {
    return { login: claudeLogin(JSON.parse(keychainText(secret))), uncertain: false }
  } catch {
    return UNREAD
  }
}

/** Deletes an item that the user has done with, duplicates too. */
export async function deleteFromKeychain(service: string): Promise<void> {
  for (let i = 0; i < 3; i++) {
    const { code } = await security(['delete-generic-password', '-s', service])
    if (code !== 0) return
  }
}

function security(args: readonly string[]): Promise<ProbeResult> {
  return probe('security', args, { timeoutMs: PATIENCE_MS })
}

/** It prints a text with anything but ASCII in it, such as a name with an umlaut, as the hexadecimal form of its bytes. */
function keychainText(output: string): string {
  const text = output.trim()
  return /^(?:[\da-f]{2})+$/i.test(text) ? Buffer.from(text, 'hex').toString('utf8') : text
}

export function claudeLogin(stored: unknown): ClaudeLogin | null {
  const login = asRecord(asRecord(stored)['claudeAiOauth'])
  return textOf(login['accessToken']) ? (login as unknown as ClaudeLogin) : null
}
