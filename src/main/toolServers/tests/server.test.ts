/*
 * Exercises the built test tools program from outside, as a child process: over JSON-RPC on its
 * standard streams, or through its "run" command line. The program is built once for all tests.
 * They make folders of their own and write a context with prepare, whose environment tells the
 * program where to find it. What happened is judged from the answers, the exit codes and the files
 * that the commands leave behind. Processes that outlive a single statement go into one shared
 * list, which is emptied after each test.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { isAlive } from '../../../../tests/support/processes.ts'
import { buildProgram } from '../../../../tests/support/program.ts'
import { makeFolder, makeRepo, makeWorktree } from '../../../../tests/support/repos.ts'
import { TEST_TOOLS_CONTEXT_ENV } from '../../../shared/testTools.ts'
import type { TestToolsContext } from './context.ts'
import { borrowDependencies } from '../../git/worktrees/lent/dependencies.ts'
import { LINKED_DEPENDENCIES_MARKER as MARKER } from '../../git/worktrees/lent/ownPackages.ts'
import { createTestToolsRunDir, testCliInstructions } from './runFolder.ts'
import type { ToolResult } from './tools.ts'

interface Answer {
  /**
   * Comes back as the request gave it: the tests use numbers and the string 'ping'.
   */
  readonly id: unknown
  /**
   * A refused command is still a result, with isError set. Only a call that was cancelled or could
   * not run has an error instead.
   */
  readonly result?: ToolResult
  readonly error?: { readonly code: number; readonly message: string }
}

let script: string
const servers: ChildProcess[] = []

beforeAll(() => {
  script = buildProgram('src/main/toolServers/tests/serverMain.ts')
})

afterEach(() => {
  // splice(0) empties the list while handing over its content, so the next test starts with none.
  for (const server of servers.splice(0)) server.kill()
})

/**
 * Writes the context to a run folder and returns a copy of this process's environment that points
 * to it. A test that names no default commands gets an empty list.
 */
function prepare(context: Partial<TestToolsContext> & Pick<TestToolsContext, 'cwd'>): NodeJS.ProcessEnv {
  const { contextFile } = createTestToolsRunDir({ defaultCommands: [], ...context })
  return { ...process.env, [TEST_TOOLS_CONTEXT_ENV]: contextFile }
}

/** Starts a server and sends it these messages. */
function serve(env: NodeJS.ProcessEnv) {
  const server = spawn(process.execPath, [script], { env, stdio: ['pipe', 'pipe', 'inherit'] })
  servers.push(server)
  const answers: Answer[] = []
  // A line holds one answer or an array of them; flat() makes a list of both.
  createInterface(server.stdout).on('line', (line) => answers.push(...([JSON.parse(line)].flat() as Answer[])))
  const send = (...messages: readonly object[]): void => {
    // The server reads line by line. JSON.stringify escapes line breaks within strings, so a
    // message can't fall apart into two.
    for (const message of messages) server.stdin.write(`${JSON.stringify(message)}\n`)
  }
  // Answers arrive in any order, so this looks for the id again and again until it is there or the
  // patience runs out.
  const answerTo = (id: unknown): Promise<Answer> =>
    vi.waitUntil(() => answers.find((answer) => answer.id === id), PATIENCE)
  return { server, answers, send, answerTo }
}

/**
 * Without args, JSON.stringify drops the undefined "arguments", and the call runs the default
 * commands.
 */
function call(id: unknown, args?: object): object {
  return { jsonrpc: '2.0', id, method: 'tools/call', params: { name: 'run_tests', arguments: args } }
}

/** One call through the command line. */
function run(env: NodeJS.ProcessEnv, ...args: readonly string[]) {
  // Blocks until the program has ended, so the status and the output are complete, but nothing
  // else in this process moves on meanwhile.
  const { status, stdout, stderr } = spawnSync(process.execPath, [script, 'run', ...args], { env, encoding: 'utf8' })
  return { status, text: stdout, stderr }
}

