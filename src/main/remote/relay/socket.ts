import WebSocket from 'ws'

/** What the relay client needs of a WebSocket. */
export interface RelaySocket {
  readonly readyState: number
  readonly bufferedAmount: number
  send(text: string): void
  close(code: number, reason: string): void
  addEventListener(type: 'open' | 'error', listener: () => void): void
  addEventListener(type: 'message', listener: (event: { readonly data: unknown }) => void): void
  addEventListener(type: 'close', listener: (event: { readonly code: number }) => void): void
}

/** Making one opens the connection. */
export type RelaySocketConstructor = new (url: string) => RelaySocket

const OPTIONS = {
  // Well above the largest frame, so that the client itself refuses one that is too large.
  maxPayload: 1_048_576,
  perMessageDeflate: false,
  // A dead network never answers the closing handshake, and the next connection waits for the end of this one.
  closeTimeout: 1000,
}

export class PlatformSocket extends WebSocket {
  constructor(url: string) {
    super(url, OPTIONS)
  }
}
