/*
 * Runs `openSecureStorage` against a fake keychain that records whether each opening may ask
 * again, outside and inside `asBegunByUser`.
 */
import { expect, test } from 'vitest'
import { asBegunByUser, configureMcpStorage, openSecureStorage } from './secrets.ts'

test('who has refused the keychain is asked again once for each thing that they begin', async () => {
  const asked: (boolean | undefined)[] = []
  configureMcpStorage({
    open: async (pressed) => void asked.push(pressed),
    isEncryptionAvailable: () => false,
    encryptString: (text) => Buffer.from(text),
    decryptString: String,
  })
  await openSecureStorage()
  const run = async (): Promise<void> => {
    // The timer lets `asBegunByUser` return first, so the permission has to follow the async
    // context.
    await new Promise((resolve) => setTimeout(resolve))
    await openSecureStorage()
    await openSecureStorage()
  }
  await asBegunByUser(run)
  await asBegunByUser(run)
  expect(asked).toEqual([false, true, false, true, false])
})
