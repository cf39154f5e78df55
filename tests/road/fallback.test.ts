import { afterAll, afterEach, expect, test } from 'vitest'
import { setActiveAccount } from '../../src/main/accounts/service.ts'
import { createAccount } from '../../src/main/accounts/store.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { setEnabledModels } from '../../src/main/openrouter/settings.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { leadServiceTo } from '../support/openrouter/dispatcher.ts'
import { enterKey } from '../support/openrouter/key.ts'
import { listModel } from '../support/openrouter/models.ts'
import { startService } from '../support/openrouter/service.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test('a change too long for a prompt goes to a reviewer that can read it', async () => {
  const repo = makeRepo()
  const long = Array.from({ length: 2000 }, (_, n) => `line ${n}`).join('\n')
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ write: { path: 'long.txt', text: long } }] }] })
  const task = await core.run(repo.path, 'Long')
  expect(task.statusText).toBe('Reviewer approved: Looks good')
  // The review is the last step of a round, so the last agent played is the reviewer.
  const reviewer = core.played(repo.path).at(-1)
  expect(reviewer).toMatchObject({ role: 'reviewer', tool: 'agy' })
  expect(reviewer?.prompt).toMatch(/complete private review packet at \S+review-packet\.txt/)
  expect(core.timeline(task.id).at(-1)?.notes[0]).toBe(
    "Sol 6.1 can't read the full review — using Gemini 4 Neon (High)",
  )
})

// The first value is both part of the test name and the wording expected in the notes; the second
// is what the agent prints as it fails.
test.each([
  ['is unavailable', 'Please login first'],
  ['is busy', 'API Error: Server is temporarily limiting requests (not your usage limit) · Rate limited'],
])('the next role says of an agent that it %s, as the first one did', async (state, message) => {
  const repo = makeRepo()
  core.agents.play({ rules: [{ when: { tool: 'claude' }, end: 'fail', message }] })
  const timeline = core.timeline((await core.run(repo.path, 'Knock')).id)
  expect(timeline[0]?.notes.at(-1)).toBe(`Opus 5.5 ${state} — switching to Sol 6.1`)
  // The failed orchestrator and its replacement take up the first two runs, so index 2 is the
  // worker. Its first note shows that Sonnet was passed over because of what Opus had met.
  expect(timeline[2]?.notes[0]).toBe(`Sonnet 5.5 ${state} — using Terra 6.1 instead`)
})

test('who takes over a half-done job is told of it, and who finds nothing done is not', async () => {
  const limit = { when: { role: 'worker', tool: 'claude' }, end: 'fail', message: 'Please login first' } as const
  // Runs a task whose Claude worker fails and returns the prompt of the Codex worker that follows.
  // The rule passed in is laid over the failing one, so a 'do' in it leaves work behind before the
  // failure.
  const successor = async (rule: object): Promise<string | undefined> => {
    const repo = makeRepo()
    core.agents.play({ rules: [{ ...limit, ...rule }] })
    await core.run(repo.path, 'Halve')
    return core.played(repo.path).find(({ role, tool }) => role === 'worker' && tool === 'codex')?.prompt
  }
  const note = /another agent has begun this work.+inspect `git status`/
  expect(await successor({ do: [{ write: { path: 'half.txt', text: 'Half' } }] })).toMatch(note)
  // The empty rule adds no step, so the first worker fails with nothing written and its successor
  // must not be sent looking for earlier work.
  expect(await successor({})).not.toMatch(note)
})

test('a conversation that has become too long is begun afresh', async () => {
  core.agents.play({})
  const { id } = await core.run(makeRepo().path, 'Talk')
  // The rule is spent after one use, so the resumed session fails and the fresh one that replaces
  // it works normally.
  const full = { when: { role: 'worker' }, times: 1, end: 'fail', message: 'Prompt is too long' } as const
  // The new rules take the place of the earlier ones; the session to be resumed already exists
  // from the first run.
  core.agents.play({ rules: [full] })
  await tasks.requestChanges(id, 'Go on')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const notes = core.timeline(id).flatMap((run) => run.notes)
  expect(notes).toContain('The earlier Sonnet 5.5 session is full — starting a fresh one')
})

