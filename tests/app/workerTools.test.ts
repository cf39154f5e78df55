import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

test('a worker runs its tests and looks at its page, and the history tells both', async () => {
  const site = createServer((_, answer) => answer.setHeader('content-type', 'text/html').end('<h1>Shop</h1>'))
  site.listen(0, '127.0.0.1')
  await once(site, 'listening')
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const pictures = makeFolder()
  const agents = standInAgents(makeFolder(), {
    rules: [
      {
        when: { role: 'worker' },
        do: [
          { write: { path: 'index.html', text: '<h1>Shop</h1>\n' } },
          { mcp: { server: 'kivo_tests', tool: 'run_tests' } },
          {
            mcp: {
              server: 'kivo_browser',
              before: [
                { tool: 'browser_navigate', arguments: { url } },
                { tool: 'browser_resize', arguments: { width: 360, height: 800 } },
              ],
              tool: 'browser_take_screenshot',
              arguments: {},
            },
          },
          // They go with the run.
          { run: `cp "$TMPDIR"/kivo-private-*/kivo-browser-*/output/*.png ${pictures}/phone.png` },
        ],
      },
    ],
  })
  const app = await startApp({ path: agents.path, env: agents.env })
  const scripts = { test: 'grep Shop index.html' }
  app.answerDialog(makeRepo({ 'package.json': JSON.stringify({ scripts }), '.gitignore': 'node_modules\n' }).path)
  const { id: projectId, settings: found } = (await app.kivo((kivo) => kivo.projects.create()))!
  await app.kivo((kivo, { id, settings }) => kivo.projects.update(id, { settings }), {
    id: projectId,
    settings: { ...found, verifyCommands: { '.': 'npm test' } },
  })
  const taskId = await app.kivo(async (kivo, id) => {
    const task = await kivo.tasks.create({ projectId: id, title: 'Name the shop', description: 'In a heading.' })
    await kivo.tasks.start(task.id)
    return task.id
  }, projectId)
  await vi.waitUntil(
    async () => (await app.kivo((kivo, id) => kivo.tasks.list(id), projectId))[0]?.runState === 'waiting',
    50_000,
  )
  site.closeAllConnections()
  site.close()

  const events = await app.kivo(
    async (kivo, id) => (await Promise.all((await kivo.tasks.runs(id)).map((run) => kivo.tasks.events(run.id)))).flat(),
    taskId,
  )
  const answers = events.flatMap(({ event }) => (event.type === 'tool_result' ? [event.output] : []))
  expect(answers).toContainEqual(expect.stringMatching(/^PASSED: npm test/))
  expect(answers).toContainEqual(expect.stringMatching(/output\/page-.*\.png[^]*\[image\]/))
  const picture = readFileSync(join(pictures, 'phone.png'))
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([360, 800])
})
