import type { ModelOption, SubscriptionUsageReport, UsageRequest } from '../../shared/types.ts'
import { listModels } from '../launch/registry.ts'
import { askKeychainAgain } from '../accounts/programs/claudeKeychain.ts'
import { getSubscriptionUsage, invalidateUsageCache } from '../accounts/usage/usage.ts'

export const system = {
  models: (): readonly ModelOption[] => listModels(),

  /** A forced reading still keeps half a minute between two questions to the providers. */
  usage: ({ force, pressed }: UsageRequest = {}): Promise<SubscriptionUsageReport> => {
    if (pressed && askKeychainAgain()) invalidateUsageCache()
    return force ? getSubscriptionUsage({ force, minAge: 30_000 }) : getSubscriptionUsage()
  },
}
