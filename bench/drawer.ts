import { setTimeout as delay } from 'node:timers/promises'
import type { Task } from '../src/shared/types.ts'
import { standInAgents } from '../tests/support/agents/standIns.ts'
import { startApp, type App } from '../tests/support/app.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'
import { near95, typeAndMeasure } from './support/typing.ts'

const STORED_EVENTS = 5000
const EVENTS_A_SECOND = 100

/** What Claude Code prints for an event of the timeline: now a text, now a tool call, now its output. */
function line(at: number): string {
  // The three kinds take turns by at % 3, and a tool call shares its id with the output after it:
  // 4 and 5 both give t3.
  const [type, content] = [
    ['assistant', { type: 'text', text: `Step **${at}**: the \`list\` asks the network first.\n\nThen the cache.` }],
    ['assistant', { type: 'tool_use', id: `t${at - (at % 3)}`, name: 'Read', input: { file_path: `src/${at}.ts` } }],
    ['user', { type: 'tool_result', tool_use_id: `t${at - (at % 3)}`, content: 'line\n'.repeat(40) }],
  ][at % 3]!
  return `${JSON.stringify({ type, message: { content: [content] } })}\n`
}

/** Writing to an agent that has told much and tells more all the time. */
export async function rows(): Promise<readonly BenchRow[]> {
  const past = Array.from({ length: STORED_EVENTS }, (_, at) => line(at)).join('')
  // Goes on counting where the past ends: event 4999 is a call with id t4998, and event 5000 is
  // its output. The 6,000 lines last about a minute, longer than the typing may take.
  const now = Array.from({ length: 6000 }, (_, at) => [
    { raw: line(STORED_EVENTS + at) },
    { sleep: 1000 / EVENTS_A_SECOND - 1 },
  ]).flat()
  // The second rule names no text and would fit the silent task too, so the narrower one stands
  // before it.
  const agents = standInAgents(makeFolder(), {
    rules: [
      { when: { role: 'worker', text: 'Little to tell' }, do: [{ hang: true }] },
      { when: { role: 'worker' }, do: [{ raw: past }, ...now, { hang: true }] },
    ],
  })
  const app = await startApp({ path: agents.path, env: agents.env })
  try {
    const { page } = app
    await page.setViewportSize({ width: 1480, height: 940 })
    app.answerDialog(makeRepo().path)
    await page.getByRole('button', { name: 'Add project folder' }).first().click()
    await page.getByRole('tab', { name: 'Tasks' }).waitFor()
    // Without a graphics card each frame of a spinner is drawn by the processor, and keys wait for it.
    await page.addStyleTag({ content: '* { animation: none !important }' })
    await startTask(app, 'Little to tell')
    await page.getByRole('article', { name: 'Little to tell' }).click()
    const quiet = await typeAndMeasure(page, page.getByPlaceholder(/^Steer the agent/))

    const task = await startTask(app, 'Much to tell')
    const countEvents = (): Promise<number> =>
      app.kivo(async (kivo, id) => {
        // Just after the start there may be no worker yet. That counts as no events, and the
        // caller asks again.
        const worker = (await kivo.tasks.runs(id)).find(({ role }) => role === 'worker')
        return worker ? (await kivo.tasks.events(worker.id)).length : 0
      }, task.id)
    // The whole past must be stored before the clock for the opening starts.
    while ((await countEvents()) < STORED_EVENTS) await delay(100)

    const opening = performance.now()
    await page.getByRole('article', { name: 'Much to tell' }).click()
    // Only the texts begin with Step, a third of the events. The opening ends when the last of
    // them can be seen.
    await page.getByRole('region', { name: 'Worker' }).getByText(/^Step/).last().waitFor()
    const opened = performance.now() - opening
    // Evaluated from left to right: the clock starts after the count has come back.
    const [before, start] = [await countEvents(), performance.now()]
    const keys = await typeAndMeasure(page, page.getByPlaceholder(/^Steer the agent/))
    // The second count is awaited before the clock is read, so its own time is included: 600 more
    // events in 6 seconds make 100 a second.
    const rate = ((await countEvents()) - before) / ((performance.now() - start) / 1000)
    return [
      { name: `opening a run of ${STORED_EVENTS} events`, value: opened, unit: 'ms' },
      { name: 'events told while typing', value: rate, unit: '1/s' },
      {
        name: 'key to paint, 95 % of keys',
        value: near95(keys),
        unit: 'ms',
        limit: 50,
        beside: `${near95(quiet)} ms beside a silent agent`,
      },
    ]
  } finally {
    await app.quit()
  }
}

function startTask(app: App, title: string): Promise<Task> {
  return app.kivo(async (kivo, title) => {
    // The application starts on a new folder and rows adds one project, so the first is the right
    // one.
    const project = (await kivo.projects.list())[0]!
    const task = await kivo.tasks.create({ projectId: project.id, title, description: '' })
    await kivo.tasks.start(task.id)
    // The task as it was created, before its start; callers need only its id from it.
    return task
  }, title)
}
