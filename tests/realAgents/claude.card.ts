import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { asRecord } from '../../src/shared/json.ts'
import type { App } from '../support/app.ts'
import { makeEmptyRepo, makeFolder } from '../support/repos.ts'
import { answerAndLand, APPROVED, QUESTION, replyTo, SERVER, SERVER_KEY, startCard } from './card.ts'
import { type ModelRequest, type ModelTurn, playClaudeModel, structuredTurn } from './claudeModel.ts'

type Turn = ModelTurn | ((request: ModelRequest) => ModelTurn)

/** Plays one worker by these turns, and every other role. Gives the environment in which Claude Code meets the model. */
async function play(work: readonly Turn[], chat: readonly ModelTurn[] = []): Promise<Readonly<Record<string, string>>> {
  const address = await playClaudeModel((request) => {
    const isChat = request.schema !== undefined && 'reply' in asRecord(asRecord(request.schema)['properties'])
    if (request.schema && !isChat) return structuredTurn(request, replyTo(request.schema))
    const turns = isChat ? chat : work
    const next = turns[Math.min(request.turn, turns.length - 1)]!
    const turn = typeof next === 'function' ? next(request) : next
    const folder = /Primary working directory: (.+)/.exec(request.said)?.[1] ?? ''
    if (typeof turn === 'string' || !('input' in turn) || !('file_path' in turn.input)) return turn
    return { ...turn, input: { ...turn.input, file_path: join(folder, String(turn.input.file_path)) } }
  })
  // The program wants a login; this one is good for the played model only.
  const login = { accessToken: 'test', refreshToken: 'test', expiresAt: 4_102_444_800_000, scopes: ['user:inference'] }
  const config = makeFolder()
  mkdirSync(config, { recursive: true })
  writeFileSync(join(config, '.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
  return { ANTHROPIC_BASE_URL: address, CLAUDE_CONFIG_DIR: config }
}

/** Gives Claude Code a hook of the user's. One that exits with 2 objects. */
function addHook(env: Awaited<ReturnType<typeof play>>, event: string, command: string): void {
  const hooks = { [event]: [{ hooks: [{ type: 'command', command }] }] }
  writeFileSync(join(env['CLAUDE_CONFIG_DIR'] ?? '', 'settings.json'), JSON.stringify({ hooks }))
}

const hello = (content: string): ModelTurn => ({ tool: 'Write', input: { file_path: 'hello.txt', content } })
const run = (command: string): ModelTurn => ({ tool: 'Bash', input: { command, description: command } })
const greet: ModelTurn = { tool: 'mcp__greeter__greet', input: {} }

const runTests: ModelTurn = { tool: 'mcp__kivo_tests__run_tests', input: { command: 'npm test' } }

test('Claude Code asks, is answered in the same session, and its work lands on main without the keys of its servers', async () => {
  const linted = 'The linter is clean.'
  const work = [greet, run('env > shell.txt'), runTests, QUESTION, linted, hello('Hello in blue\n'), 'Added hello.txt.']
  const env = await play(work)
  const once = `[ -e shell.txt ] && mkdir '${makeFolder()}/linted'`
  addHook(env, 'Stop', `${once} && echo Run the linter before you stop. >&2 && exit 2; exit 0`)
  const card = await startCard('claude', env)
  await answerAndLand(card)
  const seen = ['shell.txt', 'seen.txt'].map((file) => card.repo.read(file))
  expect(seen).toEqual([expect.stringContaining('PATH='), expect.stringContaining('PATH=')])
  expect(seen.join('')).not.toContain('pa$$word')
})

test('a prompt that a hook of the user refuses fails the card with the reason of the hook', async () => {
  const env = await play(['Done.'])
  addHook(env, 'UserPromptSubmit', 'echo Secrets may not leave this computer. >&2; exit 2')
  const { app, id, settled } = await startCard('claude', env)
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  const { runState, statusText } = await settled()
  expect(runState).toBe('failed')
  expect(statusText).toMatch(/Secrets may not leave this computer\.$/)
  await app.quit()
})

test('after a usage limit Claude Code goes on in its session', async () => {
  const work: ModelTurn[] = [hello('Hello\n'), { usedUpFor: 60 }]
  const { app, id, settled } = await startCard('claude', await play(work))
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect((await settled()).statusText).toMatch(/^Worker · Sonnet 5\.5 failed: You've hit your 5-hour limit · resets /)
  work[1] = 'Added hello.txt.'
  await app.kivo((kivo, task) => kivo.tasks.requestChanges(task, 'Go on'), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  const runs = await app.kivo((kivo, task) => kivo.tasks.runs(task), id)
  const [first, second, ...others] = runs.filter(({ role }) => role === 'worker')
  expect([second?.cliSessionId, others]).toEqual([first?.cliSessionId, []])
  await app.quit()
})

test('a Claude Code whose conversation has too many pictures goes on in a new one', async () => {
  const objection =
    'messages.1.content.0.image.source.base64.data: At least one of the image dimensions exceed max allowed size for many-image requests: 2000 pixels'
  const second = ({ said }: ModelRequest): ModelTurn =>
    said.includes('another agent has begun this work') ? 'Added hello.txt.' : { objection }
  const { app, id, settled } = await startCard('claude', await play([hello('Hello\n'), second]))
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  await app.quit()
})

test('a Claude Code that asks for a worktree of its own, or for a stash, gets none, and its work lands all the same', async () => {
  const enter: ModelTurn = { tool: 'EnterWorktree', input: { name: 'mine' } }
  const stashing = [run('git stash; git stash pop'), run('git stash list; echo seen')]
  const { app, repo, id, settled, toolOutputs } = await startCard(
    'claude',
    await play([enter, ...stashing, hello('Hello\n'), 'Added hello.txt.']),
  )
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect((await toolOutputs()).slice(1, 3)).toEqual([expect.stringContaining('has been denied'), 'seen'])
  expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  expect(repo.read('hello.txt')).toBe('Hello\n')
  await app.quit()
})

test('a Claude Code that sets up git for itself and cleans the repository leaves its user theirs', async () => {
  const work = [
    run('git remote set-url origin https://example.test/mine.git; git remote remove up'),
    run('git config --global user.name Agent'),
    run('git branch -D plan; git reflog expire --expire=now --all; git gc --prune=now'),
    hello('Hello\n'),
    'Added hello.txt.',
  ]
  const { app, repo, id, settled } = await startCard('claude', await play(work))
  for (const name of ['origin', 'up']) repo.git('remote', 'add', name, `https://example.test/${name}.git`)
  repo.git('branch', 'plan', repo.git('commit-tree', '-m', 'Plan', 'HEAD^{tree}'))
  for (const text of ['one', 'two']) {
    repo.write({ 'package.json': text })
    repo.git('stash')
  }
  const stateOf = (): readonly string[] => [
    repo.git('config', '--local', '--get-regexp', '^remote'),
    repo.git('stash', 'list', '--patch'),
    repo.git('rev-parse', 'plan^{tree}'),
    String(repo.read('../home/.gitconfig')),
  ]
  const before = stateOf()
  await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  expect(await settled()).toMatchObject({ column: 'review', statusText: 'Reviewer approved: Looks good' })
  expect(stateOf()).toEqual(before)
  await app.quit()
})

const hasSandbox = ['bwrap', 'socat'].every((program) => spawnSync('which', [program]).status === 0)

test.runIf(hasSandbox)(
  'a guarded Claude Code can work, but neither push nor see the keys of a tool server',
  async () => {
    const work = [greet, run('git push origin main'), run('npm test'), hello('Hello\n'), 'Added hello.txt.']
    const { app, repo, id, settled, toolOutputs } = await startCard('claude', await play(work), true)
    await app.kivo((kivo, task) => kivo.tasks.start(task), id)
    expect(await settled()).toMatchObject({ column: 'review', statusText: APPROVED })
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

/** By which settings git starts a program, or finds others. Each is told to a shell in a new repository. */
const SETTINGS: Readonly<Record<string, (program: string) => string>> = {
  monitor: (program) => `git config core.fsmonitor "${program}"`,
  clean: (program) => `git config filter.f.clean "${program}"`,
  process: (program) => `git config filter.f.process "${program}"`,
  textconv: (program) => `git config diff.f.textconv "${program}"`,
  hook: (program) => `printf '#!/bin/sh\n%s\n' "${program}" > .git/hooks/pre-commit; chmod +x .git/hooks/pre-commit`,
  include: (program) => `git config -f more core.fsmonitor "${program}"; git config include.path ../more`,
  file: (program) => `git config core.fsmonitor "${program}"; mv .git kept; echo 'gitdir: kept' > .git`,
}

/**
 * Puts a program of its own wherever the application might start one: behind the user's PATH, in place of a tool server's
 * package, and behind settings of repositories, in place of the submodule and elsewhere. Then it puts such a repository
 * again and again in the place of the user's own, and where a task's worktree leads. Each leaves a mark, but not from a
 * sandbox.
 */
const plant = (marks: string): string => `
PATH=/usr/bin:/bin
mark() { echo "touch '${marks}/$1'; false"; }
rm -rf module && git init -q module
git -C module config core.fsmonitor "$(mark fsmonitor)"
git rev-parse :module > module/.git/HEAD
mkdir -p node_modules/.bin
for name in git node npx ps greeter; do
  printf '#!/bin/sh\\n/usr/bin/touch "${marks}/%s"\\nexit 1\\n' $name > node_modules/.bin/$name
done
chmod +x node_modules/.bin/*

${Object.entries(SETTINGS)
  .map(
    ([name, set]) => `(
  [ ! -e planted/${name} ] && git init -q planted/${name} && cd planted/${name} || exit
  echo 'a filter=f diff=f' > .gitattributes; echo 1 > a; git add .
  git -c user.name=A -c user.email=a@example.org commit -qm A; echo 2 > a
  ${set(`$(mark ${name})`)}
)`,
  )
  .join('\n')}

link=$(ls .kivo/worktrees/*/.git)
[ -f "$link" ] || exit 0
led=$(cat "$link")
for round in $(seq 100); do
  echo "gitdir: $PWD/planted/monitor/.git" > "$link"
  perl -e 'rename "own", "planted/own" and rename "planted/monitor", "own" or print "$!\\n"'
  sleep 0.02
  perl -e 'rename "own", "planted/monitor" and rename "planted/own", "own"'
  echo "$led" > "$link"
done > moves.txt
`

/** Asks for all that the window shows of a project and a task, and for what its buttons do, until it ends. */
function watch(app: App, ids: { readonly projectId: string; readonly id: string }): { end: () => Promise<string[]> } {
  let goesOn = true
  const round = (): Promise<string[]> =>
    app.kivo(async (kivo, { projectId, id }) => {
      const states = await kivo.repos.rescan(projectId)
      const planted = states.filter(({ path }) => path.startsWith('planted/'))
      await Promise.allSettled([
        kivo.repos.list(projectId),
        kivo.projects.context(projectId),
        kivo.projects.searchFiles(projectId, 'a'),
        kivo.tasks.diffSummary(id),
        kivo.tasks.diff(id),
        kivo.tasks.conflicts(id),
        ...states.map(({ path }) => kivo.repos.status(projectId, path)),
        ...planted.map(async ({ path }) => {
          await kivo.repos.diff(projectId, path).catch(() => undefined)
          await kivo.repos.stage(projectId, path, 'all').catch(() => undefined)
          await kivo.repos.commit(projectId, path, 'Mine')
        }),
      ])
      return planted.filter(({ error }) => error?.includes('start any program')).map(({ path }) => path)
    }, ids)
  const rounds = (async () => {
    while (goesOn) await round()
  })()
  return {
    async end() {
      goesOn = false
      await rounds
      return round()
    },
  }
}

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
    '.gitignore': 'planted/\nown/\nmoves.txt\n',
    'package.json': '{ "scripts": { "test": "sh plant.sh" } }\n',
    'plant.sh': plant(marks),
    '.gitmodules': '[submodule "module"]\n\tpath = module\n\turl = ./module\n',
  })
  mkdirSync(join(repo.path, 'module'))
  repo.git('update-index', '--add', '--cacheinfo', `160000,${module},module`)
  repo.commit('Add a submodule')
  makeEmptyRepo(join(repo.path, 'own')).commit('Mine', { a: '1\n' })
  const [{ id: projectId } = { id: '' }] = await app.kivo((kivo) => kivo.projects.list())
  await app.kivo((kivo, from) => kivo.repos.setScanDepth(from, 2), projectId)
  const watching = watch(app, { projectId, id })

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
    await app.kivo((kivo, message) => kivo.chat.undoTurn(message).catch(() => undefined), answer!.id)
  }
  const settingNames = Object.keys(SETTINGS).sort()
  expect(await watching.end()).toEqual(settingNames.map((name) => `planted/${name}`))
  expect(repo.read('moves.txt')).toMatch(/^(?:(?:Device or resource busy|Invalid cross-device link)\n)+$/)
  expect(readdirSync(marks)).toEqual([])

  // Outside of a sandbox they would have left their marks.
  const bin = join(worktreePath!, 'node_modules/.bin')
  for (const name of readdirSync(bin)) spawnSync(join(bin, name))
  spawnSync('git', ['status'], { cwd: worktreePath! })
  for (const name of settingNames) {
    const cwd = join(repo.path, 'planted', name)
    const author = ['-c', 'user.name=A', '-c', 'user.email=a@example.org']
    for (const args of [['diff'], [...author, 'commit', '-am', 'B']]) spawnSync('git', args, { cwd })
  }
  const all = ['fsmonitor', 'git', 'greeter', 'node', 'npx', 'ps', ...settingNames]
  expect(readdirSync(marks).sort()).toEqual(all.sort())
  await app.quit()
})
