/*
 * Shows the models of one tier as an ordered list that can be added to, reordered, changed and cut
 * down. Each edit builds a new roster for all tiers and hands it to onChange; nothing is kept
 * here, and the list changes when the new roster comes back as a prop. Before a move or removal
 * the card notes which buttons should get the focus, and the layout effect picks one once the new
 * rows stand. Those buttons are found by their data-place, so its wording must be the same in the
 * rows and in the handlers.
 */
import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import type { AgentConfig, Tier } from '../../../../shared/types.ts'
import { ModelPicker } from '../../components/ModelPicker.tsx'
import { TierPill } from '../../components/TierPill.tsx'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { useStore } from '../../store/useStore.ts'
import { box } from './parts.tsx'
import { nextModelForTier, swapped, tierEntries, withAdded, type Roster, type TierEntry } from './rosterEdits.ts'

interface TierCardProps {
  readonly tier: Tier
  readonly hint: string
  /**
   * The whole roster, with the models of the other tiers too.
   */
  readonly roster: Roster
  readonly migratedModels: readonly string[]
  readonly onChange: (roster: Roster) => void
}

/** The models of one tier in the order in which they are tried. */
export function TierCard({ tier, hint, roster, migratedModels, onChange }: TierCardProps) {
  const models = useStore((state) => state.models)
  // Each entry carries its index in the whole roster. That differs from its position in this list,
  // and edits must use the index.
  const entries = tierEntries(roster, tier, migratedModels)
  const card = useRef<HTMLElement>(null)
  // Places to focus after the next roster change, best first. A ref, because noting them must not
  // cause a render.
  const wanted = useRef<readonly string[]>([])
  // The keyboard goes on with the model that was moved, or where the removed one stood.
  useLayoutEffect(() => {
    // Rows are keyed by position, so after a move the focused button still belongs to the old
    // place. The new place has to be looked up.
    const places = wanted.current.map((name) => card.current?.querySelector<HTMLElement>(`[data-place="${name}"]`))
    // Used once; a later change of the roster from elsewhere must not pull the focus here.
    wanted.current = []
    const now = document.activeElement
    // Body means that the focused button has gone. If the focus is on something outside the card,
    // the user has moved on and it stays there.
    if (now !== document.body && !card.current?.contains(now)) return
    // A disabled button can't take the focus, so the next place in the list is tried.
    places.find((place) => place && !place.matches(':disabled'))?.focus()
  }, [roster])

  const move = (from: number, to: number): void => {
    const [a, b] = [entries[from], entries[to]]
    // Stops a step past either end of the tier.
    if (!a || !b) return
    const ways = [`up ${to}`, `down ${to}`]
    // Prefers the button for the same direction. Moving up from 1 to 0 wants "up 0", which is
    // disabled at the top, so "down 0" gets the focus.
    wanted.current = to < from ? ways : ways.toReversed()
    // Swaps by roster index, as models of other tiers may lie between the two.
    onChange(swapped(roster, a.index, b.index))
  }
  const remove = (position: number, index: number): void => {
    // Removing position 1 of three focuses the model that moved up into 1. If the last was
    // removed, the one before it is next, and "add" remains when no remove button is left or
    // enabled.
    wanted.current = [`remove ${position}`, `remove ${position - 1}`, 'add']
    // toSpliced copies, so the roster from the store isn't changed in place.
    onChange(roster.toSpliced(index, 1))
  }
  return (
    <section ref={card} aria-label={`${tier} tier`} className={`pt-2 pr-2 pb-1.5 pl-3 ${box}`}>
      <header className="flex h-[26px] items-center justify-between">
        <TierPill tier={tier} />
        <Button
          variant="ghost"
          size="sm"
          icon={<Plus />}
          data-place="add"
          onClick={() => onChange(withAdded(roster, entries, nextModelForTier(tier, entries, models)))}
        >
          Add model
        </Button>
      </header>
      <p title={hint} className="mt-0.5 mb-1 truncate text-sm text-faint">
        {hint}
      </p>
      {entries.length === 0 && (
        <p className="py-1.5 text-sm text-muted">No models in this tier — falls back to the nearest configured tier.</p>
      )}
      <ol>
        {entries.map((entry, position) => (
          <TierRow
            key={position}
            entry={entry}
            position={position}
            last={position === entries.length - 1}
            only={roster.length <= 1}
            tier={tier}
            onPick={(agent) => onChange(roster.with(entry.index, { ...agent, tier }))}
            onMove={(step) => move(position, position + step)}
            onRemove={() => remove(position, entry.index)}
          />
        ))}
      </ol>
    </section>
  )
}

interface TierRowProps {
  readonly entry: TierEntry
  /**
   * Counts from 0 within the tier; the row shows it plus one.
   */
  readonly position: number
  /**
   * Blocks removal, so that the roster as a whole can't be emptied here, though a single tier can.
   */
  readonly last: boolean
  /** The roster holds nothing else. */
  readonly only: boolean
  readonly tier: Tier
  readonly onPick: (agent: AgentConfig) => void
  readonly onMove: (step: 1 | -1) => void
  readonly onRemove: () => void
}

function TierRow({ entry, position, last, only, tier, onPick, onMove, onRemove }: TierRowProps) {
  const models = useStore((state) => state.models)
  return (
    <li className="flex items-start gap-2 py-[3px]">
      <span
        title={position === 0 ? 'Primary model for this tier' : `Fallback #${position}`}
        className="machine w-4 leading-(--h-sm) text-faint"
      >
        #{position + 1}
      </span>
      <ModelPicker
        small
        className="flex-1"
        models={models}
        value={entry.agent}
        // These models also find titles for tasks, and must answer in a fixed form.
        requires={{ structuredOutput: tier === 'trivial' }}
        onChange={onPick}
      />
      {entry.migrated && (
        <Chip
          className="mt-1"
          title="Migrated OpenRouter fallback: runs after subscription providers until you move or edit it."
        >
          after subscriptions
        </Chip>
      )}
      <span className="-mx-0.5 flex gap-0.5">
        <Button
          variant="ghost"
          size="icon-sm"
          title="Higher priority"
          aria-label="Move up"
          data-place={`up ${position}`}
          icon={<ArrowUp />}
          disabled={position === 0}
          onClick={() => onMove(-1)}
        />
        <Button
          variant="ghost"
          size="icon-sm"
          title="Lower priority"
          aria-label="Move down"
          data-place={`down ${position}`}
          icon={<ArrowDown />}
          disabled={last}
          onClick={() => onMove(1)}
        />
        <Button
          variant="ghost"
          size="icon-sm"
          title="Remove model"
          data-place={`remove ${position}`}
          icon={<X />}
          disabled={only}
          onClick={onRemove}
        />
      </span>
    </li>
  )
}
