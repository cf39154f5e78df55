/*
 * Runs real shells through the process functions, then checks how each run settles and which of
 * its processes are still alive. The scripts tell a descendant's pid through stdout or a file in a
 * temporary folder, and `isAlive` is asked about that number. Where only a signal to the group
 * ends a descendant, the test polls with `until`, because `end` doesn't wait for the signal's
 * effect. `familyInTable` gets a table written by hand instead.
 */
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { farProgram, isAlive } from '../../../tests/support/processes.ts'
import { runPastLimit } from '../../../tests/support/timeLimit.ts'
import { familyInTable } from './macProcesses.ts'
import { probe, startProcess, stopAllProcesses } from './processes.ts'

const until = (condition: () => boolean): Promise<unknown> => vi.waitUntil(condition, PATIENCE)

test('settles soon after the process has ended, even when a descendant holds its output', async () => {
  let output = ''
  // The sleep inherits stdout, so `close` stays away when the shell exits. After 100 ms the group
  // gets SIGKILL, and `end` settles with the code 3 kept from `exit`.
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
  // Blocks the event loop on purpose: nothing is read until the shell is dead, and by then the 1
  // ms for trailing output are long over. The 60000 bytes must fit into the system's buffer, or
  // `head` would wait for a reader and this loop would never end.
  while (isAlive(running.pid!));
  await running.end
  expect(size).toBe(60_000)
})

test('stop ends a process that ignores SIGTERM, and its children', async () => {
  let output = ''
  // An ignored signal stays ignored in child processes, so the sleep survives SIGTERM too and only
  // the SIGKILL after 200 ms ends both.
  const running = startProcess('sh', ['-c', 'trap "" TERM; sleep 600 & echo "$!"; while true; do sleep 1; done'], {
    onStdout: (chunk) => (output += chunk.toString()),
    graceMs: 200,
  })
  // The line is printed after `trap`, so from here on SIGTERM is surely ignored.
  await until(() => output.includes('\n'))
  running.stop()
  expect(await running.end).toEqual({ code: null, signal: 'SIGKILL', stopped: true })
  await until(() => !isAlive(Number(output)))
})

test('stop also ends what a process that obeys has left running with output of its own', async () => {
  let output = ''
  // Gives up its stdout after telling its pid, so it doesn't delay `close`. The outer shell obeys
  // SIGTERM, and as `stop` was called, the group gets SIGKILL right then, not after the 3000 ms of
  // grace.
  const stubborn = `sh -c 'trap "" TERM; echo $$; exec >/dev/null; while true; do sleep 1; done'`
  const running = startProcess('sh', ['-c', `${stubborn} 2>/dev/null & wait`], {
    onStdout: (chunk) => (output += chunk.toString()),
  })
  await until(() => output.includes('\n'))
  running.stop()
  expect(await running.end).toMatchObject({ signal: 'SIGTERM', stopped: true })
  await until(() => !isAlive(Number(output)))
})

test('ends what a process has left running far from its group, also when that ignores SIGTERM, and names it', async () => {
  let left: readonly string[] = []
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  const leave = `${farProgram('a')} & ${farProgram('b', 'process.on("SIGTERM", () => {})')} & sleep 0.1 &`
  // The shell stays until both files have content, so neither program can be missed for having
  // started too late.
  const running = startProcess('sh', ['-c', `{ ${leave} } >/dev/null 2>&1; until test -s a && test -s b; do :; done`], {
    cwd: folder,
    endDescendants: true,
    onLeft: (commands) => (left = commands),
  })
  expect(await running.end).toMatchObject({ code: 0, stopped: false })
  // What ends by itself, as an agent's own helpers do, is none of it.
  expect(left).toEqual([expect.stringContaining('node'), expect.stringContaining('SIGTERM')])
  // No polling here: `end` settles only after `endMarkedProcesses` is through.
  expect(['a', 'b'].map((name) => isAlive(Number(readFileSync(join(folder, name), 'utf8'))))).toEqual([false, false])
})

