import { startTransition, useCallback, useEffect, useState } from 'react'
import { errorText } from '../../../shared/texts.ts'
import { useLatest } from './useLatest.ts'

export interface Answer<T> {
  /** The last one; undefined until there is one. It stays beside an error, and while it is asked for again. */
  readonly answer: T | undefined
  /** Why the last question has no answer, as a sentence to show. */
  readonly error: string | null
  /** The answer to the present question is on its way. */
  readonly loading: boolean
  readonly askAgain: () => void
}

export interface AnswerOptions {
  /** What a new question may keep of the last one: its answer stays until the next arrives, while this is the same. */
  readonly keepWithin?: string
  /** Waits this long before it asks, for questions that change with every key. */
  readonly delayMs?: number
  /** Drawing the answer can take long: keys and clicks get in between, and what is shown stays until it is done. */
  readonly large?: boolean
}

interface Asked<T> {
  /** Each time of asking has a list of its own, by which a late answer is told from the one that is wanted. */
  readonly question: readonly unknown[]
  readonly keepWithin: string | undefined
  readonly answer: T | undefined
  readonly error: string | null
  readonly settled: boolean
}

/**
 * Asks when it is first drawn and whenever something it depends on has changed. Only the newest question is answered.
 * With null there is nothing to ask.
 */
export function useAnswer<T>(
  ask: (() => Promise<T>) | null,
  whatItDependsOn: readonly unknown[],
  { keepWithin, delayMs = 0, large = false }: AnswerOptions = {},
): Answer<T> {
  const question = [ask === null, keepWithin, ...whatItDependsOn]
  const unanswered = { question, keepWithin, answer: undefined, error: null, settled: false }
  const [held, setAsked] = useState<Asked<T>>(unanswered)
  let asked = held
  if (!isSame(held.question, question)) {
    const keeps = ask !== null && keepWithin !== undefined && keepWithin === held.keepWithin
    asked = keeps ? { ...held, question, settled: false } : unanswered
    setAsked(asked)
  }

  const latest = useLatest(ask)
  const now = asked.question
  useEffect(() => {
    const settle = (outcome: Partial<Asked<T>>): void =>
      setAsked((last) => (last.question === now ? { ...last, ...outcome, settled: true } : last))
    const send = (): void => {
      latest.current?.().then(
        (answer) => {
          const show = (): void => settle({ answer, error: null })
          if (large) startTransition(show)
          else show()
        },
        (error: unknown) => settle({ error: errorText(error) }),
      )
    }
    if (delayMs === 0) {
      send()
      return
    }
    const timer = setTimeout(send, delayMs)
    return () => clearTimeout(timer)
  }, [now, delayMs, large, latest])

  const askAgain = useCallback(
    () => setAsked((last) => ({ ...last, question: [...last.question], settled: false })),
    [setAsked],
  )
  return { answer: asked.answer, error: asked.error, loading: ask !== null && !asked.settled, askAgain }
}

function isSame(some: readonly unknown[], others: readonly unknown[]): boolean {
  return some.length === others.length && some.every((value, index) => Object.is(value, others[index]))
}
