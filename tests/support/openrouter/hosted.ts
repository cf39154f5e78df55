import { afterAll, beforeAll, beforeEach } from 'vitest'
import { configureMcpStorage } from '../../../src/main/mcp/secrets.ts'
import { refreshCatalog } from '../../../src/main/openrouter/catalog.ts'
import { saveKey } from '../../../src/main/openrouter/connection.ts'
import { useDatabase } from '../database.ts'
import { leadServiceTo } from './dispatcher.ts'
import { startService, type Service } from './service.ts'

export const KEY = 'sk-or-v1-0123456789abcdef'

/** A keychain that can be locked. */
export const keychain = { isUnlocked: true }

/** Gives every test of the file a new store with a key and a catalog, and all of them one stand-in for the provider. */
export function playHostedModels(): { readonly service: () => Service; readonly folder: () => string } {
  let service: Service
  let leave = (): void => undefined
  beforeAll(async () => {
    service = await startService()
    leave = leadServiceTo(service.port)
  })
  afterAll(async () => {
    leave()
    await service.close()
  })
  const folder = useDatabase()
  beforeEach(async () => {
    keychain.isUnlocked = true
    configureMcpStorage({
      isEncryptionAvailable: () => keychain.isUnlocked,
      encryptString: (text) => Buffer.from(text).reverse(),
      decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
    })
    saveKey({ key: KEY })
    await refreshCatalog(true)
  })
  return { service: () => service, folder }
}
