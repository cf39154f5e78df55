import { startApp } from '../tests/support/app.ts'
import { makeFolder } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const CALLS = 500

/** The start of the whole application, and the road between its window and its core. */
export async function rows(): Promise<readonly BenchRow[]> {
  const home = makeFolder()
  // The first start makes the build and the browser's folder.
  await (await startApp({ home })).quit()
  const started = performance.now()
  const app = await startApp({ home })
  const start = performance.now() - started

  const call = await app.page.evaluate(`(async () => {
    const started = performance.now()
    for (let i = 0; i < ${CALLS}; i++) await kivo.keepAwake.get()
    return (performance.now() - started) / ${CALLS}
  })()`)
  const upload = await app.page.evaluate(`(async () => {
    const data = new Uint8Array(10 * 1024 * 1024)
    const started = performance.now()
    await kivo.keepAwake.get(data)
    return performance.now() - started
  })()`)
  const stopping = performance.now()
  await app.quit()
  return [
    { name: 'from `npm start` to a window that answers', value: start / 1000, unit: 's', limit: 5 },
    { name: 'one request of the window', value: call as number, unit: 'ms' },
    { name: 'a request with a file of 10 MiB', value: upload as number, unit: 'ms' },
    { name: 'from Ctrl+C to the end', value: (performance.now() - stopping) / 1000, unit: 's' },
  ]
}
