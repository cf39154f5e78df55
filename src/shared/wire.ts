/** What the page tells the core. */
export type PageMessage =
  | readonly ['request', id: number, channel: string, args: readonly unknown[]]
  | readonly ['send', channel: string, args: readonly unknown[]]

/** Part of a byte array that a later message of the page names. */
export type BytesPart = readonly ['bytes', name: string, size: number, offset: number, base64: string]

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
  /** Answered at once, when all that the page has posted before has been taken. */
  arrived: 'shell:arrived',
  openLink: 'shell:openLink',
  notify: 'shell:notify',
  notificationClicked: 'shell:notificationClicked',
  activity: 'shell:activity',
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
 * and a number that is none does not turn into null. What stands for a byte array is up to the two ends:
 * the core writes it out in base64, the page names one that has gone ahead.
 */
export function encode(value: PageMessage | CoreMessage, fromBytes: (bytes: Uint8Array) => string): string {
  return JSON.stringify(value, function (this: Record<string, unknown>, key, plain: unknown) {
    // A byte array may already have turned itself into something else here; its holder still has the original.
    const original = this[key]
    if (original instanceof Uint8Array) return `${MARK}b${fromBytes(original)}`
    if (typeof plain === 'string') return plain.startsWith(MARK) ? `${MARK}s${plain}` : plain
    if (plain === undefined) return Array.isArray(this) ? `${MARK}u` : undefined
    if (typeof plain === 'number' && !Number.isFinite(plain)) return `${MARK}n${plain}`
    return plain
  })
}

export function decode(text: string, toBytes: (text: string) => Uint8Array): unknown {
  // The slow road only where there is something marked.
  if (!text.includes('\\u0000')) return JSON.parse(text)
  return JSON.parse(text, (_key, value: unknown) => {
    if (typeof value !== 'string' || !value.startsWith(MARK)) return value
    const rest = value.slice(2)
    switch (value[1]) {
      case 'b':
        return toBytes(rest)
      case 'n':
        return Number(rest)
      case 'u':
        return undefined
      default:
        return rest
    }
  })
}