it('answers while tests run, runs them in turn and ends them with its input', async () => {
  // The script writes the ids of its shell and of its background process before it touches
  // "started". Whoever sees that file can therefore read both ids.
  const cwd = makeFolder({
    'slow.sh': 'echo $$ > group; sleep 600 & echo $! > background; touch started; wait',
    'second.sh': 'touch second',
  })
  const { server, answers, send, answerTo } = serve(
    prepare({ cwd, defaultCommands: [{ command: 'sh slow.sh' }, { command: 'sh second.sh' }] }),
  )
  // The first call runs, the second waits behind it, and the third is refused at once because its
  // id 1 is still in use.
  send(call(1), call(2, { command: 'touch second' }), call(1))
  await vi.waitUntil(() => existsSync(join(cwd, 'started')), PATIENCE)
  // A waiting call that is cancelled gets its answer only when its turn comes. The ping overtakes
  // it, which is why just the duplicate and the ping have been answered below.
  send({ method: 'notifications/cancelled', params: { requestId: 2 } }, { id: 'ping', method: 'ping' })
  expect(await answerTo('ping')).toMatchObject({ result: {} })
  expect(answers.map(({ id, error }) => error?.message ?? id)).toEqual(['Duplicate request id', 'ping'])

  // Ends the slow command, and the queue moves on to call 2, whose signal is already aborted. That
  // "second" is missing shows two things: call 1 did not go on to its next command, and call 2
  // never ran.
  send({ method: 'notifications/cancelled', params: { requestId: 1 } })
  expect((await answerTo(2)).error).toEqual({ code: -32_800, message: 'Request cancelled' })
  expect(existsSync(join(cwd, 'second'))).toBe(false)

  // Call 3 removes the file that the first run left, so its return proves that call 4 is running
  // and that the ids read next are those of its processes.
  send(call(3, { command: 'rm started' }), call(4))
  await answerTo(3)
  await vi.waitUntil(() => existsSync(join(cwd, 'started')), PATIENCE)
  const running = ['group', 'background'].map((name) => Number(readFileSync(join(cwd, name), 'utf8')))
  expect(running.map(isAlive)).toEqual([true, true])
  // The end of the input cancels call 4 and waits for it before the server exits. Nothing is
  // written once the server is ending, so call 4 stays without an answer.
  server.stdin!.end()
  expect(await once(server, 'exit')).toEqual([0, null])
  await expect.poll(() => running.map(isAlive)).toEqual([false, false])
  expect(answers.some(({ id }) => id === 4)).toBe(false)
})

it('shows only what failed of a long output and keeps all of it in a log', async () => {
  // Prints 50,000 lines of 99 characters and a line break, which is 5,000,000 bytes, and then the
  // failure. A log with more than that has kept everything.
  const cwd = makeFolder({
    'fail.js': `for (let i = 0; i < 50_000; i++) console.log('x'.repeat(99))
      console.log("--- FAIL: TestLanding (0.00s)\\n    landing_test.go:12: lost a file\\nFAIL\\tacme/landing\\t0.1s"); process.exitCode = 3`,
  })
  const env = prepare({ cwd, defaultCommands: [{ command: 'true' }, { command: 'node fail.js' }] })
  const { send, answerTo } = serve(env)
  send(call(1))
  const { isError, content, structuredContent } = (await answerTo(1)).result!
  const { text } = content[0]!
  expect(text.length).toBeLessThanOrEqual(6000)
  expect(text).toMatch(
    /^FAILED: node fail\.js \(exit 3, [\d.]+s\)\n--- FAIL: TestLanding[^]*lost a file[^]*\nFull log: /,
  )
  // Failed tests are no error of the tool: isError stays false, and the status tells the failure.
  expect([isError, structuredContent!.status, structuredContent!.content]).toEqual([false, 'failed', text])
  expect(statSync(structuredContent!.results[1]!.logFile!).size).toBeGreaterThan(5_000_000)

  // Takes out what differs between two runs of the same command: "(exit 3, 1.2s)" becomes "(exit
  // 3", and the log's name, made of time, sequence and position, goes. The line break that the
  // command line adds is trimmed.
  const steady = (output: string): string =>
    output
      .replace(/, [\d.]+s\)/, '')
      .replace(/\d+-\d+-\d+\.log/, '')
      .trim()
  const typed = run(env)
  expect([typed.status, steady(typed.text)]).toEqual([1, steady(text)])
})

