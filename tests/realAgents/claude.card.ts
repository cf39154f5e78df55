import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../support/repos.ts'
import { answerAndLand, QUESTION, replyTo, SERVER_KEY, startCard } from './card.ts'
import { type ModelTurn, playClaudeModel, structuredTurn } from './claudeModel.ts'

/** Plays one worker by these turns, and every other role. Gives the environment in which Claude Code meets the model. */
async function play(work: readonly ModelTurn[]): Promise<Readonly<Record<string, string>>> {
  const address = await playClaudeModel((request) => {
    if (request.schema) return structuredTurn(request, replyTo(request.schema))
    const turn = work[Math.min(request.turn, work.length - 1)]!
    const folder = /Primary working directory: (.+)/.exec(request.said)?.[1] ?? ''
    if (typeof turn === 'string' || !('file_path' in turn.input)) return turn
    return { ...turn, input: { ...turn.input, file_path: join(folder, String(turn.input.file_path)) } }
  })
  // The program wants a login; this one is good for the played model only.
  const login = { accessToken: 'test', refreshToken: 'test', expiresAt: 4_102_444_800_000, scopes: ['user:inference'] }
  const config = makeFolder()
  mkdirSync(config, { recursive: true })
  writeFileSync(join(config, '.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
  return { ANTHROPIC_BASE_URL: address, CLAUDE_CONFIG_DIR: config }
}

const hello = (content: string): ModelTurn => ({ tool: 'Write', input: { file_path: 'hello.txt', content } })
const run = (command: string): ModelTurn => ({ tool: 'Bash', input: { command, description: command } })
const greet: ModelTurn = { tool: 'mcp__greeter__greet', input: {} }

const runTests: ModelTurn = { tool: 'mcp__kivo_tests__run_tests', input: { command: 'npm test' } }

test('Claude Code asks, is answered in the same session, and its work lands on main without the keys of its servers', async () => {
  const work = [greet, run('env > shell.txt'), runTests, QUESTION, hello('Hello in blue\n'), 'Added hello.txt.']
  const card = await startCard('claude', await play(work))
  await answerAndLand(card)
  const seen = ['shell.txt', 'seen.txt'].map((file) => card.repo.read(file))
  expect(seen).toEqual([expect.stringContaining('PATH='), expect.stringContaining('PATH=')])
  expect(seen.join('')).not.toContain('pa$$word')
})

test('the work of a Claude Code that asks for a worktree of its own lands all the same', async () => {
  const enter: ModelTurn = { tool: 'EnterWorktree', input: { name: 'mine' } }
  const { app, repo, id, settled } = await startCard(
    'claude',
    await play([enter, hello('Hello\n'), 'Added hello.txt.']),
  )
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  expect(repo.read('hello.txt')).toBe('Hello\n')
  await app.quit()
})

const hasSandbox = ['bwrap', 'socat'].every((program) => spawnSync('which', [program]).status === 0)

test.runIf(hasSandbox)(
  'a guarded Claude Code can work, but neither push nor see the keys of a tool server',
  async () => {
    const work = [greet, run('git push origin main'), run('npm test'), hello('Hello\n'), 'Added hello.txt.']
    const { app, repo, id, settled, toolOutputs } = await startCard('claude', await play(work), true)
    await app.kivo((kivo, task) => kivo.tasks.start(task), id)
    expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
    const [greeting, push] = await toolOutputs()
    expect(greeting).toBe(`The key is ${SERVER_KEY}`)
    expect(push).toContain('hook')
    expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
    expect(repo.read('hello.txt')).toBe('Hello\n')
    expect(repo.read('seen.txt')).toContain('PATH=')
    expect(repo.read('seen.txt')).not.toContain('pa$$word')
    await app.quit()
  },
)
