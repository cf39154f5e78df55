/*
 * Runs the sandbox broker against real child processes on a launcher script that applies no
 * sandbox, so the tests see the broker's own behaviour. Setup builds the two programs, writes the
 * launcher and starts one broker that the tests share. Some tests go through check(), which runs a
 * script in a Node process with the broker's environment. Others speak raw frames to the socket
 * through request() and answerTo(). The launcher notes the last profile it was given, which lets
 * one test judge the composed rules without macOS enforcing them. The last test starts a second
 * broker, because it closes it.
 */
import { spawn } from 'node:child_process'
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { isAlive } from '../../../../tests/support/processes.ts'
import { buildProgram } from '../../../../tests/support/program.ts'
import { makeFolder, makeHome } from '../../../../tests/support/repos.ts'
import { allows, type Attempt } from '../../../../tests/support/sandbox.ts'
import { projectSandboxProfile } from '../../agentGuard/sandboxProfiles.ts'
import { startSandboxBroker, type SandboxBroker } from './broker.ts'
import { frame, frameReader, MAX_FRAME, NESTING_DENIED, TOKEN_ENV, type CallFrame } from './protocol.ts'

const TOOL = '/usr/bin/sandbox-exec'
const PROFILE = '(version 1)(allow default)'

const programs = makeFolder()
/** Plays the system's tool: notes the profile and runs the command without any sandbox. */
const launcher = join(makeFolder(), 'launcher')
const root = makeHome()
const scratchDir = makeFolder()
let broker: SandboxBroker
let env: NodeJS.ProcessEnv

beforeAll(async () => {
  // The broker copies these two by fixed names when it starts, so the built files are renamed and
  // must be in place before that.
  for (const name of ['shim', 'intercept']) {
    renameSync(buildProgram(`src/main/commands/broker/${name}Main.ts`, programs), join(programs, `${name}.js`))
  }
  // The profile is the second argument, after -p. The loop drops everything before the command,
  // which starts after -- or at /usr/bin/true when there is no --. The final exec leaves no shell
  // in between, so exit codes and signals are the command's own.
  const script = `#!/bin/sh
printf %s "$2" > ${launcher}.profile
while [ "$1" != -- ] && [ "$1" != /usr/bin/true ]; do shift; done
[ "$1" = -- ] && shift
exec "$@"
`
  writeFileSync(launcher, script, { mode: 0o700 })
  broker = await startSandboxBroker({ root, scratchDir }, launcher, programs)
  env = broker.env(process.env)
})
afterAll(() => broker.close())

interface CheckEnd {
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
}

/** Runs a script as a check does: in a Node process of its own, with the environment of the broker. */
async function check(script: string, input = ''): Promise<CheckEnd> {
  // Gives each script its helpers: sh('exit 3') becomes the arguments -p, the profile, sh, -c,
  // 'exit 3'.
  const prelude = `
    const c = require('node:child_process')
    const tool = '${TOOL}'
    const call = (...command) => ['-p', '${PROFILE}', ...command]
    const sh = (line) => call('sh', '-c', line);`
  const child = spawn(process.execPath, ['-e', prelude + script], { env })
  const output = { stdout: '', stderr: '' }
  child.stdout.on('data', (piece: Buffer) => (output.stdout += piece.toString()))
  child.stderr.on('data', (piece: Buffer) => (output.stderr += piece.toString()))
  child.stdin.end(input)
  // Waits for close rather than exit, since output can still arrive after the process has exited.
  const code = await new Promise<number | null>((resolve) => child.once('close', resolve))
  return { code, ...output }
}

test('a check starts the tool in any way, and sees how the command ended', async () => {
  // Covers synchronous and asynchronous starts by path, one by bare name through a shell, and one
  // with an argument the tool doesn't know, which ends with 64. The 'pipe' option keeps "why" out
  // of the check's own stderr, which must stay empty.
  const { stdout, stderr } = await check(`
    const codes = [c.spawnSync(tool, sh('exit 3')).status]
    try { c.execFileSync(tool, sh('echo why >&2; exit 4'), { stdio: 'pipe' }) } catch (e) { codes.push(e.status, String(e.stderr)) }
    codes.push(c.spawnSync('sh', ['-c', 'sandbox-exec -p "(version 1)" sh -c "exit 5"']).status)
    codes.push(c.spawnSync(tool, ['-x']).status)
    c.spawn(tool, sh('exit 6')).on('close', (code) => {
      codes.push(code)
      c.execFile(tool, sh('exit 7'), (e) => console.log(JSON.stringify([...codes, e.code])))
    })`)
  expect(stderr).toBe('')
  expect(JSON.parse(stdout)).toEqual([3, 4, 'why\n', 5, 64, 6, 7])
})

