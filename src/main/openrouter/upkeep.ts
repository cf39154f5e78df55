import { refreshCatalog, stopCatalogRefresh } from './catalog.ts'
import { openRouterClient } from './client.ts'
import { reconcile } from './ledger.ts'

const RECONCILE_MS = 60_000

/** Keeps catalog and ledger up to date. Gives what ends that, and every request that still runs. */
export function startOpenRouter(): () => Promise<unknown> {
  const stopped = new AbortController()
  let reconciled: Promise<void> = Promise.resolve()
  const settleOpenRequests = (): void => {
    reconciled = reconcile(stopped.signal).catch((error: unknown) => {
      console.error('Could not look up what requests to hosted models did cost', error)
    })
  }
  refreshCatalog().catch((error: unknown) => console.error('Could not refresh the models of OpenRouter', error))
  settleOpenRequests()
  const timer = setInterval(settleOpenRequests, RECONCILE_MS)
  timer.unref()

  return () => {
    clearInterval(timer)
    stopped.abort()
    return Promise.all([reconciled, stopCatalogRefresh(), openRouterClient.close()])
  }
}