test('an agent whose conversation grows too long in its work goes on in a new one, but only once', async () => {
  const write = { write: { path: 'half.txt', text: 'Half' } }
  // The file is written before the failure, so the session fills up in the middle of its work and
  // not at the start.
  const full = { when: { role: 'worker' }, do: [write], end: 'fail', message: 'Prompt is too long' } as const
  const outgrow = async (times: number): Promise<string | null> => {
    core.agents.play({ rules: [{ ...full, times }] })
    return (await core.run(makeRepo().path, 'Grow')).statusText
  }
  // With one overflow the second session finishes the job. With two, the second session overflows
  // as well, no third is begun, and the task fails with the agent's own message.
  expect(await outgrow(1)).toBe('Reviewer approved: Looks good')
  expect(await outgrow(2)).toBe('Worker · Sonnet 5.5 failed: Prompt is too long')
})

test('who has only one agent tool is told what that one has said', async () => {
  const { PATH } = process.env
  const [all = ''] = core.agents.path
  process.env['PATH'] = PATH!.replace(all, standInAgents(makeFolder(), {}, ['claude']).path[0]!)
  core.agents.play({ rules: [{ end: 'fail', message: 'Not logged in · Please run /login' }] })
  const task = await core.run(makeRepo().path, 'Only')
  // Put back before the expectation, so that a wrong status here does not leave the later tests
  // with a single tool.
  process.env['PATH'] = PATH
  expect(task.statusText).toBe('Orchestrator · Opus 5.5 failed: Not logged in — log in in Settings → Subscriptions')
})

// From here on the core remembers what the agents have told of their limits.

test('a limit of Opus alone leaves the work to Sonnet', async () => {
  const repo = makeRepo()
  // The limit names Opus, and the rule matches that model alone, so a Claude worker on Sonnet can
  // still be played.
  const opus = { when: { model: 'claude-opus-5-5' }, end: 'quota', limit: 'seven_day_opus' } as const
  core.agents.play({ rules: [opus] })
  const task = await core.run(repo.path, 'Plan')
  expect(task.statusText).toBe('Reviewer approved: Looks good')
  expect(core.timeline(task.id)[0]?.notes.at(-1)).toBe('Opus 5.5 hit its usage limit — switching to Sol 6.1')
  // Codex takes over the planning only. The worker is Claude again, which would not happen if the
  // limit were held against the whole account.
  expect(core.played(repo.path).map(({ role, tool }) => `${role}: ${tool}`)).toEqual([
    'orchestrator: claude',
    'orchestrator: codex',
    'worker: claude',
    'reviewer: codex',
  ])
  // The next task knows, and does not begin with a failure.
  const next = makeRepo()
  // No new rules are set, so Opus would fail again if it were asked. That codex is the first one
  // played shows that it was not asked.
  const notes = core.timeline((await core.run(next.path, 'Plan on')).id)[0]?.notes
  expect(core.played(next.path)[0]?.tool).toBe('codex')
  expect(notes?.[0]).toBe('Opus 5.5 is out of usage — using Sol 6.1 instead')
})

test('a follow-up goes to the active account when that of its session is used up', async () => {
  core.agents.play({})
  const repo = makeRepo()
  const { id } = await core.run(repo.path, 'Move')
  const second = createAccount('claude', 'Second')
  // The account changes after the first run, so the session to be resumed belongs to the former
  // account. Nothing switches back, and the tests below go on with the second account.
  await setActiveAccount('claude', second.id)
  // Used up by the attempt to resume, so the worker on the second account meets no limit.
  core.agents.play({ rules: [{ when: { role: 'worker' }, times: 1, end: 'quota' }] })
  await tasks.requestChanges(id, 'Go on')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const workers = core.played(repo.path).filter(({ role }) => role === 'worker')
  // The first entry is the original run and the second the follow-up, resumed without a config
  // folder of its own. The third is the fresh session, which shows its account by the folder.
  expect(workers.map(({ tool, env }) => [tool, env['CLAUDE_CONFIG_DIR']])).toEqual([
    ['claude', undefined],
    ['claude', undefined],
    ['claude', second.configDir],
  ])
  expect(core.timeline(id).flatMap(({ notes }) => notes)).toContain(
    'The subscription account of the earlier Sonnet 5.5 session is out of usage — starting a fresh session on the active account',
  )
})

