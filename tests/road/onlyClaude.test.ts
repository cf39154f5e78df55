import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import type { AgentTool, Rule } from '../support/agents/standIns.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
const { PATH } = process.env
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

const [all = ''] = core.agents.path
const install = (...tools: readonly AgentTool[]): void => {
  process.env['PATH'] = PATH!.replace(all, standInAgents(makeFolder(), {}, tools).path[0]!)
}
beforeEach(() => install('claude'))

async function threeCards(...rules: readonly Rule[]): Promise<readonly (string | null)[]> {
  core.agents.play({ rules })
  const told: (string | null)[] = []
  for (const title of ['First', 'Second', 'Third']) {
    const task = await core.run(makeRepo().path, title)
    told.push(task.statusText)
  }
  return told
}

test('each card says that Claude Code is used up, and until when', async () => {
  const resetsIn = 3600
  const message = "You've hit your 5-hour limit · resets soon"
  const later = expect.stringMatching(/^(?:Opus|Sonnet) 5\.5 is out of usage \(resets .*\d+:\d\d.*\)$/)
  const told = await threeCards({ end: 'quota', message, resetsIn })
  expect(told).toEqual([`Orchestrator · Opus 5.5 failed: ${message}`, later, later])

  install('claude', 'codex')
  const stranger = { when: { tool: 'codex' }, end: 'fail', message: 'Not logged in' } as const
  expect(await threeCards(stranger)).toEqual([later, later, later])
})
