import type { BytesPart } from '../shared/wire.ts'

/** The browser takes several times as long for the same bytes in larger messages. */
const PART_SIZE = 32_768

/** Few enough for other messages to pass between, many enough to keep the core at work. */
const PARTS_IN_SLICE = 8

/**
 * Sends byte arrays to the core ahead of the message that names them, never more than two slices at a time.
 * `arrived` resolves when the core has taken all that was posted before.
 */
export async function sendAhead(
  arrays: ReadonlyMap<string, Uint8Array>,
  postText: (text: string) => void,
  arrived: () => Promise<unknown>,
): Promise<void> {
  let parts = 0
  let slice: Promise<unknown> | undefined
  for (const [name, bytes] of arrays) {
    for (let offset = 0; offset === 0 || offset < bytes.length; offset += PART_SIZE) {
      const base64 = toBase64(bytes.subarray(offset, offset + PART_SIZE))
      postText(JSON.stringify(['bytes', name, bytes.length, offset, base64] satisfies BytesPart))
      if (++parts % PARTS_IN_SLICE > 0) continue
      const before = slice
      slice = arrived()
      await before
    }
  }
}

/** Browsers have a conversion of their own since 2025. */
function toBase64(bytes: Uint8Array & { readonly toBase64?: () => string }): string {
  return bytes.toBase64?.() ?? btoa(String.fromCharCode(...bytes))
}
