import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { LoginStatus } from '../../shared/types.ts'
import { asRecord, isRecord, type JsonRecord, present, textOf } from '../../shared/json.ts'
import { agentEnv } from '../base/env.ts'
import { probe, type ProbeResult } from '../base/processes.ts'
import { sha256 } from '../base/digest.ts'

/** Whether a tool is logged in, read from the tool's own store or told by the tool itself. */
export interface AccountInfo {
  readonly status: LoginStatus
  readonly email?: string
  readonly plan?: string
}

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

const KEYCHAIN_TIMEOUT_MS = 5000
const STATUS_TIMEOUT_MS = 10_000
const NO_SUCH_ITEM = 44

/** Words that tell a failed sign-in from any other failure. */
export const AGY_AUTH_ERR = /auth|login|log in|sign in|not logged|credential|unauthenticated/i

export const AGY_USAGE_ARGS = ['-p', '/usage', '--output-format', 'json']

export function claudeDefaultDir(): string {
  return process.env['CLAUDE_CONFIG_DIR'] || join(homedir(), '.claude')
}

function claudeDir(accountDir?: string): string {
  return accountDir ?? claudeDefaultDir()
}

function claudeStateFile(accountDir?: string): string {
  return join(accountDir ?? (process.env['CLAUDE_CONFIG_DIR'] || homedir()), '.claude.json')
}

function claudeKeychainService(accountDir?: string): string {
  const folder = accountDir ?? process.env['CLAUDE_CONFIG_DIR']
  if (!folder) return 'Claude Code-credentials'
  const digest = sha256(folder.normalize('NFC'))
  return `Claude Code-credentials-${digest.slice(0, 8)}`
}

export function codexDefaultHome(): string {
  return process.env['CODEX_HOME'] || join(homedir(), '.codex')
}

export function codexHome(accountDir?: string): string {
  return accountDir ?? codexDefaultHome()
}

export async function claudeCredentials(
  accountDir?: string,
  platform: NodeJS.Platform = process.platform,
): Promise<ClaudeCredentials> {
  const keychain = platform === 'darwin' ? await readKeychain(accountDir) : { login: null, uncertain: false }
  if (keychain.login) return keychain
  const file = await readJson(join(claudeDir(accountDir), '.credentials.json')).catch(() => null)
  const login = claudeLogin(file)
  return login ? { login, uncertain: false } : keychain
}

export async function claudeAccountInfo(accountDir?: string, now = Date.now()): Promise<AccountInfo> {
  const { login, uncertain } = await claudeCredentials(accountDir)
  const state = asRecord(await readJson(claudeStateFile(accountDir)).catch(() => null))
  const email = present({ email: textOf(asRecord(state['oauthAccount'])['emailAddress']) })
  if (!login) return uncertain ? { status: 'unknown', ...email } : { status: 'logged-out' }
  const expired = typeof login.expiresAt === 'number' && login.expiresAt < now && !textOf(login.refreshToken)
  return { status: expired ? 'expired' : 'ok', ...email, ...present({ plan: textOf(login.subscriptionType) }) }
}

