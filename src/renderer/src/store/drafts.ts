import type { Dispatch, SetStateAction } from 'react'
import { create } from 'zustand'
import { isRecord } from '../../../shared/json.ts'
import { load, save } from './storage.ts'

type Drafts = Readonly<Record<string, unknown>>

/** Characters. Those of deleted tasks pile up, and a browser takes some 5 million of all that a page keeps. */
const MAX_SAVED = 2_000_000
/** From here on saving takes so long that the user would feel it at each key. */
const LONG = 50_000
const PAUSE_MS = 300

const useDrafts = create<Drafts>()(() => load('drafts', {}))

let savedLength = 0
let pause: ReturnType<typeof setTimeout> | undefined
useDrafts.subscribe(() => {
  clearTimeout(pause)
  if (savedLength < LONG) saveDrafts()
  else pause = setTimeout(saveDrafts, PAUSE_MS)
})
globalThis.addEventListener?.('pagehide', saveDrafts)

/** The newest that find room. */
function saveDrafts(): void {
  savedLength = 0
  const newest = Object.entries(useDrafts.getState()).reverse()
  const fitting = newest.filter((draft) => {
    const { length } = JSON.stringify(draft)
    if (savedLength + length > MAX_SAVED) return false
    savedLength += length
    return true
  })
  save('drafts', Object.fromEntries(fitting.reverse()))
}

export function readDraft<Content>(place: string): Content | undefined {
  return useDrafts.getState()[place] as Content | undefined
}

/** Undefined: nothing is left to keep. */
export function writeDraft(place: string, content: unknown): void {
  const { [place]: _last, ...others } = useDrafts.getState()
  useDrafts.setState(content === undefined ? others : { ...others, [place]: content }, true)
}

/**
 * Like `useState`, for what the user writes and has neither sent nor saved: a look elsewhere doesn't cost it, nor does a
 * page that loads anew. Whoever puts back `initial` has nothing to keep any more. What was begun on a text that has changed
 * since would take that back, so a place names the text, too.
 */
export function useDraft<Content>(
  place: string,
  initial: Content,
): readonly [Content, Dispatch<SetStateAction<Content>>] {
  const content = complete(
    useDrafts((drafts) => drafts[place] as Content | undefined),
    initial,
  )
  const change = (next: SetStateAction<Content>): void => {
    const now = complete(readDraft<Content>(place), initial)
    const changed = typeof next === 'function' ? (next as (now: Content) => Content)(now) : next
    writeDraft(place, changed === initial ? undefined : changed)
  }
  return [content, change]
}

/** An earlier version may have kept fewer fields. */
function complete<Content>(kept: Content | undefined, initial: Content): Content {
  return isRecord(kept) && isRecord(initial) ? { ...initial, ...kept } : (kept ?? initial)
}
