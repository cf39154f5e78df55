/*
 * Plays whole tasks on a PATH that offers chosen agent tools, and checks what the cards, the run
 * rows and the sessions say when a tool hits its limit, has no login or lacks a model. The hook
 * before each test puts PATH back to claude alone, and a test that wants codex beside it calls
 * install again. A call of play replaces the rules of the one before. The tests share one core, so
 * what it has learnt about an account outlives a single card, and some of the expectations rest on
 * that.
 */
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import { setActiveAccount } from '../../src/main/accounts/service.ts'
import { createAccount } from '../../src/main/accounts/store.ts'
import { listRuns } from '../../src/main/db/runs.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { AgentTool, Rule } from '../support/agents/standIns.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
/**
 * Read once and kept, because install looks for the original entry in it; after the first install,
 * process.env no longer holds that entry.
 */
const { PATH } = process.env
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

const [all = ''] = core.agents.path
/**
 * Swaps one PATH entry for a fresh folder with the named tools, so git and the shell are still
 * found through the rest.
 */
const install = (...tools: readonly AgentTool[]): void => {
  process.env['PATH'] = PATH!.replace(all, standInAgents(makeFolder(), {}, tools).path[0]!)
}
beforeEach(() => install('claude'))

async function threeCards(...rules: readonly Rule[]): Promise<readonly (string | null)[]> {
  core.agents.play({ rules })
  const told: (string | null)[] = []
  for (const title of ['First', 'Second', 'Third']) {
    // A new repository for each card, so that the cards have nothing in common but the core.
    const task = await core.run(makeRepo().path, title)
    told.push(task.statusText)
  }
  return told
}

test('each card says that Claude Code is used up, and works once more usage has been bought', async () => {
  const message = "You've hit your 5-hour limit · resets soon"
  const usedUp = `Orchestrator · Opus 5.5 failed: ${message}`
  expect(await threeCards({ end: 'quota', message, resetsIn: 3600 })).toEqual([usedUp, usedUp, usedUp])

  // The usage figures still say that the limit is reached.
  const approved = 'Reviewer approved: Looks good'
  expect(await threeCards()).toEqual([approved, approved, approved])
  install('claude', 'codex')
  // This tool can be found now but fails in each run, and that failure must not reach the card.
  const stranger = { when: { tool: 'codex' }, end: 'fail', message: 'Not logged in' } as const
  expect(await threeCards(stranger)).toEqual([approved, approved, approved])
})

test('after a limit the worker goes on in its own session, whoever else was tried', async () => {
  const limit = {
    when: { role: 'worker', tool: 'claude' },
    times: 1,
    end: 'quota',
    message: 'Usage limit reached',
  } as const
  const stranger = { when: { tool: 'codex' }, end: 'fail', message: 'Not logged in' } as const
  const halve = { do: [{ write: { path: 'half.txt', text: 'Half' } }] }
  for (const tools of [['claude'], ['claude', 'codex']] as const) {
    install(...tools)
    // The first rule holds for one run: the worker writes half.txt and then meets its limit, so
    // there is work to go on with.
    core.agents.play({ rules: [{ ...limit, ...halve }, stranger] })
    const repo = makeRepo()
    const { id, statusText } = await core.run(repo.path, 'Halve')
    expect(statusText).toBe('Worker · Sonnet 5.5 failed: Usage limit reached')
    await tasks.requestChanges(id, 'Go on')
    expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
    const workers = core.played(repo.path).filter(({ role, tool }) => role === 'worker' && tool === 'claude')
    // This checks two things at once: that claude worked exactly twice, and that both runs had the
    // same session.
    expect(workers.map(({ session }) => session)).toEqual([workers[0]!.session, workers[0]!.session])
    // With codex installed the notes may well name it; the check below is for the round with
    // claude alone.
    if (tools.length > 1) continue
    const told = core.timeline(id).flatMap(({ notes }) => notes)
    expect(told.join('\n')).not.toMatch(/Codex|Sol|Terra|Luna|Gemini|Composer|Grok|ENOENT/)
  }
})

test('a model that one login lacks is tried again with the next one', async () => {
  install('claude')
  const lacking = {
    when: { model: 'claude-opus-5-5' },
    end: 'fail',
    message: 'Model claude-opus-5-5 was not found',
  } as const
  core.agents.play({ rules: [lacking] })
  // Gives the models that were tried for the plan, in the order of their runs.
  const planners = async (): Promise<readonly string[]> => {
    const { id } = await core.run(makeRepo().path, 'Plan')
    return listRuns(id).flatMap(({ role, model }) => (role === 'orchestrator' ? [model] : []))
  }
  expect(await planners()).toEqual(['claude-opus-5-5', 'claude-sonnet-5-5'])
  // The second task doesn't ask for the lacking model again, though it is a new task in a new
  // repository.
  expect(await planners()).toEqual(['claude-sonnet-5-5'])
  core.agents.play({})
  // What was learnt belongs to the login: with another account active, the first choice is tried
  // again.
  await setActiveAccount('claude', createAccount('claude', 'Second').id)
  expect(await planners()).toEqual(['claude-opus-5-5'])
})
