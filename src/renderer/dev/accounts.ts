/*
 * Serves the subscriptions part of KivoApi from accounts held in memory. A flag picks one of two
 * starting listings, and each edit builds a new listing, keeps it in the closure and then signals
 * onChanged. That signal has no payload, so a listener has to call list again to learn what
 * changed. A login only writes a prompt to the shared terminal channel; it leaves the account's
 * status as it was.
 */
import type { KivoApi } from '../../shared/api.ts'
import { forEachProgram } from '../../shared/programs/index.ts'
import type { AccountListing, SubscriptionAccount, SubscriptionProvider } from '../../shared/types.ts'
import { channel, type Channel } from './channel.ts'

function own(provider: SubscriptionProvider, more: Partial<SubscriptionAccount>): SubscriptionAccount {
  return {
    id: `default-${provider}`,
    provider,
    label: 'Default (system CLI login)',
    configDir: null,
    status: 'ok',
    active: true,
    isDefault: true,
    ...more,
  }
}

function added(provider: SubscriptionProvider, id: string, more: Partial<SubscriptionAccount>): SubscriptionAccount {
  const configDir = `/Users/mara/Library/Application Support/kivo/accounts/${id}`
  // The caller's fields are spread last, so they win over the inactive default: the work account
  // passes active: true and stays active.
  return { ...own(provider, {}), id, configDir, isDefault: false, active: false, ...more }
}

const NEWCOMER: AccountListing = forEachProgram((provider) => [own(provider, { status: 'logged-out' })])

/**
 * NEWCOMER goes first, so a provider without an entry below keeps its single logged-out default
 * account.
 */
const LISTING: AccountListing = {
  ...NEWCOMER,
  claude: [
    own('claude', { email: 'mara.k@post.example', plan: 'pro', active: false }),
    added('claude', 'work', { label: 'work', email: 'mara@ferry.example', plan: 'max', active: true }),
  ],
  codex: [
    own('codex', { email: 'mara@ferry.example', plan: 'pro' }),
    added('codex', 'second', { label: 'Account 2', status: 'expired' }),
  ],
  gemini: [own('gemini', { email: 'mara.k@post.example' })],
}

/** The accounts of a user who has been here for long, or of one who has no agent program yet. */
export function fakeAccounts(
  newcomer: boolean,
  terminalData: Channel<{ id: string; data: string }>,
): KivoApi['subscriptions'] {
  let listing = newcomer ? NEWCOMER : LISTING
  const changed = channel<void>()
  // Runs the edit over the accounts of every provider. A null result becomes an empty array, which
  // flatMap flattens away, so null means removal.
  const change = (edit: (account: SubscriptionAccount) => SubscriptionAccount | null): AccountListing => {
    listing = Object.fromEntries(
      Object.entries(listing).map(([provider, accounts]) => [
        provider,
        accounts.flatMap((account: SubscriptionAccount) => edit(account) ?? []),
      ]),
    ) as unknown as AccountListing
    changed.emit()
    return listing
  }
  const begin = (id: string): { terminalId: string; buffer: string } => {
    if (newcomer) {
      throw new Error('Claude Code CLI (`claude`) was not found on PATH. Install it, then try again.')
    }
    const terminalId = `subscription-login-${id}`
    // The delay lets the caller receive the terminalId before the first output for it arrives.
    setTimeout(() => terminalData.emit({ id: terminalId, data: LOGIN }), 20)
    return { terminalId, buffer: '' }
  }
  return {
    list: async () => listing,
    add: async (provider) => {
      const account = added(provider, 'new', { label: 'Account 3', status: 'logged-out' })
      // Comes before the listing is touched: for a newcomer begin throws, and no account is added.
      const login = begin(account.id)
      listing = { ...listing, [provider]: [...listing[provider], account] }
      changed.emit()
      return { account, login }
    },
    login: async (id) => begin(id),
    remove: async (id) => change((account) => (account.id === id ? null : account)),
    setActive: async (provider, id) =>
      change((account) => (account.provider === provider ? { ...account, active: account.id === id } : account)),
    // An empty label falls back to a fixed name, so no account is left without one.
    rename: async (id, label) =>
      change((account) => (account.id === id ? { ...account, label: label || 'Account 2' } : account)),
    onChanged: changed.subscribe,
  }
}

const LOGIN =
  'Opening browser to sign in…\r\n\r\nIf the browser didn’t open, visit:\r\n\x1b[36mhttps://login.example/oauth/authorize?code=true&client=9d1c250a\x1b[0m\r\n\r\nPaste code here if prompted > '
