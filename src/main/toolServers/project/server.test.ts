/*
 * Runs the built server as a separate process and talks to it over its standard input and output,
 * one JSON message to a line. One project is set up for the whole suite: a workspace with a
 * visible and a hidden repository and two worktrees, whose files differ so that an answer shows
 * which copy was read. The tests start servers of their own with variations of that context, but
 * they share the folders, so what one writes stays there for those after it. The review tests make
 * separate repositories, as they need commits to compare.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { isAlive } from '../../../../tests/support/processes.ts'
import { buildProgram } from '../../../../tests/support/program.ts'
import { makeEmptyRepo, makeFolder, makeRepo, makeWorktree, type TestRepo } from '../../../../tests/support/repos.ts'
import { PROJECT_TOOLS_CONTEXT_ENV } from '../../../shared/projectTools.ts'
import { claudeMcpConfig, codexMcpConfig } from '../../mcp/agentConfig.ts'
import { builtinProjectTools } from '../../mcp/builtIn.ts'
import { captureReviewContext } from '../../review/reviewContext.ts'
import { type ProjectToolsContext, writeProjectToolsContext } from './context.ts'

interface Answer {
  readonly content: readonly { readonly text: string }[]
  readonly isError?: boolean
  readonly structuredContent?: {
    readonly content: string
    readonly complete: boolean
    readonly omissions: readonly string[]
    readonly next: { readonly cursor: string; readonly line?: number } | null
    readonly extra?: object
  }
}

/** A client that knows the protocol and nothing else of ours. */
interface Client {
  readonly ask: (method: string, params?: object) => Promise<unknown>
  readonly call: (name: string, args?: object) => Promise<Answer>
  /** Sends lines as they are and gives everything that comes back until the server ends. */
  readonly finish: (
    ...lines: readonly string[]
  ) => Promise<{ readonly code: number; readonly output: readonly string[] }>
}

interface Launch {
  readonly command: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
}

const servers: ChildProcess[] = []

