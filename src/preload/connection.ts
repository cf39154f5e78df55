import type { Unsubscribe } from '../shared/api.ts'
import { decode, encode, PAGE_BINDING, PAGE_RECEIVER, type CoreMessage, type PageMessage } from '../shared/wire.ts'

interface Waiting {
  readonly resolve: (value: unknown) => void
  readonly reject: (error: Error) => void
}

export interface Connection {
  readonly request: (channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly send: (channel: string, args: readonly unknown[]) => void
  readonly listen: (channel: string, listener: (payload: unknown) => void) => Unsubscribe
}

/** Takes the shell's way to the core out of the page's reach and speaks the channels over it. */
export function connect(): Connection {
  const names = globalThis as unknown as Record<string, unknown>
  const postText = names[PAGE_BINDING] as (text: string) => void
  delete names[PAGE_BINDING]
  const post = (message: PageMessage): void => postText(encode(message, toBase64))

  // An answer to the page before a reload must not find a question of this one.
  let lastId = Math.floor(performance.timeOrigin) * 1000
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, readonly { readonly listener: (payload: unknown) => void }[]>()

  const receive = (message: CoreMessage): void => {
    if (message[0] === 'event') {
      const [, channel, payload] = message
      for (const { listener } of listeners.get(channel) ?? []) {
        try {
          listener(payload)
        } catch (error) {
          reportError(error)
        }
      }
      return
    }
    const [kind, id, value] = message
    const caller = waiting.get(id)
    waiting.delete(id)
    if (kind === 'answer') caller?.resolve(value)
    else caller?.reject(new Error(String(value)))
  }
  Object.defineProperty(globalThis, PAGE_RECEIVER, {
    value: (text: string) => (decode(text, fromBase64) as readonly CoreMessage[]).forEach(receive),
  })

  return {
    request: (channel, args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        waiting.set(id, { resolve, reject })
        post(['request', id, channel, args])
      }),
    send: (channel, args) => post(['send', channel, args]),
    listen(channel, listener) {
      const registration = { listener }
      listeners.set(channel, [...(listeners.get(channel) ?? []), registration])
      return () => {
        listeners.set(
          channel,
          (listeners.get(channel) ?? []).filter((entry) => entry !== registration),
        )
      }
    },
  }
}

// The engine's own conversion takes a hundredth of the time; browsers have it since 2025.
type WithBase64 = Uint8Array & { readonly toBase64?: () => string }
type ArrayWithBase64 = Uint8ArrayConstructor & { readonly fromBase64?: (text: string) => Uint8Array }

function toBase64(bytes: WithBase64): string {
  if (bytes.toBase64) return bytes.toBase64()
  const parts: string[] = []
  // More arguments at once overflow the stack.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    parts.push(String.fromCharCode.apply(null, [...bytes.subarray(at, at + 0x8000)]))
  }
  return btoa(parts.join(''))
}

function fromBase64(text: string): Uint8Array {
  const array: ArrayWithBase64 = Uint8Array
  return array.fromBase64?.(text) ?? Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}
