import { refreshCatalog, stopCatalogRefresh } from './catalog.ts'
import { openRouterClient } from './client.ts'
import { reconcile } from './ledger.ts'

const RECONCILE_MS = 60_000

/** Setting up the first secure connection holds up the core, which the window needs until it has drawn itself. */
const FIRST_MS = 1000

/** Keeps catalog and ledger up to date. Gives what ends that, and every request that still runs. */
export function startOpenRouter(): () => Promise<unknown> {
  const stopped = new AbortController()
  let reconciled: Promise<void> = Promise.resolve()
  const settleOpenRequests = (): void => {
    reconciled = reconcile(stopped.signal).catch((error: unknown) => {
      console.error('Could not look up what requests to hosted models did cost', error)
    })
  }
  const first = setTimeout(() => {
    refreshCatalog().catch((error: unknown) => console.error('Could not refresh the models of OpenRouter', error))
    settleOpenRequests()
  }, FIRST_MS)
  const timer = setInterval(settleOpenRequests, RECONCILE_MS)
  timer.unref()

  return () => {
    clearTimeout(first)
    clearInterval(timer)
    stopped.abort()
    return Promise.all([reconciled, stopCatalogRefresh(), openRouterClient.close()])
  }
}
