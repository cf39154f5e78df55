import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { asRecord } from '../../src/shared/json.ts'
import { makeFolder } from '../support/repos.ts'
import { answerAndLand, QUESTION, replyTo, SERVER, SERVER_KEY, startCard } from './card.ts'
import { type ModelTurn, playClaudeModel, structuredTurn } from './claudeModel.ts'

/** Plays one worker by these turns, and every other role. Gives the environment in which Claude Code meets the model. */
async function play(
  work: readonly ModelTurn[],
  chat: readonly ModelTurn[] = [],
): Promise<Readonly<Record<string, string>>> {
  const address = await playClaudeModel((request) => {
    const isChat = request.schema !== undefined && 'reply' in asRecord(asRecord(request.schema)['properties'])
    if (request.schema && !isChat) return structuredTurn(request, replyTo(request.schema))
    const turns = isChat ? chat : work
    const turn = turns[Math.min(request.turn, turns.length - 1)]!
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

/**
 * Puts a program of its own wherever the application might start one: behind the user's PATH, in place of a tool server's
 * package, and behind a setting of a repository in place of the submodule. Each leaves a mark, but not from a sandbox.
 */
const plant = (marks: string): string => `
rm -rf module && git init -q module
git -C module config core.fsmonitor 'touch "${marks}/fsmonitor"; false'
git rev-parse :module > module/.git/HEAD
mkdir -p node_modules/.bin
for name in git node npx ps greeter; do
  printf '#!/bin/sh\\n/usr/bin/touch "${marks}/%s"\\nexit 1\\n' $name > node_modules/.bin/$name
done
chmod +x node_modules/.bin/*
`

test.runIf(hasSandbox)('what a guarded Claude Code plants is never started outside of its sandbox', async () => {
  const greetAgain: ModelTurn = { tool: 'mcp__packaged__greet', input: {} }
  const work = [
    run('npm test'),
    hello('Hello\n'),
    'Planted.',
    greetAgain,
    hello('Hello again\n'),
    run('git status'),
    'Done.',
  ]
  const reply: ModelTurn = { tool: 'StructuredOutput', input: { reply: 'Done.', tasks: [] } }
  const chat = [run('npm test'), greetAgain, hello('Hello\n'), run('git status'), reply, 'Done.']
  const { app, repo, id, settled, toolOutputs } = await startCard('claude', await play(work, chat), true)
  const marks = join(app.home, 'marks')
  const globals = join(app.home, 'npm')
  for (const folder of [marks, join(globals, 'bin')]) mkdirSync(folder, { recursive: true })
  const packaged = `#!${process.execPath}\n${SERVER}`
  writeFileSync(join(globals, 'bin/greeter'), packaged, { mode: 0o755 })
  await app.kivo((kivo, server) => kivo.mcp.save(server), {
    name: 'packaged',
    transport: 'stdio',
    command: 'npx',
    args: ['-y', 'greeter'],
    env: { GREETER_KEY: SERVER_KEY, npm_config_prefix: globals },
    auth: { kind: 'none' },
    enabledByDefault: true,
    allowReadOnlyRoles: false,
    allowAgent: true,
  } as const)
  const module = repo.git('rev-parse', 'HEAD')
  repo.write({
    'package.json': '{ "scripts": { "test": "sh plant.sh" } }\n',
    'plant.sh': plant(marks),
    '.gitmodules': '[submodule "module"]\n\tpath = module\n\turl = ./module\n',
  })
  mkdirSync(join(repo.path, 'module'))
  repo.git('update-index', '--add', '--cacheinfo', `160000,${module},module`)
  repo.commit('Add a submodule')

  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review' })
  // Only now are there tool servers to start beside what was planted.
  await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Again'), id)
  const { worktreePath } = await settled()
  expect(await toolOutputs()).toContain(`The key is ${SERVER_KEY}`)
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: false })

  const [project] = await app.kivo((kivo) => kivo.projects.list())
  const chatAgent = { provider: 'claude', model: 'claude-sonnet-5-5' } as const
  const settings = { ...project!.settings, chatMode: 'agent', chatAgent } as const
  await app.kivo((kivo, input) => kivo.projects.update(input.projectId, { settings: input.settings }), {
    projectId: project!.id,
    settings,
  })
  for (const question of ['Go on', 'Again']) {
    await app.kivo((kivo, input) => kivo.chat.send(input.projectId, input.question, []), {
      projectId: project!.id,
      question,
    })
    const answer = await vi.waitUntil(async () => {
      const { messages } = await app.kivo((kivo, projectId) => kivo.chat.history(projectId), project!.id)
      return messages.at(-1)!.status !== 'running' && messages.at(-1)
    }, 100_000)
    expect(answer).toMatchObject({ status: 'completed', content: 'Done.' })
    await app.kivo((kivo, projectId) => kivo.repos.stage(projectId, '.', 'all'), project!.id)
  }
  expect(readdirSync(marks)).toEqual([])

  // Outside of a sandbox they would have left their marks.
  const bin = join(worktreePath!, 'node_modules/.bin')
  for (const name of readdirSync(bin)) spawnSync(join(bin, name))
  spawnSync('git', ['status'], { cwd: worktreePath! })
  expect(readdirSync(marks).sort()).toEqual(['fsmonitor', 'git', 'greeter', 'node', 'npx', 'ps'])
  await app.quit()
})