it('keeps from tests what the agent has in its environment for its servers', () => {
  const cwd = makeFolder({})
  // The command writes down the environment that it was given, so the check reads what a test
  // would really see.
  const env = { ...prepare({ cwd, defaultCommands: [{ command: 'env > seen' }] }), KIVO_MCP_DOCS_0_0: 'secret' }
  expect(run(env).status).toBe(0)
  expect(readFileSync(join(cwd, 'seen'), 'utf8')).not.toMatch(/KIVO_MCP_|KIVO_TEST_TOOLS/)
})

it('runs the project’s own checks, whatever they are, with the Ruby that it asks for', () => {
  // Small scripts that print their version and arguments, so the output tells which Ruby was
  // started.
  const ruby = (version: string): string => `#!/bin/sh\necho "ruby ${version} $*"\n`
  const HOME = makeFolder({
    '.rbenv/versions/3.3.1/bin/ruby': ruby('3.3.1'),
    '.rbenv/versions/3.3.1/bin/bundle': ruby('3.3.1'),
    '.rvm/rubies/ruby-3.2.2/bin/ruby': ruby('3.2.2'),
  })
  spawnSync('chmod', ['-R', '+x', HOME])
  // Each row has the version that the project asks for, the check and its output. The last one
  // shows that a check without Ruby runs in such a project too.
  const checks: readonly (readonly [string, string, string])[] = [
    ['3.3.1', 'bundle exec rspec', 'ruby 3.3.1 exec rspec\n'],
    ['3.2.2', 'ruby -v', 'ruby 3.2.2 -v\n'],
    ['3.2.2', 'python3 -c "print(4)"', '4\n'],
  ]
  for (const [version, command, output] of checks) {
    const cwd = makeFolder({ '.ruby-version': version })
    const check = `${command} > output`
    const env = { ...prepare({ cwd, defaultCommands: [{ command: check }] }), HOME }
    // Once as the default, and once typed out by the agent. The same text as a default check is
    // accepted without going through the command rules.
    for (const args of [[], [check]]) {
      expect(run(env, ...args).text).toMatch(/^PASSED: /)
      expect(readFileSync(join(cwd, 'output'), 'utf8')).toBe(output)
    }
  }
})

/**
 * Fails in three ways: in a fixture, in an assertion and inside a library. Of the two lengths, "a
 * b" has 3 characters and passes, while "c::d" has 4 instead of 2. Its "::" also ends up in the
 * test's id, where pytest uses the same sign as a separator.
 */
const PYTHON_TESTS = `import json, pytest

@pytest.fixture
def shop():
    raise RuntimeError("no database")

def test_opens(shop):
    pass

@pytest.mark.parametrize("text, length", [("a b", 3), ("c::d", 2)])
def test_length(text, length):
    assert len(text) == length

def test_loads():
    json.loads("{")
`

