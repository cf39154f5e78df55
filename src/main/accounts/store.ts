import { randomUUID } from 'node:crypto'
import { isAbsolute, join, relative } from 'node:path'
import { forEachProgram, PROGRAMS, SUBSCRIPTION_ORDER } from '../../shared/programs/index.ts'
import type { AgentProvider, SubscriptionProvider } from '../../shared/types.ts'
import { asRecord, type JsonRecord, listOf } from '../../shared/json.ts'
import { cut } from '../../shared/texts.ts'
import { setting, writeSetting } from '../db/settings.ts'

/** The program's own system login. It always exists and is never stored. */
export const DEFAULT_ACCOUNT_ID: Readonly<Record<SubscriptionProvider, string>> = forEachProgram(
  (provider) => `${provider}-default`,
)

/** The setting that holds all of this. */
export const ACCOUNTS_KEY = 'subscriptions.accounts'
const MAX_LABEL = 60

/** A login that the user has added: a folder of its own for the program. */
export interface StoredAccount {
  readonly id: string
  readonly provider: SubscriptionProvider
  /** Null for an automatic label. */
  readonly label: string | null
  readonly configDir: string
  readonly addedAt: number
}

interface Accounts {
  readonly accounts: readonly StoredAccount[]
  /** The active added account of each provider, or null for the default one. */
  readonly active: Readonly<Record<SubscriptionProvider, string | null>>
}

let root: string | undefined

export function configureSubscriptions(folder: string): void {
  root = folder
}

function subscriptionsDir(): string {
  if (root === undefined) throw new Error('Subscription storage is not configured.')
  return root
}

/** Whether a folder is one that we made for an account. Only such folders are logged out and deleted. */
export function isManagedDir(folder: string): boolean {
  if (root === undefined || !isAbsolute(folder)) return false
  const segments = relative(root, folder).split(/[/\\]/)
  return segments.length === 2 && !segments.some((segment) => segment === '' || segment.startsWith('..'))
}

export function storedAccounts(provider?: SubscriptionProvider): readonly StoredAccount[] {
  const { accounts } = load()
  return provider === undefined ? accounts : accounts.filter((account) => account.provider === provider)
}

export function findStored(id: string): StoredAccount | null {
  return load().accounts.find((account) => account.id === id) ?? null
}

export function defaultProvider(id: string): SubscriptionProvider | undefined {
  return SUBSCRIPTION_ORDER.find((provider) => DEFAULT_ACCOUNT_ID[provider] === id)
}

export function accountExists(id: string, provider?: AgentProvider): boolean {
  const owner = defaultProvider(id) ?? findStored(id)?.provider
  return owner !== undefined && (provider === undefined || owner === provider)
}

export function createAccount(provider: SubscriptionProvider, label: unknown): StoredAccount {
  requireProvider(provider)
  const id = randomUUID()
  const configDir = join(subscriptionsDir(), provider, id)
  const account = { id, provider, label: normalizeLabel(label), configDir, addedAt: Date.now() }
  const stored = load()
  save({ ...stored, accounts: [...stored.accounts, account] })
  return account
}

export function deleteAccount(id: string): StoredAccount | null {
  const { accounts, active } = load()
  const account = accounts.find((entry) => entry.id === id)
  if (!account) return null
  save({
    accounts: accounts.filter((entry) => entry !== account),
    active: active[account.provider] === id ? { ...active, [account.provider]: null } : active,
  })
  return account
}

export function setActiveAccount(provider: SubscriptionProvider, id: string): void {
  requireProvider(provider)
  if (!accountExists(id, provider)) throw gone()
  const { accounts, active } = load()
  save({ accounts, active: { ...active, [provider]: id === DEFAULT_ACCOUNT_ID[provider] ? null : id } })
}

export function renameAccount(id: string, label: unknown): void {
  if (defaultProvider(id)) throw new Error('The default account cannot be renamed.')
  const { accounts, active } = load()
  if (!accounts.some((account) => account.id === id)) throw gone()
  const renamed = accounts.map((account) =>
    account.id === id ? { ...account, label: normalizeLabel(label) } : account,
  )
  save({ accounts: renamed, active })
}

export function activeAccountId(provider: SubscriptionProvider): string {
  return load().active[provider] ?? DEFAULT_ACCOUNT_ID[provider]
}

export function accountConfigDir(id: string): string | null {
  return findStored(id)?.configDir ?? null
}

/**
 * What points the provider's program at an account: the named one while it exists, else the active one.
 * The default account needs nothing, so the program looks where it always does.
 */
export function accountEnv(provider: AgentProvider, id?: string): Readonly<Record<string, string>> {
  if (provider === 'openrouter') return {}
  const variable = PROGRAMS[provider].accountVariable
  if (variable === undefined) return {}
  const chosen = id !== undefined && accountExists(id, provider) ? id : activeAccountId(provider)
  const folder = accountConfigDir(chosen)
  return folder === null ? {} : { [variable]: folder }
}

/** How an added account is called: by its label, its login's e-mail, or its number; the default account counts as 1. */
export function accountLabel(account: StoredAccount, email?: string): string {
  const position = storedAccounts(account.provider).findIndex((entry) => entry.id === account.id)
  return account.label ?? email ?? `Account ${position + 2}`
}

/** The label of the provider's active account when that is an added one. */
export function activeAccountLabel(provider: SubscriptionProvider): string | undefined {
  const account = findStored(activeAccountId(provider))
  return account ? accountLabel(account) : undefined
}

export function gone(): Error {
  return new Error('This account no longer exists.')
}

export function requireProvider(provider: unknown): void {
  if (!SUBSCRIPTION_ORDER.some((known) => known === provider)) throw new Error('Unknown subscription provider.')
}

function normalizeLabel(label: unknown): string | null {
  if (typeof label !== 'string') return null
  // eslint-disable-next-line no-control-regex
  const text = label.replace(/[\u0000-\u001f\u007f]/g, ' ').trim()
  return cut(text, MAX_LABEL).trim() || null
}

/** Whatever is stored, only complete records come out. */
function load(): Accounts {
  const stored = asRecord(readStored())
  const accounts = listOf(stored['accounts']).flatMap((entry) => readAccount(asRecord(entry)))
  const chosen = asRecord(stored['active'])
  const activeOf = (provider: SubscriptionProvider): string | null =>
    accounts.find((account) => account.provider === provider && account.id === chosen[provider])?.id ?? null
  return {
    accounts,
    active: forEachProgram(activeOf),
  }
}

function readStored(): unknown {
  try {
    return setting<unknown>(ACCOUNTS_KEY, null)
  } catch {
    return null
  }
}

function readAccount(entry: JsonRecord): readonly StoredAccount[] {
  const { id, label, configDir, addedAt } = entry
  const provider = SUBSCRIPTION_ORDER.find((known) => known === entry['provider'])
  // A relative or empty folder would stand for the user's own login.
  if (typeof id !== 'string' || !provider || typeof configDir !== 'string' || !isAbsolute(configDir)) return []
  return [
    {
      id,
      provider,
      label: typeof label === 'string' ? label : null,
      configDir,
      addedAt: typeof addedAt === 'number' ? addedAt : 0,
    },
  ]
}

function save(accounts: Accounts): void {
  writeSetting(ACCOUNTS_KEY, accounts)
}
