import { homedir } from 'node:os'
import { join } from 'node:path'
import { asRecord, present, textOf } from '../../../shared/json.ts'
import { sha256 } from '../../base/digest.ts'
import { probe } from '../../base/processes.ts'
import { type AccountInfo, readJson } from './program.ts'

/** The login that Claude Code keeps. Its tokens never leave the core. */
export interface ClaudeLogin {
  readonly accessToken: string
  readonly refreshToken?: unknown
  readonly expiresAt?: unknown
  readonly subscriptionType?: unknown
}

interface ClaudeCredentials {
  readonly login: ClaudeLogin | null
  /** The keychain could not be read: that no login was found proves nothing. */
  readonly uncertain: boolean
}

const KEYCHAIN_TIMEOUT_MS = 5000
const NO_SUCH_ITEM = 44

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

export async function claudeAccountInfo(accountDir?: string): Promise<AccountInfo> {
  const { login, uncertain } = await claudeCredentials(accountDir)
  const state = asRecord(await readJson(claudeStateFile(accountDir)).catch(() => null))
  const email = present({ email: textOf(asRecord(state['oauthAccount'])['emailAddress']) })
  if (!login) return uncertain ? { status: 'unknown', ...email } : { status: 'logged-out' }
  const expired = typeof login.expiresAt === 'number' && login.expiresAt < Date.now() && !textOf(login.refreshToken)
  return { status: expired ? 'expired' : 'ok', ...email, ...present({ plan: textOf(login.subscriptionType) }) }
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

/** It prints a text with anything but ASCII in it, such as a name with an umlaut, as the hexadecimal form of its bytes. */
function keychainText(output: string): string {
  const text = output.trim()
  return /^(?:[\da-f]{2})+$/i.test(text) ? Buffer.from(text, 'hex').toString('utf8') : text
}

function claudeLogin(stored: unknown): ClaudeLogin | null {
  const login = asRecord(asRecord(stored)['claudeAiOauth'])
  return textOf(login['accessToken']) ? (login as unknown as ClaudeLogin) : null
}
