import { isRecord, parseJson } from '../../shared/json.ts'
import type { ModelOption, OpenRouterModelMetadata } from '../../shared/types.ts'
import { settingText, writeSetting } from '../db/settings.ts'
import { parseCatalog } from './catalogParsing.ts'
import { changed } from './connection.ts'
import { askService } from './service.ts'

interface CatalogCache {
  /** When it was last fetched whole. */
  readonly fetchedAt: number
  readonly models: readonly ModelOption[]
}

const CATALOG = 'openrouter.catalog'
const STATUS = 'openrouter.catalogStatus'

/** Older prices pay for nothing. */
const TTL = 15 * 60_000
const FETCH_LIMIT_MS = 10_000

const NO_CATALOG: CatalogCache = { fetchedAt: 0, models: [] }

let parsed: { readonly text: string; readonly catalog: CatalogCache } | undefined

/** The catalog is a megabyte of JSON that each request reads several times: it is parsed once, as long as it stays the same. */
function storedCatalog(): CatalogCache {
  const text = settingText(CATALOG)
  if (text === undefined) return NO_CATALOG
  if (parsed?.text !== text) {
    const stored = parseJson(text)
    parsed = { text, catalog: isCatalog(stored) ? stored : NO_CATALOG }
  }
  return parsed.catalog
}

function isCatalog(value: unknown): value is CatalogCache {
  return isRecord(value) && typeof value['fetchedAt'] === 'number' && Array.isArray(value['models'])
}

/** A catalog from ahead was fetched while the clock was wrong. */
function isFresh({ fetchedAt }: CatalogCache): boolean {
  return Math.abs(Date.now() - fetchedAt) < TTL
}

/** None when the store can't be read: the models of the subscriptions must stay choosable. */
export function cachedModels(): readonly ModelOption[] {
  try {
    return storedCatalog().models
  } catch {
    return []
  }
}

interface Refresh {
  readonly models: Promise<readonly ModelOption[]>
  readonly stop: () => void
}

let running: Refresh | undefined

/** The models of the catalog, fetched anew when it is too old or when `force` asks for it; the stored ones when that fails. */
export async function refreshCatalog(force = false): Promise<readonly ModelOption[]> {
  const cache = storedCatalog()
  if (!force && isFresh(cache)) return cache.models
  if (running) return running.models
  const stopped = new AbortController()
  const models = fetchCatalog(cache, stopped.signal).finally(() => (running = undefined))
  running = { models, stop: () => stopped.abort() }
  return models
}

/** Before the store closes: nothing is written any more. */
export async function stopCatalogRefresh(): Promise<void> {
  running?.stop()
  await running?.models.catch(() => undefined)
}

async function fetchCatalog(cache: CatalogCache, signal: AbortSignal): Promise<readonly ModelOption[]> {
  const models = await askService('/models', FETCH_LIMIT_MS, { signal })
    .then(parseCatalog)
    .catch((): readonly ModelOption[] => [])
  if (signal.aborted) return cache.models
  if (models.length > 0) writeSetting(CATALOG, { fetchedAt: Date.now(), models } satisfies CatalogCache)
  writeSetting(STATUS, models.length > 0 ? 'ready' : 'unavailable')
  changed()
  return models.length > 0 ? models : cache.models
}

/** What a model can do and costs. Fails unless that was heard from the provider within the last minutes. */
export async function modelMetadata(model: string): Promise<OpenRouterModelMetadata> {
  const models = await refreshCatalog()
  const metadata = models.find((entry) => entry.model === model)?.openrouter
  // A refresh that has failed gives the old models.
  if (!metadata || !isFresh(storedCatalog())) {
    throw new Error('OpenRouter pricing unavailable. Refresh the catalog in OpenRouter settings and retry.')
  }
  return metadata
}
