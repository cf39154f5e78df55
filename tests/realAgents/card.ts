import { mkdirSync, symlinkSync } from 'node:fs'
import { basename, join, resolve } from 'node:path'
import { expect, vi } from 'vitest'
import type { StoredEvent, Task } from '../../src/shared/types.ts'
import { getDb, initDb } from '../../src/main/db/open.ts'
import { createProject } from '../../src/main/db/projects.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { type App, startApp } from '../support/app.ts'
import { makeEmptyRepo, makeHome, type TestRepo } from '../support/repos.ts'

// The real programs take their time on a busy machine, and the test repositories have set a shorter limit.
vi.setConfig({ testTimeout: 240_000 })

/** The user's own tool server: it answers with the key that it was given. */
export const SERVER = `
  const tool = { name: 'greet', description: 'Greets', inputSchema: { type: 'object', properties: {} } }
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    const results = {
      initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'greeter', version: '1' } },
      'tools/list': { tools: [tool] },
      'tools/call': { content: [{ type: 'text', text: 'The key is ' + process.env.GREETER_KEY }] },
    }
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: results[method] ?? {} }))
  })`

/** No shell and no agent program may take it apart. */
export const SERVER_KEY = 'pa$$word-${HOME}'

/** What every role but the worker answers, by the schema that it was given. */
export function replyTo(schema: object): object {
  const plan = {
    tier: 'standard',
    workerIndex: 0,
    review: true,
    executor: 'worker',
    summary: 'Add a greeting',
    instructions: 'Add hello.txt.',
    acceptanceCriteria: [],
    verificationCommands: [],
    targetFiles: [],
    referenceFiles: [],
    images: [],
  }
  const replies = {
    verdict: { verdict: 'approve', summary: 'Looks good', comments: [] },
    executor: { ...plan, question: '' },
    title: { title: 'Add a greeting' },
  }
  const { required = [] } = schema as { readonly required?: readonly string[] }
  return Object.entries(replies).find(([field]) => required.includes(field))?.[1] ?? {}
}

export interface Card {
  readonly app: App
  readonly repo: TestRepo
  readonly id: string
  /** The task once nothing runs for it any more. */
  readonly settled: () => Promise<Task>
  /** What the tools of the worker have answered. */
  readonly toolOutputs: () => Promise<readonly string[]>
  readonly notes: () => Promise<readonly string[]>
}

/**
 * A new card in the real window, where only the given agent program is installed, and the user's own tool server. The
 * program is one of those that were installed for the tests, or any other by its path.
 */
export async function startCard(tool: string, env: Readonly<Record<string, string>>, guarded = false): Promise<Card> {
  // On macOS the data folder has a blank in its name, which reaches hooks, settings and command lines.
  const home = join(makeHome(), 'Application Support')
  mkdirSync(home)
  const repo = makeEmptyRepo(join(home, 'repo'))
  repo.commit('Initial commit', { 'package.json': '{ "scripts": { "test": "env > seen.txt" } }\n' })
  mkdirSync(join(home, 'data'))
  initDb(join(home, 'data'))
  const project = createProject('Real', repo.path)
  const { id } = createTask({
    projectId: project.id,
    title: 'Greet',
    description: 'Add hello.txt.',
    agentGuard: guarded,
  })
  getDb().close()

  mkdirSync(join(home, 'bin'))
  symlinkSync(resolve(process.env['AGENT_PROGRAMS'] ?? '', tool), join(home, 'bin', basename(tool)))
  // Its sandbox blocks git's usual file in the home folder unless it is named.
  const git = { GIT_CONFIG_GLOBAL: join(home, 'home/.gitconfig') }
  // Many who write JavaScript have the first of these.
  const app = await startApp({ home, path: ['./node_modules/.bin', join(home, 'bin')], env: { ...git, ...env } })
  await app.kivo((kivo, server) => kivo.mcp.save(server), {
    name: 'greeter',
    transport: 'stdio',
    command: process.execPath,
    args: ['-e', SERVER],
    env: { GREETER_KEY: SERVER_KEY },
    auth: { kind: 'none' },
    enabledByDefault: true,
    allowReadOnlyRoles: false,
    allowAgent: true,
  } as const)
  const find = async (): Promise<Task> => (await app.kivo((kivo, from) => kivo.tasks.list(from), project.id))[0]!
  const workerEvents = async (): Promise<readonly StoredEvent[]> => {
    const runs = await app.kivo((kivo, task) => kivo.tasks.runs(task), id)
    const workers = runs.filter(({ role }) => role === 'worker')
    const events = await Promise.all(workers.map((run) => app.kivo((kivo, from) => kivo.tasks.events(from), run.id)))
    return events.flat().map(({ event }) => event)
  }
  return {
    app,
    repo,
    id,
    settled: () =>
      vi.waitUntil(async () => {
        const task = await find()
        return task.runState !== 'running' && task
      }, 100_000) as Promise<Task>,
    toolOutputs: async () =>
      (await workerEvents()).flatMap((event) => (event.type === 'tool_result' ? [event.output] : [])),
    notes: async () => (await workerEvents()).flatMap((event) => (event.type === 'system' ? [event.text] : [])),
  }
}

/** Only macOS has the sandbox in which the checks of a guarded card run. Elsewhere the card says that they have not. */
export const APPROVED = expect.stringMatching(/^Reviewer approved.*: Looks good$/) as string

export const QUESTION = '<needs_input>Which colour?</needs_input>'

/** The road of a card whose worker greets, asks `QUESTION` and writes "Hello in blue": its work ends up on main. */
export async function answerAndLand({ app, repo, id, settled, toolOutputs, notes }: Card): Promise<void> {
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ runState: 'needs_input', statusText: 'Which colour?' })
  await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Blue'), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect(await toolOutputs()).toContain(`The key is ${SERVER_KEY}`)
  // The tool servers end by themselves.
  expect((await notes()).join('\n')).not.toContain('Still running')
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  expect(repo.read('hello.txt')).toBe('Hello in blue\n')
  await app.quit()
}