test('signals reach the command, and end its caller as they end it', async () => {
  // Each command prints a line first, so the signal is sent only once it runs. The first dies of
  // SIGTERM, giving [null, 'SIGTERM']. The second traps it and exits with 9; its sleeps are short
  // because a shell runs a trap only between commands.
  const { stdout } = await check(`
    const start = (line, then) => {
      const child = c.spawn(tool, sh(line))
      child.stdout.once('data', () => child.kill('SIGTERM'))
      child.on('close', (code, signal) => then([code, signal]))
    }
    start('echo; exec sleep 600', (one) =>
      start('trap "exit 9" TERM; echo; while :; do sleep 0.05; done', (two) => console.log(JSON.stringify([one, two]))))`)
  expect(JSON.parse(stdout)).toEqual([
    [null, 'SIGTERM'],
    [9, null],
  ])
})

test('long input and output pass whole, also when somebody is slow to read', async () => {
  // Both directions stall: the command reads nothing for 0.3 seconds, and the caller attaches its
  // reader only after 0.6. Equal hashes show that no piece of the ten million bytes was lost or
  // reordered.
  const { stdout } = await check(`
    const { createHash } = require('node:crypto')
    const input = require('node:crypto').randomBytes(10_000_000)
    const child = c.spawn(tool, sh('sleep 0.3; cat'))
    const hash = createHash('sha256')
    child.stdin.end(input)
    setTimeout(() => child.stdout.on('data', (piece) => hash.update(piece)), 600)
    child.on('close', (code) => console.log(code, hash.digest('hex') === createHash('sha256').update(input).digest('hex')))`)
  expect(stdout).toBe('0 true\n')
})

test('a command that prints for ever ends when its reader has gone', async () => {
  // head leaves after one line, but the shell waits for the whole pipeline, so this returns only
  // if yes ends as well.
  const { code, stdout } = await check(
    `c.execFileSync('sh', ['-c', 'sandbox-exec -p "(version 1)" yes | head -n 1'], { stdio: 'inherit' })`,
  )
  expect([code, stdout]).toEqual([0, 'y\n'])
})

test('the command gets the environment of its caller, and nothing that leads to the broker', async () => {
  const { stdout } = await check(`
    const lines = (options) => String(c.execFileSync(tool, call('/usr/bin/env'), options)).trim().split('\\n')
    const own = { A: 'b', DYLD_X: '1', PATH: '/usr/bin:/bin' }
    console.log(JSON.stringify([lines({}), lines({ env: own })]))`)
  const [inherited, chosen] = JSON.parse(stdout) as readonly string[][]
  expect(inherited!.filter((line) => /KIVO_V|kivo-vsb/.test(line))).toEqual([])
  // The PATH must be the one from before the broker's environment was laid over it.
  expect(inherited).toContain(`PATH=${process.env['PATH']}`)
  // DYLD_X is handed over but must not arrive. The names filtered out are those a shell on the way
  // sets by itself.
  expect(chosen!.filter((line) => !/^(?:PWD|SHLVL|_)=/.test(line)).toSorted()).toEqual(['A=b', 'PATH=/usr/bin:/bin'])
})

test('what a command leaves behind ends with it, and the command with its caller', async () => {
  // The first sleep still holds stdout when its shell ends, yet execFileSync must return. The
  // second caller gets SIGKILL, which it cannot catch or pass on, so only its lost connection can
  // end the command.
  const { stdout } = await check(`
    const [left] = String(c.execFileSync(tool, sh('sleep 600 & echo $!'))).split('\\n')
    const child = c.spawn(tool, sh('echo $$; sleep 600'))
    child.stdout.once('data', (pid) => { child.kill('SIGKILL'); console.log(left, String(pid)) })`)
  const pids = stdout.trim().split(/\s+/).map(Number)
  expect(pids).toHaveLength(2)
  // The processes end a little after the script has printed their ids, hence the wait.
  await vi.waitUntil(() => !pids.some(isAlive), PATIENCE)
})

/** What the broker answers to frames that no stand-in of ours sends. */
async function answerTo(...frames: readonly Buffer[]): Promise<readonly string[]> {
  // Each answer is the frame's type letter followed by its body, as in 'H1'.
  const answers: string[] = []
  const socket = connect(broker.socketPath)
  const read = frameReader(
    (type, body) => answers.push(type + body.toString()),
    () => socket.destroy(),
  )
  socket.on('data', read)
  // The broker may drop the connection while frames are still being written, and an error without
  // a listener would throw.
  socket.on('error', () => undefined)
  for (const piece of frames) socket.write(piece)
  // Resolves only once the connection is closed, so the answers are complete by then.
  await new Promise((resolve) => socket.once('close', resolve))
  return answers
}

/**
 * The working folder is root, against which a relative profile name such as own.sb is resolved.
 */
function request(args: readonly string[], token = env[TOKEN_ENV]): Buffer {
  return frame('R', JSON.stringify({ token, argv0: 'sandbox-exec', args, cwd: root, env: {} }))
}

