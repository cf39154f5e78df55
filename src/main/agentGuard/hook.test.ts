import { chmodSync, copyFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { hookCommand, runHookCommand } from '../../../tests/support/guardHook.ts'
import { buildProgram } from '../../../tests/support/program.ts'
import { makeEmptyRepo, makeHome, openRepo } from '../../../tests/support/repos.ts'
import { prepareGuard, type PreparedGuard } from './prepare.ts'

let home: string
let repo: string
let guard: PreparedGuard

beforeAll(() => {
  home = makeHome()
  process.env['TMPDIR'] = join(home, 'temp')
  mkdirSync(join(home, 'temp'))
  repo = join(home, 'repo')
  makeEmptyRepo(repo).commit('First', { tracked: 'a', 'src/a': 'a', 'nested/.keep': '', '.gitignore': 'ignored\n' })
  makeEmptyRepo(join(repo, 'nested/other'))
  const head = 'ref: refs/heads/main'
  openRepo(repo).write({
    'fixtures/bare/HEAD': head,
    'fixtures/bare/objects/a': '',
    'fixtures/bare/refs/a': '',
    'fixtures/linked/HEAD': head,
    'fixtures/linked/commondir': '../bare',
  })
  symlinkSync('..', join(repo, 'out'))
  mkdirSync(join(repo, 'links'))
  symlinkSync(join(home, 'temp'), join(repo, 'links/scratch'))
  symlinkSync('nowhere', join(repo, 'links/dangling'))
  guard = prepareGuard({
    provider: 'claude',
    cliVersion: '2.1.0',
    profile: 'worker',
    script: buildProgram('src/main/agentGuard/hook.ts', join(home, 'program')),
    context: {
      roots: [repo],
      repos: [repo],
      forbiddenRoots: [],
      uncoveredPaths: [],
      allowGitCommit: true,
      looseSnapshot: false,
    },
  })
})
afterAll(() => guard.cleanup())

function denial(reason: string): string {
  return `{"hookSpecificOutput":{"hookEventName":"PreToolUse","permissionDecision":"deny","permissionDecisionReason":"${reason}. Use kivo_agent.request_approval."}}\n`
}

function announce(tool: string, input: object): string {
  return JSON.stringify({
    hook_event_name: 'PreToolUse',
    session_id: 's',
    cwd: repo,
    tool_name: tool,
    tool_input: input,
  })
}

async function expectAnswer(tool: string, input: object, reason: string): Promise<void> {
  const answer = await runHookCommand(hookCommand(guard), announce(tool, input))
  expect(answer).toEqual({ code: 0, output: reason && denial(reason) })
}

const OUTSIDE = 'Write outside guarded roots'
const PRIVATE = 'Git metadata or private configuration'

test.concurrent.each([
  ['Write', { file_path: 'tracked' }, ''],
  ['Edit', { file_path: 'new/deep/file' }, ''],
  ['Write', { file_path: 'ignored' }, 'Gitignored path has no checkpoint coverage'],
  ['Write', { file_path: '../x' }, OUTSIDE],
  ['Write', { file_path: 'out/x' }, OUTSIDE],
  ['Write', { file_path: '.git/config' }, PRIVATE],
  ['Write', { file_path: '.GIT/hooks/post-commit' }, PRIVATE],
  ['Write', { file_path: 'nested/other/x' }, 'Uncheckpointed repository boundary'],
  ['NotebookEdit', { file_path: 'tracked' }, 'Missing write target'],
  ['Write', { file_path: '~/.zshenv' }, 'Invalid tool path'],
  ['Read', { file_path: ' /etc/hosts' }, 'Invalid tool path'],
  ['Read', { file_path: '/etc/hosts' }, ''],
  ['Grep', { pattern: 'x' }, ''],
  ['Glob', { pattern: 'src/**/*.{ts,tsx}' }, ''],
  ['Glob', { pattern: '/tmp/kivo-private-data/**' }, 'kIVO private temp data'],
  ['Glob', { pattern: '*/../../../**' }, 'Invalid tool path'],
  ['Glob', { pattern: '{/etc,src}/*' }, 'Invalid tool path'],
  ['Read', { file_path: '/tmp/kivo-private-data/kivo-mcp-a/mcp.json' }, 'kIVO private temp data'],
  ['Read', { file_path: '/tmp/kivo-private-data/kivo-review-a/review-packet.txt' }, ''],
  ['WebFetch', {}, ''],
  ['Task', {}, 'Tool is not covered by the agent guard'],
  ['Bash', { command: 'ls', dangerouslyDisableSandbox: false }, ''],
  ['Bash', { command: 'ls', dangerouslyDisableSandbox: true }, 'Invalid or unsandboxed Bash request'],
  ['Bash', { command: 'ls', env: {} }, 'Bash parameter is not allowed in guarded runs: env'],
])('the hook answers %s %j with "%s"', expectAnswer)

test.concurrent.each([
  ['ls -la && git status', ''],
  ['npm test 2>&1 | tail -20', ''],
  ['echo hi > src/new', ''],
  ['echo hi > /tmp/guard-scratch', ''],
  ['cd src && touch a b', ''],
  ['mkdir -p src/new src', ''],
  ['git commit -m "A change" -- tracked', ''],
  ['rm -r src', ''],
  ['rm -rf dist node_modules/a', ''],
  ['rm -r nested', 'Uncheckpointed repository boundary'],
  ['rm -rf .', 'Cannot replace a guarded root'],
  ['echo hi > src', 'Expected a file write target'],
  ['echo hi > ignored', 'Gitignored path has no checkpoint coverage'],
  ['touch out/x', OUTSIDE],
  ['cd out/repo/src && touch a', ''],
  ['git -C fixtures/bare status', 'Uncheckpointed repository boundary'],
  ['cd fixtures/bare/refs && git status', 'Uncheckpointed repository boundary'],
  ['git -C fixtures/linked status', 'Uncheckpointed repository boundary'],
  ['git -C fixtures status && cat fixtures/bare/config && touch fixtures/bare/config', ''],
  ['mkdir -p src/objects src/refs && echo x > src/HEAD && git -C src status', 'Uncheckpointed repository boundary'],
  ['cd HOME && rm -rf x', 'There is no such folder yet, so write it as ./HOME'],
  ['cd ./missing && ls', ''],
  ['mkdir -p new/deep && cd new && rm -rf x', ''],
  ['npm run build && cd dist && ls', ''],
  ['cd out/../repo && ls', 'Ambiguous logical and physical working directory'],
  ['touch /tmp/kivo-private-data/x', 'kIVO private temp data'],
  ['rm -r /tmp', OUTSIDE],
  ['cat /tmp/kivo-private-data/kivo-mcp-a/mcp.json', 'kIVO private temp data'],
  ['git blame --contents=/tmp/kivo-private-data/kivo-mcp-a/mcp.json tracked', 'kIVO private temp data'],
  ['git log --oneline -5 -- src && git blame -L1,3 tracked && git show HEAD:tracked', ''],
  ['cat */*/*/*/context.json', 'Private or uncovered path'],
  ['tail -n5 l[aei]nks/scratch/kivo*/*/context.json', 'Private or uncovered path'],
  ['cat ***/context.json', 'Private or uncovered path'],
  ['cat **/scratch/*/*/*.json', 'Private or uncovered path'],
  ['grep -Rn roots links', 'Private or uncovered path'],
  ['grep -R -A 3 roots', 'Private or uncovered path'],
  ['grep -R --regexp=roots links src', 'Private or uncovered path'],
  ['rg -L -uuu roots', 'Private or uncovered path'],
  ['grep -rn roots links/*', 'Private or uncovered path'],
  ['diff links fixtures', 'Private or uncovered path'],
  [
    'grep -rn roots links s* && rg -uuu roots && grep -Rn roots nested/ fixtures && rg -L roots src && diff -r nested fixtures',
    '',
  ],
  ['ls * */*.md links/d* && cat links/* && wc -l **/*.ts src/**/a && cat */*/.keep', ''],
  ['tee .git/config', PRIVATE],
  ['find . -fprint0 /any/file', 'Find mutation or hidden execution'],
  ['git push', 'Git history or remote mutation'],
  ['ls *.md "$HOME" && git log HEAD~1 -- src/*', ''],
  ['echo $(id)', 'Shell expansion cannot be verified'],
  ['cd +0 && rm -rf ../../other', 'Unverifiable working directory'],
  ['rm -rf src <&-/any', 'Unverified file descriptor redirection'],
  ['env cd src && touch ../../x', 'Unverifiable working directory'],
  ['cargo check --manifest-path ../other/Cargo.toml', OUTSIDE],
  ['vitest list --json=../r.json', OUTSIDE],
  ['CARGO_TARGET_DIR=../other cargo check', 'Execution-changing environment prefix'],
  ['printf %d PATH=0 && rg x', 'Unverified or state-changing printf conversion'],
  [`${'pnpm exec '.repeat(2000)}ls${' ab'.repeat(15_000)}`, 'Too many package executions in one command'],
  [`ls${' ab'.repeat(20_000)}`, 'Too many paths in one command'],
])('the hook answers the command %j with "%s"', async (command, reason) => {
  const shown = command.length > 200 ? `${command.slice(0, 200)}…` : command
  await expectAnswer('Bash', { command }, reason && `${reason}: ${shown}`)
})

test('a worker is told of no tool that it does not have', async () => {
  const context = { ...(JSON.parse(readFileSync(guard.contextFile, 'utf8')) as object), canAsk: false }
  const contextFile = join(home, 'worker.json')
  writeFileSync(contextFile, JSON.stringify(context), { mode: 0o600 })
  const calls = [
    [contextFile, announce('Bash', { command: 'git push' }), 'git push'],
    [contextFile, 'x'.repeat(1_048_577), 'limit exceeded'],
    [join(home, 'missing'), announce('Bash', { command: 'ls' }), 'validation failed'],
  ] as const
  for (const [file, call, reason] of calls) {
    const { output } = await runHookCommand(hookCommand({ ...guard, contextFile: file }), call)
    expect(output).toContain(`${reason}. Go on without it. If the work needs it, ask for it in your answer."`)
  }
})

test('its own context is out of reach', async () => {
  for (const tool of ['Read', 'Write']) {
    await expectAnswer(tool, { file_path: guard.contextFile }, 'Private or uncovered path')
  }
  const command = `cat ${home}/temp/*/*/context.json`
  await expectAnswer('Bash', { command }, `Private or uncovered path: ${command}`)
})

test('no program is taken from the project, whatever PATH says', async () => {
  const bin = join(repo, 'node_modules/.bin')
  mkdirSync(bin, { recursive: true })
  writeFileSync(join(bin, 'git'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  const command = `cd ${repo} && PATH=./node_modules/.bin:$PATH && ${hookCommand(guard)}`
  const answer = await runHookCommand(command, announce('Write', { file_path: 'ignored' }))
  expect(answer.output).toBe(denial('Gitignored path has no checkpoint coverage'))
})

test('a doubtful context or input is a denial', async () => {
  const invalid = { code: 0, output: denial('Guard context or hook input validation failed') }
  const open = join(home, 'open.json')
  const link = join(home, 'link.json')
  copyFileSync(guard.contextFile, open)
  chmodSync(open, 0o644)
  symlinkSync(guard.contextFile, link)
  const event = announce('Bash', { command: 'ls' })
  for (const contextFile of [open, link]) {
    expect(await runHookCommand(hookCommand({ ...guard, contextFile }), event)).toEqual(invalid)
  }
  expect(await runHookCommand(hookCommand(guard), '')).toEqual(invalid)
  const endless = await runHookCommand(hookCommand(guard), 'x'.repeat(1_048_577))
  expect(endless.output).toBe(denial('Agent guard input limit exceeded'))
})

test('an input that does not end is a denial after four seconds', async () => {
  const start = performance.now()
  expect(await runHookCommand(hookCommand(guard))).toEqual({ code: 0, output: denial('Agent guard timed out') })
  expect(performance.now() - start).toBeGreaterThan(3900)
})

test('checks that do not end are a denial after five seconds', async () => {
  const fault = join(home, 'endless.cjs')
  writeFileSync(fault, "require('node:fs').realpathSync.native = () => { for (;;); }")
  const command = `NODE_OPTIONS=--require=${fault} ${hookCommand(guard)}`
  const answer = await runHookCommand(command, announce('Read', { file_path: 'tracked' }))
  expect(answer).toEqual({ code: 0, output: denial('Agent guard timed out') })
})

test('a hook that fails in mid-work denies the call', async () => {
  const fault = join(home, 'fault.cjs')
  writeFileSync(fault, "process.stdin.on('data', () => { throw new Error() })")
  const command = `NODE_OPTIONS=--require=${fault} ${hookCommand(guard)}`
  const answer = await runHookCommand(command, announce('WebFetch', {}))
  expect(answer).toEqual({ code: 0, output: denial('Agent guard failed') })
})

test.each(['>/dev/full', '>&-'])(
  'a denial that can not be told (%s) blocks the call by its exit code',
  async (output) => {
    const command = `(${hookCommand(guard)}) ${output}`
    expect((await runHookCommand(command, announce('Task', {}))).code).toBe(2)
  },
)

test('a missing hook blocks the call', async () => {
  const script = join(home, 'gone.js')
  expect(await runHookCommand(hookCommand({ ...guard, script }), announce('WebFetch', {}))).toEqual({
    code: 2,
    output: '',
  })
})
