/** What the page tells the core. */
export type PageMessage =
  | readonly ['request', id: number, channel: string, args: readonly unknown[]]
  | readonly ['send', channel: string, args: readonly unknown[]]

/** What the core tells the page. */
export type CoreMessage =
  | readonly ['answer', id: number, value: unknown]
  | readonly ['failure', id: number, message: string]
  | readonly ['event', channel: string, payload: unknown]

/** Names that the core puts into the page for the bridge alone. */
export const PAGE_BINDING = '__kivoPost'
export const PAGE_RECEIVER = '__kivoReceive'

/** Channels between the bridge and the shell itself, beside those of the application. */
export const SHELL_CHANNELS = {
  openLink: 'shell:openLink',
  notify: 'shell:notify',
  notificationClicked: 'shell:notificationClicked',
} as const

export interface ShellNotice {
  readonly id: number
  readonly title: string
  readonly body: string
}

// A text that begins with NUL stands for a value that JSON lacks; the next character tells which.
const MARK = '\0'

/**
 * JSON that loses nothing the channels carry: an absent argument stays absent, bytes stay bytes,
 * and a number that is none does not turn into null.
 */
export function encode(value: PageMessage | CoreMessage, toBase64: (bytes: Uint8Array) => string): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, plain: unknown) {
    // A byte array may already have turned itself into something else here; its holder still has the original.
    const original = this[key]
    if (original instanceof Uint8Array) return `${MARK}b${toBase64(original)}`
    if (typeof plain === 'string') return plain.startsWith(MARK) ? `${MARK}s${plain}` : plain
    if (plain === undefined) return Array.isArray(this) ? `${MARK}u` : undefined
    if (typeof plain === 'number' && !Number.isFinite(plain)) return `${MARK}n${plain}`
    return plain
  })
}

export function decode(text: string, fromBase64: (text: string) => Uint8Array): unknown {
  // The slow road only where there is something marked.
  if (!text.includes('\\u0000')) return JSON.parse(text)
  return JSON.parse(text, (_key, value: unknown) => {
    if (typeof value !== 'string' || !value.startsWith(MARK)) return value
    const rest = value.slice(2)
    switch (value[1]) {
      case 'b':
        return fromBase64(rest)
      case 'n':
        return Number(rest)
      case 'u':
        return undefined
      default:
        return rest
    }
  })
}
