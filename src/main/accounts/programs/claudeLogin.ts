import { homedir } from 'node:os'
import { join } from 'node:path'
import { asRecord, present, textOf } from '../../../shared/json.ts'
import { sha256 } from '../../base/digest.ts'
import { type ClaudeCredentials, claudeLogin, deleteFromKeychain, readKeychain } from './claudeKeychain.ts'
import { type AccountInfo, readJson } from './program.ts'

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
  const keychain =
    platform === 'darwin' ? await readKeychain(claudeKeychainService(accountDir)) : { login: null, uncertain: false }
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

/** Removes an added account's login from the Mac's keychain. */
export async function deleteClaudeKeychainEntry(accountDir: string): Promise<void> {
  if (process.platform !== 'darwin') return
  await deleteFromKeychain(claudeKeychainService(accountDir))
}
