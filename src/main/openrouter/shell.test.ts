/*
 * Runs real shell commands through the bounded shell and judges the sandbox rules as text, without
 * a real sandbox. The commands share one temporary folder, where they leave marker files and
 * process ids that the tests then look for. Nothing empties it between tests, so each mark needs a
 * name of its own. Tests that abort a run first wait for such a file, so that the command is known
 * to have got far enough.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { farProgram, isAlive } from '../../../tests/support/processes.ts'
import { allows, type Attempt } from '../../../tests/support/sandbox.ts'
import { runPastLimit } from '../../../tests/support/timeLimit.ts'
import { endMarkedProcesses } from '../base/markedProcesses.ts'
import type { ShellResult } from '../commands/boundedCommand.ts'
import { buildSandboxProfile, runSandboxedBash, spawnShellBounded, type BoundedShellOptions } from './shell.ts'

/**
 * The temporary folder can lie behind a symbolic link, as on macOS. It is resolved first because
 * paths below it are compared with canonical ones, such as the output of `pwd`.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'hosted-shell-')))

function run(command: string, options: Partial<BoundedShellOptions> = {}): Promise<ShellResult> {
  const shell = { executable: '/bin/sh', args: ['-c', command], cwd: folder, env: process.env }
  return spawnShellBounded({ ...shell, timeoutSec: 60, ...options })
}

const pidIn = (name: string): number => Number(readFileSync(join(folder, name), 'utf8'))
/**
 * The shell creates the file before `echo` fills it. An empty file reads as 0, so existence alone
 * would hand out a wrong pid.
 */
const untilWritten = (name: string): Promise<unknown> =>
  vi.waitUntil(() => existsSync(join(folder, name)) && pidIn(name) > 0, PATIENCE)

// Of the 100,000 bytes in the third case the last 32,768 stay. The 3,000,000 characters of the
// fourth are more than the system takes as an argument, so the start itself fails and the promise
// still resolves.
test.each<[string, Partial<ShellResult>]>([
  ['echo one; echo two >&2; exit 3', { exitCode: 3, output: 'one\ntwo\nCommand exited with code 3.' }],
  ['kill -9 $$', { exitCode: null, output: 'Command terminated by signal SIGKILL.' }],
  ['head -c 100000 /dev/zero | tr "\\0" x', { output: `Earlier output truncated.\n${'x'.repeat(32_768)}` }],
  [`true ${'x'.repeat(3_000_000)}`, { exitCode: null, output: 'Sandbox execution failed: spawn E2BIG' }],
])('%.40s', async (command, expected) => {
  expect(await run(command)).toMatchObject({ timedOut: false, cancelled: false, ...expected })
})

// In the second case the shell exits at once, but its `sleep` keeps the output open, so the run
// goes on until the limit. Both commands echo before they touch the mark, so the text is out once
// the mark exists.
test.each([
  ['a command that goes on', 'echo so far; touch on; sleep 600', 'on'],
  // It may have more to say.
  ['what still holds the output', 'sleep 600 & echo so far; touch held', 'held'],
])('the time limit ends %s', async (_what, command, mark) => {
  const result = await runPastLimit(
    () => existsSync(join(folder, mark)),
    (limitMs) => run(command, { timeoutSec: limitMs / 1000 }),
  )
  const output = 'so far\nCommand timed out after 3600 seconds.'
  expect(result).toMatchObject({ timedOut: true, cancelled: false, output })
})

test('what a command leaves in its group ends with it', async () => {
  // With its output redirected, the `sleep` holds nothing open and the run ends as soon as the
  // shell does.
  expect(await run('sleep 600 >/dev/null 2>&1 & echo $! > left')).toMatchObject({ ok: true, output: '' })
  await vi.waitUntil(() => !isAlive(pidIn('left')), PATIENCE)
})

test('stop ends a group that ignores SIGTERM', async () => {
  const abort = new AbortController()
  // An ignored signal stays ignored in child processes, so the loop and each `sleep` shrug off
  // SIGTERM as well. The trap is set before the pid is written, so waiting for the file also waits
  // for the trap.
  const stubborn = 'trap "" TERM; (while :; do sleep 0.1; done) & echo $! > child; wait; sleep 600'
  const running = run(stubborn, { signal: abort.signal })
  await untilWritten('child')
  abort.abort()
  expect(await running).toMatchObject({ ok: false, cancelled: true, output: 'Command cancelled.' })
  await vi.waitUntil(() => !isAlive(pidIn('child')), PATIENCE)

  // This signal is already aborted, so the call returns before it starts a process.
  expect(await run('touch never', { signal: abort.signal })).toMatchObject({ cancelled: true, exitCode: null })
  expect(existsSync(join(folder, 'never'))).toBe(false)
})

test('what has left the group holds nothing up, and is found at the end of the run', async () => {
  const abort = new AbortController()
  const running = run(farProgram('far'), { signal: abort.signal, runMark: 'a-run' })
  await untilWritten('far')
  abort.abort()
  expect(await running).toMatchObject({ cancelled: true })
  await endMarkedProcesses('a-run')
  // Checked once, without polling: the process must be gone by the time `endMarkedProcesses`
  // resolves.
  expect(isAlive(pidIn('far'))).toBe(false)
})