test('ends what has a group of its own where a Mac hides the mark', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  // Stands in for `ps`: counts each call as a line in `looks` and gives every row the same start
  // and command, so none shows the mark. It sets PATH to the value from before the stub below, or
  // its own `ps` would call this script again.
  const ps = `#!/bin/sh
PATH=${process.env['PATH']}
echo >> ${folder}/looks
ps -A -o pid= -o ppid= -o pgid= | sed 's/$/ Thu Dec  4 10:00:00 2025 sleep/'`
  writeFileSync(join(folder, 'ps'), ps, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  // One look may have begun before there was anything to see, and the last one may end too late.
  const untilSeen = 'seen=$(($(wc -l < looks) + 2)); until [ $(wc -l < looks) -ge $seen ]; do sleep 0.05; done'
  // `setsid` takes the second sleep out of the shell's group, where a signal to that group can't
  // reach it.
  const leave = 'sleep 600 & echo $! > near; setsid sleep 600 & echo $! > far'
  const running = startProcess('sh', ['-c', `touch looks; { ${leave}; } >/dev/null 2>&1; ${untilSeen}`], {
    cwd: folder,
    endDescendants: true,
  })
  expect(await running.end).toMatchObject({ code: 0, stopped: false })
  Object.defineProperty(process, 'platform', { value: platform })
  vi.unstubAllEnvs()
  expect(['near', 'far'].filter((name) => isAlive(Number(readFileSync(join(folder, name), 'utf8'))))).toEqual([])
})

test('finds in the process table what belongs to a mark', () => {
  const [early, late] = ['Thu Dec  4 10:00:00 2025   ', 'Thu Dec  4 10:00:01 2025   ']
  const table = [
    `  10     1    10 ${early} node server.js KIVO_RUN_MARK=a PATH=/bin`,
    `  11    10    10 ${early} /bin/sh`,
    `  12    11    12 ${late} sleep 9`,
    `  13     1    12 ${late} sleep 9`,
    `  14     1    10 ${late} sleep 9`,
    `  20     1    20 ${late} sleep 9`,
    `  31     1    30 ${late} sleep 9`,
    '41 1 41 x',
  ].join('\n')
  const entry = 'KIVO_RUN_MARK=a'
  // Without known processes only the mark and descent count: 10 has the mark, 11 is its child and
  // 12 the child of 11, despite a group of its own. 13 and 14 merely share a group with them.
  expect(familyInTable(table, entry).pids).toEqual([10, 11, 12])
  const known = new Map([
    [10, early.trim()],
    // Its number has been given to another process since.
    [20, early.trim()],
    [30, late.trim()],
  ])
  // Now groups count too: 14 comes in through group 10, 13 through group 12, and 31 through group
  // 30, whose leader is no longer in the table. 20 stays out because its start differs from the
  // known one.
  const { pids, groups } = familyInTable(table, entry, known)
  expect(new Set(pids)).toEqual(new Set([10, 11, 12, 13, 14, 31]))
  expect(new Set(groups.keys())).toEqual(new Set([10, 12, 30]))
})

test('tells a missing program from a missing working folder', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'processes-'))
  const missing = await startProcess('no-such-program', [], { cwd: folder }).end
  expect(missing.failure?.message).toBe('spawn no-such-program ENOENT')
  // PATH names a file where a folder belongs, so `spawn` throws at once instead of emitting
  // `error`, and its message lacks the command.
  const beside = await startProcess('no-such-program', [], { env: { PATH: process.execPath } }).end
  expect(beside.failure?.message).toBe('spawn ENOTDIR')
  const moved = await startProcess('sh', ['-c', 'true'], { cwd: join(folder, 'gone') }).end
  expect(moved.failure?.message).toBe(`The working folder ${join(folder, 'gone')} does not exist.`)
})

test('a probe that hangs is killed at its time limit', async () => {
  const begun = join(mkdtempSync(join(tmpdir(), 'processes-')), 'begun')
  // The file is touched after the echo, so once it exists, `half` has been printed.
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
  // Goes on at the first output, when the trap is already set.
  await new Promise<unknown>((ready) => startProcess('sh', ['-c', script], { onStdout: ready }))
  await stopAllProcesses(PATIENCE.timeout)
  expect(existsSync(join(folder, 'bye'))).toBe(true)
})
