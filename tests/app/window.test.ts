/*
 * Starts the application as a process of its own, mostly once per test, and checks how it begins,
 * shares its data folder and ends. `start` gives a window that is quit after the test, while
 * `launch` with `outcome` serves starts that are expected to end by themselves.
 * `startStubbornTask` supplies an agent that ignores the polite signal, so a test can tell whether
 * the application really gets rid of it or rightly leaves it alone. Process ids and files in the
 * home carry the evidence.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { standInAgents, type StandIns } from '../support/agents/standIns.ts'
import { collectOutput, launch, startApp, type App, type AppOptions } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { isAlive } from '../support/processes.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

async function start(options?: AppOptions): Promise<App> {
  const app = await startApp(options)
  // Registered as soon as the application runs, so it is also quit when an expectation fails
  // halfway.
  onTestFinished(async () => {
    await app.quit()
  })
  return app
}

/** Resolves with the exit code and all that the process has printed. */
function outcome(child: ReturnType<typeof launch>): Promise<{ readonly code: number | null; readonly output: string }> {
  // Collecting begins before the wait, and `close` comes after the output streams have ended, so
  // the last lines aren't lost. The code is null if a signal ended the process.
  const output = collectOutput(child)
  return new Promise((resolve) => child.once('close', (code) => resolve({ code, output: output() })))
}

/** A task whose agent works until it is killed. Gives the task and the agent's process. */
async function startStubbornTask(app: App, agents: StandIns): Promise<{ readonly id: string; readonly pid: number }> {
  app.answerDialog(makeRepo().path)
  const id = await app.kivo(async (kivo) => {
    const project = await kivo.projects.create()
    const task = await kivo.tasks.create({ projectId: project!.id, title: 'Work', description: 'Work for ever' })
    await kivo.tasks.start(task.id)
    return task.id
  })
  // A started task doesn't yet mean a running agent. The journal entry does, and as `hang` follows
  // `ignoreTerm` in the rules, the agent is deaf to the signal by then.
  const hanging = await vi.waitUntil(() => agents.journal().find((entry) => entry.event === 'hang'), PATIENCE)
  return { id, pid: hanging.pid }
}

const stubborn = { rules: [{ do: [{ ignoreTerm: true }, { hang: true }] }] } as const

test('a new window offers kivo with its 17 groups', async () => {
  const app = await start()
  // Compares one joined string, so a group that is added, dropped or moved fails here.
  expect(await app.page.evaluate('Object.keys(kivo).join(" ")')).toBe(
    'openrouter mcp subscriptions backup workers roleDefaults remoteAccess projects repos documents models usage keepAwake chat tasks terminal on',
  )
})

test('terminals and agents see nothing of the npm script or git hook that started the application', async () => {
  const home = makeFolder()
  // Three of these must vanish and one must survive: the registry is a setting that a user's own
  // npm needs too, while the others belong to the script that is running.
  const npm = {
    _VOLTA_TOOL_RECURSION: '1',
    npm_lifecycle_event: 'start',
    npm_config_cache: '/script',
    npm_config_registry: 'https://npm.example',
  }
  const app = await start({ home, env: { ...npm, GIT_DIR: join(makeRepo().path, '.git') } })
  const file = join(home, 'environment')
  await app.kivo((kivo, folder) => kivo.terminal.ensure('project:x', folder), home)
  // The list is written under another name and then moved, so a reader finds either no file or the
  // complete one.
  await app.kivo(async (kivo, to) => kivo.terminal.write('project:x', `env > ${to}.new; mv ${to}.new ${to}\n`), file)
  const seen = await vi.waitUntil(() => readIfThere(file), PATIENCE)
  expect(seen).toContain('npm_config_registry=https://npm.example')
  // The `m` flag lets `^` match at the start of each variable's line. `node-gyp-bin` has no anchor
  // because it would stand in the middle of a path list.
  expect(seen).not.toMatch(/^(_VOLTA|npm_lifecycle|npm_config_cache|GIT_DIR)|node-gyp-bin/im)
})

