import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ProjectSettingsData } from '../../src/shared/settings.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

/** One card of a new project, from its start until it waits for the user. */
async function runCard(app: App, path: string, settings: Partial<ProjectSettingsData>) {
  app.answerDialog(path)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  // `waitUntil` goes on while the result is falsy. An empty array would be truthy, hence the check
  // of its length before the list is returned.
  const [project] = await vi.waitUntil(async () => {
    const projects = await app.kivo((kivo) => kivo.projects.list())
    return projects.length > 0 && projects
  }, PATIENCE)
  const { id: projectId, settings: found } = project!
  // The given settings are laid over the ones found, so a test names just what it changes.
  const change = { id: projectId, settings: { ...found, ...settings } }
  await app.kivo((kivo, { id, settings }) => kivo.projects.update(id, { settings }), change)
  const taskId = await app.kivo(async (kivo, id) => {
    const task = await kivo.tasks.create({ projectId: id, title: 'Name the shop', description: 'In a heading.' })
    await kivo.tasks.start(task.id)
    return task.id
  }, projectId)
  // Waiting means that worker, checks and reviewer are through, so the events read next are
  // complete.
  await vi.waitUntil(
    async () => (await app.kivo((kivo, id) => kivo.tasks.list(id), projectId))[0]?.runState === 'waiting',
    PATIENCE,
  )
  // A card can have several runs, of the worker and of the reviewer for instance. Their events are
  // joined into one flat list in the order of the runs.
  const events = await app.kivo(
    async (kivo, id) => (await Promise.all((await kivo.tasks.runs(id)).map((run) => kivo.tasks.events(run.id)))).flat(),
    taskId,
  )
  return { projectId, taskId, events }
}

const PAGE = `<!doctype html><title>Shop</title><meta name="viewport" content="width=device-width">
<style>body { margin: 0; font: 16px sans-serif } h1 { margin: 0; padding: 24px; background: #0f0 }</style><h1>Shop</h1>
`

