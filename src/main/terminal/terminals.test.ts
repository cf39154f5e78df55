/*
 * Runs real processes in terminals and watches them in two ways: through the scrollback that
 * ensureTerminal returns for a running name, and through the bus events gathered in one list. That
 * list is never emptied, so the tests use terminal names of their own. A small script named in
 * SHELL serves as the login shell, and must be in place before the first terminal starts.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { PATIENCE } from '../../../tests/support/patience.ts'
import { probe } from '../base/processes.ts'
import { type BusEvent, subscribe } from '../events.ts'
import {
  ensureTerminal,
  hasTerminal,
  killAllTerminals,
  killTerminal,
  terminalsEnded,
  writeTerminal,
} from './terminals.ts'

let folder: string
const events: BusEvent[] = []
let unsubscribe: () => void

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'terminals-'))
  const shell = join(folder, 'shell')
  // Ignored signals stay ignored across exec, so cat does not heed the hang-up either and only
  // SIGKILL ends it.
  writeFileSync(shell, '#!/bin/sh\ntrap "" HUP TERM\necho "ready $1 $TERM_PROGRAM"\nexec cat\n')
  chmodSync(shell, 0o755)
  process.env['SHELL'] = shell
  unsubscribe = subscribe((event) => events.push(event))
})

afterAll(async () => {
  killAllTerminals()
  await terminalsEnded()
  unsubscribe()
})

/**
 * Asks hasTerminal first, because ensureTerminal would start a new terminal under a name that has
 * ended.
 */
const printed = async (id: string, text: string): Promise<void> => {
  await expect.poll(() => hasTerminal(id) && ensureTerminal(id, folder)).toContain(text)
}

const exits = (id: string): number =>
  events.filter((event) => event.type === 'terminalExit' && event.payload.id === id).length

test('a terminal keeps running and remembers what it printed', async () => {
  expect(ensureTerminal('a', folder)).toBe('')
  await printed('a', 'ready -l kivo')
  writeTerminal('a', 'typed é\r')
  // The first copy is the terminal's echo, the second is what cat writes back.
  await printed('a', 'typed é\r\ntyped é')
})

test.runIf(process.platform === 'linux')('no program started beside a terminal can type into it', async () => {
  ensureTerminal('private', folder)
  const { stdout } = await probe('ls', ['-l', '/proc/self/fd'], { timeoutMs: PATIENCE.timeout })
  // Shows that the listing worked at all; without it, an empty output would pass the next check.
  expect(stdout).toContain('/proc/')
  expect(stdout).not.toContain('ptmx')
})

test('a long paste waits for a program that is busy, and holds up nothing else', async () => {
  // The shell stops itself before anything reads, so the paste fills the terminal and has to wait.
  // Each line is 10 bytes, as é takes two, and 30,000 of them make the 300,000 that head waits
  // for.
  const script = 'stty -icanon -echo; echo "pid $$."; kill -STOP $$; head -c 300000 | cksum'
  ensureTerminal('busy', folder, { command: 'sh', args: ['-c', script] })
  // The full stop comes after the number, so the whole pid has arrived once it is seen.
  await printed('busy', '.')
  writeTerminal('busy', 'a line é\n'.repeat(30_000))
  const pid = /pid (\d+)/.exec(ensureTerminal('busy', folder))![1]!
  // A program that has not stopped yet would miss the signal to go on.
  const state = (): string => spawnSync('ps', ['-o', 'stat=', '-p', pid], { encoding: 'utf8' }).stdout
  await expect.poll(state).toMatch(/^T/)
  process.kill(Number(pid), 'SIGCONT')
  await expect.poll(() => exits('busy')).toBe(1)
  const { stdout } = spawnSync('cksum', { input: 'a line é\n'.repeat(30_000), encoding: 'utf8' })
  // cksum prints a checksum and a byte count, so a lost or changed byte would show. The rest of
  // the output is told before the exit, so it is in the list by now.
  expect(events.some(({ payload }) => 'data' in payload && payload.data.includes(stdout.trim()))).toBe(true)
})

test('a killed terminal is gone at once, also when its shell ignores the hang-up', async () => {
  ensureTerminal('b', folder)
  await printed('b', 'ready')
  killTerminal('b')
  expect(hasTerminal('b')).toBe(false)
  // An empty text means a new start: a terminal that still ran would have given its "ready".
  expect(ensureTerminal('b', folder)).toBe('')
  await printed('b', 'ready')
  await terminalsEnded()
  // The old process ended under a new one of its name and said nothing.
  expect(exits('b')).toBe(0)
  // This time no successor holds the name, so the exit is announced.
  killTerminal('b')
  await expect.poll(() => exits('b')).toBe(1)
})

test('a program that prints faster than anybody reads is told whole, and its end last', async () => {
  // The final read keeps the program alive until its output has been compared.
  ensureTerminal('fast', folder, { command: 'sh', args: ['-c', 'stty -echo; seq 200000; read -r key'] })
  const told = () => events.filter(({ payload }) => 'id' in payload && payload.id === 'fast')
  const text = () =>
    told()
      .map(({ payload }) => ('data' in payload ? payload.data : ''))
      .join('')
  // These are 1,488,895 characters, more than the 262,144 that the scrollback keeps, so the events
  // are joined instead.
  const expected = Array.from({ length: 200_000 }, (_, at) => `${at + 1}\r\n`).join('')
  await expect.poll(() => text().length).toBe(expected.length)
  expect(text() === expected).toBe(true)
  writeTerminal('fast', '\r')
  await expect.poll(() => told().at(-1)?.type).toBe('terminalExit')
})

test('a command of its own, told of its end', async () => {
  const code = await new Promise((onExit) => {
    ensureTerminal('c', folder, { command: 'sh', args: ['-c', 'exit $CODE'], env: { CODE: '7' }, onExit })
  })
  expect(code).toBe(7)
  // The name is free again: onExit runs just before the entry is deleted, but in the same
  // synchronous handler, and the await goes on only after it. A terminal still listed would return
  // its text and not throw.
  expect(() => ensureTerminal('c', folder, { command: '/no/shell' })).toThrow('The program /no/shell was not found.')
  expect(() => ensureTerminal('c', join(folder, 'gone'))).toThrow(`The folder ${join(folder, 'gone')} does not exist.`)
})
