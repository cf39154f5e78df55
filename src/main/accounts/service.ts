import { copyFileSync, constants, existsSync, mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { subscriptionLoginTerminalId } from '../../shared/terminalIds.ts'
import type { AccountListing, AccountLogin, SubscriptionAccount, SubscriptionProvider } from '../../shared/types.ts'
import { changeNotice } from '../base/changeNotice.ts'
import { agentEnv } from '../base/env.ts'
import { findProgram } from '../base/findProgram.ts'
import { probe } from '../base/processes.ts'
import { ensureTerminal, killTerminal } from '../terminal/terminals.ts'
import { invalidateUsageCache } from './usage/usage.ts'
import {
  type AccountInfo,
  agyAccountInfo,
  claudeAccountInfo,
  claudeDefaultDir,
  codexAccountInfo,
  codexDefaultHome,
  cursorAccountInfo,
  deleteClaudeKeychainEntry,
} from './credentials.ts'
import * as store from './store.ts'

interface Tool {
  readonly command: string
  readonly name: string
  readonly login: readonly string[]
  readonly logout: readonly string[]
}

const CLI: Readonly<Record<SubscriptionProvider, Tool>> = {
  claude: {
    command: 'claude',
    name: 'Claude Code CLI',
    login: ['auth', 'login', '--claudeai'],
    logout: ['auth', 'logout'],
  },
  codex: { command: 'codex', name: 'Codex CLI', login: ['login'], logout: ['logout'] },
  gemini: { command: 'agy', name: 'Antigravity CLI', login: [], logout: ['-p', '/logout'] },
  cursor: { command: 'cursor-agent', name: 'Cursor Agent CLI', login: ['login'], logout: ['logout'] },
}

const SINGLE_LOGIN: Partial<Readonly<Record<SubscriptionProvider, string>>> = {
  gemini: 'Antigravity CLI (`agy`) supports a single system login; multiple isolated accounts are not supported.',
  cursor: 'Cursor Agent (`cursor-agent`) supports a single system login; multiple isolated accounts are not supported.',
}

const LOGOUT_TIMEOUT_MS = 15_000

const accountsChange = changeNotice()

export const onSubscriptionsChanged = accountsChange.subscribe

/** What was last heard of each login. */
const heard = new Map<string, AccountInfo>()

export function listAccounts(): Promise<AccountListing> {
  return list((provider) => listProvider(provider))
}

/** Who only names or chooses an account changes no login: the tools, which can take seconds, are not asked again. */
function listKnownAccounts(): Promise<AccountListing> {
  return list((provider) => listProvider(provider, heard))
}

async function list(
  ofProvider: (provider: SubscriptionProvider) => Promise<readonly SubscriptionAccount[]>,
): Promise<AccountListing> {
  const [claude, codex, gemini, cursor] = await Promise.all(store.PROVIDERS.map(ofProvider))
  return { claude: claude!, codex: codex!, gemini: gemini!, cursor: cursor! }
}

/** Adds an account and begins its login. Nothing stays stored when the login can't start. */
export async function addAccount(
  provider: SubscriptionProvider,
  label?: string | null,
): Promise<{ readonly account: SubscriptionAccount; readonly login: AccountLogin }> {
  store.requireProvider(provider)
  const refusal = SINGLE_LOGIN[provider]
  if (refusal !== undefined) throw new Error(refusal)
  requireCli(provider)
  const { id } = store.createAccount(provider, label)
  let login: AccountLogin
  try {
    login = loginAccount(id)
  } catch (error) {
    store.deleteAccount(id)
    throw error
  }
  changed()
  // Only this provider is asked: another tool that is slow to answer must not hold back the login.
  const account = (await listProvider(provider)).find((entry) => entry.id === id)
  if (!account) throw store.gone()
  return { account, login }
}

/** Runs the tool's own login in a terminal. A login that is still going on is joined. */
export function loginAccount(id: string): AccountLogin {
  const { provider, stored } = resolveAccount(id)
  const command = requireCli(provider)
  if (stored) prepareDir(stored)
  const terminalId = subscriptionLoginTerminalId(id)
  const buffer = ensureTerminal(terminalId, homedir(), {
    command,
    args: CLI[provider].login,
    env: stored ? folderEnv(stored) : {},
    onExit: changed,
  })
  return { terminalId, buffer }
}

/** Logs an account out, and forgets it unless it is the tool's own. Runs that are under way keep their login. */
export async function removeAccount(id: string): Promise<AccountListing> {
  const { provider, stored } = resolveAccount(id)
  killTerminal(subscriptionLoginTerminalId(id))
  if (!stored) {
    await logout(provider, {})
  } else {
    // A folder that isn't ours may be the user's own login.
    if (store.isManagedDir(stored.configDir)) {
      await logout(provider, folderEnv(stored))
      if (provider === 'claude') await deleteClaudeKeychainEntry(stored.configDir)
      // A login may have been started again while the tool logged out.
      killTerminal(subscriptionLoginTerminalId(id))
      await rm(stored.configDir, { recursive: true, force: true }).catch((error: unknown) =>
        console.warn('Could not delete an account folder', error),
      )
    }
    store.deleteAccount(id)
  }
  changed()
  return listAccounts()
}

export async function setActiveAccount(provider: SubscriptionProvider, id: string): Promise<AccountListing> {
  store.setActiveAccount(provider, id)
  changed()
  return listKnownAccounts()
}

export async function renameAccount(id: string, label: string | null): Promise<AccountListing> {
  store.renameAccount(id, label)
  changed()
  return listKnownAccounts()
}

function changed(): void {
  invalidateUsageCache()
  accountsChange.notify()
}

async function listProvider(
  provider: SubscriptionProvider,
  known?: ReadonlyMap<string, AccountInfo>,
): Promise<readonly SubscriptionAccount[]> {
  const active = store.activeAccountId(provider)
  const read = async (stored?: store.StoredAccount): Promise<SubscriptionAccount> => {
    const id = stored?.id ?? store.DEFAULT_ACCOUNT_ID[provider]
    const info =
      known?.get(id) ??
      (await accountInfo(provider, stored?.configDir).catch((): AccountInfo => ({ status: 'unknown' })))
    heard.set(id, info)
    return {
      id,
      provider,
      label: stored ? store.accountLabel(stored, info.email) : 'Default (system CLI login)',
      configDir: stored?.configDir ?? null,
      ...info,
      active: id === active,
      isDefault: !stored,
    }
  }
  return Promise.all([read(), ...store.storedAccounts(provider).map(read)])
}

function accountInfo(provider: SubscriptionProvider, folder?: string): Promise<AccountInfo> {
  switch (provider) {
    case 'claude':
      return claudeAccountInfo(folder)
    case 'codex':
      return codexAccountInfo(folder)
    case 'gemini':
      return agyAccountInfo()
    case 'cursor':
      return cursorAccountInfo()
  }
}

function resolveAccount(id: string): {
  readonly provider: SubscriptionProvider
  readonly stored: store.StoredAccount | null
} {
  const provider = store.defaultProvider(id)
  if (provider) return { provider, stored: null }
  const stored = store.findStored(id)
  if (!stored) throw store.gone()
  return { provider: stored.provider, stored }
}

function requireCli(provider: SubscriptionProvider): string {
  const { command, name } = CLI[provider]
  const program = findProgram(command)
  if (program === null) throw new Error(`${name} (\`${command}\`) was not found on PATH. Install it, then try again.`)
  return program
}

function folderEnv(account: store.StoredAccount): Readonly<Record<string, string>> {
  const variable = store.CONFIG_ENV[account.provider]
  return variable === undefined ? {} : { [variable]: account.configDir }
}

/** Gives a new account the user's own configuration of the tool; what it already has stays. */
function prepareDir(account: store.StoredAccount): void {
  mkdirSync(account.configDir, { recursive: true, mode: 0o700 })
  const [from, files] =
    account.provider === 'codex'
      ? [codexDefaultHome(), ['config.toml', 'AGENTS.md']]
      : [claudeDefaultDir(), ['settings.json', 'CLAUDE.md']]
  for (const file of files) {
    if (!existsSync(join(from, file)) || existsSync(join(account.configDir, file))) continue
    try {
      copyFileSync(join(from, file), join(account.configDir, file), constants.COPYFILE_EXCL)
    } catch (error) {
      console.warn(`Could not copy ${file} for a new account`, error)
    }
  }
}

async function logout(provider: SubscriptionProvider, env: Readonly<Record<string, string>>): Promise<void> {
  const { command, logout: args } = CLI[provider]
  await probe(findProgram(command) ?? command, args, { env: { ...agentEnv(), ...env }, timeoutMs: LOGOUT_TIMEOUT_MS })
}
