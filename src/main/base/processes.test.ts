import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import { runPastLimit } from '../../../tests/support/timeLimit.ts'
import { markedInTable } from './markedProcesses.ts'
import { probe, startProcess, stopAllProcesses } from './processes.ts'

const until = (condition: () => boolean): Promise<unknown> => vi.waitUntil(condition, PATIENCE)

test('settles soon after the process has ended, even when a descendant holds its output', async () => {
  let output = ''
  const running = startProcess('sh', ['-c', 'sleep 600 & echo "$!"; exit 3'], {
    onStdout: (chunk) => (output += chunk.toString()),
    trailingOutputMs: 100,
  })
  expect(await running.end).toEqual({ code: 3, signal: null, stopped: false })
  await until(() => !isAlive(Number(output)))
})

test('what was printed in time is kept, also when the core was too busy to read it', async () => {
  let size = 0
  const running = startProcess('sh', ['-c', 'sleep 600 & head -c 60000 /dev/zero'], {
    onStdout: (chunk) => (size += chunk.length),
    trailingOutputMs: 1,
  })
  while (isAlive(running.pid!));
  await running.end
  expect(size).toBe(60_000)
})

test('stop ends a process that ignores SIGTERM, and its children', async () => {
  let output = ''
  const running = startProcess('sh', ['-c', 'trap "" TERM; sleep 600 & echo "$!"; while true; do sleep 1; done'], {
    onStdout: (chunk) => (output += chunk.toString()),
    graceMs: 200,
  })
  await until(() => output.includes('\n'))
  running.stop()
  expect(await running.end).toEqual({ code: null, signal: 'SIGKILL', stopped: true })
  await until(() => !isAlive(Number(output)))
})

test('stop also ends what a process that obeys has left running with output of its own', async () => {
  let output = ''
  const stubborn = `sh -c 'trap "" TERM; echo $$; exec >/dev/null; while true; do sleep 1; done'`
  const running = startProcess('sh', ['-c', `${stubborn} 2>/dev/null & wait`], {
    onStdout: (chunk) => (output += chunk.toString()),
  })
  await until(() => output.includes('\n'))
  running.stop()
  expect(await running.end).toMatchObject({ signal: 'SIGTERM', stopped: true })
  await until(() => !isAlive(Number(output)))
})

test('ends what a process has left running far from its group, also when that ignores SIGTERM', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  const stubborn = `sh -c 'trap "" TERM; while true; do sleep 1; done'`
  const leave = `(setsid sleep 600 & echo $! > a); (setsid ${stubborn} & echo $! > b)`
  const running = startProcess('sh', ['-c', `{ ${leave}; } >/dev/null 2>&1 </dev/null`], {
    cwd: folder,
    endDescendants: true,
  })
  expect(await running.end).toMatchObject({ code: 0, stopped: false })
  expect(['a', 'b'].map((name) => isAlive(Number(readFileSync(join(folder, name), 'utf8'))))).toEqual([false, false])
})

test('ends what is left in the group where a Mac hides the mark', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  // Knows no "-E", and so shows the environment of nobody.
  writeFileSync(join(folder, 'ps'), `#!/bin/sh\nshift\nPATH=${process.env['PATH']}\nexec ps "$@"\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  const running = startProcess('sh', ['-c', 'sleep 600 >/dev/null 2>&1 & echo $! > a'], {
    cwd: folder,
    endDescendants: true,
  })
  expect(await running.end).toMatchObject({ code: 0, stopped: false })
  Object.defineProperty(process, 'platform', { value: platform })
  vi.unstubAllEnvs()
  expect(isAlive(Number(readFileSync(join(folder, 'a'), 'utf8')))).toBe(false)
})

test('finds marked processes and their children in the process table', () => {
  const table = [
    '  10     1    10 node server.js KIVO_RUN_MARK=a PATH=/bin',
    '  11    10    11 /bin/sh',
    '  12    11    11 sleep 9',
    '13 1 13 x',
  ]
  expect(markedInTable(table.join('\n'), 'KIVO_RUN_MARK=a')).toEqual([10, 11, 12])
})

test('tells a missing program from a missing working folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  const missing = await startProcess('no-such-program', [], { cwd: folder }).end
  expect(missing.failure?.message).toBe('spawn no-such-program ENOENT')
  const moved = await startProcess('sh', ['-c', 'true'], { cwd: join(folder, 'gone') }).end
  expect(moved.failure?.message).toBe(`The working folder ${join(folder, 'gone')} does not exist.`)
})

test('a probe that hangs is killed at its time limit', async () => {
  const begun = join(mkdtempSync(join(tmpdir(), 'processes-')), 'begun')
  const script = `trap "" TERM; echo half; touch ${begun}; sleep 600`
  const result = await runPastLimit(
    () => existsSync(begun),
    (timeoutMs) => probe('sh', ['-c', script], { timeoutMs }),
  )
  expect(result).toMatchObject({ code: null, stdout: 'half\n', timedOut: true })
})

test('stopping everything waits for the processes, within the limit', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  const script = `trap 'echo bye > ${folder}/bye; exit' TERM; echo ready; while true; do sleep 0.05; done`
  await new Promise<unknown>((ready) => startProcess('sh', ['-c', script], { onStdout: ready }))
  await stopAllProcesses(PATIENCE.timeout)
  expect(existsSync(join(folder, 'bye'))).toBe(true)
})
