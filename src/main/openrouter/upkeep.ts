import { refreshCatalog, stopCatalogRefresh } from './catalog.ts'
import { openRouterClient } from './client.ts'
import { reconcile } from './ledger.ts'
import { forgetSessions } from './sessions.ts'

const UPKEEP_MS = 60_000

/** Setting up the first secure connection holds up the core, which the window needs until it has drawn itself. */
const FIRST_MS = 1000

/** Keeps catalog, ledger and conversations up to date. Gives what ends that, and every request that still runs. */
export function startOpenRouter(): () => Promise<unknown> {
  const stopped = new AbortController()
  let tidied: Promise<void> = Promise.resolve()
  const tidyUp = async (): Promise<void> => {
    forgetSessions()
    await reconcile(stopped.signal)
  }
  const lookAfter = (): void => {
    tidied = tidyUp().catch((error: unknown) => {
      console.error('Could not settle what is left of requests to hosted models', error)
    })
  }
  const first = setTimeout(() => {
    refreshCatalog().catch((error: unknown) => console.error('Could not refresh the models of OpenRouter', error))
    lookAfter()
  }, FIRST_MS)
  const timer = setInterval(lookAfter, UPKEEP_MS)
  timer.unref()

  return () => {
    clearTimeout(first)
    clearInterval(timer)
    stopped.abort()
    return Promise.all([tidied, stopCatalogRefresh(), openRouterClient.close()])
  }
}
