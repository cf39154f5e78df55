import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { TriggerText } from './TriggerText.tsx'

test.each([
  ['Task ab12cd34ef failed unexpectedly. Investigate why.', 'Task ab12cd34ef failed unexpectedly.'],
  ['Action "Deploy 1.2" ended as failed.\nResult:\nNo room', 'Action "Deploy 1.2" ended as failed.'],
  ['Look at the build\nand the tests.', 'Look at the build\nand the tests.'],
])('%j shows %j', (text, shown) => {
  const html = renderToStaticMarkup(<TriggerText text={text} onOpenTask={() => undefined} />)
  expect(/<p[^>]*>(.*?)<\/p>/s.exec(html)?.[1]?.replaceAll('&quot;', '"')).toBe(shown)
})
