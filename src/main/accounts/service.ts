import { copyFileSync, constants, existsSync, mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { askEachProgram, PROGRAMS } from '../../shared/programs/index.ts'
import { subscriptionLoginTerminalId } from '../../shared/terminalIds.ts'
import type { AccountListing, AccountLogin, SubscriptionAccount, SubscriptionProvider } from '../../shared/types.ts'
import { changeNotice } from '../base/changeNotice.ts'
import { agentEnv } from '../base/env.ts'
import { findProgram } from '../base/findProgram.ts'
import { probe } from '../base/processes.ts'
import { ensureTerminal, killTerminal } from '../terminal/terminals.ts'
import { invalidateUsageCache } from './usage/usage.ts'
import { askKeychainAgain } from './programs/claudeKeychain.ts'
import { PROGRAM_ACCOUNTS } from './programs/index.ts'
import type { AccountInfo } from './programs/program.ts'
import * as store from './store.ts'

const LOGOUT_TIMEOUT_MS = 15_000

const accountsChange = changeNotice()

export const onSubscriptionsChanged = accountsChange.subscribe

/** What was last heard of each login. */
const heard = new Map<string, AccountInfo>()

/** For a user who looks at their logins. */
export function listAccounts(): Promise<AccountListing> {
  askKeychainAgain()
  return askEachProgram((provider) => listProvider(provider))
}

/** Who only names or chooses an account changes no login: the programs, which can take seconds, are not asked again. */
function listKnownAccounts(): Promise<AccountListing> {
  return askEachProgram((provider) => listProvider(provider, heard))
}

/** Adds an account and begins its login. Nothing stays stored when the login can't start. */
export async function addAccount(
  provider: SubscriptionProvider,
  label?: string | null,
): Promise<{ readonly account: SubscriptionAccount; readonly login: AccountLogin }> {
  store.requireProvider(provider)
  const { singleLogin } = PROGRAM_ACCOUNTS[provider]
  if (singleLogin !== undefined) throw new Error(singleLogin)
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
  // Only this provider is asked: another program that is slow to answer must not hold back the login.
  const account = (await listProvider(provider)).find((entry) => entry.id === id)
  if (!account) throw store.gone()
  return { account, login }
}

/** Runs the program's own login in a terminal. A login that is still going on is joined. */
export function loginAccount(id: string): AccountLogin {
  const { provider, stored } = resolveAccount(id)
  const command = requireCli(provider)
  if (stored) prepareDir(stored)
  const terminalId = subscriptionLoginTerminalId(id)
  const buffer = ensureTerminal(terminalId, homedir(), {
    command,
    args: PROGRAM_ACCOUNTS[provider].login,
    env: stored ? folderEnv(stored) : {},
    onExit: changed,
  })
  return { terminalId, buffer }
}

/** Logs an account out, and forgets it unless it is the program's own. Runs that are under way keep their login. */
export async function removeAccount(id: string): Promise<AccountListing> {
  const { provider, stored } = resolveAccount(id)
  killTerminal(subscriptionLoginTerminalId(id))
  if (!stored) {
    await logout(provider, {})
  } else {
    // A folder that isn't ours may be the user's own login.
    if (store.isManagedDir(stored.configDir)) {
      await logout(provider, folderEnv(stored))
      await PROGRAM_ACCOUNTS[provider].forget?.(stored.configDir)
      // A login may have been started again while the program logged out.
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

/** By the user. */
function changed(): void {
  askKeychainAgain()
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
      (await PROGRAM_ACCOUNTS[provider].info(stored?.configDir).catch((): AccountInfo => ({ status: 'unknown' })))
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
  const { command, name } = PROGRAMS[provider]
  const program = findProgram(command)
  if (program === null)
    throw new Error(`${name} CLI (\`${command}\`) was not found on PATH. Install it, then try again.`)
  return program
}

function folderEnv(account: store.StoredAccount): Readonly<Record<string, string>> {
  const variable = PROGRAMS[account.provider].accountVariable
  return variable === undefined ? {} : { [variable]: account.configDir }
}

/** Gives a new account the user's own configuration of the program; what it already has stays. */
function prepareDir(account: store.StoredAccount): void {
  mkdirSync(account.configDir, { recursive: true, mode: 0o700 })
  const configuration = PROGRAM_ACCOUNTS[account.provider].configuration?.()
  if (!configuration) return
  const { folder: from, files } = configuration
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
  const { command } = PROGRAMS[provider]
  const args = PROGRAM_ACCOUNTS[provider].logout
  await probe(findProgram(command) ?? command, args, { env: { ...agentEnv(), ...env }, timeoutMs: LOGOUT_TIMEOUT_MS })
}
