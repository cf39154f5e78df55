import { afterEach, beforeEach, expect, test } from 'vitest'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { KeepAwakeState } from '../../shared/types.ts'
import { isAlive } from '../../../tests/support/processes.ts'
import { subscribe } from '../events.ts'
import {
  getKeepAwake,
  setKeepAwake,
  setKeepAwakeUntilFinished,
  setTasksRunning,
  stopKeepAwake,
  useWaker,
} from './keepAwake.ts'

const UNSUPPORTED = 'Keeping the computer awake is not supported on this system.'

let journal: string
let published: KeepAwakeState[]
let unsubscribe: () => void

/** The holders that run now, by process number. */
const holders = (): number[] => readFileSync(journal, 'utf8').split('\n').filter(Boolean).map(Number).filter(isAlive)

const holding = async (count: number): Promise<void> => {
  await expect.poll(holders).toHaveLength(count)
}

beforeEach(() => {
  journal = join(mkdtempSync(join(tmpdir(), 'awake-')), 'journal')
  writeFileSync(journal, '')
  published = []
  unsubscribe = subscribe((event) => {
    if (event.type === 'keepAwakeChanged') published.push(event.payload)
  })
  useWaker(() => ({ command: '/bin/sh', args: ['-c', `echo $$ >> ${journal}; exec sleep 600`] }))
})

afterEach(() => {
  stopKeepAwake()
  unsubscribe()
})

test('one holder runs while either switch wants it', async () => {
  await setKeepAwake(true)
  await setKeepAwake(true)
  await holding(1)
  await setKeepAwakeUntilFinished(true)
  setTasksRunning(true)
  await setKeepAwake(false)
  await holding(1)
  setTasksRunning(false)
  await holding(0)
  expect(published.map(({ enabled, untilFinished }) => [enabled, untilFinished])).toEqual([
    [true, false],
    [true, true],
    [false, true],
  ])
})

test('the end of a released holder changes nothing for the next one', async () => {
  await setKeepAwake(true)
  await holding(1)
  await setKeepAwake(false)
  await setKeepAwake(true)
  await expect.poll(() => readFileSync(journal, 'utf8').trim().split('\n')).toHaveLength(2)
  await holding(1)
  expect(getKeepAwake().enabled).toBe(true)
})

test('a holder that is killed from outside turns both switches off, told once', async () => {
  await setKeepAwakeUntilFinished(true)
  await setKeepAwake(true)
  await holding(1)
  process.kill(holders()[0]!, 'SIGKILL')
  await expect.poll(() => getKeepAwake().enabled).toBe(false)
  expect(published).toHaveLength(3)
  expect(published.at(-1)).toEqual({ enabled: false, supported: true, untilFinished: false })
})

test('without a program for it the switch stays off', async () => {
  useWaker(() => ({ command: '/no/such/program', args: [] }))
  await expect(setKeepAwake(true)).rejects.toThrow(UNSUPPORTED)
  expect(getKeepAwake().enabled).toBe(false)
  expect(published).toEqual([])
})

test('the switch is on only once the program holds the computer awake', async () => {
  useWaker(() => ({ command: '/bin/sh', args: ['-c', 'sleep 0.1; exit 1'], tells: true }))
  for (const set of [setKeepAwake, setKeepAwakeUntilFinished]) await expect(set(true)).rejects.toThrow(UNSUPPORTED)
  expect(getKeepAwake()).toMatchObject({ enabled: false, untilFinished: false })
  useWaker(() => ({ command: '/bin/sh', args: ['-c', 'sleep 0.1; echo; exec sleep 600'], tells: true }))
  expect((await setKeepAwake(true)).enabled).toBe(true)
})
