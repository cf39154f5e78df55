import type { ModelOption, SubscriptionUsageReport } from '../../shared/types.ts'
import { listModels } from '../launch/registry.ts'
import { getSubscriptionUsage } from '../accounts/usage/usage.ts'

export const system = {
  models: (): readonly ModelOption[] => listModels(),

  /** A forced reading still keeps half a minute between two questions to the providers. */
  usage: (options?: { readonly force?: boolean }): Promise<SubscriptionUsageReport> =>
    options?.force ? getSubscriptionUsage({ force: true, minAge: 30_000 }) : getSubscriptionUsage(),
}
