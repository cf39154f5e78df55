import type { Unsubscribe } from '../shared/api.ts'
import { createListeners, type Listeners } from '../shared/listeners.ts'
import {
  decode,
  encode,
  PAGE_BINDING,
  PAGE_RECEIVER,
  SHELL_CHANNELS,
  type CoreMessage,
  type PageMessage,
} from '../shared/wire.ts'
import { sendAhead } from './sendAhead.ts'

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

  // An answer to the page before a reload must not find a question of this one.
  let lastId = Math.floor(performance.timeOrigin) * 1000
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Listeners<unknown>>()

  const receive = (message: CoreMessage): void => {
    if (message[0] === 'event') {
      const [, channel, payload] = message
      listeners.get(channel)?.notify(payload)
      return
    }
    const [kind, id, value] = message
    const caller = waiting.get(id)
    waiting.delete(id)
    if (kind === 'answer') caller?.resolve(value)
    else caller?.reject(new Error(String(value)))
  }
  let parts: string[] = []
  const receivePart = (part: string, index: number, count: number): void => {
    // The beginning went to the page before a reload.
    if (index !== parts.length) return
    parts.push(part)
    if (parts.length < count) return
    const text = parts.join('')
    parts = []
    for (const message of decode(text, fromBase64) as readonly CoreMessage[]) receive(message)
  }
  Object.defineProperty(globalThis, PAGE_RECEIVER, { value: receivePart })

  /** Posts at once, unless byte arrays have to go ahead. Those must not change until then, and other messages overtake. */
  const post = async (message: PageMessage): Promise<void> => {
    const arrays = new Map<string, Uint8Array>()
    const text = encode(message, (bytes) => {
      const name = String(++lastId)
      arrays.set(name, bytes)
      return name
    })
    if (arrays.size > 0) await sendAhead(arrays, postText, () => request(SHELL_CHANNELS.arrived, []))
    postText(text)
  }
  const request = (channel: string, args: readonly unknown[]): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const id = ++lastId
      waiting.set(id, { resolve, reject })
      post(['request', id, channel, args]).catch(reject)
    })

  return {
    request,
    send: (channel, args) => void post(['send', channel, args]).catch(reportError),
    listen(channel, listener) {
      const known = listeners.get(channel) ?? createListeners<unknown>(reportError)
      listeners.set(channel, known)
      return known.subscribe(listener)
    },
  }
}

// The engine's own conversion takes a hundredth of the time; browsers have it since 2025.
type ArrayWithBase64 = Uint8ArrayConstructor & { readonly fromBase64?: (text: string) => Uint8Array }

function fromBase64(text: string): Uint8Array {
  const array: ArrayWithBase64 = Uint8Array
  return array.fromBase64?.(text) ?? Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}