test('a second start on the same data ends at once, and the running task goes on', async () => {
  const home = makeFolder()
  const agents = standInAgents(home, stubborn)
  const app = await start({ home, path: agents.path, env: agents.env })
  const { id, pid } = await startStubbornTask(app, agents)

  // The second one takes its data folder from elsewhere and learns only from the folder itself that it is taken.
  for (const env of [{}, { XDG_CONFIG_HOME: home }]) {
    const { code, output } = await outcome(launch(home, { env }))
    expect(output).toContain('kIVO is already running')
    expect(output).not.toContain('version from before')
    expect(code).toBe(0)
  }
  // The running process has a note named after its process id.
  const note = join(import.meta.dirname, '../../dist/running', String(app.process.pid))
  // Changes `"build":"abc"` to `"build":"abc-before"`, so the next start finds a build that
  // differs from its own.
  writeFileSync(note, readFileSync(note, 'utf8').replace(/("build":"[^"]*)"/, '$1-before"'))
  expect((await outcome(launch(home))).output).toContain('It is the version from before.')
  // The three refused starts must not have touched the agent of the first one, nor marked its task
  // as interrupted.
  expect(isAlive(pid)).toBe(true)
  const project = await app.kivo(async (kivo) => (await kivo.projects.list())[0]!.id)
  const tasks = await app.kivo((kivo, projectId) => kivo.tasks.list(projectId), project)
  expect(tasks.find((task) => task.id === id)?.runState).toBe('running')
})

test('quit refuses new work and ends agents and shells that ignore it', async () => {
  const home = makeFolder()
  const agents = standInAgents(home, stubborn)
  const app = await start({ home, path: agents.path, env: { ...agents.env } })
  const { pid } = await startStubbornTask(app, agents)
  const note = join(home, 'shell.pid')
  await app.kivo((kivo, folder) => kivo.terminal.ensure('project:x', folder), home)
  // The empty trap makes the shell ignore both signals, and `$$` is its own process id. The trap
  // is set first, so once the id can be read the shell is already stubborn.
  await app.kivo(async (kivo, file) => kivo.terminal.write('project:x', `trap '' HUP TERM; echo $$ > ${file}\n`), note)
  // A missing or empty file gives `Number('')`, which is 0 and therefore keeps the wait going.
  const shell = await vi.waitUntil(() => Number(readIfThere(note)), PATIENCE)

  const started = Date.now()
  // Not awaited yet, because the next request has to arrive while the application is shutting
  // down.
  const ended = app.quit()
  // Until the shutdown begins the call gives a list, which doesn't contain the text, and the poll
  // tries again. A refusal is turned into its message so that it can be compared.
  await expect
    .poll(() => app.kivo((kivo) => kivo.projects.list()).catch((error: Error) => error.message))
    .toContain('Application is shutting down')
  expect(await ended).toBe(0)
  expect(Date.now() - started).toBeLessThan(PATIENCE.timeout)
  await expect.poll(() => [pid, shell].filter(isAlive)).toEqual([])
})

test('the next start ends what a killed core has left running', async () => {
  const home = makeFolder()
  const agents = standInAgents(home, stubborn)
  const options = { home, path: agents.path, env: agents.env }
  // Uses `startApp` directly: this process is killed below, so no quit is registered for it.
  const first = await startApp(options)
  const { id, pid } = await startStubbornTask(first, agents)
  first.process.kill('SIGKILL')
  // The second start has to wait for this, or it would find the data folder still taken.
  await vi.waitUntil(() => first.process.signalCode !== null, PATIENCE)
  expect(isAlive(pid)).toBe(true)

  const app = await start(options)
  // The agent outlived its parent, so its end can only come from the new start, which shares the
  // home.
  await expect.poll(() => isAlive(pid)).toBe(false)
  const tasks = await app.kivo(async (kivo) => kivo.tasks.list((await kivo.projects.list())[0]!.id))
  expect(tasks.find((task) => task.id === id)).toMatchObject({
    runState: 'failed',
    statusText: 'Interrupted: the app was closed while agents were running',
  })
})

test('a start that fails says so in a box and ends', async () => {
  const home = makeFolder()
  mkdirSync(join(home, 'data'))
  // 65 characters taken 20 times make 1,300 bytes that don't begin like an SQLite file.
  writeFileSync(
    join(home, 'data/kivo.db'),
    'no database at all, but long enough to be taken for a damaged one'.repeat(20),
  )
  const { code, output } = await outcome(launch(home))
  expect(code).toBe(1)
  expect(output).toContain('kIVO could not start')
  expect(readFileSync(join(home, 'desktop/dialogs'), 'utf8')).toContain('file is not a database')
})

/**
 * Turns a missing file into an empty string, which counts as "not yet" for the waits above.
 */
function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
