import { useCallback, useEffect, useState } from 'react'
import type { OpenRouterBudget, OpenRouterCatalog, OpenRouterConnection } from '../../../shared/openrouterViews.ts'

const RELOAD_MS = 60_000
const BURST_MS = 50

const NO_CATALOG: OpenRouterCatalog = { models: [], enabled: [], tiers: {}, fallback: true, migratedModels: [] }

interface OpenRouterState {
  readonly connection?: OpenRouterConnection
  readonly budget?: OpenRouterBudget
  /** Only loaded on request: hundreds of models. */
  readonly catalog: OpenRouterCatalog
}

/** The connection to hosted models and what was spent on them, kept fresh while shown. */
export function useOpenRouter({ withCatalog = false } = {}): OpenRouterState & {
  readonly reload: () => Promise<void>
} {
  const [state, setState] = useState<OpenRouterState>({ catalog: NO_CATALOG })
  const reload = useCallback(async () => {
    const [connection, budget, catalog] = await Promise.all([
      kivo.openrouter.connection(),
      kivo.openrouter.budget(),
      withCatalog ? kivo.openrouter.catalog() : NO_CATALOG,
    ])
    setState({ connection, budget, catalog })
  }, [withCatalog])

  useEffect(() => {
    // What was loaded last stays on show; the next turn tries again.
    const refresh = (): void => void reload().catch(() => undefined)
    let burst: ReturnType<typeof setTimeout> | undefined
    const unsubscribe = kivo.openrouter.onChanged(() => {
      clearTimeout(burst)
      burst = setTimeout(refresh, BURST_MS)
    })
    refresh()
    const poll = setInterval(refresh, RELOAD_MS)
    addEventListener('focus', refresh)
    return () => {
      clearTimeout(burst)
      clearInterval(poll)
      removeEventListener('focus', refresh)
      unsubscribe()
    }
  }, [reload])

  return { ...state, reload }
}