function connect({ command, args, env }: Launch): Client {
  // The server starts in "/", so it cannot find the project by its own working directory and has
  // to use the context. Its error output is dropped.
  const server = spawn(command, args, { cwd: '/', env: { ...process.env, ...env }, stdio: ['pipe', 'pipe', 'ignore'] })
  servers.push(server)
  const output: string[] = []
  const waiting = new Map<unknown, (result: unknown) => void>()
  createInterface(server.stdout).on('line', (line) => {
    output.push(line)
    const { id, result } = JSON.parse(line) as { id?: unknown; result?: unknown }
    // Answers to lines sent through finish have nobody waiting for them and are only kept in the
    // output.
    waiting.get(id)?.(result)
  })
  let lastId = 0
  const ask = (method: string, params?: object): Promise<unknown> =>
    new Promise((resolve) => {
      // The number is raised while the entry is made, so the message written below carries the id
      // that the answer is matched by.
      waiting.set((lastId += 1), resolve)
      server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: lastId, method, params })}\n`)
    })
  return {
    ask,
    call: (name, given) => ask('tools/call', { name, arguments: given }) as Promise<Answer>,
    async finish(...lines) {
      // Answers to earlier requests stay out of what finish returns.
      const seen = output.length
      // The lines are joined without a line break after the last, so the server must also answer a
      // line that is ended only by the end of its input.
      server.stdin.end(lines.join('\n'))
      // Waits for "close" and not "exit", since a process can exit while its output still has
      // lines to be read.
      const [code] = (await once(server, 'close')) as [number]
      return { code, output: output.slice(seen) }
    },
  }
}

let script: string
let folder: string
let api: TestRepo
let worktree: TestRepo
let context: ProjectToolsContext

/** Starts the server as Claude Code is told to. */
function start(given: ProjectToolsContext): Client {
  const { file } = writeProjectToolsContext(given)
  const config = claudeMcpConfig([builtinProjectTools({ file, script })])
  // The file refers to variables as ${NAME}, with their values given beside it in the environment.
  // They are put in here because no agent tool is there to do so.
  const text = readFileSync(config.file ?? '', 'utf8').replace(
    /\$\{(\w+)\}/g,
    (_, name: string) => config.env[name] ?? '',
  )
  return connect((JSON.parse(text) as { mcpServers: { kivo_project: Launch } }).mcpServers.kivo_project)
}

beforeAll(() => {
  // Code that asks for the temporary folder after this, here or in a server that inherits the
  // environment, is given this one.
  process.env['TMPDIR'] = makeFolder()
  script = buildProgram('src/main/toolServers/project/serverMain.ts')

  // The name "..notes" begins like a step upwards but is an ordinary file, and the line break at
  // the end of notes.txt must not count as a fourth line.
  folder = makeFolder({ 'AGENTS.md': 'Project rules', 'notes.txt': 'a\nb\nc\n', '..notes': 'odd name' })
  api = makeEmptyRepo(join(folder, 'api'))
  api.commit('First', { 'src/main.c': 'old', 'README.md': 'Read me', 'package.json': '{"name":"api","main":"x"}' })
  worktree = makeWorktree(api, 'kivo/mine')
  // Left uncommitted, so "new" can only come from the worktree and "old" from the main checkout.
  worktree.write({ 'src/main.c': 'new', 'AGENTS.md': 'Repository rules' })
  makeWorktree(api, 'kivo/theirs')
  // These exist only in the main checkout: ".Git" and "Docs" test that case is ignored, and late.c
  // is found only by falling back from the worktree.
  api.write({ '.Git/note': '', 'src/late.c': 'late', 'Docs/picture.svg': '<svg/>' })
  makeEmptyRepo(join(folder, 'hidden')).write({ 'src/key.txt': 'key' })
  // A link inside the project whose target lies outside it, so that the path must be judged by
  // where it leads.
  symlinkSync(makeFolder({ 'far.txt': 'far' }), join(folder, 'out'))
  writeFileSync(join(folder, 'image'), 'GIF\0')

  const repo = { path: 'api', branch: 'main', origin: null, manifests: ['package.json'], description: 'Core\nparts' }
  // Five runs are kept although seven were completed, so task_details has to tell the two numbers
  // apart.
  context = {
    role: 'worker',
    projectName: 'Demo',
    projectPath: folder,
    isGitRepo: false,
    kind: 'multi',
    repos: [{ ...repo, hidden: false }],
    hiddenRepos: ['hidden'],
    currentRepo: 'api',
    cwd: worktree.path,
    task: {
      id: 't1',
      title: 'Task',
      description: 'Do it',
      attachments: [],
      history: Array.from({ length: 5 }, (_, n) => ({ role: 'worker', summary: `Run ${n}` })),
      totalHistoryCount: 7,
    },
  }
})

afterAll(() => {
  // Most tests leave their servers running, and without this they would outlive the suite.
  for (const server of servers) server.kill()
})

it('is started by each agent tool from the configuration that it is given', async () => {
  const { file } = writeProjectToolsContext(context)
  const { args, env } = codexMcpConfig([builtinProjectTools({ file, script })])
  const [, override = ''] = args
  // From the first brace on, the override is the table. The replacement matches quoted strings
  // first and leaves them whole, so an equals sign inside one is not touched; a bare key gets
  // quotes, and command="x" becomes "command":"x".
  const table = override.slice(override.indexOf('{'))
  // An inline table of TOML, read as JSON.
  const json = table.replace(/("(?:[^"\\]|\\.)*")|(\w+)=|=/g, (_, text?: string, key?: string) =>
    text ? text : key ? `"${key}":` : ':',
  )
  // Both ways of starting must lead to the same answers, so each client goes through the same
  // checks.
  for (const client of [start(context), connect({ ...(JSON.parse(json) as Launch), env })]) {
    expect(await client.ask('initialize', { protocolVersion: 'old' })).toMatchObject({
      protocolVersion: 'old',
      serverInfo: { name: 'kivo_project', version: '1.0.0' },
    })
    const { tools } = (await client.ask('tools/list')) as { tools: { name: string }[] }
    // A worker is not offered review_changes.
    expect(tools.map(({ name }) => name)).toEqual([
      'project_overview',
      'project_instructions',
      'repository_info',
      'list_docs',
      'read_file',
      'task_details',
    ])
    expect((await client.call('project_overview')).content[0]?.text).toContain(
      'Repositories:\n- api (current) — branch main, no origin, manifests: package.json\n  Description (written by the user): Core\n  parts\n',
    )
    // Ending the input with no further line must stop the server cleanly and without a word.
    expect(await client.finish()).toEqual({ code: 0, output: [] })
  }
})

it('answers every line in order, whatever it holds, and ends with its input', async () => {
  // No context is handed over, so the protocol must work without one, and only the tools that need
  // it refuse.
  const { code, output } = await connect({ command: process.execPath, args: [script], env: {} }).finish(
    '{"id":null,"method":"initialize"}',
    ' ',
    'nonsense\r',
    '[{"id":"a","method":"ping"},{"method":"tools/call"},5,[]]',
    '[]',
    '{"id":1}',
    '{"id":2,"method":"tools/call","params":{"name":5}}',
    '{"id":3,"method":"resources/list"}',
    '{"id":4,"method":"tools/call","params":{"name":"read_file"}}',
    '{"id":5,"method":"tools/call","params":{"name":"review_changes"}}',
    '{"id":"\u2028","method":"ping"}',
  )
  expect(code).toBe(0)
  const answers = output.map((line) => JSON.parse(line) as unknown)
  const error = (id: unknown, number: number, message: string): object => ({
    jsonrpc: '2.0',
    id,
    error: { code: number, message },
  })
  // A tool that cannot answer still gives a result, marked with isError; the error form above is
  // for faults in the message itself.
  const refusal = (id: number, text: string): object => ({
    jsonrpc: '2.0',
    id,
    result: { content: [{ type: 'text', text }], isError: true },
  })
  // Eleven lines give nine answers, as the blank line and "[]" get none. In the batch, the call
  // without an id is a notification and is not answered either. The last id is U+2028, which JSON
  // allows inside a string but which some readers take for a line end, so it must come back
  // without breaking its line.
  expect(answers).toEqual([
    expect.objectContaining({ id: null, result: expect.objectContaining({ protocolVersion: '2025-06-18' }) as object }),
    error(null, -32700, 'Parse error'),
    [
      { jsonrpc: '2.0', id: 'a', result: {} },
      error(null, -32600, 'Invalid Request'),
      error(null, -32600, 'Invalid Request'),
    ],
    error(1, -32600, 'Invalid Request'),
    error(2, -32602, 'Invalid params: "name" is required'),
    error(3, -32601, 'Method not found: resources/list'),
    refusal(4, 'Project context is unavailable for this run. Use your file tools to read the project instead.'),
    refusal(5, 'review_changes failed: review_changes requires an authorized reviewer context'),
    { jsonrpc: '2.0', id: '\u2028', result: {} },
  ])
})

it('serves the own worktree and the project, and refuses what is kept apart', async () => {
  const client = start(context)
  const read = async (path: string): Promise<string> => {
    const { content, structuredContent } = await client.call('read_file', { path })
    const text = content[0]?.text ?? ''
    // Cuts the header before its line range, so a case can be written as the shown name and the
    // content. A refusal has no structured content and is given whole.
    return structuredContent ? `${text.split(' (')[0]} = ${structuredContent.content}` : text
  }
  // The first three spellings reach the worktree's copy, while an absolute path into the main
  // checkout reaches the old one under the same shown name. In the refusals, the path is repeated
  // as the agent wrote it.
  const cases: readonly (readonly [string, string])[] = [
    ['api/src/main.c', 'File: api/src/main.c = new'],
    ['@api\\src\\main.c', 'File: api/src/main.c = new'],
    ['./src/main.c', 'File: api/src/main.c = new'],
    ['api/src/late.c', 'File: api/src/late.c = late'],
    [join(api.path, 'src/main.c'), 'File: api/src/main.c = old'],
    ['..notes', 'File: ..notes = odd name'],
    ['api', '"api" is not a file.'],
    [' ', 'Path is empty.'],
    ['gone', '"gone" was not found in the project folder or your working directory.'],
    ['image', '"image" is a binary file; only text files can be read.'],
    ['out/far.txt', 'Refused: "out/far.txt" is outside the project folder.'],
    ['/etc/hosts', 'Refused: "/etc/hosts" is outside the project folder.'],
    ['api/.git', 'Refused: "api/.git" is inside .git metadata.'],
    ['api/.Git/note', 'Refused: "api/.Git/note" is inside .git metadata.'],
    [join(api.path, '.git/config'), `Refused: "${api.path}/.git/config" is inside .git metadata.`],
    ['hidden/src/key.txt', 'Refused: "hidden/src/key.txt" is inside a hidden repository.'],
    [
      `${api.path}/.kivo/worktrees/theirs/src/main.c`,
      `Refused: "${api.path}/.kivo/worktrees/theirs/src/main.c" is inside kIVO task data.`,
    ],
  ]
  for (const [path, answer] of cases) expect(await read(path)).toBe(answer)

  // Other tasks' worktrees lie below the working directory of a run in the main checkout.
  const inMain = start({ ...context, cwd: api.path })
  // With the main checkout as working directory, ".kivo" is among the pieces below the root that
  // are looked at; in a worktree's own files it lies above them.
  expect((await inMain.call('read_file', { path: '.kivo/worktrees/theirs/src/main.c' })).content[0]?.text).toContain(
    'is inside kIVO task data',
  )
})

it('hands out a large file by cursors that end with the file', async () => {
  // Each repeat is 11 UTF-16 units, as the emoji takes two, so a line with its break has 100 and
  // the ten thousand lines have a million.
  const line = 'Zeile ü 🙂 '.repeat(9)
  // The last line has no break and is 100,000 units long, more than a page may hold, so it has to
  // be split inside.
  const text = `${`${line}\n`.repeat(10_000)}${'🙂'.repeat(50_000)}`
  worktree.write({ 'large.log': text })
  const client = start(context)
  let page = await client.call('read_file', { path: 'large.log', limit: 5000 })
  let joined = ''
  let withinLine = 0
  // A failed call has no structured content and ends the loop too; the comparison below then
  // fails.
  while (page.structuredContent) {
    const { content, next, extra } = page.structuredContent
    // At 100 units a line, this bound is reached long before the 5000 lines asked for.
    expect(page.content[0]?.text.length).toBeLessThanOrEqual(40_000)
    joined += content
    if (extra && 'withinLine' in extra) withinLine += 1
    if (!next) break
    page = await client.call('read_file', { path: 'large.log', limit: 5000, cursor: next.cursor })
  }
  // Compared as a boolean, so that a failure does not print a million characters.
  expect(joined === text).toBe(true)
  // Pages of at most 40,000 units need three or more for the last line, so two or more of them end
  // within it.
  expect(withinLine).toBeGreaterThan(1)

  const { structuredContent } = await client.call('read_file', { path: 'large.log', offset: 3, limit: 2 })
  expect(structuredContent).toMatchObject({
    next: { line: 5 },
    extra: { startLine: 3, endLine: 4, totalLines: 10_001 },
  })
  // One more character makes it another text, and a cursor into the old one must be refused and
  // not continued at a shifted place.
  worktree.write({ 'large.log': `${text}!` })
  const stale = await client.call('read_file', { path: 'large.log', cursor: structuredContent?.next?.cursor })
  expect(stale.content[0]?.text).toBe('read_file failed: Stale or cross-resource continuation cursor')
})

it('tells of lines, instructions, documents, repositories and the task', async () => {
  const client = start(context)
  // The two lists of api differ on purpose: from the project folder the walk sees the main
  // checkout, with Docs but without AGENTS.md, while the path "api" leads to the worktree, where
  // it is the other way round. In the history case the title comes first although "history" was
  // named first.
  const cases: readonly (readonly [string, object, string])[] = [
    ['read_file', { path: 'notes.txt', offset: 3 }, 'File: notes.txt (lines 3-3 of 3)\n\nc\n\n\n<paging>'],
    ['read_file', { path: 'notes.txt', offset: 4 }, '"File: notes.txt" has only 3 lines; offset 4 is past the end.'],
    ['read_file', { path: 'notes.txt', limit: '2' }, 'limit must be an integer between 1 and 5000.'],
    [
      'project_instructions',
      {},
      '<project_file path="api/AGENTS.md">\nRepository rules\n</project_file>\n\nWorkspace rule:',
    ],
    ['project_instructions', { scope: 'workspace' }, '<project_file path="AGENTS.md">\nProject rules\n</project_file>'],
    ['list_docs', {}, '\n- AGENTS.md\n- notes.txt\n- api/README.md\n- api/Docs/picture.svg\n'],
    ['list_docs', { path: 'api' }, 'list_docs:api/\n\n- api/AGENTS.md\n- api/README.md\n'],
    ['list_docs', { path: 'hidden/' }, 'Repository "hidden" is hidden in the project settings: it is not readable.'],
    [
      'repository_info',
      { repo: './api/' },
      'package.json:\n{\n  "name": "api"\n}\n\nREADME.md: omitted by default. Pass',
    ],
    ['repository_info', { repo: 'api', includeReadme: true }, 'README: api/README.md (lines 1-1 of 1)\n\nRead me\n'],
    ['repository_info', { repo: 'web' }, 'Unknown repository "web". Visible repositories: api.'],
    [
      'task_details',
      {},
      'Task t1: Task\nAvailable sections: summary, description (5 chars), attachments (0), parent (none),',
    ],
    [
      'task_details',
      { sections: ['history', 'summary'] },
      'Title: Task\n\nRetained history (2..5 of 5, chronological): Retained window holds the latest 5 of 7 completed runs',
    ],
    ['task_details', { sections: ['history'], historyOffset: 5 }, '(no entries in selected range)'],
    ['task_details', { sections: ['plans'] }, 'task_details failed: Invalid sections: allowed values are summary,'],
    ['shell', {}, 'Unknown tool "shell". Available tools: project_overview,'],
  ]
  for (const [tool, args, answer] of cases) {
    // Only a part is compared, as the full text has headers and paging lines around it.
    expect((await client.call(tool, args)).content[0]?.text).toContain(answer)
  }

  // A chat works in the project folder itself, and the server may have been started there.
  const { task: _, role: __, ...project } = context
  // With no current repository, only the project folder's instructions are served, and the note
  // about it comes last.
  const chat = start({ ...project, cwd: folder, currentRepo: null })
  const instructions = (await chat.call('project_instructions')).structuredContent?.content
  // The s flag lets the dots cross line breaks, while the closing part allows none, so the note
  // must be the last line.
  expect(instructions).toMatch(/^Workspace rule: .*Project rules.*This run has no current repository;[^\n]*$/s)
})

it('lists no more documents than an agent can use', async () => {
  mkdirSync(join(folder, 'many'))
  // One file more than list_docs gives out, which is the least that makes the list incomplete.
  for (let count = 0; count < 301; count += 1) writeFileSync(join(folder, `many/${count}.md`), '')
  const { structuredContent } = await start(context).call('list_docs', { path: 'many' })
  // The 300 entries and the line that says there are more.
  expect(structuredContent?.content.split('\n')).toHaveLength(301)
  expect(structuredContent?.omissions).toEqual(['more than 300 entries; pass a narrower path'])
})

it("gives a reviewer every changed file with git's own patch", async () => {
  // Each file stands for one kind of change: a rename, a mode, binary content and text. The empty
  // file added below is the fifth.
  const repo = makeRepo({
    'old.txt': 'same\n'.repeat(9),
    'run.sh': 'echo\n',
    'picture.png': 'a\0',
    'text.txt': 'one\n',
  })
  const branch = makeWorktree(repo)
  branch.git('mv', 'old.txt', 'new name.txt')
  chmodSync(join(branch.path, 'run.sh'), 0o755)
  branch.commit('Change', { 'picture.png': 'b\0', 'text.txt': 'two\n', 'empty.txt': '' })
  // No earlier commit is given for a fix, so hasFixRange is false below and asking for "fix" is
  // refused.
  const review = await captureReviewContext(repo.path, branch.path, undefined, ['Fix it'])
  const reviewer: ProjectToolsContext = {
    ...context,
    role: 'reviewer',
    projectPath: repo.path,
    cwd: branch.path,
    currentRepo: '.',
    review,
  }
  const client = start(reviewer)
  const { tools } = (await client.ask('tools/list')) as { tools: { name: string }[] }
  expect(tools.at(-1)?.name).toBe('review_changes')

  const manifest = await client.call('review_changes', { kind: 'manifest' })
  const { files, ...rest } = JSON.parse(manifest.structuredContent?.content ?? '') as {
    files: { id: string; oldPath: string; path: string; changeKind: string }[]
  }
  expect(rest).toMatchObject({ totalFiles: 5, hasFixRange: false, outstandingFindings: ['Fix it'] })
  expect(files.map(({ path, changeKind }) => `${changeKind} ${path}`)).toEqual([
    'added empty.txt',
    'renamed new name.txt',
    'modified picture.png',
    'modified run.sh',
    'modified text.txt',
  ])
  const { baseCommit, headCommit } = review.cumulative
  for (const { id, oldPath, path } of files) {
    const { structuredContent } = await client.call('review_changes', { kind: 'patch', fileId: id })
    // Both paths are passed because git, given the new one alone, would show the rename as an
    // added file.
    const patch = branch.git('diff', '--find-renames', baseCommit, headCommit, '--', oldPath, path)
    // Makes sure that there is a patch to compare, since an empty one would prove little.
    expect(patch).toContain('diff --git')
    expect(structuredContent?.content).toMatch(/^File metadata:\n\{/)
    expect(structuredContent?.content.endsWith(`\n}\n\n${patch}\n`)).toBe(true)
  }

  const refused: readonly (readonly [object, string])[] = [
    [{ kind: 'patch', path: 'x' }, 'Unsupported review_changes argument: path'],
    [{ kind: 'manifest', fileId: 'f0' }, 'fileId is only valid for kind="patch"'],
    [
      { kind: 'patch', range: 'fix', fileId: 'f0' },
      'No compatible captured fix range is available; use range="cumulative"',
    ],
    [{ kind: 'patch', fileId: 'f9' }, 'Unknown captured fileId "f9" for range "cumulative"'],
  ]
  for (const [args, message] of refused) {
    // The tool throws these messages, and the server puts its name before them.
    expect((await client.call('review_changes', args)).content[0]?.text).toBe(`review_changes failed: ${message}`)
  }
  // The review was captured for the worktree, so in another working directory the tool is not even
  // offered.
  const { tools: others } = (await start({ ...reviewer, cwd: repo.path }).ask('tools/list')) as { tools: object[] }
  expect(others).toHaveLength(6)
})

it('leaves no git behind when the agent is killed with its group', async () => {
  const repo = makeRepo()
  const branch = makeWorktree(repo)
  branch.commit('Task', { a: '1' })
  const review = await captureReviewContext(repo.path, branch.path, undefined, [])
  const { file } = writeProjectToolsContext({ ...context, role: 'reviewer', cwd: branch.path, review })
  // Writes its process id beside itself and then becomes "sleep" through exec, which keeps that
  // id. It would run for ten minutes, so it cannot end by itself while the test waits.
  const tools = makeFolder({ git: '#!/bin/sh\necho $$ > "$0.pid"\nexec sleep 600\n' })
  chmodSync(join(tools, 'git'), 0o755)
  const env = { ...process.env, [PROJECT_TOOLS_CONTEXT_ENV]: file, PATH: `${tools}:${process.env['PATH']}` }
  // Being detached makes the server the leader of a new process group, which the negative id below
  // addresses as a whole. It is not in the list of servers, so this test has to end it.
  const server = spawn(process.execPath, [script], { env, detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
  const params = { name: 'review_changes', arguments: { kind: 'patch', fileId: review.files[0]?.id } }
  server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })}\n`)
  // Gives 0 while the file is missing or still empty, and the wait goes on until there is a real
  // id.
  const git = (): number => Number(existsSync(`${tools}/git.pid`) && readFileSync(`${tools}/git.pid`, 'utf8'))
  await vi.waitUntil(git, PATIENCE)
  // SIGKILL cannot be caught, so the server has no chance to stop git itself. Git dies only if it
  // was started in the same group.
  process.kill(-server.pid!, 'SIGKILL')
  await vi.waitUntil(() => !isAlive(git()), PATIENCE)
})