export async function codexAccountInfo(accountDir?: string): Promise<AccountInfo> {
  let login: JsonRecord
  try {
    login = asRecord(await readJson(join(codexHome(accountDir), 'auth.json')))
  } catch (error) {
    return { status: (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'logged-out' : 'unknown' }
  }
  const tokens = asRecord(login['tokens'])
  if (textOf(tokens['access_token']) || textOf(tokens['refresh_token']))
    return { status: 'ok', ...codexIdentity(login) }
  return textOf(login['OPENAI_API_KEY']) ? { status: 'ok', plan: 'API key' } : { status: 'logged-out' }
}

export async function agyAccountInfo(): Promise<AccountInfo> {
  const answer = await askTool('agy', AGY_USAGE_ARGS)
  if (answer.failed) return { status: loginStatusOfFailure(answer.result) }
  if (answer.fields['status'] === 'SUCCESS') return { status: 'ok' }
  return { status: AGY_AUTH_ERR.test(textOf(answer.fields['error']) ?? '') ? 'logged-out' : 'unknown' }
}

export async function cursorAccountInfo(): Promise<AccountInfo> {
  const answer = await askTool('cursor-agent', ['status', '--format', 'json'])
  if (answer.failed) return { status: loginStatusOfFailure(answer.result) }
  const email = present({ email: textOf(asRecord(answer.fields['userInfo'])['email']) })
  if (!isCursorLoggedIn(answer.fields)) return { status: 'logged-out', ...email }
  return { status: 'ok', ...email, ...present({ plan: await cursorPlan() }) }
}

export function isCursorLoggedIn(status: JsonRecord): boolean {
  return status['isAuthenticated'] === true || status['status'] === 'authenticated'
}

export async function cursorPlan(): Promise<string | undefined> {
  const about = await askTool('cursor-agent', ['about', '--format', 'json'])
  return about.failed ? undefined : textOf(about.fields['subscriptionTier'])
}

/** Removes an added account's login from the Mac's keychain, duplicates too. */
export async function deleteClaudeKeychainEntry(accountDir: string): Promise<void> {
  if (process.platform !== 'darwin') return
  const args = ['delete-generic-password', '-s', claudeKeychainService(accountDir)]
  for (let i = 0; i < 3; i++) {
    const { code } = await probe('security', args, { timeoutMs: KEYCHAIN_TIMEOUT_MS })
    if (code !== 0) return
  }
}

/** The e-mail and plan that a Codex login names. Only shown, never relied on: the signature is not checked. */
function codexIdentity(login: unknown): { readonly email?: string; readonly plan?: string } {
  const claims = decodeJwtPayload(asRecord(asRecord(login)['tokens'])['id_token'])
  if (!claims) return {}
  const account = Object.values(claims)
    .map(asRecord)
    .find((claim) => 'chatgpt_plan_type' in claim)
  return present({ email: textOf(claims['email']), plan: textOf(account?.['chatgpt_plan_type']) })
}

function decodeJwtPayload(token: unknown): JsonRecord | null {
  if (typeof token !== 'string') return null
  try {
    const payload: unknown = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8'))
    return isRecord(payload) ? payload : null
  } catch {
    return null
  }
}

export type ToolAnswer =
  { readonly failed: false; readonly fields: JsonRecord } | { readonly failed: true; readonly result: ProbeResult }

/** Asks an agent tool for one JSON object, in the environment that its runs get. */
export async function askTool(command: string, args: readonly string[]): Promise<ToolAnswer> {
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

export function isMissingTool(result: ProbeResult): boolean {
  return (result.failure as NodeJS.ErrnoException | undefined)?.code === 'ENOENT'
}

export function isSignInFailure(result: ProbeResult): boolean {
  return AGY_AUTH_ERR.test([result.stderr, result.stdout, result.failure?.message ?? ''].join(' '))
}

function loginStatusOfFailure(result: ProbeResult): LoginStatus {
  return isMissingTool(result) || isSignInFailure(result) ? 'logged-out' : 'unknown'
}

async function readKeychain(accountDir?: string): Promise<ClaudeCredentials> {
  const args = ['find-generic-password', '-s', claudeKeychainService(accountDir), '-w']
  const { code, stdout } = await probe('security', args, { timeoutMs: KEYCHAIN_TIMEOUT_MS })
  if (code !== 0) return { login: null, uncertain: code !== NO_SUCH_ITEM }
  try {
    return { login: claudeLogin(JSON.parse(keychainText(stdout))), uncertain: false }
  } catch {
    return { login: null, uncertain: true }
  }
}

/** The tool prints a text with anything but ASCII in it, such as a name with an umlaut, as the hexadecimal form of its bytes. */
function keychainText(output: string): string {
  const text = output.trim()
  return /^(?:[\da-f]{2})+$/i.test(text) ? Buffer.from(text, 'hex').toString('utf8') : text
}

function claudeLogin(stored: unknown): ClaudeLogin | null {
  const login = asRecord(asRecord(stored)['claudeAiOauth'])
  return textOf(login['accessToken']) ? (login as unknown as ClaudeLogin) : null
}

async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8')) as unknown
}
