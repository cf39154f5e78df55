/*
 * Shows the week's billed, reserved and remaining dollars from the budget it is given, with notes
 * for pending requests and for amounts still reserved from earlier weeks. It keeps no state of its
 * own.
 */
import type { OpenRouterBudget } from '../../../../shared/openrouterViews.ts'

/** What the current week has cost. */
export function OpenRouterSpend({ budget }: { readonly budget: OpenRouterBudget }) {
  const { limitUsd, spentUsd, reservedUsd, remainingUsd, resetsAt, pendingRequests, priorReservedUsd } = budget
  // A null limit means unlimited, so zero remaining counts as exhausted only where a limit is set.
  // A limit of 0 with nothing remaining counts too.
  const exhausted = limitUsd !== null && remainingUsd === 0
  // The reset time is shown in UTC, not local time. The replacements expect a whole second: a time
  // ending in T00:00:00.000Z reads 00:00:00 UTC.
  return (
    <section
      aria-label="OpenRouter weekly spending"
      className="mt-4 grid gap-[3px] text-sm text-muted tabular-nums select-text"
    >
      <p className="mb-1 text-base font-title text-fg">
        Billed USD this week: <Usd amount={spentUsd} />
      </p>
      <p>
        Reserved: <Usd amount={reservedUsd} /> · {pendingRequests} pending
      </p>
      {limitUsd === null ? (
        <p>Weekly limit: unlimited</p>
      ) : (
        <p {...(exhausted && { role: 'status', className: 'text-failed' })}>
          Remaining: <Usd amount={remainingUsd ?? 0} /> of ${limitUsd.toFixed(2)}
          {exhausted && ' · Budget exhausted; new OpenRouter requests are blocked.'}
        </p>
      )}
      <p>Resets {new Date(resetsAt).toISOString().replace('T', ' ').replace('.000Z', ' UTC')}</p>
      {pendingRequests > 0 && (
        <p className="mt-1.5 text-cap/4 text-faint">
          Reservations cover each request’s maximum charge. Missing usage stays reserved until OpenRouter confirms the
          cost.
        </p>
      )}
      {priorReservedUsd > 0 && (
        <p className="mt-1.5 text-waiting">
          Earlier weeks still have <Usd amount={priorReservedUsd} /> awaiting reconciliation.
        </p>
      )}
    </section>
  )
}

/** Requests cost fractions of a cent: all digits stand there, the last ones quieter. */
function Usd({ amount }: { readonly amount: number }) {
  // Six decimals, split before the last four: 1.234567 becomes 1.23 and a quieter 4567, and 0
  // becomes 0.00 and 0000.
  const digits = amount.toFixed(6)
  return (
    <>
      ${digits.slice(0, -4)}
      <span className="font-text opacity-72">{digits.slice(-4)}</span>
    </>
  )
}
