/*
 * Turns the words of a command line into the settings for one picture, or throws an error that
 * says which word is wrong. The loop finds each option's value and lets `OPTIONS` write it into a
 * draft. Defaults and the check of the address follow once all words are read.
 */
import type { Viewport } from './automation.ts'

export const DEFAULT_VIEWPORT: Viewport = { width: 1280, height: 800 }

const MAX_SIDE = 10_000
const MAX_WAIT_MS = 30_000

export interface ScreenshotArgs {
  readonly url: string
  readonly viewport: Viewport
  /** As it was written. */
  readonly out?: string
  /** Not only what fits the viewport. */
  readonly fullPage: boolean
  readonly waitMs: number
  /** A selector that must be there before the picture is taken. */
  readonly waitFor?: string
}

type Draft = { -readonly [Key in keyof ScreenshotArgs]?: ScreenshotArgs[Key] }

/**
 * Each entry checks and stores its value at once. An option given twice keeps the last one.
 */
const OPTIONS: Readonly<Record<string, (draft: Draft, value: string) => void>> = {
  '--url': (draft, value) => void (draft.url = value),
  '--viewport': (draft, value) => void (draft.viewport = parseViewport(value)),
  '--viewport-size': (draft, value) => void (draft.viewport = parseViewport(value)),
  '--out': (draft, value) => void (draft.out = value),
  '-o': (draft, value) => void (draft.out = value),
  '--wait-ms': (draft, value) => void (draft.waitMs = parseWait(value)),
  '--wait-for': (draft, value) => void (draft.waitFor = value),
}

const JOINED_RE = /^(--url|--viewport|--viewport-size|--out)=(.*)$/s

export function parseScreenshotArgs(args: readonly string[]): ScreenshotArgs {
  const draft: Draft = {}
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index]!
    // Without a match the whole word is the name. `hasOwn` keeps words like `constructor` from
    // finding what objects inherit.
    const [, name = arg, joined] = JOINED_RE.exec(arg) ?? []
    const option = Object.hasOwn(OPTIONS, name) ? OPTIONS[name] : undefined
    if (option) {
      // Skips the word used as the value. `--out=` has an empty value of its own and takes no
      // other word.
      if (joined === undefined) index += 1
      const value = joined ?? args[index]
      if (value === undefined) throw new Error(`Missing value for ${name}.`)
      option(draft, value)
    } else if (arg === '--full-page') draft.fullPage = true
    else if (!arg.startsWith('-') && draft.url === undefined) draft.url = arg
    else throw new Error(`Unknown argument: ${arg}`)
  }
  if (!draft.url) throw new Error('Missing URL. Pass --url <http(s)://...> or a positional URL.')
  // The draft has only the keys that were given, so the defaults show through for the rest.
  return { viewport: DEFAULT_VIEWPORT, fullPage: false, waitMs: 0, ...draft, url: webAddress(draft.url) }
}

function webAddress(text: string): string {
  if (!URL.canParse(text)) throw new Error(`Invalid URL: ${text}`)
  const { href, protocol } = new URL(text)
  // `localhost:80/` gets here: it parses as a URL whose protocol is `localhost:`, and is refused.
  if (protocol === 'http:' || protocol === 'https:') return href
  throw new Error(`Unsupported URL protocol "${protocol}". Only http:// and https:// URLs are supported.`)
}

function parseViewport(text: string): Viewport {
  const [, width, height] = /^(\d+)[xX,](\d+)$/.exec(text.trim()) ?? []
  // Both groups match or neither does, so one check is enough.
  if (width === undefined) {
    throw new Error(`Invalid viewport "${text}". Expected <width>x<height>, e.g. 360x800 or 1280x800.`)
  }
  const viewport = { width: Number(width), height: Number(height) }
  if (Object.values(viewport).every((side) => side >= 1 && side <= MAX_SIDE)) return viewport
  throw new Error(`Invalid viewport dimensions "${text}". Width and height must be integers between 1 and ${MAX_SIDE}.`)
}

function parseWait(text: string): number {
  // `Number` would turn a blank into 0. NaN fails both comparisons below, as do words that are no
  // number.
  const ms = text.trim() === '' ? NaN : Number(text)
  if (ms >= 0 && ms <= MAX_WAIT_MS) return ms
  throw new Error(`--wait-ms must be between 0 and ${MAX_WAIT_MS}.`)
}
