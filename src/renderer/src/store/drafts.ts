import type { Dispatch, SetStateAction } from 'react'
import { create } from 'zustand'
import { load, save } from './storage.ts'

type Drafts = Readonly<Record<string, unknown>>

/** By then those of deleted tasks pile up. */
const MAX_SAVED = 100

const useDrafts = create<Drafts>()(() => load('drafts', {}))
useDrafts.subscribe((drafts) => save('drafts', Object.fromEntries(Object.entries(drafts).slice(-MAX_SAVED))))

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
 * page that loads anew. Whoever puts back `initial` has nothing to keep any more.
 */
export function useDraft<Content>(
  place: string,
  initial: Content,
): readonly [Content, Dispatch<SetStateAction<Content>>] {
  const content = useDrafts((drafts) => drafts[place] as Content | undefined) ?? initial
  const change = (next: SetStateAction<Content>): void => {
    const now = readDraft<Content>(place) ?? initial
    const changed = typeof next === 'function' ? (next as (now: Content) => Content)(now) : next
    writeDraft(place, changed === initial ? undefined : changed)
  }
  return [content, change]
}
