import { RefreshCw } from 'lucide-react'
import { PROGRAMS, SUBSCRIPTION_ORDER } from '../../../../shared/programs/index.ts'
import { Button } from '../../kit/Button.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { cn } from '../../lib/cn.ts'
import { useOpenRouter } from '../../store/useOpenrouter.ts'
import { UsageBudget } from './UsageBudget.tsx'
import { UsageProvider } from './UsageProvider.tsx'
import { useUsage } from './useUsage.ts'

/** What is used of each subscription, and when it starts anew. */
export function UsagePanel() {
  const { data, loading, reload } = useUsage()
  const { connection, budget } = useOpenRouter()
  return (
    <section
      aria-label="Usage"
      // All is as wide with a scroll bar as without, which lies in the padding.
      className="-mx-2 mt-2 min-h-0 overflow-x-hidden overflow-y-auto mask-b-from-[calc(100%-12px)] border-t border-line px-4 pt-1 pb-3 text-cap *:w-[calc(var(--sidebar)-32px)]"
    >
      <div className="flex h-8 w-[calc(var(--sidebar)-24px)]! items-center">
        <h2 className="caption">Usage</h2>
        <Button
          variant="ghost"
          size="icon-sm"
          title="Refresh usage"
          className="ml-auto"
          icon={<RefreshCw className={cn(loading && 'animate-spin')} />}
          onClick={reload}
        />
      </div>
      {data ? (
        SUBSCRIPTION_ORDER.map((provider) => (
          <UsageProvider key={provider} name={PROGRAMS[provider].subscription.name} usage={data[provider]} />
        ))
      ) : (
        // As high as four subscriptions: what stands above would jump when they come.
        <Loading className="h-57 items-start py-1 text-cap" />
      )}
      {connection?.hasKey && budget && <UsageBudget budget={budget} />}
    </section>
  )
}
