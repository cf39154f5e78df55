import { builtInModels, SUBSCRIPTION_ORDER } from '../../shared/programs/index.ts'
import type { ModelOption, SubscriptionProvider } from '../../shared/types.ts'
import { codexModels } from '../agents/codex/models.ts'
import { enabledCatalogModels } from '../openrouter/settings.ts'

/** Programs that know their models better than we do. */
const OWN_LISTS: Partial<Readonly<Record<SubscriptionProvider, () => readonly ModelOption[]>>> = { codex: codexModels }

/** Every model that the user can choose. */
export function listModels(): readonly ModelOption[] {
  const ofPrograms = SUBSCRIPTION_ORDER.flatMap((provider) => OWN_LISTS[provider]?.() ?? builtInModels(provider))
  return [...ofPrograms, ...enabledCatalogModels()]
}
