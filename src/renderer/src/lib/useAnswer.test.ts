/*
 * Runs useAnswer in a real React root, without a browser page, and decides by hand when each
 * question is answered or fails. The helper draw renders a view that keeps the hook's latest
 * result, and the tests compare its answer, error and loading after every step. Questions land in
 * a list in the order they were sent, so a test can answer an old one after a newer one.
 */
import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useAnswer, type Answer, type AnswerOptions } from './useAnswer.ts'
import { PATIENCE } from '../../../../tests/support/patience.ts'

interface Question extends AnswerOptions {
  readonly on: string | null
}

/** Draws the hook, and plays a core that answers when the test says so. */
function draw(first: Question) {
  // An entry appears only when the hook really calls ask, so its length also shows what was not
  // asked.
  const asked: { readonly on: string; readonly answer: (text: string) => void; readonly fail: () => void }[] = []
  const drawn: { last?: Answer<string> } = {}
  function View({ on, ...options }: Question) {
    const ask = (): Promise<string> =>
      new Promise((resolve, reject) => {
        asked.push({ on: on ?? '', answer: resolve, fail: () => reject(new Error(`No ${on}`)) })
      })
    drawn.last = useAnswer(on === null ? null : ask, [on], options)
    return null
  }
  const root = createRoot(emptyElement())
  // flushSync finishes the drawing and its effects before it returns, so tests can look at asked
  // right away.
  const show = (question: Question): void => flushSync(() => root.render(createElement(View, question)))
  onTestFinished(() => root.unmount())
  show(first)
  const seen = () => {
    const { answer, error, loading } = drawn.last!
    return [answer, error, loading]
  }
  return { asked, show, seen, askAgain: () => flushSync(() => drawn.last?.askAgain()) }
}

// As much of a page as React needs to run a view that draws nothing.
const listens = { addEventListener: () => undefined }
// Set while the module loads, before any test draws. HTMLIFrameElement has to be a class because
// React uses it with instanceof.
vi.stubGlobal('window', { ...listens, HTMLIFrameElement: class {} })

function emptyElement(): Element {
  // Node types 9 and 1 mean document and element; createRoot refuses a container of an unfitting
  // type.
  const ownerDocument = { ...listens, nodeType: 9, defaultView: null, activeElement: null }
  return { ...listens, nodeType: 1, nodeName: 'DIV', tagName: 'DIV', ownerDocument } as unknown as Element
}

test('only the newest question is answered, and asked once', async () => {
  const { asked, show, seen } = draw({ on: 'a' })
  expect(seen()).toEqual([undefined, null, true])
  // This brings a new array with an equal value, which the hook compares item by item, so nothing
  // is asked twice.
  show({ on: 'a' })
  show({ on: 'b' })
  expect(asked.map(({ on }) => on)).toEqual(['a', 'b'])
  asked[1]?.answer('B')
  await vi.waitFor(() => expect(seen()).toEqual(['B', null, false]), PATIENCE)
  asked[0]?.answer('A')
  // Lets the late answer's callbacks run first; otherwise the check below would pass before "A"
  // had a chance to show.
  await new Promise((resolve) => setTimeout(resolve))
  expect(seen()).toEqual(['B', null, false])
  show({ on: null })
  // Without a question nothing is loading, and the old answer goes.
  expect(seen()).toEqual([undefined, null, false])
})

test('the last answer stays for a new question about the same thing, not for another', async () => {
  const { asked, show, seen } = draw({ on: 'a1', keepWithin: 'a' })
  asked[0]?.answer('A1')
  await vi.waitFor(() => expect(seen()).toEqual(['A1', null, false]), PATIENCE)
  show({ on: 'a2', keepWithin: 'a' })
  expect(seen()).toEqual(['A1', null, true])
  show({ on: 'b', keepWithin: 'b' })
  expect(seen()).toEqual([undefined, null, true])
})

test('an error leaves the last answer, and asking again can mend it', async () => {
  const { asked, askAgain, seen } = draw({ on: 'a' })
  asked[0]?.answer('old')
  await vi.waitFor(() => expect(seen()).toEqual(['old', null, false]), PATIENCE)
  // Copies the question into a new list, which sets off the effect again though its values are
  // equal.
  askAgain()
  expect(seen()).toEqual(['old', null, true])
  asked[1]?.fail()
  await vi.waitFor(() => expect(seen()).toEqual(['old', 'No a', false]), PATIENCE)
  askAgain()
  asked[2]?.answer('new')
  await vi.waitFor(() => expect(seen()).toEqual(['new', null, false]), PATIENCE)
})

test('a question that changes with every key is asked when the keys rest', async () => {
  const { asked, show } = draw({ on: 'a', delayMs: 20 })
  // Drawn before the 20 ms are over, this clears the timer of "a", which is then never sent.
  show({ on: 'ab', delayMs: 20 })
  await vi.waitFor(() => expect(asked.map(({ on }) => on)).toEqual(['ab']), PATIENCE)
})
