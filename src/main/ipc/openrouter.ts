/*
 * Answers the window's requests about OpenRouter: its key, budget, models and settings. Saving a
 * key and testing it also renew the catalog. The save doesn't wait for that, while the test and
 * the explicit refresh do.
 */
import type { KivoApi } from '../../shared/api.ts'
import type { OpenRouterCatalog, OpenRouterConnection } from '../../shared/openrouterViews.ts'
import type { ModelOption } from '../../shared/types.ts'
import { getMigratedOpenRouterModels } from '../db/workers.ts'
import { openSecureStorage } from '../mcp/secrets.ts'
import { cachedModels, refreshCatalog, renewCatalog } from '../openrouter/catalog.ts'
import { connection, removeKey, saveKey, testConnection } from '../openrouter/connection.ts'
import { budget, setBudget } from '../openrouter/ledger.ts'
import {
  enabledModelIds,
  fallbackEnabled,
  modelTiers,
  setEnabledModels,
  setFallbackEnabled,
} from '../openrouter/settings.ts'
import { system } from '../services/system.ts'
import { unchecked } from './inputs.ts'
import type { FamilyRequests } from './serve.ts'

/** Every operation checks its input itself: its sentences stand beside the fields of the settings. */
export const openrouterRequests: FamilyRequests<KivoApi['openrouter']> = {
  connection: [connection],
  saveKey: [saveKeyAndRefresh, unchecked],
  removeKey: [removeKey],
  test: [testAndRefresh],
  budget: [() => budget()],
  setBudget: [setBudget, unchecked],
  refreshModels: [refreshModels],
  catalog: [catalogView],
  setEnabledModels: [setEnabledModels, unchecked],
  setFallbackEnabled: [setFallbackEnabled, unchecked],
}

async function saveKeyAndRefresh(input: unknown): Promise<OpenRouterConnection> {
  // Has to be finished before saveKey runs. If the storage can't be opened, no key is saved and
  // the catalog stays as it is.
  await openSecureStorage(true)
  const saved = saveKey(input)
  // The settings show by themselves whether the models have come.
  renewCatalog()
  return saved
}

async function testAndRefresh(): Promise<OpenRouterConnection> {
  await testConnection()
  await refreshCatalog(true)
  // Read only after both steps, so the answer shows what the test and the refresh have changed.
  return connection()
}

async function refreshModels(): Promise<readonly ModelOption[]> {
  await refreshCatalog(true)
  // The list is read once the refresh has ended, so that it can include what came with it.
  return system.models()
}

/**
 * Starts no refresh: the models are the cached ones, as old as the last renewal.
 */
function catalogView(): OpenRouterCatalog {
  return {
    models: cachedModels(),
    enabled: enabledModelIds(),
    tiers: modelTiers(),
    fallback: fallbackEnabled(),
    migratedModels: getMigratedOpenRouterModels(),
  }
}