test('refuses as the tool would, or not at all', async () => {
  const denied = [`e${NESTING_DENIED}`, 'Q{"code":71,"signal":null}']
  const tooLong = frame('I' satisfies CallFrame)
  // The length stands behind the type byte, so the frame claims one byte more than is allowed
  // without carrying it.
  tooLong.writeUInt32BE(MAX_FRAME + 1, 1)
  writeFileSync(join(root, 'own.sb'), PROFILE)
  // This token is wrong but has the right length, 64 hex digits for 32 bytes, so it is the
  // comparison of the bytes that refuses it.
  expect(await answerTo(request(['-p', PROFILE, 'true'], 'f'.repeat(64)))).toEqual(denied)
  expect(await answerTo(frame('I', 'x'))).toEqual(denied)
  // One matching token in a list separated by commas is enough.
  expect(await answerTo(request(['-f', 'own.sb', 'true'], `other,${env[TOKEN_ENV]}`))).toEqual([
    'Q{"code":0,"signal":null}',
  ])
  // A folder can be opened like a file, so the refusal comes from the look at its type.
  expect(await answerTo(request(['-f', '.', 'true']))).toEqual([
    'esandbox-exec: .: Cannot read file\n',
    'Q{"code":65,"signal":null}',
  ])
  expect(await answerTo(request(['-p', '(define (deny . rules) #t)', 'true']))).toEqual([
    "esandbox-exec: kIVO verification gate accepts only declarative nested profiles: 'define' is not allowed\n",
    'Q{"code":65,"signal":null}',
  ])
  // An oversized frame gets no answer at all; the connection is just dropped.
  expect(await answerTo(tooLong)).toEqual([])
})

test('holds the output of a command that nobody reads, and input that the command does not read', async () => {
  const done = join(makeFolder(), 'done')
  const print = 'head -c 50000000 /dev/zero'
  const unread = connect(broker.socketPath).pause()
  unread.write(request(['-p', PROFILE, 'sh', '-c', `${print}; touch ${done}`]))
  // Serves as the clock: the same amount of output is read here to its end, so the first command
  // would have touched its file by now if nothing held it.
  await answerTo(request(['-p', PROFILE, 'sh', '-c', print]))
  expect(existsSync(done)).toBe(false)
  unread.destroy()
  // The command sleeps before it reads, so this fills its pipe and the broker must answer H1,
  // which asks the caller to pause.
  const input = frame('I', Buffer.alloc(1_000_000))
  expect(
    await answerTo(request(['-p', PROFILE, 'sh', '-c', 'sleep 0.1; cat > /dev/null']), input, frame('E')),
  ).toContain('H1')
})

test('no profile lets a check get further than the gate does', async () => {
  const gate = projectSandboxProfile(root, { scratchDir, loopback: true, brokerSocket: broker.socketPath })
  const write = (path: string): Attempt => ({ operation: 'file-write-create', path })
  const attempts: readonly Attempt[] = [
    ...[root, scratchDir, '/tmp', '/tmp/kivo-x', '/tmp/kivo-npm-cache', homedir()].map((path) =>
      write(join(path, 'a')),
    ),
    ...['localhost:80', 'example.org:80', broker.socketPath, '/run/other'].map((remote) => ({
      operation: 'network-outbound',
      remote,
    })),
    { operation: 'mach-lookup' },
  ]
  const generous = '(version 1)(allow default)(allow file-write-create network-outbound mach-lookup)'
  // Opens only a port of this computer, so that the broker's other set of rules is tried too.
  const loopback = '(version 1)(deny default)(allow network-outbound (remote ip "localhost:80"))'
  for (const requested of [generous, loopback]) {
    await answerTo(request(['-p', requested, 'true']))
    // answerTo has waited for the call to end, so the launcher's note is the profile of this
    // round.
    const composed = readFileSync(`${launcher}.profile`, 'utf8')
    const beyond = attempts.filter((attempt) => allows(composed, attempt) && !allows(gate, attempt))
    expect(beyond).toEqual([])
    // Without this, a composed profile that denies everything would pass as well.
    expect(allows(composed, { operation: 'network-outbound', remote: 'localhost:80' })).toBe(true)
  }
})

test('closing ends what runs, and leaves nothing', async () => {
  const other = await startSandboxBroker({ root, scratchDir }, launcher, programs)
  const child = spawn('sh', ['-c', `exec sandbox-exec -p "(version 1)" sh -c 'echo; sleep 600'`], {
    env: other.env(process.env),
  })
  // The echo proves that the command runs before the broker is closed.
  await new Promise((resolve) => child.stdout.once('data', resolve))
  const end = new Promise((resolve) => child.once('close', (...how) => resolve(how)))
  await other.close()
  // The exec leaves no shell in between, so this is how the caller of the command itself ended.
  expect(await end).toEqual([null, 'SIGKILL'])
  expect(existsSync(other.socketPath)).toBe(false)
  // The folder holds no programs to copy, so the start must fail rather than give a broker that no
  // check can reach.
  await expect(startSandboxBroker({ root, scratchDir }, launcher, makeFolder())).rejects.toThrow('ENOENT')
})
