import { useRef, useState } from 'react'

type SentenceOf = (message: string) => string

export interface Action {
  /** The name of what is under way. */
  readonly doing: string | null
  /** Why the last action failed; empty for none. */
  readonly error: string
  /**
   * Does one thing at a time: false when another is still under way. The sentence stands in for a failure that has none
   * of its own, or is made from it.
   */
  readonly run: (name: string, work: () => Promise<unknown>, sentence?: string | SentenceOf) => boolean
}

/** How the parts of a section run a step under a name. */
export type Act = (name: string, work: () => Promise<unknown>) => boolean

/** The same; then they show what the core has made of it, and the notice. */
export type Perform = (name: string, work: () => Promise<unknown>, notice?: string) => boolean

/** What the presses in a section of the settings set off. */
export function useAction(onError?: (message: string) => void): Action {
  const [doing, setDoing] = useState<string | null>(null)
  const [error, setError] = useState('')
  // A second press can come before the first has been drawn.
  const running = useRef(false)
  const run: Action['run'] = (name, work, sentence = 'That did not work. Please try again.') => {
    if (running.current) return false
    running.current = true
    setDoing(name)
    setError('')
    work()
      .catch((failure: unknown) => {
        const told = failure instanceof Error ? failure.message : ''
        const message = typeof sentence === 'string' ? told || sentence : sentence(told)
        setError(message)
        onError?.(message)
      })
      .finally(() => {
        running.current = false
        setDoing(null)
      })
    return true
  }
  return { doing, error, run }
}