test('a worker runs its tests and looks at its page, and the reviewer and the user read of both', async () => {
  const agents = standInAgents(makeFolder())
  // Serves the worker's own copy, as a development server started there would.
  const site = createServer((_, answer) => {
    // Looked up at each request, because the worker's folder isn't known when the server is set
    // up. A request before the worker has started would fail here.
    const { cwd } = agents.runs().find(({ role }) => role === 'worker')!
    answer.setHeader('content-type', 'text/html').end(readFileSync(join(cwd, 'index.html')))
  })
  // Port 0 lets the system pick a free one. The address can be read only after `listening`, so the
  // agent's rules, which contain it, come later.
  site.listen(0, '127.0.0.1')
  await once(site, 'listening')
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const pictures = makeFolder()
  const report = '`npm test` passes, and the heading fits a phone of 360 × 800.'
  // The order of the worker's steps matters: the page is written before the tests and the browser
  // read it, and the window is resized before the picture is taken. The picture is copied out
  // while the run's temporary folder still exists. The reviewer then asks for the history, so its
  // tool answer shows what it gets to read of the worker's report.
  agents.play({
    rules: [
      {
        when: { role: 'worker' },
        do: [
          { write: { path: 'index.html', text: PAGE } },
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
        reply: report,
      },
      {
        when: { role: 'reviewer' },
        do: [{ mcp: { server: 'kivo_project', tool: 'task_details', arguments: { sections: ['history'] } } }],
      },
    ],
  })
  const app = await startApp({ path: agents.path, env: agents.env })
  // `grep` succeeds only where `index.html` contains the word. The repository has no such file, so
  // a pass proves that the test ran in the worker's copy.
  const scripts = { test: 'grep Shop index.html' }
  const repo = makeRepo({ 'package.json': JSON.stringify({ scripts }), '.gitignore': 'node_modules\n' })
  const { events } = await runCard(app, repo.path, { verifyCommands: { '.': 'npm test' } })
  // `close` alone stops new connections but waits for open ones, and a browser may keep one alive.
  site.closeAllConnections()
  site.close()

  const answers = events.flatMap(({ event }) => (event.type === 'tool_result' ? [event.output] : []))
  expect(answers).toContainEqual(expect.stringMatching(/^PASSED: npm test/))
  // `[^]*` also runs across line breaks, so the file name and the image mark may stand on
  // different lines.
  expect(answers).toContainEqual(expect.stringMatching(/output\/page-.*\.png[^]*\[image\]/))
  // The dots don't cross a line break, so the worker's name, the test result and the size must all
  // stand on one line of the history.
  expect(answers).toContainEqual(expect.stringMatching(/^Task [^]*- worker .*npm test` passes.* 360 × 800/m))
  const picture = readFileSync(join(pictures, 'phone.png'))
  // A PNG keeps its width in bytes 16 to 19 and its height in bytes 20 to 23, big end first. This
  // measures the picture itself and not what the tool says of it.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20)]).toEqual([360, 800])

  await app.page.getByRole('article', { name: 'Name the shop' }).click()
  await app.page.getByRole('tab', { name: 'Output' }).click()
  const worker = app.page.getByRole('region', { name: 'Worker' })
  for (const tool of ['kivo_tests.run_tests', 'kivo_browser.browser_take_screenshot']) {
    await worker.getByText(tool).waitFor()
  }
  await app.quit()
})

test('checks, the worker’s own test runs and deployments get the Ruby that their folder asks for', async () => {
  const notes = join(makeFolder(), 'notes')
  const program = (text: string): string => `#!/bin/sh\n${text}\n`
  const bundle = program(`echo "$(ruby -v), bundle $*" >> ${notes}; echo "2 examples, 0 failures"`)
  // Two version managers hold one Ruby each, so finding the right one means looking in both.
  // `bundle` exists beside 3.3.1 alone.
  const home = makeFolder({
    'home/.rvm/rubies/ruby-3.2.2/bin/ruby': program('echo ruby 3.2.2'),
    'home/.rbenv/versions/3.3.1/bin/ruby': program('echo ruby 3.3.1'),
    'home/.rbenv/versions/3.3.1/bin/bundle': bundle,
  })
  // Without the right to execute, these scripts would be mere text files.
  execFileSync('chmod', ['-R', 'u+x', join(home, 'home')])
  const agents = standInAgents(makeFolder(), {
    rules: [
      {
        when: { role: 'worker' },
        do: [
          { write: { path: '.ruby-version', text: '3.3.1\n' } },
          { mcp: { server: 'kivo_tests', tool: 'run_tests' } },
        ],
      },
    ],
  })
  const app = await startApp({ home, path: agents.path, env: agents.env })
  // The repository asks for 3.2.2, while the worker writes 3.3.1 into its own copy. The same
  // project thus needs a different Ruby depending on the folder a command runs in.
  const repo = makeRepo({ '.ruby-version': '3.2.2\n', Gemfile: "gem 'rspec'\n", 'spec/sum_spec.rb': '' })
  const { projectId, events } = await runCard(app, repo.path, { deployCommands: { '.': 'ruby -v' } })

  const said = events.flatMap(({ event }) =>
    event.type === 'tool_result' ? [event.output] : event.type === 'system' ? [event.text] : [],
  )
  expect(said).toContainEqual(expect.stringMatching(/^PASSED: bundle exec rspec .* - 2 examples, 0 failures$/))
  expect(said).toContainEqual(expect.stringMatching(/^Verification: ✓ bundle exec rspec .* · Ruby 3\.3\.1 \(rbenv\)$/))
  // Two equal lines: one from the worker's call of `run_tests` and one from the verification after
  // it.
  expect(readFileSync(notes, 'utf8')).toBe('ruby 3.3.1, bundle exec rspec\n'.repeat(2))
  const deployed = await app.kivo((kivo, id) => kivo.repos.deploy(id, '.'), projectId)
  // The worker's change hasn't been applied, so a deployment from the repository still gets 3.2.2.
  expect(deployed).toEqual({ ok: true, message: 'ruby 3.2.2' })
  await app.quit()
})
