/*
 * Lists the accounts of each subscription provider and lets the user add, log in, activate, rename
 * and remove them. Most actions go through run under a text key; doing holds that key and so tells
 * which button is busy. Adding or logging in opens a login terminal above the lists, one at a
 * time. The terminal's text is gathered outside this component, which is why the order of joining
 * and showing a login matters.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { PROGRAMS, SUBSCRIPTION_ORDER } from '../../../../shared/programs/index.ts'
import { subscriptionLoginTerminalId } from '../../../../shared/terminalIds.ts'
import type { SubscriptionAccount, SubscriptionProvider } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { toast } from '../../kit/toast.tsx'
import { AccountRow } from './AccountRow.tsx'
import { joinLogin } from './logins.ts'
import { LoginTerminal } from './LoginTerminal.tsx'
import { ActionError } from './parts.tsx'
import { useAccounts } from './useAccounts.ts'
import { useAction } from './useAction.ts'

interface ProviderSection {
  readonly provider: SubscriptionProvider
  readonly title: string
  /** The program's command. */
  readonly command: string
  /**
   * False for a program without a variable that points it at another account; its section then has
   * no add button.
   */
  readonly severalAccounts: boolean
}

/**
 * Built once at load, in the order of SUBSCRIPTION_ORDER, which is also the order on the page.
 */
const SECTIONS: readonly ProviderSection[] = SUBSCRIPTION_ORDER.map((provider) => {
  const { command, subscription, accountVariable } = PROGRAMS[provider]
  return { provider, title: subscription.title, command, severalAccounts: accountVariable !== undefined }
})

interface ShownLogin {
  readonly terminalId: string
  readonly title: string
  /** Every start of a login has a view of its own. */
  readonly start: number
}

/** Who the agents work as. */
export function SubscriptionsSettings() {
  const accounts = useAccounts()
  const { doing, error, run } = useAction((description) => toast.error('Subscription action failed', { description }))
  const [login, setLogin] = useState<ShownLogin | null>(null)
  // The count goes up with each call, 1 and then 2, and is the terminal's React key. Logging in
  // again to the same account keeps the terminalId, so without a new key the old view would stay
  // mounted with its old screen.
  const showLogin = (terminalId: string, section: ProviderSection, { label }: SubscriptionAccount): void =>
    setLogin((last) => ({ terminalId, title: `${section.title} · ${label}`, start: (last?.start ?? 0) + 1 }))

  // Doesn't call joinLogin, unlike logIn: that would replace the output already gathered for the
  // new login and forget its exit code. The key given to run must match the one that the add
  // button compares with doing.
  const add = (section: ProviderSection): void => {
    run(`add ${section.provider}`, async () => {
      const { account, login: begun } = await kivo.subscriptions.add(section.provider)
      // Its first words may have come before this answer, even its last.
      showLogin(begun.terminalId, section, account)
    })
  }
  const logIn = (section: ProviderSection, account: SubscriptionAccount): void => {
    run(`log in ${account.id}`, async () => {
      const joined = await kivo.subscriptions.login(account.id)
      // Has to come before showLogin. It puts the core's buffer in place of the older text and
      // drops an earlier exit code, so that the view mounted next starts from the present login.
      joinLogin(joined)
      showLogin(joined.terminalId, section, account)
    })
  }
  // Marks the account as active before the core has answered, then lets the answer settle the
  // listing.
  const activate = (account: SubscriptionAccount): void => {
    run(`activate ${account.id}`, async () => {
      accounts.showActive(account)
      try {
        await accounts.show(kivo.subscriptions.setActive(account.provider, account.id))
      } catch (failure) {
        // The early mark may be wrong now, so the listing is fetched again. A failure of that is
        // swallowed, or it would hide the one that matters.
        await accounts.reload().catch(() => undefined)
        // Thrown on so that run sees the action as failed.
        throw failure
      }
    })
  }
  // Gives its promise to the row instead of calling run itself; if the core refuses, neither the
  // terminal nor the toast is touched.
  const remove = (account: SubscriptionAccount): Promise<void> =>
    accounts.show(kivo.subscriptions.remove(account.id)).then(() => {
      // Closes the terminal only if it belongs to the removed account. It looks at the state of
      // that moment, since another login may have been opened during the wait.
      setLogin((last) => (last?.terminalId === subscriptionLoginTerminalId(account.id) ? null : last))
      toast.success(account.isDefault ? 'Signed out' : 'Account removed')
    })

  return (
    <>
      <p className="text-sm text-muted">
        Subscriptions are used through the Claude Code, Codex, Antigravity (`agy`) and Cursor Agent (`cursor-agent`)
        CLIs, never through an API key. Extra Claude and Codex accounts are stored in isolated config dirs inside kIVO.
        The active account is used for all new agent runs; a resumed session keeps the account it started with.
      </p>
      <ActionError className="mt-2">{error || accounts.error}</ActionError>
      {login && (
        <LoginTerminal key={login.start} id={login.terminalId} title={login.title} onClose={() => setLogin(null)} />
      )}
      {SECTIONS.map((section) => (
        <section key={section.provider} aria-label={section.title} className="mt-2.5">
          <header className="mb-[3px] flex h-[30px] items-center justify-between">
            <h3 className="font-title">{section.title}</h3>
            {section.severalAccounts ? (
              <Button
                size="sm"
                icon={<Plus />}
                busy={doing === `add ${section.provider}`}
                disabled={doing !== null}
                onClick={() => add(section)}
              >
                Add account
              </Button>
            ) : (
              <span className="text-sm text-faint">Uses a single system login</span>
            )}
          </header>
          {accounts.listing ? (
            <div className="grid grid-cols-[minmax(0,1fr)] gap-1.5">
              {accounts.listing[section.provider].map((account) => (
                <AccountRow
                  key={account.id}
                  account={account}
                  command={section.command}
                  doing={doing}
                  run={run}
                  onActivate={() => activate(account)}
                  onLogIn={() => logIn(section, account)}
                  onRename={(label) => accounts.show(kivo.subscriptions.rename(account.id, label))}
                  onRemove={() => remove(account)}
                />
              ))}
            </div>
          ) : (
            // As high as one account: what stands below would jump when they come.
            <Loading className="h-[85px] items-start" />
          )}
        </section>
      ))}
    </>
  )
}
