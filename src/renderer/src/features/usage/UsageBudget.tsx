/*
 * Draws the weekly budget as a meter row with a line of amounts below it. Both carry the same
 * tooltip, which gives the figures in more detail than the text has room for.
 */
import type { OpenRouterBudget } from '../../../../shared/openrouterViews.ts'
import { budgetPercent, formatUsd, isExhausted } from '../../lib/openrouterUsage.ts'
import { dateAndTime } from '../../lib/format.ts'
import { UsageRow } from './UsageRow.tsx'

/** The week's spending on hosted models. */
export function UsageBudget({ budget }: { readonly budget: OpenRouterBudget }) {
  // A null limit means that there is none: the row then shows ∞ in place of a percentage, and the
  // "of" part of the text is left out. A limit of 0 is a real limit and is shown.
  const { limitUsd, spentUsd, reservedUsd, resetsAt } = budget
  // Six decimals keep small charges visible: 0.0042 becomes $0.004200.
  const title = `Spent $${spentUsd.toFixed(6)} · Reserved $${reservedUsd.toFixed(6)} · Resets ${dateAndTime(resetsAt)}`
  return (
    <div className="pt-1 pb-[5px]">
      <header className="mb-0.5 flex items-baseline gap-[5px] text-faint">
        <b className="text-sm/[14px] font-title text-soft">OpenRouter</b>
        billed USD
      </header>
      <UsageRow
        label="Week"
        percent={budgetPercent(budget)}
        resetsAt={resetsAt}
        title={title}
        {...(limitUsd === null && { figure: '∞' })}
      />
      <p title={title} className="flex gap-1 whitespace-nowrap text-faint">
        <span>
          {formatUsd(spentUsd)} spent{limitUsd !== null && ` of ${formatUsd(limitUsd)}`}
        </span>
        {reservedUsd > 0 && <span className="truncate">· {formatUsd(reservedUsd)} reserved</span>}
        {isExhausted(budget) && <span className="ml-auto text-failed">Budget exhausted</span>}
      </p>
    </div>
  )
}
