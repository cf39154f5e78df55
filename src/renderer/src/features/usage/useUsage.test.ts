import { createElement } from 'react'
import { createRoot } from 'react-dom/client'
import { flushSync } from 'react-dom'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SubscriptionUsageReport } from '../../../../shared/types.ts'
import { useUsage, type Usage } from './useUsage.ts'
import { PATIENCE } from '../../../../../tests/support/patience.ts'

// As much of a page as React needs to run a view that draws nothing.
const listens = { addEventListener: () => undefined, removeEventListener: () => undefined }
vi.stubGlobal('window', { ...listens, HTMLIFrameElement: class {} })
vi.stubGlobal('addEventListener', listens.addEventListener)
vi.stubGlobal('removeEventListener', listens.removeEventListener)

function emptyElement(): Element {
  // React looks at nodeType to tell what it is given: 9 is a document, 1 an element.
  const ownerDocument = { ...listens, nodeType: 9, defaultView: null, activeElement: null }
  return { ...listens, nodeType: 1, nodeName: 'DIV', tagName: 'DIV', ownerDocument } as unknown as Element
}

test('a slow answer about the last account does not replace the figures of the present one', async () => {
  const answers: ((report: SubscriptionUsageReport) => void)[] = []
  // Holds the hook's own listener once it has subscribed, so that the test can announce an account
  // change.
  const core = { change: (): void => undefined }
  vi.stubGlobal('kivo', {
    usage: () => new Promise((resolve) => answers.push(resolve)),
    subscriptions: { onChanged: (listener: () => void) => ((core.change = listener), () => undefined) },
    on: { runChanged: () => () => undefined },
  })
  const drawn: { last?: Usage } = {}
  const View = (): null => {
    drawn.last = useUsage()
    return null
  }
  const root = createRoot(emptyElement())
  onTestFinished(() => root.unmount())
  flushSync(() => root.render(createElement(View)))
  await vi.waitFor(() => expect(answers).toHaveLength(1), PATIENCE)
  // This makes the hook ask a second time while the first request is still open.
  core.change()

  // Two separate objects with equal content: only the identity check at the end can tell them
  // apart.
  const [last, present] = [{}, {}] as SubscriptionUsageReport[]
  answers[1]?.(present!)
  // Loading ends only with the answer to the newest request, so by now the second report has been
  // taken.
  await vi.waitFor(() => expect(drawn.last).toMatchObject({ loading: false }), PATIENCE)
  answers[0]?.(last!)
  // Promise callbacks run before a timer, so the late answer has reached the hook when this
  // resolves.
  await new Promise((resolve) => setTimeout(resolve))
  expect(drawn.last?.data).toBe(present)
})
