/*
 * Starts real processes through `spawnLines` and checks the lines, error texts and exit code that
 * come back; `lineSplitter` is also tested alone on hand-cut bytes. Most tests await `exit` first
 * and then look at what was heard. It gives the process's own code, 127 when nothing could be
 * started, and null after a kill. What outlives the exit, such as a child process, is waited for
 * within `PATIENCE`.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import { lineSplitter, type LineProcess, spawnLines } from './process.ts'

const folder = mkdtempSync(join(tmpdir(), 'agent-process-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

interface Heard {
  readonly lines: string[]
  readonly errors: string[]
  readonly process: LineProcess
}

/**
 * The options are spread after `cwd`, so a test can name another folder.
 */
function start(command: string, args: readonly string[], options: { cwd?: string; stdin?: string } = {}): Heard {
  const lines: string[] = []
  const errors: string[] = []
  const process = spawnLines(
    command,
    args,
    { cwd: folder, ...options },
    (line) => lines.push(line),
    (text) => errors.push(text),
  )
  return { lines, errors, process }
}

const sh = (script: string, options?: { stdin?: string }): Heard => start('/bin/sh', ['-c', script], options)

it('keeps characters and lines whole wherever the stream is cut', () => {
  const text = 'größe 😀\n\n   \nzweite Zeile\r\nletzte ohne Ende'
  // Sizes 1 to 3 cut through `ö` with its two bytes or the emoji with its four, so decoding each
  // chunk alone would spoil them.
  for (const size of [1, 2, 3, 7, 1000]) {
    const split = lineSplitter()
    const bytes = Buffer.from(`${text}\n`)
    const chunks = Array.from({ length: Math.ceil(bytes.length / size) }, (_, n) =>
      bytes.subarray(n * size, (n + 1) * size),
    )
    expect(chunks.flatMap((chunk) => [...split(chunk)])).toEqual(['größe 😀', 'zweite Zeile', 'letzte ohne Ende'])
  }
})

it('leaves out a line beyond the limit, and goes on with the next', () => {
  const split = lineSplitter(10)
  const lines = ['one\n12345678', '901234', '5678\ntwo\n', '1234567890\n'].flatMap((text) => [
    ...split(Buffer.from(text)),
  ])
  // The long line comes in three chunks of 8, 6 and 4 characters, and the note gives their sum,
  // 18. Exactly 10 characters still pass.
  expect(lines).toEqual(['one', 'A line of 18 characters was left out.', 'two', '1234567890'])
})

it('delivers a line of 50 MB whole while the core goes on with other work', async () => {
  const { lines, process } = start(globalThis.process.execPath, [
    '-e',
    'process.stdout.write("x".repeat(50e6) + "\\nlast")',
  ])
  expect(await process.exit).toBe(0)
  // `last` has no line break after it and is delivered all the same when the output ends.
  expect(lines.map((line) => line.length)).toEqual([50e6, 4])
})

it('hands over the input, the output, the errors and the exit code', async () => {
  const { lines, errors, process } = sh('cat; echo warning >&2; exit 3', { stdin: 'one\ntwo' })
  expect(await process.exit).toBe(3)
  expect(lines).toEqual(['one', 'two'])
  // Joined, because error text is handed over in pieces as it arrives, not by lines.
  expect(errors.join('')).toBe('warning\n')
  expect(process.wasKilled()).toBe(false)
})

describe('a process that can not be started', () => {
  it('names a missing tool in the words that fallback understands', async () => {
    const { errors, process } = start('no-such-agent', [])
    expect(await process.exit).toBe(127)
    // `failure.ts` matches these very words to find `not installed` and the command's name, so a
    // change here has to be made there too.
    expect(errors).toEqual(['Failed to start no-such-agent: spawn no-such-agent ENOENT'])
  })

  it('does not blame the tool for a missing working folder', async () => {
    const { errors, process } = start('/bin/sh', ['-c', 'true'], { cwd: join(folder, 'gone') })
    expect(await process.exit).toBe(127)
    expect(errors.join('')).toContain('does not exist')
    // Node reports ENOENT for a missing working folder as well; passed on, it would be classified
    // as a missing program.
    expect(errors.join('')).not.toContain('ENOENT')
  })
})

it('goes on after a listener has failed', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue()
  const heard: string[] = []
  const running = spawnLines(
    '/bin/sh',
    ['-c', 'echo bad; echo good'],
    { cwd: folder },
    (line) => {
      if (line === 'bad') throw new Error('The run is gone')
      heard.push(line)
    },
    () => undefined,
  )
  expect(await running.exit).toBe(0)
  expect(heard).toEqual(['good'])
  expect(report).toHaveBeenCalledOnce()
  report.mockRestore()
})

it('ends a process that ignores SIGTERM, and its child', async () => {
  // Ignored signals are inherited, so the `sleep` commands ignore SIGTERM too. The script prints
  // the child's process id, then its own.
  const { lines, process } = sh(`trap '' TERM; (trap '' TERM; sleep 600) & echo $!; echo $$; wait; sleep 600`)
  // Both ids must have arrived before the kill, or there would be nothing to check afterwards.
  await vi.waitFor(() => expect(lines).toHaveLength(2), PATIENCE)
  process.kill()
  process.kill()
  expect(await process.exit).toBeNull()
  expect(process.wasKilled()).toBe(true)
  await vi.waitFor(() => expect(lines.map(Number).filter(isAlive)).toEqual([]), PATIENCE)
})

// The left-behind `sleep` inherits the output pipe and keeps it open for 600 seconds, so waiting
// for the pipe to close would hang. It is ended too, but `wasKilled` stays false because the shell
// exited by itself.
it('does not wait for a command that was left behind with the output in its hands', async () => {
  const { lines, process } = sh('sleep 600 & echo $!; echo done; exit 0')
  expect(await process.exit).toBe(0)
  expect(lines).toContain('done')
  expect(process.wasKilled()).toBe(false)
  await vi.waitFor(() => expect(isAlive(Number(lines[0]))).toBe(false), PATIENCE)
})

it('lets an agent that prints without end wait, so that it can be stopped at once', async () => {
  let taken = 0
  const slow = (): void => {
    taken++
    // Blocks the thread for a millisecond per line, so `yes` prints far faster than its lines are
    // taken.
    for (const until = performance.now() + 1; performance.now() < until;);
  }
  const process = spawnLines('yes', ['x'.repeat(1000)], { cwd: folder }, slow, () => undefined)
  await vi.waitUntil(() => taken > 300, PATIENCE)
  process.kill()
  expect(await process.exit).toBeNull()
  // Were the output piled up without bound, the lines still waiting at the kill would push the
  // count far beyond this.
  expect(taken).toBeLessThan(2000)
})
