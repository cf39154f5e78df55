/*
 * Measures how many small messages and how many MiB a second pass the encrypted line. The same
 * random payload then goes through the cipher alone, chunk by chunk, which shows how much of the
 * transfer time is not encryption.
 */
import { randomBytes } from 'node:crypto'
import { LIMITS } from '../src/main/remote/relay/protocol.ts'
import { startEnds } from '../tests/support/relay/ends.ts'
import type { BenchRow } from './run.ts'

const MESSAGES = 2000
const MEBIBYTE = 1_048_576

/** The encrypted line between desktop and phone, with both ends and the relay in one process. */
export async function rows(): Promise<readonly BenchRow[]> {
  const { desktop, phone, crypto, close } = await startEnds()
  const send = (seq: number): Promise<void> =>
    desktop.client.sendApp(phone.deviceId, {
      kind: 'event',
      seq,
      name: 'runEvent',
      data: 'line of output\n'.repeat(30),
    })
  // Untimed warm-up, one message after the other.
  for (let seq = 1; seq <= 200; seq += 1) await send(seq)
  const talking = await seconds(async () => {
    // All 2000 are under way at once. Their numbers run from 1000 to 2999 and so never meet the 1
    // to 200 of the warm-up.
    await Promise.all(Array.from({ length: MESSAGES }, (_, index) => send(1000 + index)))
  })
  const payload = randomBytes(LIMITS.transferBytes)
  const transferring = await seconds(() => desktop.client.sendTransfer(phone.deviceId, payload, 'image/png'))
  const key = randomBytes(32)
  const nonce = randomBytes(24)
  const cipher = await seconds(async () => {
    for (let start = 0; start < payload.length; start += LIMITS.chunkBytes) {
      // `subarray` shares the payload's memory instead of copying it, and the last chunk may be
      // shorter.
      const chunk = payload.subarray(start, start + LIMITS.chunkBytes)
      const box = crypto.sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(chunk, '', null, nonce, key)
      crypto.sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, box, '', nonce, key)
    }
  })
  close()
  // Bytes to MiB, then by seconds: 26,214,400 bytes in half a second give 50.
  const rate = (time: number): number => payload.length / MEBIBYTE / time
  return [
    { name: 'messages of 450 bytes, each acknowledged', value: MESSAGES / talking, unit: 'a second' },
    {
      name: 'a transfer of 25 MiB',
      value: rate(transferring),
      unit: 'MiB a second',
      beside: `the bare cipher, sealed and opened: ${Math.round(rate(cipher))}`,
    },
  ]
}

async function seconds(work: () => Promise<void>): Promise<number> {
  const start = performance.now()
  await work()
  return (performance.now() - start) / 1000
}
