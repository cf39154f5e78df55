import { beforeAll, beforeEach, vi } from 'vitest'
import { configureMcpStorage } from '../../../src/main/mcp/secrets.ts'
import { refreshCatalog } from '../../../src/main/openrouter/catalog.ts'
import { saveKey } from '../../../src/main/openrouter/connection.ts'
import { useDatabase } from '../database.ts'
import { leadServiceTo } from './dispatcher.ts'
import { MODELS } from './models.ts'
import { startService, type Service } from './service.ts'

export const KEY = 'sk-or-v1-0123456789abcdef'

/** Gives every test of the file a new store with a key and a catalog, and all of them one stand-in for the provider. */
export function playHostedModels(): { readonly service: () => Service; readonly folder: () => string } {
  // Many of these requests are long, and a busy machine takes its time.
  vi.setConfig({ testTimeout: 60_000 })
  const running = new Map<'service', Service>()
  const service = (): Service => running.get('service')!
  beforeAll(async () => {
    const started = await startService()
    running.set('service', started)
    const leave = leadServiceTo(started.port)
    return async () => {
      leave()
      await started.close()
    }
  })
  const folder = useDatabase()
  beforeEach(async () => {
    configureMcpStorage({
      isEncryptionAvailable: () => true,
      encryptString: (text) => Buffer.from(text).reverse(),
      decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
    })
    service().list(MODELS)
    saveKey({ key: KEY })
    await refreshCatalog(true)
  })
  return { service, folder }
}
