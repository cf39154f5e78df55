/*
 * Draws a pill with a provider's dot and a label, tinted in that provider's colour.
 */
import { cn } from '../lib/cn.ts'
import { providerColour } from './provider.ts'
import { ProviderDot } from './ProviderDot.tsx'

interface AgentChipProps {
  readonly provider: string
  /** The model, as people call it. */
  readonly label: string
  readonly className?: string
}

/** Who ran. */
export function AgentChip({ provider, label, className }: AgentChipProps) {
  // Known only at run time, so the tints are inline styles and not classes: 9% of the colour fills
  // the pill and 32% draws its ring. A label too long for the pill is cut off, and its title still
  // tells all of it.
  const colour = providerColour(provider)
  return (
    <span
      className={cn(
        'inline-flex h-5 min-w-0 items-center gap-1.5 rounded-full pr-2 pl-[7px] text-cap/none font-ui whitespace-nowrap text-soft',
        className,
      )}
      style={{
        background: `color-mix(in srgb, ${colour} 9%, transparent)`,
        boxShadow: `inset 0 0 0 1px color-mix(in srgb, ${colour} 32%, transparent)`,
      }}
    >
      <ProviderDot provider={provider} className="size-1.5" />
      <span title={label} className="truncate leading-4">
        {label}
      </span>
    </span>
  )
}
