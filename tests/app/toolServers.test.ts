/*
 * Takes one task through a worker and a reviewer while two tool servers are set up, a local one
 * started as a process and a remote one with a bearer token. The agents' scripted steps call the
 * local server and the app's own kivo_project, then search processes and files for the token.
 * Afterwards the test reads what these steps left behind: the notes of the server, the finds of
 * the search, the events of the runs and the environment each agent was given.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { McpServerConfig } from '../../src/shared/mcp.ts'
import { standInAgents, type Step } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { startKeychain } from '../support/keychain.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

/** A tool server that somebody else has written: it notes each call and answers with its greeting. */
const SERVER = `
  const { appendFileSync } = require('node:fs')
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    if (method === 'tools/call') appendFileSync(process.argv[2], process.env.GREETING + ' ' + params.arguments.name + ' ')
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: { content: [] } }))
  })`

test('all tool servers join each run and tokens stay hidden', async () => {
  const [home, notes] = [makeFolder(), makeFolder({ 'server.cjs': SERVER })]
  const [calls, leaks] = [join(notes, 'calls'), join(notes, 'leaks')]
  // The pattern does not find itself.
  const search = `{ ps axww -o args; grep -rah --exclude-dir=browser . ${home}/tmp ${home}/data .; } | grep -a '[t]oken-4711' >> ${leaks}`
  // Each role greets under its own name, so the notes tell who called. The search runs as a step
  // of the agent, while its process and arguments can still be seen.
  const steps = (name: string): readonly Step[] => [
    { mcp: { server: 'greeter', tool: 'greet', arguments: { name } } },
    { mcp: { server: 'kivo_project', tool: 'task_details' } },
    { run: search },
  ]
  const agents = standInAgents(makeFolder(), {
    rules: [
      { when: { role: 'worker' }, do: [...steps('worker'), { run: 'echo done > done.txt' }] },
      { when: { role: 'reviewer' }, do: steps('reviewer') },
    ],
  })
  // The keychain is found through the D-Bus address, so the app uses the one started for this
  // test.
  const app = await startApp({
    home,
    path: agents.path,
    env: { ...agents.env, DBUS_SESSION_BUS_ADDRESS: await startKeychain() },
  })
  // A reviewer is meant to get the servers as well, which the second setting allows for roles that
  // only read.
  const common = { enabledByDefault: true, allowReadOnlyRoles: true } as const
  const greeter: McpServerConfig = {
    ...common,
    name: 'greeter',
    transport: 'stdio',
    command: process.execPath,
    args: [join(notes, 'server.cjs'), calls],
    env: { GREETING: 'Hello' },
    auth: { kind: 'none' },
  }
  const remote: McpServerConfig = {
    ...common,
    name: 'remote',
    transport: 'http',
    url: 'https://tools.example/mcp',
    auth: { kind: 'bearer' },
  }
  await app.kivo((kivo, server) => kivo.mcp.save(server), greeter)
  // The token is handed over beside the configuration, which itself says only that there is one.
  await app.kivo((kivo, server) => kivo.mcp.save(server, 'token-4711'), remote)
  app.answerDialog(makeRepo().path)
  const projectId = (await app.kivo((kivo) => kivo.projects.create()))!.id
  const taskId = await app.kivo(async (kivo, id) => {
    const task = await kivo.tasks.create({ projectId: id, title: 'Greet', description: 'Greet everybody.' })
    await kivo.tasks.start(task.id)
    return task.id
  }, projectId)
  await vi.waitUntil(
    async () => (await app.kivo((kivo, id) => kivo.tasks.list(id), projectId))[0]?.runState === 'waiting',
    PATIENCE,
  )

  // Each note is the greeting from the server's env, the name and a space. "Hello worker " and
  // "Hello reviewer " in a row mean one call each, in this order.
  expect(readFileSync(calls, 'utf8')).toBe('Hello worker Hello reviewer ')
  // The search creates the file even when it finds nothing. Were it missing, the value would be
  // false and not '', so a search that never ran fails the test.
  expect(existsSync(leaks) && readFileSync(leaks, 'utf8')).toBe('')
  const events = await app.kivo(
    async (kivo, id) => (await Promise.all((await kivo.tasks.runs(id)).map((run) => kivo.tasks.events(run.id)))).flat(),
    taskId,
  )
  // The local server answers with empty content, so the text looked for below has to come from
  // kivo_project.
  const answers = events.flatMap(({ event }) => (event.type === 'tool_result' ? [event.output] : []))
  expect(answers).toContainEqual(expect.stringContaining(`Task ${taskId}: Greet`))
  const runs = agents.runs().filter(({ role }) => role === 'worker' || role === 'reviewer')
  // Looks for the value in the environment, whatever the variable is called. Both agents get the
  // token this way, the worker on claude and the reviewer on codex.
  expect(runs.map(({ tool, env }) => [tool, Object.values(env).includes('Bearer token-4711')])).toEqual([
    ['claude', true],
    ['codex', true],
  ])
  await app.quit()
})
