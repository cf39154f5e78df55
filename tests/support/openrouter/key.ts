import { configureMcpStorage } from '../../../src/main/mcp/secrets.ts'
import { refreshCatalog } from '../../../src/main/openrouter/catalog.ts'
import { saveKey } from '../../../src/main/openrouter/connection.ts'

export const KEY = 'sk-or-v1-0123456789abcdef'

/** Gives the open database a key and the models of the service, as the settings would. No keychain is asked. */
export async function enterKey(): Promise<void> {
  configureMcpStorage({
    isEncryptionAvailable: () => true,
    encryptString: (text) => Buffer.from(text).reverse(),
    decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
  })
  saveKey({ key: KEY })
  await refreshCatalog(true)
}
