import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  type AgentTool,
  type Rule,
  standInAgents,
  type StandIns,
  putOnPath,
} from '../../../tests/support/agents/standIns.ts'
import { PATIENCE } from '../../../tests/support/patience.ts'
import type { AgentEvent, AgentProvider } from '../../shared/types.ts'
import { CLAUDE_DENY_RULES } from '../agentGuard/denyRules.ts'
import type { PreparedGuard } from '../agentGuard/prepare.ts'
import { getDb, initDb } from '../db/open.ts'
import { configureSubscriptions, createAccount } from '../accounts/store.ts'
import { getAdapter } from '../launch/adapters.ts'
import type { AgentProcess, AgentResult, AgentRunOptions } from './contract.ts'
import { fallbackFailure } from './fallback.ts'
import { permittedMcpServers } from './permittedServers.ts'

/**
 * Pairs a provider with the command that is run for it, as the two names can differ: `gemini` runs
 * `agy`. The order matters, since a later test takes the last two entries with `slice(2)`.
 */
const TOOLS: readonly (readonly [AgentProvider, AgentTool])[] = [
  ['claude', 'claude'],
  ['codex', 'codex'],
  ['gemini', 'agy'],
  ['cursor', 'cursor-agent'],
]

/**
 * Set anew by `beforeEach`, so these three hold a value only inside tests and hooks, not while the
 * tables of `it.each` are built.
 */
let folder: string
let cwd: string
let agents: StandIns

// The folder is made in the system's temporary folder before `TMPDIR` is changed. From then on
// `tmpdir()` gives `folder` itself, which the guard tests rely on. The other variables keep the
// user's own home, data and Codex settings out of the tests.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'agent-adapters-'))
  cwd = join(folder, 'project')
  mkdirSync(cwd)
  agents = standInAgents(folder)
  putOnPath(agents)
  vi.stubEnv('HOME', folder)
  vi.stubEnv('TMPDIR', folder)
  vi.stubEnv('KIVO_USER_DATA', join(folder, 'data'))
  vi.stubEnv('CODEX_HOME', join(folder, 'codex'))
})

