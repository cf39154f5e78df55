import { errorText } from '../shared/texts.ts'
import type { CoreMessage, PageMessage } from '../shared/wire.ts'

/** The window that a request came from. */
export interface Sender {
  readonly windowId: number
}

type Handler = (sender: Sender, ...args: readonly unknown[]) => unknown

interface Receiver {
  readonly deliver: (message: CoreMessage) => void
}

const requests = new Map<string, Handler>()
const sends = new Map<string, Handler>()
const windows = new Set<Receiver>()

/**
 * Names the one function that answers a request channel. What it returns or resolves with is the answer;
 * of an error only the message reaches the page.
 */
export function handleRequest<Args extends readonly unknown[]>(
  channel: string,
  handler: (sender: Sender, ...args: Args) => unknown,
): void {
  if (requests.has(channel)) throw new Error(`Channel "${channel}" already has a handler`)
  requests.set(channel, handler as unknown as Handler)
}

/** Names the function for a one-way channel. Nobody hears of its errors. */
export function onSend<Args extends readonly unknown[]>(
  channel: string,
  handler: (sender: Sender, ...args: Args) => void,
): void {
  sends.set(channel, handler as unknown as Handler)
}

/** Pushes an event to every open window; without a window it is lost. */
export function sendToWindows(channel: string, payload?: unknown): void {
  for (const window of windows) window.deliver(['event', channel, payload])
}

export function hasWindow(): boolean {
  return windows.size > 0
}

/** Lets a window take part until the returned function is called. */
export function joinChannels(receiver: Receiver): () => void {
  windows.add(receiver)
  return () => void windows.delete(receiver)
}

/** Serves one message of a page. Never rejects. */
export async function serve(
  sender: Sender,
  message: PageMessage,
  reply: (message: CoreMessage) => void,
): Promise<void> {
  if (message[0] === 'send') {
    const [, channel, args] = message
    try {
      sends.get(channel)?.(sender, ...args)
    } catch (error) {
      console.warn(`Message on "${channel}" failed`, error)
    }
    return
  }
  const [, id, channel, args] = message
  try {
    const handler = requests.get(channel)
    if (!handler) throw new Error(`Nothing answers "${channel}" yet`)
    reply(['answer', id, await handler(sender, ...args)])
  } catch (error) {
    reply(['failure', id, errorText(error)])
  }
}
