/*
 * Tests walkFallbacks and finalAnswer with made-up agents, whose attempts resolve at once with a
 * failure text or without one. The helper walk moves a faked clock on by two minutes for each
 * attempt, so that a limit of one minute runs out while the next agent tries. It writes each
 * switch down as a phrase, which lets a test compare the whole route. The last two tests call
 * walkFallbacks directly, to see which failure is reported in the end.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startCore } from '../../../tests/support/core.ts'
import type { AgentConfig } from '../../shared/types.ts'
import type { AgentResult } from '../agents/contract.ts'
import { toldFailure } from '../agents/failure.ts'
import { createExhaustionTracker, whatHappened } from '../agents/fallback.ts'
import { finalAnswer, type FallbackWalk, walkFallbacks } from './fallbackWalk.ts'

const core = startCore()
afterAll(core.close)

// Only Date is faked. Timers stay real, so awaited work that depends on them still goes on.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

const chain: readonly AgentConfig[] = [
  { provider: 'claude', model: 'a' },
  { provider: 'codex', model: 'b' },
  { provider: 'openrouter', model: 'c' },
]

/**
 * An empty message makes a success, any other a failure. The fields of toldFailure come last and
 * win over those above. It is told 'claude' for each agent, whatever the provider in the chain.
 */
const result = (errorMessage = ''): AgentResult => ({
  exitCode: errorMessage ? 1 : 0,
  sessionId: null,
  finalText: '',
  structured: null,
  isError: errorMessage !== '',
  cancelled: false,
  ...toldFailure('claude', errorMessage),
})

const SHORT = 'Usage limit reached, try again in 1 minute'

/** Walks with agents that take two minutes each and fail as told, or else succeed. */
async function walk(
  failures: Readonly<Record<string, string>>,
  more: Partial<FallbackWalk<{ readonly res: AgentResult }>> = {},
): Promise<{ readonly told: readonly string[]; readonly end: string }> {
  const told: string[] = []
  const { agent, failure } = await walkFallbacks({
    chain,
    exhausted: createExhaustionTracker(),
    attempt: ({ model }) => {
      // The clock moves before the result is made, so a failure counts from the end of its
      // attempt. With SHORT, a starts at 0:00, fails at 0:02 and is free again at 0:03, before b
      // fails at 0:04.
      vi.setSystemTime(Date.now() + 120_000)
      // A model without an entry gives undefined, which the default of result turns into a
      // success.
      return Promise.resolve({ res: result(failures[model]) })
    },
    onSwitch: ({ from, to, failure, wrapped }) =>
      void told.push(`${from.model} ${whatHappened(failure)}, ${wrapped ? 'back ' : ''}to ${to.model}`),
    ...more,
  })
  // 'ended it' stands for a success and also for a failure that the other agents would share.
  return { told, end: `${agent.model} ${failure ? whatHappened(failure) : 'ended it'}` }
}

test('an agent whose limit has been reset gets another turn before a paid model', async () => {
  const told = ['a hit its usage limit, to b', 'b is unavailable, back to a', 'a hit its usage limit, to c']
  const failures = { a: SHORT, b: 'Please login first' }
  expect(await walk(failures)).toEqual({ told, end: 'c ended it' })
  expect(await walk({ ...failures, c: 'Boom' })).toEqual({ told, end: 'c ended it' })
  const nobody = { ...failures, c: 'Usage limit reached' }
  // A brief walk may go back once, and the step from b to a has used that up, so it ends at c. The
  // same failures without brief go on from c to a again.
  expect(await walk(nobody, { brief: true })).toEqual({ told, end: 'c hit its usage limit' })
  expect((await walk(nobody)).told).toEqual([...told, 'c hit its usage limit, back to a'])
})

test('agents whose limits are reset again and again do not keep a walk going for ever', async () => {
  // walkFallbacks looks for a next agent only while switches is at most 3 * chain.length. Three
  // agents allow 9 switches, and the failure of the tenth attempt ends the walk.
  expect((await walk({ a: SHORT, b: SHORT, c: SHORT })).told).toHaveLength(9)
})

test('a walk that nobody wants any more ends after the wait in which that happened', async () => {
  // After a failed attempt the walk has waited twice: for the attempt and for the usage figures.
  // Each wait is followed by assertWanted, and a throw at either one must come before the switch
  // is told.
  for (const wait of [1, 2]) {
    let waits = 0
    const onSwitch = vi.fn()
    const assertWanted = (): void => {
      waits += 1
      if (waits === wait) throw new Error('Stopped')
    }
    await expect(walk({ a: SHORT }, { assertWanted, onSwitch })).rejects.toThrow('Stopped')
    expect(onSwitch).not.toHaveBeenCalled()
  }
})

test('the failure of the preferred agent counts, though its usage figures have made it try last', async () => {
  const exhausted = createExhaustionTracker()
  // With claude noted as full, the walk begins at b, fails there for want of a login, and comes to
  // a last.
  exhausted.noteFull('claude', null)
  const attempt: FallbackWalk<{ readonly res: AgentResult }>['attempt'] = ({ model }) =>
    Promise.resolve({ res: result(model === 'a' ? 'Usage limit reached' : 'Not logged in') })
  const end = await walkFallbacks({ chain: chain.slice(0, 2), exhausted, attempt })
  expect([end.agent.model, finalAnswer(end).res.errorMessage]).toEqual(['a', 'Usage limit reached'])
})

test('where only programs without a login could be tried, the end tells why the others were not', async () => {
  const unknown = 'Model a was not found'
  const stranger = 'Not logged in'
  const answer = async (first: string): Promise<string | undefined> => {
    const programs = chain.slice(0, 2)
    const attempt: FallbackWalk<{ readonly res: AgentResult }>['attempt'] = ({ model }) =>
      Promise.resolve({ res: result(model === 'a' ? first : stranger) })
    const end = await walkFallbacks({ chain: programs, exhausted: createExhaustionTracker(), attempt })
    return finalAnswer(end).res.errorMessage
  }
  expect(await answer(unknown)).toBe(unknown)
  // Must follow the line above. Each call has a new tracker, so what the first one learned about
  // model a is remembered elsewhere. Now only b is tried, and as it merely lacks a login,
  // finalAnswer throws the reason why a was left out.
  await expect(answer(unknown)).rejects.toThrow('a is not available to this login. Choose another model')
})
