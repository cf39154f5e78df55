/*
 * Edits the weekly OpenRouter limit in a small form. The field shows the saved limit until
 * something is typed, then the typed text until a save succeeds.
 */
import { useState } from 'react'
import type { OpenRouterBudget } from '../../../../shared/openrouterViews.ts'
import { Button } from '../../kit/Button.tsx'
import { Input } from '../../kit/Input.tsx'
import { Label } from '../../kit/Label.tsx'
import type { Perform } from './useAction.ts'
import type { Action } from './useAction.ts'

interface WeeklyBudgetProps {
  readonly budget: OpenRouterBudget
  readonly doing: Action['doing']
  readonly perform: Perform
}

export function WeeklyBudget({ budget, doing, perform }: WeeklyBudgetProps) {
  /** As typed; null while it shows the saved limit. */
  const [typed, setTyped] = useState<string | null>(null)
  // An emptied field is '' and not null, so it stays empty instead of jumping back to the saved
  // limit. A saved 0 shows as "0", no limit as blank.
  const text = typed ?? budget.limitUsd?.toString() ?? ''
  const save = (): void => {
    const work = async (): Promise<void> => {
      // Blank has to be tested first: Number('') is 0, which would block all spending instead of
      // lifting the limit.
      await kivo.openrouter.setBudget({ limitUsd: text.trim() === '' ? null : Number(text) })
      // Reached only if the call succeeded; after a failure the typed text stays for another try.
      setTyped(null)
    }
    perform('budget', work, 'Weekly limit updated. Accumulated charges and reservations are preserved.')
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        save()
      }}
    >
      <Label htmlFor="openrouter-limit" hint="Blank = unlimited · 0 = blocked">
        Weekly budget
      </Label>
      <div className="flex gap-2">
        <Input
          id="openrouter-limit"
          type="number"
          aria-label="OpenRouter weekly limit in USD"
          min={0}
          max={1_000_000}
          step={0.01}
          placeholder="Unlimited (USD)"
          value={text}
          onChange={(event) => setTyped(event.target.value)}
          className="tabular-nums [&::-webkit-inner-spin-button]:appearance-none"
        />
        <Button type="submit" busy={doing === 'budget'} disabled={doing !== null}>
          Save
        </Button>
      </div>
    </form>
  )
}
