/*
 * Measures the application from outside: its start, a single request from the window, the creation
 * of tasks with large files, and its end. One application serves all figures after the start, so
 * their order matters: the project must exist before the uploads, and quitting comes last. During
 * an upload two loops run beside it in the window, one probing how late timers fire and one how
 * long other requests take.
 */
import { startApp, type App } from '../tests/support/app.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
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

  const call = await app.kivo(async (kivo, calls) => {
    // A first untimed round of the same calls, so that the timed one meets a warm path.
    for (let i = 0; i < calls; i++) await kivo.keepAwake.get()
    // The clock runs inside the callback, so the way from the test to the window is not counted.
    const started = performance.now()
    for (let i = 0; i < calls; i++) await kivo.keepAwake.get()
    return (performance.now() - started) / calls
  }, CALLS)
  // Set before `create`, which asks for the folder through the dialog.
  app.answerDialog(makeRepo().path)
  const projectId = await app.kivo(async (kivo) => (await kivo.projects.create())!.id)
  const one = await upload(app, projectId, 1)
  const ten = await upload(app, projectId, 10)

  const stopping = performance.now()
  await app.quit()
  return [
    { name: 'from `npm start` to a window that answers', value: start / 1000, unit: 's', limit: 5 },
    { name: 'one request of the window', value: call, unit: 'ms' },
    { name: 'a new task with a file of 10 MiB', value: one.whole, unit: 'ms' },
    { name: 'a new task with ten of them', value: ten.whole, unit: 'ms' },
    { name: 'standstills of the page meanwhile, 95 % of them', value: ten.standstill, unit: 'ms', limit: 50 },
    { name: 'other requests meanwhile, 95 % of them', value: ten.wait, unit: 'ms', limit: 100 },
    { name: 'from Ctrl+C to the end', value: (performance.now() - stopping) / 1000, unit: 's' },
  ]
}

interface Upload {
  readonly whole: number
  readonly standstill: number
  readonly wait: number
}

function upload(app: App, projectId: string, files: number): Promise<Upload> {
  return app.kivo(
    async (kivo, { projectId, files }) => {
      // The files are built before the clock starts. Each is filled with its own number, so the
      // ten differ in content.
      const images = Array.from({ length: files }, (_, at) => ({
        name: `${at}.pdf`,
        mimeType: 'application/pdf',
        data: new Uint8Array(10 * 1024 * 1024).fill(at),
      }))
      // Both loops share this flag and look at it before each step, so they stop after the step
      // that is under way.
      let ended = false
      const near95 = async (step: () => Promise<unknown>): Promise<number> => {
        const times: number[] = []
        while (!ended) {
          const started = performance.now()
          await step()
          times.push(performance.now() - started)
        }
        // Of 100 times this takes index 95. It gives 0 if there are none.
        return times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)] ?? 0
      }
      // The timer has no delay of its own, so a long wait means that the page was busy.
      const standstill = near95(() => new Promise((resolve) => setTimeout(resolve)))
      const wait = near95(() => kivo.projects.list())
      const started = performance.now()
      await kivo.tasks.create({ projectId, title: 'Read', description: '', images })
      const whole = performance.now() - started
      // Must come before the two loops are awaited, or they would never end.
      ended = true
      return { whole, standstill: await standstill, wait: await wait }
    },
    { projectId, files },
  )
}
