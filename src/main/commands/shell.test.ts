/*
 * Runs real commands in a temporary folder to check how a shell command's result, output, time
 * limit and cancelling behave. The tests need a POSIX shell and tools such as `setsid`.
 * `cancelAllShells` ends whatever runs at that moment, so these tests can't run side by side.
 */
import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { outputTail, OutputTail } from '../base/outputTail.ts'
import type { ShellResult } from './boundedCommand.ts'
import { cancelAllShells, runProjectShell, runShell } from './shell.ts'

let folder: string
beforeAll(() => {
  // The output of `pwd` is compared with this path, and the temporary folder can lie behind a
  // symbolic link, as on macOS.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'shell-')))
  process.env['SHELL'] = '/bin/sh'
})

test.each<[string, Partial<ShellResult>, ((output: string) => string[])?]>([
  ['echo é; pwd >&2', { ok: true, exitCode: 0 }, (output: string) => output.split('\n').sort()],
  ['echo no; exit 3', { ok: false, exitCode: 3, output: 'no\nCommand exited with code 3.' }],
  ['kill -9 $$', { ok: false, exitCode: null, output: 'Command terminated by signal SIGKILL.' }],
  ['true', { ok: true, exitCode: 0, output: '' }],
])('%s', async (command, expected, lines) => {
  const result = await runShell(folder, command, 0)
  expect(result).toMatchObject({ ...expected, timedOut: false })
  // The two lines come through different streams, so their order isn't fixed and they are sorted.
  if (lines) expect(lines(result.output)).toEqual([folder, 'é'])
})

test('runs commands where no shell is configured', async () => {
  vi.stubEnv('SHELL', '')
  const result = await runShell(folder, 'echo hello', 0)
  // Before the expectation, so that a failing one doesn't leave the stub to later tests.
  vi.unstubAllEnvs()
  expect(result).toMatchObject({ ok: true, output: 'hello' })
})

test('keeps the end of long output and passes on all of it', async () => {
  let passed = 0
  // 2,097,152 characters are twice the output limit, so exactly the first half is cut from the
  // result while the listener still gets everything.
  const result = await runShell(folder, 'head -c 2097152 /dev/zero | tr "\\0" x', 0, (text) => (passed += text.length))
  expect(passed).toBe(2_097_152)
  expect(result.output).toBe(`Earlier output truncated.\n${'x'.repeat(1_048_576)}`)
})

test('a command past its time is ended, also when it ignores the signal', async () => {
  const result = await runShell(folder, 'trap "" TERM; while :; do sleep 0.05; done', 0.2)
  expect(result).toMatchObject({ ok: false, timedOut: true, output: 'Command timed out after 0.2 seconds.' })
})

test('while the computer sleeps, no time is up', async () => {
  // For timers that is the same as a thread that stands still.
  const fallAsleep = (): unknown => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2100)
  // The first output blocks the thread for 2.1 seconds, longer than the limit of 2, though the
  // command itself needs about 0.2.
  const result = await runShell(folder, 'echo begun; sleep 0.2', 2, fallAsleep)
  expect(result).toMatchObject({ ok: true, timedOut: false })
})

test('what a command leaves behind holds up neither its end nor quit', async () => {
  // `setsid` moves the sleep to a session of its own, where it still holds the output open.
  // Waiting for the output to close would take a minute.
  expect(await runShell(folder, 'setsid sleep 60 & echo started', 0)).toMatchObject({ ok: true, output: 'started' })
  const running = runShell(folder, 'setsid sleep 60 & sleep 60', 0)
  // No wait is needed before this: `runShell` registers the command before it returns.
  await cancelAllShells()
  expect(await running).toMatchObject({
    cancelled: true,
    output: 'Command cancelled during application shutdown.',
  })
})

test('a sandboxed command does not run without a sandbox, nor outside the project', async () => {
  const refused = 'Project write sandbox is unavailable; command was not executed.'
  // The platform is passed in, so that this also holds on a Mac.
  expect(await runProjectShell(folder, folder, 'touch x', 1, undefined, 'linux')).toEqual({
    ok: false,
    exitCode: null,
    timedOut: false,
    output: refused,
  })
  // The folder is checked before the platform, so this rejects on any system.
  await expect(runProjectShell(folder, '/usr', 'touch x', 1)).rejects.toThrow(
    'path must stay inside the project folder.',
  )
})

test('a tail begins with a whole character', () => {
  // The text has 1 + 2 + 3 bytes. The last 4 would begin in the middle of "é", which is dropped
  // whole; 5 have room for it.
  expect(outputTail('aé€', 4)).toBe('€')
  expect(outputTail('aé€', 5)).toBe('é€')
  const tail = new OutputTail(4)
  tail.append('aé€')
  expect(tail.text()).toBe('€')
})
