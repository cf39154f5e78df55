import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, parseJson } from '../../shared/json.ts'
import { CHOOSE_ANOTHER_MODEL } from '../../shared/noAgentTool.ts'
import type { ModelOption, OpenRouterModelMetadata } from '../../shared/types.ts'
import type { AgentListener } from '../agents/contract.ts'
import { settingText, writeSetting } from '../db/settings.ts'
import { parseCatalog } from './catalogParsing.ts'
import { changed } from './connection.ts'
import { OpenRouterRefusal } from './refusal.ts'
import { askService, UnreachedError } from './service.ts'

interface CatalogCache {
  /** When it was last fetched whole. */
  readonly fetchedAt: number
  readonly models: readonly ModelOption[]
}

const CATALOG = 'openrouter.catalog'
const STATUS = 'openrouter.catalogStatus'

/** Older prices pay for nothing. */
const TTL = 15 * 60_000
/** While somebody uses them they are heard anew from this age on, so that nobody has to wait for them. */
const RENEWAL_AGE = 10 * 60_000
const FETCH_LIMIT_MS = 10_000

/** So long a run waits for the catalog when it can't be had: to end would cost it all that it has read. */
const MAX_WAIT_MS = 3 * 60_000
const RETRY_MS = 2000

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
function isFresh({ fetchedAt }: CatalogCache, limit = TTL): boolean {
  return Math.abs(Date.now() - fetchedAt) < limit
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
/** Whether the latest refresh found a connection. */
let isReached = true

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
    .catch((error: unknown): readonly ModelOption[] => {
      isReached = !(error instanceof UnreachedError)
      return []
    })
  if (signal.aborted) return cache.models
  if (models.length > 0) writeSetting(CATALOG, { fetchedAt: Date.now(), models } satisfies CatalogCache)
  writeSetting(STATUS, models.length > 0 ? 'ready' : 'unavailable')
  changed()
  return models.length > 0 ? models : cache.models
}

interface MetadataRequest {
  readonly signal?: AbortSignal | undefined
  /** Hears that the run has to wait. */
  readonly onEvent?: AgentListener | undefined
  readonly maxWaitMs?: number
}

/** What a model can do and costs. Fails unless that was heard from the provider within the last minutes. */
export async function modelMetadata(model: string, request: MetadataRequest = {}): Promise<OpenRouterModelMetadata> {
  if (!isFresh(storedCatalog())) await waitForCatalog(request)
  else if (!isFresh(storedCatalog(), RENEWAL_AGE)) renewCatalog()
  const metadata = storedCatalog().models.find((entry) => entry.model === model)?.openrouter
  if (!metadata) {
    const text = `OpenRouter doesn't offer ${model} any more. ${CHOOSE_ANOTHER_MODEL}`
    throw new OpenRouterRefusal('kivo_unknown_model', text)
  }
  return metadata
}

async function waitForCatalog({ signal, onEvent, maxWaitMs = MAX_WAIT_MS }: MetadataRequest): Promise<void> {
  const end = performance.now() + maxWaitMs
  for (;;) {
    await unlessStopped(refreshCatalog(), signal)
    if (isFresh(storedCatalog())) return
    if (performance.now() >= end) {
      throw new OpenRouterRefusal(
        isReached ? 'kivo_pricing_unavailable' : 'kivo_unreachable',
        'OpenRouter pricing unavailable. Refresh the catalog in OpenRouter settings and retry.',
      )
    }
    onEvent?.({ type: 'status', text: 'Waiting for the prices of OpenRouter' })
    await sleep(RETRY_MS, undefined, signal ? { signal } : {})
  }
}

/** Others may wait for the same. */
async function unlessStopped(work: Promise<unknown>, signal: AbortSignal | undefined): Promise<void> {
  let stop = (): void => undefined
  const stopped = new Promise<never>((_resolve, reject) => (stop = () => reject(signal?.reason as Error)))
  signal?.addEventListener('abort', stop)
  try {
    await Promise.race([work, stopped])
  } finally {
    signal?.removeEventListener('abort', stop)
  }
}

/** Beside the work. */
export function renewCatalog(): void {
  refreshCatalog(true).catch((error: unknown) => console.error('Could not refresh the models of OpenRouter', error))
}