afterEach(() => {
  // Has to undo `TMPDIR` before the next test, or its `mkdtempSync` would look for a folder that
  // has just been deleted.
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

interface Played {
  readonly process: AgentProcess
  readonly events: readonly AgentEvent[]
}

/**
 * Returns at once: `events` is a live array that goes on filling while the tool runs. What an
 * adapter throws at the start comes straight out of here, so such tests wrap the call in a
 * function.
 */
function start(provider: AgentProvider, options: Partial<AgentRunOptions> = {}): Played {
  const events: AgentEvent[] = []
  const defaults = { cwd, model: 'm', prompt: 'Do it' }
  return { process: getAdapter(provider).run({ ...defaults, ...options }, (event) => events.push(event)), events }
}

/**
 * Plays a single rule and waits for the end, so the events are complete on return. Being async, it
 * turns an error thrown by `start` into a rejection, which is why some tests use `rejects.toThrow`
 * here.
 */
async function run(
  provider: AgentProvider,
  rule: Rule = {},
  options: Partial<AgentRunOptions> = {},
): Promise<{ readonly result: AgentResult; readonly events: readonly AgentEvent[] }> {
  agents.play({ rules: [rule] })
  const { process, events } = start(provider, options)
  return { result: await process.result, events }
}

/** Puts a shell script in the place of a tool. */
function installTool(tool: AgentTool, script: string): void {
  const path = join(folder, 'agents-bin', tool)
  rmSync(path)
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}

/**
 * Makes the check independent of how often and in which order events come: text, tool, text gives
 * `['text', 'tool']`.
 */
const kinds = (events: readonly AgentEvent[]): readonly string[] => [...new Set(events.map(({ type }) => type))].sort()

describe.each(TOOLS)('%s', (provider, tool) => {
  it('works, calls a tool and answers', async () => {
    // `tee` both writes the file and prints, so one command shows that the tool really ran in
    // `cwd` and that its output came back as an event.
    const { result, events } = await run(provider, {
      do: [{ say: 'On it' }, { run: 'echo hi | tee a.txt' }],
      reply: 'Done.',
    })
    expect(result).toMatchObject({
      exitCode: 0,
      finalText: 'Done.',
      structured: null,
      isError: false,
      cancelled: false,
    })
    // The key itself has to be absent; one that holds `undefined` would fail here.
    expect(result).not.toHaveProperty('errorMessage')
    expect(readFileSync(join(cwd, 'a.txt'), 'utf8')).toBe('hi\n')
    expect(kinds(events)).toEqual(['result', 'session', 'text', 'tool', 'tool_result', 'usage'])
    // The session comes before all else, with the same id as the result. The closing `result`
    // event is checked below to be the last one.
    expect(events[0]).toEqual({ type: 'session', sessionId: result.sessionId })
    expect(events).toContainEqual({
      type: 'tool',
      name: expect.any(String),
      input: expect.stringContaining('tee a.txt'),
    })
    expect(events).toContainEqual({ type: 'tool_result', output: 'hi\n', isError: false })
    expect(events.at(-1)).toEqual({ type: 'result', text: 'Done.', isError: false })
  })

  it('answers by a schema', async () => {
    const jsonSchema = { type: 'object', required: ['verdict'] }
    const reply = { verdict: 'approve', summary: 'Good', comments: [] }
    // The same answer arrives in two forms: parsed in `structured`, and as JSON text in the last
    // event.
    const { result, events } = await run(provider, { reply }, { jsonSchema, readOnly: true })
    expect(result).toMatchObject({ isError: false, structured: reply })
    expect(events.at(-1)).toEqual({ type: 'result', text: JSON.stringify(reply), isError: false })
  })

  // The third column is the reason to change to another agent. A plain failure such as `Boom` has
  // none, so `?.kind` gives `undefined`, while a used up quota gives `usage limit`.
  it.each<[Rule, RegExp, string | undefined]>([
    [{ end: 'fail' }, /^Boom$/, undefined],
    [{ end: 'quota' }, /usage limit/, 'usage limit'],
  ])('reports a failure: %j', async (rule, message, reason) => {
    const { result, events } = await run(provider, rule)
    expect(result).toMatchObject({ exitCode: 1, isError: true, cancelled: false, structured: null })
    expect(result.errorMessage).toMatch(message)
    expect(fallbackFailure(result)?.kind).toBe(reason)
    expect(events.at(-1)).toMatchObject({ type: 'result', isError: true })
  })

  it('resumes a session', async () => {
    const { result } = await run(provider, {}, { resumeSessionId: 'earlier' })
    expect(result.sessionId).toBe('earlier')
    expect(agents.runs()[0]?.session).toBe('earlier')
    // A session id with the `openrouter:` prefix belongs to another kind of run, so it is turned
    // down before any tool starts, by an error thrown from `start`.
    expect(() => start(provider, { resumeSessionId: 'openrouter:1' })).toThrow('Cannot resume an OpenRouter session')
  })

  it('can be stopped', async () => {
    agents.play({ rules: [{ do: [{ hang: true }] }] })
    const { process } = start(provider)
    await vi.waitFor(() => expect(agents.journal().at(-1)?.event).toBe('hang'), PATIENCE)
    process.cancel()
    expect(await process.result).toMatchObject({ exitCode: null, isError: true, cancelled: true })
    // A second `cancel`, after the run has ended, must do nothing and not throw.
    process.cancel()
  })

  it('is reported as unavailable when it is not installed', async () => {
    // With the file gone from the `PATH` folder, the run still settles with a result instead of
    // throwing. Its exit code 127 is the one shells use for a command that is not found.
    rmSync(join(folder, 'agents-bin', tool))
    const { result } = await run(provider)
    expect(result).toMatchObject({ exitCode: 127, isError: true })
    expect(fallbackFailure(result)?.kind).toBe('not installed')
  })

  it('is called out of date when it refuses our options', async () => {
    const refusal = "error: option '--permission-mode <mode>' argument 'auto' is invalid."
    // The refusal contains single quotes and angle brackets, so the shell needs it in double
    // quotes to print it unchanged. The result puts a hint with the tool's name in front of this
    // text.
    installTool(tool, `echo "${refusal}" >&2; exit 1`)
    const { result } = await run(provider)
    expect(result.errorMessage).toBe(`${tool} is out of date. Update it, then try again.\n${refusal}`)
    expect(fallbackFailure(result)?.kind).toBe('out of date')
  })
})

describe('arguments', () => {
  // Two images in one folder must lead to a single `--add-dir /files/a`, and the reference file
  // `/files/b/x` adds `/files/b`. Codex takes the images one by one with `--image` instead.
  const images = ['/files/a/1.png', '/files/a/2.png']
  const full: Partial<AgentRunOptions> = { images, referenceFiles: ['/files/b/x'], systemAppend: 'Rule', effort: 'low' }
  const title: Partial<AgentRunOptions> = { profile: 'title', readOnly: true, codexApps: true, webSearch: false }

  // Each row pins the whole command line, its order included, with the arguments joined by spaces.
  // An empty argument therefore shows as two spaces, as after `--tools` in Claude's title row.
  // Resuming Codex swaps `--sandbox read-only` for `-c sandbox_mode="read-only"` and drops `-C`
  // and `--ephemeral`.
  it.each<[string, AgentProvider, Partial<AgentRunOptions>, string]>([
    [
      'claude, writing',
      'claude',
      { ...full, webSearch: true },
      '-p --output-format stream-json --verbose --model m --settings NO_KEYS --permission-mode auto --disallowedTools EnterWorktree,Monitor,STASHING --allowedTools WebSearch,WebFetch --append-system-prompt Rule --add-dir /files/a --add-dir /files/b',
    ],
    [
      'claude, reading the web',
      'claude',
      { readOnly: true, webSearch: true },
      '-p --output-format stream-json --verbose --model m --settings NO_KEYS --tools Read,Grep,Glob,WebSearch,WebFetch --permission-mode dontAsk --allowedTools Read,Grep,Glob,WebSearch,WebFetch',
    ],
    [
      'claude, title',
      'claude',
      title,
      '-p --output-format stream-json --verbose --model m --settings NO_KEYS --tools  --permission-mode dontAsk --disable-slash-commands --no-session-persistence',
    ],
    [
      'codex, writing',
      'codex',
      { ...full, skipProjectDocs: true, imageGeneration: true },
      'exec --sandbox workspace-write -C CWD -c approval_policy="never" -c sandbox_workspace_write.network_access=true -c project_doc_max_bytes=0 -c model_reasoning_effort="low" --enable image_generation --image /files/a/1.png --image /files/a/2.png --json --skip-git-repo-check -m m -',
    ],
    [
      'codex, reading the web',
      'codex',
      { readOnly: true, webSearch: true },
      'exec --sandbox read-only -C CWD -c approval_policy="never" -c web_search="live" --json --skip-git-repo-check -m m -',
    ],
    [
      'codex, title',
      'codex',
      title,
      'exec --sandbox read-only -C CWD -c approval_policy="never" --disable apps -c web_search="disabled" --ephemeral --json --skip-git-repo-check -m m -',
    ],
    [
      'codex, resumed title',
      'codex',
      { ...title, resumeSessionId: 's' },
      'exec resume s -c sandbox_mode="read-only" -c approval_policy="never" --disable apps -c web_search="disabled" --json --skip-git-repo-check -m m -',
    ],
    [
      'agy, title',
      'gemini',
      { profile: 'title', resumeSessionId: 's' },
      '--input-format stream-json --output-format stream-json --model m --dangerously-skip-permissions --disable-slash-commands --conversation s',
    ],
    [
      'agy, reading',
      'gemini',
      { ...full, readOnly: true, jsonSchema: { required: ['title'] } },
      '--input-format stream-json --output-format stream-json --model m --dangerously-skip-permissions --settings {"permissions":{"deny":["write_file(/)","edit_file(/)","command(rm)","command(rmdir)","command(mv)","command(cp)","command(touch)","command(mkdir)","command(chmod)","command(chown)","command(git add)","command(git commit)","command(git reset)","command(git checkout)","command(git switch)","command(git restore)","command(git clean)","command(git push)","command(git merge)","command(git rebase)","command(git cherry-pick)","command(git stash)","command(git tag)"]}} --json-schema {"required":["title"]} --add-dir /files/a --add-dir /files/b',
    ],
    [
      'cursor, writing',
      'cursor',
      { ...full, resumeSessionId: 's' },
      '-p --output-format stream-json --stream-partial-output --trust --workspace CWD --model m --force --resume s --add-dir /files/a --add-dir /files/b',
    ],
  ])('of %s', async (_, provider, options, expected) => {
    await run(provider, {}, options)
    const noKeys = '{"env":{"ANTHROPIC_API_KEY":"","ANTHROPIC_AUTH_TOKEN":""},"apiKeyHelper":""}'
    // Shortens what would make the rows unreadable or differ between runs, such as the temporary
    // path. The settings are replaced only on an exact match, so a change in them fails the row.
    // The stash pattern checks just the first and last rule, not those between.
    const args = agents
      .runs()[0]
      ?.args.join(' ')
      .replaceAll(cwd, 'CWD')
      .replace(noKeys, 'NO_KEYS')
      .replace(/Bash\(git stash\).*Bash\(git stash branch:\*\)/, 'STASHING')
    expect(args).toBe(expected)
  })

  it('let Codex write where Go and ccache must, and still where the user lets it', async () => {
    // An empty executable is enough for `go` to be found on the `PATH`, and an empty `go.mod` is
    // enough to mark the project.
    writeFileSync(join(folder, 'agents-bin/go'), '', { mode: 0o755 })
    writeFileSync(join(cwd, 'go.mod'), '')
    // Mixes both kinds of TOML string, an apostrophe inside double quotes, a comment and a
    // trailing comma, so a simple split at quotes or commas would not read the user's two folders
    // correctly.
    const config = "[sandbox_workspace_write]\nwritable_roots = [\n  \"/the/user's\", # mine\n  '/other',\n]\n"
    mkdirSync(join(folder, 'codex'))
    writeFileSync(join(folder, 'codex/config.toml'), config)
    vi.stubEnv('GOCACHE', join(folder, 'built'))
    vi.stubEnv('GOPATH', join(folder, 'go'))
    vi.stubEnv('CCACHE_DIR', folder)
    await run('codex')
    // The user's folders keep their place at the front, as the argument replaces the setting in
    // the file and would otherwise take them away. Then come Go's build cache, its module cache
    // under `GOPATH`, and the ccache folder.
    const places = ["/the/user's", '/other', join(folder, 'built'), join(folder, 'go/pkg/mod'), folder]
    expect(agents.runs()[0]?.args).toContain(`sandbox_workspace_write.writable_roots=${JSON.stringify(places)}`)
    // Leaves out the user's two folders, which do not exist. The test never made `built` or
    // `go/pkg/mod`, so the run has to create them.
    expect(places.slice(2).every(existsSync)).toBe(true)
  })

  it('tells tools without system instructions in the prompt', async () => {
    // The spaces around `Rule` must be trimmed. The pattern also fixes the order: the read-only
    // note, the rule, the schema, and the user's prompt only after the closing tag.
    await run('cursor', {}, { systemAppend: ' Rule ', readOnly: true, jsonSchema: { required: ['title'] } })
    expect(agents.runs()[0]?.prompt).toMatch(
      /^<instructions>\nRead-only run: [^\n]+\n\nRule\n\nRespond with JSON only [^\n]+:\n\{"required":\["title"\]\}\n<\/instructions>\n\nDo it$/,
    )
    expect(agents.runs()[0]?.args).toContain('ask')
  })

  it('puts effort, tool time and account into the environment', async () => {
    // The database and the folder for subscriptions have to be set up before `createAccount` can
    // be called.
    initDb(join(folder, 'data'))
    configureSubscriptions(join(folder, 'data/subscriptions'))
    const mcpServers = [{ name: 'kivo_tests', transport: 'stdio' as const, command: 'x', headers: {} }]
    const [claude, codex] = [createAccount('claude', 'Two'), createAccount('codex', 'Two')]
    await run('claude', {}, { effort: 'high', mcpServers, accountId: claude.id })
    await run('codex', {}, { mcpServers, accountId: codex.id })
    // Closed before `afterEach` deletes the folder in which the database file lies.
    getDb().close()
    const [first, second] = agents.runs()
    expect(first?.env).toMatchObject({
      CLAUDE_CODE_EFFORT_LEVEL: 'high',
      MCP_TOOL_TIMEOUT: '1920000',
      CLAUDE_CONFIG_DIR: claude.configDir,
    })
    expect(second?.env['CODEX_HOME']).toBe(codex.configDir)
    // Both runs get the same server, yet Codex must not be told of it in its arguments. Its
    // account shows in `CODEX_HOME`, which replaces the value stubbed for the test.
    expect(second?.args.join(' ')).not.toContain('kivo_tests')
  })

  // Linux takes at most 131,072 bytes in one argument, so 140,000 characters can not be passed
  // that way, and Node refuses an argument with a NUL character. In both cases the instructions
  // have to travel in the prompt, whole.
  it.each([
    ['are too long for an argument', 'x'.repeat(140_000)],
    ['hold a NUL character', 'a\0b'],
  ])('takes instructions that %s', async (_, systemAppend) => {
    const { result } = await run('claude', {}, { systemAppend })
    expect(result.isError).toBe(false)
    expect(agents.runs()[0]?.prompt).toContain(systemAppend)
  })
})

describe('private files', () => {
  const mcpServers = [
    { name: 'docs', transport: 'http' as const, url: 'https://docs.example', headers: { Authorization: 'secret' } },
  ]

  it('are readable by the user alone, hold no credentials and go with the run', async () => {
    const { result } = await run('claude', {}, { mcpServers })
    const [played] = agents.runs()
    const [[path, file] = []] = Object.entries(played?.files ?? {})
    expect(result.isError).toBe(false)
    expect(file).toMatchObject({ mode: '600', folderMode: '700' })
    expect(file?.text).not.toContain('secret')
    expect(played?.args.join(' ')).not.toContain('secret')
    // The header's value reaches the tool through the environment alone; the file and the
    // arguments were just checked to be without it.
    expect(played?.env['KIVO_MCP_DOCS_0_0']).toBe('secret')
    expect(dirname(played?.env['CLAUDE_ENV_FILE'] ?? '')).toBe(dirname(path ?? ''))
    expect(existsSync(path ?? '')).toBe(false)
  })

  it('go when the tool can not be started', () => {
    // Node refuses to start a program with a NUL character in an argument. The error has to come
    // out of `start` itself, and no run may be recorded.
    const model = 'a\0b'
    expect(() => start('claude', { mcpServers, model })).toThrow()
    expect(() => start('codex', { jsonSchema: {}, model })).toThrow()
    expect(agents.runs()).toEqual([])
  })
})

it('shows Codex no noise of its own', async () => {
  const renewal = '2026-12-25T06:10:36.968377Z ERROR codex_login::auth::manager: Failed to refresh token'
  // The first two lines are Codex's own: the note that it reads stdin, and a log line about its
  // login. Only `warning` may reach the user.
  const lines = ['Reading prompt from stdin...\n\n', renewal, 'warning']
  const { events } = await run('codex', { do: lines.map((stderr) => ({ stderr })) })
  expect(events.filter(({ type }) => type === 'stderr')).toEqual([{ type: 'stderr', text: 'warning' }])
})

// An empty script ends with 0 and no answer. 127 here comes from a script whose interpreter is
// missing, so it counts as `unavailable`, unlike the `not installed` of a missing file. 126 is the
// shell's code for a file that can not be executed, and with nothing on stderr the code itself is
// reported.
it.each([
  ['prints nothing', '', 'claude ended without an answer'],
  [
    'finds no interpreter',
    'echo "env: node: No such file" >&2; exit 127',
    'Failed to start claude: env: node: No such',
  ],
  ['may not be run', 'exit 126', 'Failed to start claude: it exited with 126'],
])('changes the agent when the tool %s', async (_, script, message) => {
  installTool('claude', script)
  const result = await start('claude').process.result
  expect(result).toMatchObject({ isError: true, errorMessage: expect.stringContaining(message) as string })
  expect(fallbackFailure(result)?.kind).toBe('unavailable')
})

it("says for which of the user's servers Claude Code waits", async () => {
  const server = { transport: 'stdio', command: 'true', headers: {} } as const
  // `kivo_project` is not one of the user's servers, so the status names only the other two. When
  // it is the sole server there is no status, and the session comes first.
  const mcpServers = ['kivo_project', 'docs', 'shop'].map((name) => ({ ...server, name }))
  const { events } = await run('claude', {}, { mcpServers })
  expect(events[0]).toEqual({ type: 'status', text: 'Waiting for MCP servers: docs, shop' })
  const { events: others } = await run('claude', {}, { mcpServers: mcpServers.slice(0, 1) })
  expect(others[0]).toMatchObject({ type: 'session' })
})

it('stops Claude Code where it may not write, and can still be stopped by the user', async () => {
  // The tool reports the mode `default`, while a writing run asks for `auto`. This line is how the
  // adapter learns that the tool will not be able to change files.
  const init = JSON.stringify({ type: 'system', subtype: 'init', session_id: 's', permissionMode: 'default' })
  // `exec` puts `sleep` in the place of the shell, so that stopping the process leaves no child
  // behind. Ten minutes of sleep mean that the result can only come from the adapter ending the
  // run.
  installTool('claude', `echo '${init}'; exec sleep 600`)
  const result = await start('claude').process.result
  // The adapter ended the run, not the user, so `cancelled` stays false and another agent may take
  // over.
  expect(result).toMatchObject({ isError: true, cancelled: false })
  expect(result.errorMessage).toMatch(/may not change files/)
  expect(fallbackFailure(result)).toMatchObject({ kind: 'unavailable', ofModel: true })

  // The same first line is no obstacle to a run that only reads. It goes on after its single event
  // until the user stops it.
  const { process, events } = start('claude', { readOnly: true })
  await vi.waitFor(() => expect(events).toHaveLength(1), PATIENCE)
  process.cancel()
  expect((await process.result).cancelled).toBe(true)
})

it('keeps little of what a tool prints beside its lines', async () => {
  // Prints one line of a million characters to stdout, then 3 MB of `y` lines to stderr, with the
  // real reason last.
  installTool(
    'claude',
    'head -c 1000000 /dev/zero | tr "\\0" x; echo; yes | head -c 3000000 >&2; echo Reason >&2; exit 1',
  )
  const { process, events } = start('claude')
  const { errorMessage = '' } = await process.result
  // A line that is not JSON becomes a `system` event cut to 4000 characters; 1,000,000 - 4000
  // leaves the 996,000 that it mentions.
  expect(events).toContainEqual({ type: 'system', text: `${'x'.repeat(4000)}\n… (996000 more chars)` })
  expect(JSON.stringify(events).length).toBeLessThan(200_000)
  // Of stderr the end is kept, not the beginning, because the reason comes last. At most 4000
  // characters of it remain.
  expect(errorMessage).toMatch(/y\nReason$/)
  expect(errorMessage.length).toBeLessThanOrEqual(4000)
})

it('does not change the agent for a missing folder, whatever words are in its name', async () => {
  // Node reports a missing working folder much like a missing program, and the exit code is 127
  // for both. They must be told apart, since another agent would fail in the same folder. `quota`
  // in the path must not pass for a usage limit either.
  const { result } = await run('claude', {}, { cwd: join(folder, 'quota of the model') })
  expect(result).toMatchObject({ exitCode: 127, errorMessage: 'The working folder does not exist.' })
  expect(fallbackFailure(result)).toBeNull()
})

// Exit code 0 is not enough for success: without an answer the run has failed. The session id from
// the first line is kept all the same.
it.each([
  ['claude', 'claude', '{"type":"system","subtype":"init","session_id":"s"}'],
  ['codex', 'codex', '{"type":"thread.started","thread_id":"s"}'],
] as const)('counts a %s that begins and then says nothing as failed', async (provider, tool, line) => {
  installTool(tool, `echo '${line}'`)
  const result = await start(provider).process.result
  expect(result).toMatchObject({ exitCode: 0, sessionId: 's', errorMessage: `${tool} ended without an answer` })
  expect(fallbackFailure(result)?.kind).toBe('unavailable')
})

it.each([
  ['starts Codex once more when another one has renewed the login', 'new', ['stderr', 'system', 'text', 'result']],
  ['starts Codex only once when nobody has renewed the login', 'old', ['stderr', 'result']],
])('%s', async (_, login, told) => {
  // Stands for the login that several Codex processes share. `old` is what the run finds there
  // when it starts.
  const file = join(folder, 'codex', 'auth.json')
  mkdirSync(dirname(file))
  writeFileSync(file, 'old')
  const message = 'Your refresh token was already used. Please log out and sign in again.'
  const lines = [
    { type: 'turn.failed', error: { message } },
    { type: 'item.completed', item: { type: 'agent_message', text: 'Done.' } },
  ].map((line) => `echo '${JSON.stringify(line)}'`)
  // While the file says `old`, the script writes `login` into it and fails as if the token were
  // used up. With `new` the file has changed, so a second start is worthwhile and reaches the line
  // with the answer. With `old` it is the same as before, and the failure has to stand. The JSON
  // lies in single quotes, so the message may not contain one.
  installTool(
    'codex',
    `if [ "$(cat '${file}')" = old ]; then printf ${login} > '${file}'; ${lines[0]}; exit 1; fi; ${lines[1]}`,
  )
  const { process, events } = start('codex')
  expect(await process.result).toMatchObject(login === 'new' ? { finalText: 'Done.' } : { errorMessage: message })
  expect(events.map(({ type }) => type)).toEqual(told)
})

it('leaves none of the empty folders by which a killed Codex would take the project for configured', async () => {
  // Covers three cases: `.agents` is there and empty before the run, `.aws` is left empty by the
  // tool, and `.codex` gets a file.
  const folders = ['.agents', '.aws', '.codex'].map((name) => join(cwd, name))
  mkdirSync(folders[0]!)
  // `ls -A` shows what the tool finds. `.agents` is missing from the two lines expected below, so
  // the empty folder must be gone before the tool starts.
  installTool('codex', `mkdir .aws .codex; touch .codex/mine; ls -A; exec sleep 600`)
  const { process, events } = start('codex')
  await vi.waitFor(() => expect(events).toHaveLength(2), PATIENCE)
  expect(events.map((event) => 'text' in event && event.text)).toEqual(['.aws', '.codex'])
  process.cancel()
  await process.result
  // After the stop the empty `.aws` is removed too, but `.codex` stays because it holds something.
  expect(folders.map((path) => existsSync(path))).toEqual([false, false, true])
})

it('counts a tool that only complains as failed', async () => {
  agents.play({ rules: [] })
  // Only `agy` and `cursor-agent` are tried. Both end with 0 after a mere complaint on stderr,
  // which has to become the error message.
  for (const [provider, tool] of TOOLS.slice(2)) {
    installTool(tool, 'echo "tool call auto-denied" >&2')
    expect(await start(provider).process.result).toMatchObject({
      exitCode: 0,
      isError: true,
      errorMessage: expect.stringContaining('tool call auto-denied') as string,
    })
  }
})

describe('a guarded run', () => {
  // Reads the call from stdin and prints a decision only to deny it. For a command without
  // `forbidden` it prints nothing, which lets the call go ahead.
  const hook = `
    const event = JSON.parse(require('fs').readFileSync(0, 'utf8'))
    const decision = { hookEventName: 'PreToolUse', permissionDecision: 'deny', permissionDecisionReason: 'No way' }
    if (event.tool_input.command.includes('forbidden')) console.log(JSON.stringify({ hookSpecificOutput: decision }))`

  function guard(more: Partial<PreparedGuard> = {}): PreparedGuard {
    // The apostrophe in the name would break a shell command that quotes the path without escaping
    // it.
    const script = join(folder, "hook's.cjs")
    writeFileSync(script, hook)
    return {
      contextFile: join(folder, 'context.json'),
      script,
      execPath: process.execPath,
      codexRules: 'the rules',
      codexHook: true,
      sandboxDenyWrite: [join(cwd, '.git')],
      sandboxAllowWrite: [tmpdir()],
      roots: [cwd],
      cleanup: () => undefined,
      ...more,
    }
  }

  it('of Claude Code asks the hook before each call, and fails closed without it', async () => {
    // The hook refuses the first command for its text, so `a` is never written, while `b` shows
    // that the run goes on after a denial.
    const rule: Rule = { do: [{ run: 'echo forbidden > a' }, { run: 'echo fine > b' }] }
    const prepared = guard()
    const options = { guard: prepared, profile: 'worker', images: ['/x/1.png'] } as const
    const { result, events } = await run('claude', rule, options)
    expect(result.isError).toBe(false)
    expect(events).toContainEqual({ type: 'tool_result', output: 'No way', isError: true })
    expect(['a', 'b'].map((name) => existsSync(join(cwd, name)))).toEqual([false, true])

    const [settings = ''] = Object.keys(agents.runs()[0]?.files ?? {})
    const { sandbox } = JSON.parse(agents.runs()[0]?.files[settings]?.text ?? '') as {
      readonly sandbox: { readonly filesystem: { readonly denyWrite: readonly string[] } }
    }
    // The folder with the settings is itself closed to writing, so the agent can not change the
    // rules it runs under.
    expect(sandbox.filesystem.denyWrite).toEqual(expect.arrayContaining([join(cwd, '.git'), dirname(settings)]))
    expect(existsSync(settings)).toBe(false)
    // An unguarded run would open `/x` for the image; a guarded one gets no further folder.
    expect(agents.runs()[0]?.args).not.toContain('--add-dir')

    // Without its script the hook can not decide, and then even the harmless command must not run.
    // `b` is deleted as well, or the file from the first run would hide a call that went through.
    rmSync(prepared.script)
    rmSync(join(cwd, 'b'))
    await run('claude', rule, options)
    expect(['a', 'b'].map((name) => existsSync(join(cwd, name)))).toEqual([false, false])
  })

  it.each<[string, Partial<AgentRunOptions>, string]>([
    [
      'writes',
      { profile: 'agent', webSearch: true },
      '--permission-mode auto --tools Bash,Edit,Write,MultiEdit,NotebookEdit,Read,Glob,Grep,TodoWrite,WebSearch,WebFetch --disable-slash-commands --strict-mcp-config --disallowedTools Agent,Task,PowerShell,Skill,SlashCommand,EnterWorktree,Monitor,CronCreate,RemoteTrigger,DENIED --allowedTools WebSearch,WebFetch,mcp__kivo_agent',
    ],
    [
      'reads',
      { profile: 'worker', readOnly: true },
      '--tools Read,Grep,Glob --permission-mode dontAsk --disable-slash-commands --strict-mcp-config --disallowedTools Bash,Edit,Write,MultiEdit,NotebookEdit,Agent,Task,PowerShell,Skill,SlashCommand,EnterWorktree,Monitor,CronCreate,RemoteTrigger,WebSearch,WebFetch,DENIED --allowedTools mcp__kivo_agent,mcp__mine',
    ],
  ])('of Claude Code that %s has fixed tools', async (_, options, expected) => {
    const mcpServers = ['kivo_agent', 'mine', 'other'].map((name) => ({
      name,
      transport: 'stdio' as const,
      command: 'x',
      headers: {},
    }))
    await run('claude', {}, { guard: guard(), mcpServers, agentAllowedMcp: ['mine'], ...options })
    const args = agents.runs()[0]?.args ?? []
    // The first six arguments, `-p` to `m`, are the same as in unguarded runs. Positions 6 to 10
    // are checked here, 11 holds the settings, and the rest from 12 on is compared below.
    expect(args.slice(6, 11)).toEqual([
      '--mcp-config',
      expect.stringMatching(/mcp\.json$/),
      '--setting-sources',
      '',
      '--settings',
    ])
    // On Linux, writers are told of files that the sandbox makes up.
    const told = args.indexOf('--append-system-prompt')
    // `indexOf` gives -1 when there is no added prompt. Passed to `slice`, that would cut off the
    // last argument, hence `undefined`.
    expect(
      args
        .slice(12, told === -1 ? undefined : told)
        .join(' ')
        .replace(CLAUDE_DENY_RULES.join(','), 'DENIED'),
    ).toBe(expected)
  })

  it('of Codex has a home of its own with our rules', async () => {
    const sandboxAllowWrite = [tmpdir(), join(cwd, 'apps')]
    const { result } = await run('codex', {}, { guard: guard({ sandboxAllowWrite }), profile: 'worker' })
    const [played] = agents.runs()
    const home = played?.env['CODEX_HOME'] ?? ''
    // The temporary folder is allowed by the guard but does not appear among the roots; only
    // `apps` does. On Linux it is given by a path inside the run's own Codex home.
    const place = process.platform === 'linux' ? join(home, 'place-0') : join(cwd, 'apps')
    expect(played?.args).toContain(`sandbox_workspace_write.writable_roots=${JSON.stringify([place])}`)
    expect(result.isError).toBe(false)
    expect(dirname(home)).toBe(join(folder, 'data', 'codex-overlays'))
    expect(played?.files[join(home, 'rules', 'kivo-agent.rules')]?.text).toBe('the rules')
    expect(played?.args.slice(0, 2)).toEqual(['exec', '--dangerously-bypass-hook-trust'])
    expect(existsSync(home)).toBe(false)
  })

  it('is refused with a guard that protects nothing', async () => {
    // Allowing writes to `/` would lift every limit, so the guard is rejected before a tool
    // starts. Blank Codex rules and the `image` profile are turned down in the same way, and the
    // last check finds no run at all.
    await expect(run('claude', {}, { guard: guard({ sandboxAllowWrite: ['/'] }), profile: 'agent' })).rejects.toThrow(
      'Invalid Claude agent guard sandboxAllowWrite',
    )
    await expect(run('codex', {}, { guard: guard({ codexRules: ' ' }), profile: 'agent' })).rejects.toThrow(
      'Codex guard rules are required',
    )
    await expect(run('codex', {}, { guard: guard(), profile: 'image' })).rejects.toThrow('Agent guard unavailable')
    expect(agents.runs()).toEqual([])
  })

  it('can be stopped before its agent has started', async () => {
    const { process } = start('claude', { guard: guard(), profile: 'worker' })
    // Comes in the same tick as the start, so the run has to settle as cancelled without ever
    // launching the tool.
    process.cancel()
    expect(await process.result).toMatchObject({ cancelled: true, isError: true })
    expect(agents.runs()).toEqual([])
  })

  it('keeps only servers that are safe there', () => {
    const names = ['kivo_project', 'kivo_agent', 'kivo_browser', 'kivo_tests', 'mine', 'other']
    const servers = names.map((name) => ({ name, transport: 'stdio' as const, command: 'x', headers: {} }))
    const kept = (more: Partial<AgentRunOptions>): string => {
      // `KIVO_TESTS` tries to let in one of the program's own servers through the user's list, in
      // other letters. For the `agent` profile it must have no effect.
      const options = { cwd, model: 'm', prompt: '', mcpServers: servers, agentAllowedMcp: ['mine', 'KIVO_TESTS'] }
      return permittedMcpServers({ ...options, ...more }, true)
        .map(({ name }) => name)
        .join(' ')
    }
    // `other` is on no list and is dropped each time. The browser and test servers are kept only
    // for a worker that may write, and go again once it is read-only.
    expect(kept({ profile: 'agent' })).toBe('kivo_project kivo_agent mine')
    expect(kept({ profile: 'worker' })).toBe('kivo_project kivo_agent kivo_browser kivo_tests mine')
    expect(kept({ profile: 'worker', readOnly: true })).toBe('kivo_project kivo_agent mine')
  })
})

it('refuses a guard where there is none, and hosted models without a key', async () => {
  // An empty object will do, because these two providers refuse a guard whatever is in it.
  const guard = {} as NonNullable<AgentRunOptions['guard']>
  for (const provider of ['gemini', 'cursor'] as const) {
    expect(() => start(provider, { guard })).toThrow('Agent guard unavailable for this provider/CLI version')
  }
  for (const provider of ['claude', 'codex'] as const) {
    expect(() => start(provider, { profile: 'agent' })).toThrow('Agent guard is required for writing agent runs')
  }
  // A missing key is reported as a failed result, while the refusals above are thrown.
  expect(await start('openrouter').process.result).toMatchObject({
    isError: true,
    errorMessage: expect.stringContaining('OpenRouter key missing') as string,
  })
})
