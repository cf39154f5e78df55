import { TIERS, type Tier } from '../../../shared/settings.ts'
import { Chip } from '../kit/Chip.tsx'
import type { Tone } from '../kit/tone.ts'

const TONES: Readonly<Record<Tier, Tone>> = { trivial: 'muted', light: 'accent-2', standard: 'accent', hard: 'pink' }

/** How difficult the work is that a model gets. */
export function TierPill({ tier }: { readonly tier: Tier }) {
  const title = TIERS.find(({ id }) => id === tier)?.title ?? tier
  return (
    <Chip
      tone={TONES[tier]}
      className="w-[72px] justify-center px-0 text-[10.5px] font-[600] tracking-[0.02em] uppercase"
    >
      {title}
    </Chip>
  )
}
