import { useCallback, useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { AccountListing, SubscriptionAccount } from '../../../../shared/types.ts'

interface Accounts {
  readonly listing: AccountListing | undefined
  /** Why the last list did not come. */
  readonly error: string
  /** Shows the answer, unless one that was asked for later is there already. */
  readonly show: (answer: Promise<AccountListing>) => Promise<void>
  readonly reload: () => Promise<void>
  /** Before the core has asked all tools how they are. */
  readonly showActive: (account: SubscriptionAccount) => void
}

/** Each tool has to be asked how it is, which takes a while. Until then the list of the last time shows. */
let lastListing: AccountListing | undefined

/** The logins of all agent programs, kept up to date. */
export function useAccounts(): Accounts {
  const [listing, setListing] = useState(lastListing)
  const [error, setError] = useState('')
  const asked = useRef(0)
  const shown = useRef(0)
  const show = useCallback(async (answer: Promise<AccountListing>) => {
    const turn = ++asked.current
    const next = await answer
    if (turn < shown.current) return
    shown.current = turn
    lastListing = next
    setListing(next)
    setError('')
  }, [])
  const reload = useCallback(() => show(kivo.subscriptions.list()), [show])
  useEffect(() => {
    const load = (): void => void reload().catch((failure: unknown) => setError(errorText(failure)))
    load()
    return kivo.subscriptions.onChanged(load)
  }, [reload])
  const showActive = ({ provider, id }: SubscriptionAccount): void =>
    setListing(
      (last) => last && { ...last, [provider]: last[provider].map((one) => ({ ...one, active: one.id === id })) },
    )
  return { listing, error, show, reload, showActive }
}
