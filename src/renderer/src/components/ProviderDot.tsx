import { cn } from '../lib/cn.ts'
import { providerColour } from './provider.ts'

/** Before a model choice: whose model it is. */
export function ProviderDot({ provider, className }: { readonly provider: string; readonly className?: string }) {
  const colour = providerColour(provider)
  return (
    <i
      aria-hidden
      className={cn('inline-block size-2 flex-none rounded-full', className)}
      style={{ background: colour, boxShadow: `0 0 7px color-mix(in srgb, ${colour} 70%, transparent)` }}
    />
  )
}
