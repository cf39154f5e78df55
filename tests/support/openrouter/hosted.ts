import { beforeAll, beforeEach } from 'vitest'
import { useDatabase } from '../database.ts'
import { leadServiceTo } from './dispatcher.ts'
import { enterKey } from './key.ts'
import { MODELS } from './models.ts'
import { startService, type Service } from './service.ts'

/** Gives every test of the file a new store with a key and a catalog, and all of them one stand-in for the provider. */
export function playHostedModels(): { readonly service: () => Service; readonly folder: () => string } {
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
    service().list(MODELS)
    await enterKey()
  })
  return { service, folder }
}