it.runIf(spawnSync('python3', ['-m', 'pytest', '--version']).status === 0)('tells what pytest has found', () => {
  const cwd = makeFolder({ 'pytest.ini': '[pytest]\n', 'test_shop.py': PYTHON_TESTS })
  const env = prepare({ cwd, defaultCommands: [{ command: 'python3 -m pytest -q' }] })
  const { text } = run(env)
  expect(text).toMatch(/^FAILED: python3 -m pytest -q \(exit 1, /)
  expect(text).toContain('ERROR at setup of test_opens')
  expect(text).toContain('E       RuntimeError: no database')
  expect(text).toContain("where 4 = len('c::d')")
  expect(text).toMatch(/^E +json\.decoder\.JSONDecodeError: /m)
  // Looks only behind the summary's heading, since the details above it may have lines that begin
  // alike.
  const summary = text.slice(text.indexOf('short test summary')).match(/^(?:FAILED|ERROR) \S+/gm)
  expect(summary).toEqual([
    'FAILED test_shop.py::test_length[c::d-2]',
    'FAILED test_shop.py::test_loads',
    'ERROR test_shop.py::test_opens',
  ])

  // The import fails while pytest collects, before any test could run, and must be told all the
  // same.
  writeFileSync(join(cwd, 'test_shop.py'), 'import nothing_here\n')
  expect(run(env).text).toMatch(/ERROR collecting test_shop\.py[^]*ModuleNotFoundError/)
})

it('lends a worktree the packages of the main checkout for one call', () => {
  const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules\n', 'app/package.json': '{}' })
  // Packages lie at two levels, in the root and in "app", and the command run in "app" needs both.
  // Git ignores them, so the worktree starts without any.
  main.write({ 'node_modules/lib/index.js': '', 'app/node_modules/own/index.js': '' })
  const { path: cwd } = makeWorktree(main)
  const env = prepare({ cwd, repoPath: main.path })
  expect(run(env, '--cwd', 'app', 'test -e node_modules/own && test -e ../node_modules/lib').text).toMatch(/^PASSED/)
  // Scripts of the whole workspace run those of its packages.
  expect(run(env, 'cd app && test -e node_modules/own').text).toMatch(/^PASSED/)
  // The folders themselves are gone after the calls, not merely emptied.
  expect([cwd, join(cwd, 'app')].map((folder) => existsSync(join(folder, 'node_modules')))).toEqual([false, false])
})

it('lends packages until the last who needs them has ended, and not for whoever was killed', async () => {
  // Looks for the package only after "end" has appeared, so its exit code tells whether the
  // package was still lent at the very end.
  const slow = 'touch started; until test -e end; do sleep 0.05; done; test -e node_modules/lib\n'
  const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules/\n', 'slow.sh': slow })
  main.write({
    'node_modules/lib/index.js': '',
    'node_modules/.vite/theirs': '',
    'node_modules/.package-lock.json': '',
  })
  const { path: cwd } = makeWorktree(main)
  const env = prepare({ cwd, repoPath: main.path, defaultCommands: [{ command: 'sh slow.sh' }] })
  // What is in the worktree's package folder besides the marker; nothing if there is no folder.
  const lent = (): readonly string[] =>
    existsSync(join(cwd, 'node_modules'))
      ? readdirSync(join(cwd, 'node_modules')).filter((name) => name !== MARKER)
      : []
  const startSlow = async () => {
    const running = spawn(process.execPath, [script, 'run'], { env })
    servers.push(running)
    await vi.waitUntil(() => existsSync(join(cwd, 'started')), PATIENCE)
    return running
  }

  const first = await startSlow()
  // A second borrower, in this process, and a third in the run below. Both are done before the
  // first, which must not lose its packages by that.
  const checks = await borrowDependencies(cwd, main.path, 60_000)
  expect(run(env, 'test -e node_modules/lib').text).toMatch(/^PASSED/)
  await checks!()
  expect(lent()).toEqual(['lib'])
  writeFileSync(join(cwd, 'end'), '')
  expect(await once(first, 'exit')).toEqual([0, null])
  expect(lent()).toEqual([])

  // Left in place, these would make the next start look finished at once and let the slow script
  // run through.
  for (const name of ['started', 'end']) rmSync(join(cwd, name))
  // The worktree's own folder, which must survive when the lent packages are taken away.
  mkdirSync(join(cwd, 'node_modules/.vite'), { recursive: true })
  const killed = await startSlow()
  // SIGKILL can't be caught, so the program has no chance to give anything back.
  killed.kill('SIGKILL')
  await once(killed, 'exit')
  writeFileSync(join(cwd, 'end'), '')
  expect(lent()).toEqual(['.vite', 'lib'])
  // The next run has to lend this new package as well, and afterwards clear away what the killed
  // one left.
  main.write({ 'node_modules/new/index.js': '' })
  expect(run(env, 'test -e node_modules/new').text).toMatch(/^PASSED/)
  expect(lent()).toEqual(['.vite'])
})

it('tells a time-out, a missing program and a skipped check', () => {
  // Log paths hold a time, so each is replaced by LOG to compare the whole text.
  const told = (defaultCommands: TestToolsContext['defaultCommands'], ...args: readonly string[]) => {
    const { status, text } = run(prepare({ cwd: makeFolder(), defaultCommands }), ...args)
    return { status, text: text.replaceAll(/\/\S+\.log/g, 'LOG') }
  }
  const missing = [{ command: 'npm test', reason: 'dependencies not installed' }, { command: 'no-such-program' }]
  expect(told(missing)).toEqual({
    status: 1,
    text: `SKIPPED: npm test (dependencies not installed)

NOT FOUND: no-such-program (command not found, exit 127) - Full log: LOG
`,
  })
  // It has left the group, and still holds the output.
  expect(told([{ command: 'setsid sleep 5 & sleep 30' }, { command: 'true' }], '--timeout=1')).toEqual({
    status: 1,
    text: 'TIMEOUT: setsid sleep 5 & sleep 30 (after 1s) - Full log: LOG\n',
  })
})

it.each([
  ['echo x > link/file', /^Command rejected: Command writes or changes directory outside the run directory/],
  ['echo x > .claude/settings.json', /^Command rejected: Command writes .* private configuration/],
  ['cat LOGS/1.log', /^Command rejected: Private run path\. Use the normal shell approval flow\.$/],
  ['git push', /^Command rejected: .*\. Use the normal shell approval flow\.$/],
  ['python3 -m pytest', /^Command rejected: /],
  ['ls', /^PASSED: ls /],
])('judges the agent’s own command: %s', (command, expected) => {
  const cwd = makeFolder()
  mkdirSync(join(cwd, '.claude'))
  // The link lies in the run folder but leads out of it, so a path through it only looks as if it
  // stayed inside.
  symlinkSync(makeFolder(), join(cwd, 'link'))
  const env = prepare({ cwd })
  const { logDir } = JSON.parse(readFileSync(env[TEST_TOOLS_CONTEXT_ENV]!, 'utf8')) as TestToolsContext
  expect(run(env, command.replace('LOGS', logDir)).text.trim()).toMatch(expected)
})

it.each([
  [['--', 'echo', 'a b', "it's"], "PASSED: echo 'a b' 'it'\\''s' "],
  [['ls', '--cwd', 'x'], 'FAILED: ls --cwd x '],
  [['--command', 'ls', 'ls'], 'kivo_tests: Pass either --command or positional command arguments, not both'],
  [['--timeout'], 'kivo_tests: Missing value for --timeout'],
  [['--verbose'], 'kivo_tests: Unknown option: --verbose'],
  [['--timeout=x', 'ls'], 'Invalid "timeoutSec": expected a number between 1 and 1800.'],
  [['--cwd=..', 'ls'], 'Invalid "cwd": cwd must stay inside the run directory'],
  [[], 'No default test commands are configured or detected for this project.'],
])('understands the command line %j', (args, expected) => {
  const { text, stderr } = run(prepare({ cwd: makeFolder() }), ...args)
  // Bad options are reported on standard error and the tool's answers on standard output, so both
  // are joined. Only the beginning is compared, as times and log paths may follow.
  expect(`${text}${stderr}`.slice(0, expected.length)).toBe(expected)
})

it('is told to agents as a command that they can type', () => {
  const cwd = makeFolder()
  const contextFile = prepare({ cwd, defaultCommands: [{ command: 'true' }] })[TEST_TOOLS_CONTEXT_ENV]!
  // Takes the command out of the instructions and gives it to a shell as it stands. With nothing
  // after it, the default check runs.
  const [, line] = /via `(.*?) -- <command>`/.exec(testCliInstructions({ contextFile, script })) ?? []
  expect(spawnSync('sh', ['-c', line!], { encoding: 'utf8' }).stdout).toMatch(/^PASSED: true/)
})