describe('guarded', () => {
  const temp = realpathSync(tmpdir())
  const root = join(folder, 'project')
  const scratch = join(temp, 'kivo-private-1/kivo-or-sandbox-1')
  const scope = {
    roots: [root],
    tempRoots: [tmpdir()],
    uncoveredPaths: [join(root, 'build')],
    forbiddenRoots: [join(folder, 'secret')],
  }
  mkdirSync(join(root, '.git'), { recursive: true })

  const write = (path: string): Attempt => ({ operation: 'file-write-create', path })
  // Moving a folder away counts as unlinking its old path.
  const move = (path: string): Attempt => ({ operation: 'file-write-unlink', path })
  const read = (path: string): Attempt => ({ operation: 'file-read-data', path })
  const connect = (remote: string): Attempt => ({ operation: 'network-outbound', remote })

  // The last matching rule decides. The denied `apps/web/.git` also pins the folders that lead to
  // it: `apps` and `apps/web` can't be moved, though files in `apps/web` can still be written. No
  // denied path lies below `src`, so that may move.
  test.each<[boolean, Attempt]>([
    [true, write(join(root, 'src/a.ts'))],
    [false, write(join(root, '.git/config'))],
    [false, write(join(folder, 'shared.git/config'))],
    [false, write(join(root, 'apps/web/.git/config'))],
    [true, write(join(root, 'apps/web/a.ts'))],
    [false, move(join(root, 'apps/web'))],
    [false, move(join(root, 'apps'))],
    [true, move(join(root, 'src'))],
    [false, write(join(root, 'build/a.js'))],
    [true, read(join(root, 'build/a.js'))],
    [true, write(join(scratch, 'a'))],
    [false, write(join(temp, 'kivo-private-1/kivo-or-sandbox-2/a'))],
    [true, write(join(temp, 'kivo-npm-cache/a'))],
    [true, write(join(temp, 'kivo-go-cache/a'))],
    [true, write(join(temp, 'a'))],
    [false, write('/etc/hosts')],
    [true, read('/etc/hosts')],
    [true, write('/dev/null')],
    [false, read(join(folder, 'secret/key'))],
    [false, write(join(folder, 'secret/key'))],
    [true, connect('localhost:4711')],
    [false, connect('localhost:4712')],
    [false, connect('example.org:443')],
    [false, { operation: 'network-inbound', local: 'localhost:80' }],
    [true, { operation: 'process-info-pidinfo', sameSandbox: true }],
    [false, { operation: 'process-info-pidinfo', sameSandbox: false }],
    [false, { operation: 'signal', sameSandbox: false }],
    [true, { operation: 'mach-lookup' }],
  ])('the sandbox says %s to %o', (expected, attempt) => {
    // The `.git` of the root is not listed, since the profile adds it for each root by itself.
    const sandboxDenyWrite = [join(folder, 'shared.git'), join(root, 'apps/web/.git')]
    const profile = buildSandboxProfile({ ...scope, scratchDir: scratch, sandboxDenyWrite, proxyPort: 4711 })
    expect(allows(profile, attempt)).toBe(expected)
  })

  const guarded = { cwd: root, timeoutSec: 60, guardContext: scope, sandboxDenyWrite: [], proxyPort: 4711 }

  test('a guarded command starts in its sandbox, with the proxy as its only way out and a folder of its own', async () => {
    const launcher = join(folder, 'sandbox-exec')
    // This launcher takes the same arguments as the real one, but saves the profile and runs the
    // command without applying it. If the first argument is not `-p`, the chain stops and the run
    // fails.
    const script = '#!/bin/sh\n[ "$1" = -p ] && printf %s "$2" > "$TMPDIR/profile" && shift 2 && exec "$@"\n'
    writeFileSync(launcher, script, { mode: 0o755 })
    // Neither setting may reach the command: `ALL_PROXY` has to vanish and `no_proxy` has to come
    // out empty.
    vi.stubEnv('ALL_PROXY', 'socks://elsewhere')
    vi.stubEnv('no_proxy', '*')
    // The last command decides the exit code. `grep -c .` fails when the profile is missing or
    // empty, so `ok` also proves that one was passed.
    const command =
      'pwd; env | grep -i _proxy= | sort; echo "$npm_config_cache"; ls "$TMPDIR"; grep -c . "$TMPDIR/profile"'
    const { ok, output } = await runSandboxedBash({ ...guarded, command }, launcher)
    vi.unstubAllEnvs()
    const [cwd, ...lines] = output.split('\n')
    // `ls` prints a bare `npm-cache` too, but the full path is echoed before it and `find` takes
    // the first match.
    const cache = lines.find((line) => line.endsWith('npm-cache'))!
    const proxy = 'http://127.0.0.1:4711'
    // Sorted again by code unit, as the order of `sort` depends on the locale. `S` comes before
    // `_` and `_` before `s`, hence HTTPS_PROXY first but http_proxy before https_proxy.
    expect({ ok, cwd, variables: lines.filter((line) => line.includes('=')).toSorted() }).toEqual({
      ok: true,
      cwd: root,
      variables: [
        `HTTPS_PROXY=${proxy}`,
        `HTTP_PROXY=${proxy}`,
        'NO_PROXY=',
        `http_proxy=${proxy}`,
        `https_proxy=${proxy}`,
        'no_proxy=',
      ],
    })
    expect(dirname(cache)).toMatch(/kivo-or-sandbox-/)
    // The scratch folder goes when the run ends, and the cache with it.
    expect(existsSync(dirname(cache))).toBe(false)

    await expect(runSandboxedBash({ ...guarded, command, proxyPort: 0 }, launcher)).rejects.toThrow(
      'Invalid sandbox proxy port',
    )
  })

  test('without a sandbox a guarded command does not run', async () => {
    // It has to be null: undefined would bring in the default launcher.
    const result = await runSandboxedBash({ ...guarded, command: 'touch ran' }, null)
    expect(result).toMatchObject({ ok: false, cancelled: false })
    expect(result.output).toContain('Command was not executed.')
    expect(existsSync(join(root, 'ran'))).toBe(false)
  })
})