test('an agent out of usage is replaced, and the next role does not try it again', async () => {
  const repo = makeRepo()
  core.agents.play({ rules: [{ when: { tool: 'claude' }, end: 'quota' }] })
  const task = await core.run(repo.path, 'Spend')
  expect(task.statusText).toBe('Reviewer approved: Looks good')
  // Claude appears once, for the orchestrator. The limit names no model here, so the worker goes
  // straight to Codex, although its own choice would have been Sonnet.
  expect(core.played(repo.path).map(({ role, tool }) => `${role}: ${tool}`)).toEqual([
    'orchestrator: claude',
    'orchestrator: codex',
    'worker: codex',
    'reviewer: codex',
  ])
  const timeline = core.timeline(task.id)
  expect(timeline[0]?.notes.at(-1)).toBe('Opus 5.5 hit its usage limit — switching to Sol 6.1')
  // Three runs, three wordings: the one that failed notes the switch, its replacement says whom it
  // continues for, and the worker says why it does not use its usual agent.
  expect(timeline[1]?.notes[0]).toBe('Continuing on Sol 6.1 after Opus 5.5 hit its usage limit')
  expect(timeline[2]?.notes[0]).toBe('Sonnet 5.5 is out of usage — using Terra 6.1 instead')
})

test('when nobody has any usage left, the task says who failed', async () => {
  const repo = makeRepo()
  // The rule names a role but no tool and has no count, so whichever agent takes over the planning
  // fails too.
  core.agents.play({ rules: [{ when: { role: 'orchestrator' }, end: 'quota', message: 'Usage limit reached' }] })
  const task = await core.run(repo.path, 'Broke')
  expect(task).toMatchObject({ column: 'in_progress', runState: 'failed' })
  expect(task.statusText).toMatch(/^Orchestrator · Opus 5\.5 .*failed: Usage limit reached$/)
})

test('without any agent tool the task says what to do about it', async () => {
  const { PATH } = process.env
  process.env['PATH'] = core.agents.path.reduce((path, folder) => path.replace(`${folder}:`, ''), PATH!)
  const { projectId, statusText } = await core.run(makeRepo().path, 'Alone')
  expect(statusText).toMatch(/^No agent tool is installed\. Install Claude Code, Codex/)

  const service = await startService()
  const leave = leadServiceTo(service.port)
  // The model takes text only, which is what makes it unfit for the task with a picture below.
  const architecture = { input_modalities: ['text'], output_modalities: ['text'] }
  service.list([listModel('maker/blind', { prompt: '0', completion: '0' }, { architecture })])
  await enterKey()
  setEnabledModels({ models: ['maker/blind'] })
  const { id } = createTask({ projectId, title: 'Look', description: 'At this.' })
  // The picture has to be attached before the start, since the choice of a model depends on it.
  await tasks.addAttachments(id, [{ name: 'a.png', mimeType: 'image/png', data: Buffer.from('picture') }])
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toMatch(/^None of the enabled OpenRouter models can read pictures\./)
  // This task has no picture, so the model is no longer ruled out for that. What stops the task
  // now is that the model belongs to no tier.
  const { statusText: untiered } = await core.run(makeRepo().path, 'Alone with a key')
  expect(untiered).toMatch(/none of your OpenRouter models is in a tier\. Add one in Settings → Models & tiers/)
  leave()
  await service.close()
  // Comes last because each task above must find no agent tool installed.
  process.env['PATH'] = PATH
})
