/*
 * Edits how far the pipeline goes by itself: the limit on fix rounds, the way work is applied to
 * main, and whether dropping a card starts agents. The values are read from the draft's settings,
 * and each control sends back just its own field through `change`, which leaves the other settings
 * as they are.
 */
import type { ApplyStrategy } from '../../../../../shared/settings.ts'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Select } from '../../../kit/Select.tsx'
import { Section } from './Section.tsx'
import type { ProjectDraft } from './useProjectDraft.ts'

/**
 * The options below have no value attribute, so their text is their value: picking "3" arrives as
 * a string and is turned into the number 3 before it enters the draft.
 */
const FIX_ROUNDS: readonly number[] = [0, 1, 2, 3, 5]

/**
 * `change` can be taken out of the draft because it is a closure that does not use `this`.
 */
export function PipelineSection({ draft: { settings, change } }: { readonly draft: ProjectDraft }) {
  const { maxReviewRounds, applyStrategy, autoStart } = settings
  return (
    <Section title="Pipeline">
      <div className="grid grid-cols-2 gap-4">
        <div>
          <Label htmlFor="fix-rounds" hint="after each review">
            Max fix rounds
          </Label>
          <Select
            id="fix-rounds"
            value={String(maxReviewRounds)}
            onChange={(rounds) => change({ maxReviewRounds: Number(rounds) })}
          >
            {/* A phone may have set another number; without its entry the list would show the first one. */}
            {!FIX_ROUNDS.includes(maxReviewRounds) && <option value={maxReviewRounds} label=" " hidden />}
            {FIX_ROUNDS.map((rounds) => (
              <option key={rounds}>{rounds}</option>
            ))}
          </Select>
        </div>
        <div>
          <Label htmlFor="apply-strategy">Apply to main as</Label>
          <Select
            id="apply-strategy"
            value={applyStrategy}
            onChange={(strategy) => change({ applyStrategy: strategy as ApplyStrategy })}
          >
            <option value="squash">Squash commit</option>
            <option value="merge">Merge commit</option>
          </Select>
        </div>
      </div>
      <Checkbox className="mt-3.5" checked={autoStart} onChange={(on) => change({ autoStart: on })}>
        Start agents when a card is dropped into In Progress
      </Checkbox>
    </Section>
  )
}
