import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, existsSync, readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { ApprovalStatus, ChatApproval, ChatMessage } from '../../src/shared/types.ts'
import { standInAgents, type Step } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../support/repos.ts'

const TOKEN = 'token-4711'
const home = makeFolder()
const agents = standInAgents(home)
const deployed = join(makeFolder(), 'deployed')

const remote = makeEmptyRepo()
remote.git('config', 'http.receivepack', 'true')
remote.git('config', 'receive.denyCurrentBranch', 'ignore')
const server = createServer(serveGit).listen(0, '127.0.0.1')
await once(server, 'listening')
afterAll(() => server.close())

const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
repo.git('remote', 'add', 'origin', `http://me:${TOKEN}@127.0.0.1:${(server.address() as AddressInfo).port}/.git`)

/** Git's own server, for those who know the token. */
function serveGit(request: IncomingMessage, response: ServerResponse): void {
  const [PATH_INFO, QUERY_STRING = ''] = request.url!.split('?')
  if (request.headers.authorization !== `Basic ${Buffer.from(`me:${TOKEN}`).toString('base64')}`) {
    response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
    return
  }
  const backend = spawn('git', ['http-backend'], {
    env: {
      ...process.env,
      PATH_INFO,
      QUERY_STRING,
      GIT_PROJECT_ROOT: remote.path,
      GIT_HTTP_EXPORT_ALL: '1',
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: request.headers['content-type'],
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'],
      REMOTE_USER: 'me',
    },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  request.pipe(backend.stdin)
  const pieces: Buffer[] = []
  backend.stdout.on('data', (piece: Buffer) => pieces.push(piece))
  backend.once('close', () => {
    const output = Buffer.concat(pieces)
    const end = output.indexOf('\r\n\r\n')
    const fields = output.subarray(0, end).toString().split('\r\n')
    const headers = Object.fromEntries(fields.map((line) => line.split(': ') as [string, string]))
    response.writeHead(Number.parseInt(headers['Status'] ?? '200'), headers).end(output.subarray(end + 4))
  })
}

const start = (): Promise<App> => startApp({ home, path: agents.path, env: agents.env })

/** Has the chat's agent do something, and gives its reply once it is as wanted. */
async function tell(app: App, steps: readonly Step[], status = 'completed'): Promise<ChatMessage> {
  agents.play({ rules: [{ do: steps }] })
  const { activeMessageId } = await app.kivo(async (kivo) => {
    const [project] = await kivo.projects.list()
    return kivo.chat.send(project!.id, 'Go on', [])
  })
  const find = async (): Promise<ChatMessage | undefined> => {
    const { messages } = await app.kivo(async (kivo) => kivo.chat.history((await kivo.projects.list())[0]!.id))
    return messages.find((message) => message.id === activeMessageId && message.status === status)
  }
  return (await vi.waitUntil(find, PATIENCE))!
}

const latest = async (app: App): Promise<ChatMessage> =>
  (await app.kivo(async (kivo) => kivo.chat.history((await kivo.projects.list())[0]!.id))).messages.at(-1)!

const ask = (action: object, continueAfter = false): Step => ({
  mcp: {
    server: 'kivo_agent',
    tool: 'request_approval',
    arguments: { title: 'May I?', reason: 'You asked for it.', action, continueAfter },
  },
})

const approvals = (app: App): Promise<readonly ChatApproval[]> =>
  app.kivo(async (kivo) => kivo.chat.approvals((await kivo.projects.list())[0]!.id))

const approve = (app: App, { id }: ChatApproval): Promise<ChatApproval> =>
  app.kivo((kivo, approval) => kivo.chat.approve(approval), id)

async function newest(app: App, ...wanted: readonly ApprovalStatus[]): Promise<ChatApproval> {
  const find = async (): Promise<ChatApproval | undefined> => {
    const approval = (await approvals(app)).at(-1)
    return approval && wanted.includes(approval.status) ? approval : undefined
  }
  return (await vi.waitUntil(find, PATIENCE))!
}

test('what an agent asks for happens once, as the user has read it', async () => {
  let app = await start()
  app.answerDialog(repo.path)
  const { settings, id: projectId } = (await app.kivo((kivo) => kivo.projects.create()))!
  await app.kivo((kivo, input) => kivo.projects.update(input.projectId, { settings: input.settings }), {
    projectId,
    settings: {
      ...settings,
      chatMode: 'agent',
      // Claude Code's guard leaves links to the user.
      chatAgent: { provider: 'codex', model: 'gpt-6.1-sol' },
      deployCommands: { '.': `echo run >> ${deployed}; sleep 600` },
    } as const,
  })

  const renew = { write: { path: 'a.txt', text: 'new\n' } }
  await tell(app, [renew, ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })])
  const commit = await newest(app, 'pending')
  repo.write({ 'b.txt': 'my own\n' })
  const writing = tell(app, [{ hang: true }], 'cancelled')
  await vi.waitUntil(() => agents.journal().some(({ event }) => event === 'hang'), PATIENCE)
  const answers = await Promise.all([approve(app, commit), approve(app, commit)])
  expect(answers.map(({ status }) => status)).toEqual(['approved', 'approved'])
  expect(repo.git('log', '--format=%s')).toBe('Initial commit')
  await app.kivo((kivo, id) => kivo.chat.cancel(id), projectId)
  await writing
  await newest(app, 'succeeded')
  expect(repo.git('log', '--format=%s', '--name-only', '-2')).toBe('Renew\n\na.txt\nInitial commit\n\na.txt\nb.txt')

  await tell(app, [ask({ kind: 'repo_push', repo: '.' })])
  const push = await newest(app, 'pending')
  expect(push.preview).toContain('Remote URL: http://127.0.0.1:')
  await approve(app, push)
  expect(await newest(app, 'succeeded', 'failed', 'stale')).toMatchObject({ status: 'succeeded' })
  expect(remote.git('log', '--format=%s', 'main')).toBe('Renew\nInitial commit')

  repo.commit('Mine')
  await tell(app, [ask({ kind: 'repo_push', repo: '.' })])
  const late = await newest(app, 'pending')
  const other = openRepo(makeFolder())
  other.git('clone', '--quiet', remote.path, '.')
  other.commit('Theirs')
  other.git('push', '--quiet')
  await approve(app, late)
  expect(await newest(app, 'stale')).toMatchObject({ result: expect.stringMatching(/^Fetch origin before/) as string })

  await tell(app, [ask({ kind: 'repo_deploy', repo: '.' }, true)])
  await approve(app, await newest(app, 'pending'))
  await vi.waitUntil(() => existsSync(deployed), PATIENCE)
  const died = once(app.process, 'exit')
  app.process.kill('SIGKILL')
  await died
  for (const file of ['kivo.db', 'kivo.db-wal']) {
    expect(readFileSync(join(home, 'data', file)).includes(TOKEN), file).toBe(false)
  }
  // Going on from the result, the agent would ask for the same once more.
  agents.play({})
  app = await start()
  const interrupted = await newest(app, 'failed')
  expect(interrupted.result).toBe('Interrupted by app restart')
  const goesOn = (): boolean => agents.runs().at(-1)!.prompt.includes('ended as failed.\\nResult:\\nInterrupted')
  await vi.waitUntil(goesOn, PATIENCE)
  const followUps = await app.kivo((kivo, id) => kivo.chat.schedules(id), projectId)
  expect(followUps).toMatchObject([{ approvalId: interrupted.id, status: 'finished' }])
  await vi.waitUntil(async () => (await latest(app)).status === 'completed', PATIENCE)
  expect(readFileSync(deployed, 'utf8')).toBe('run\n')
  expect(agents.runs().filter(({ prompt }) => prompt.includes(TOKEN))).toEqual([])

  const hooked = join(repo.path, '.git/hooked')
  repo.write({ '.git/hooks/pre-commit': `#!/bin/sh\ntouch ${hooked}; sleep 600\n` })
  chmodSync(join(repo.path, '.git/hooks/pre-commit'), 0o755)
  repo.write({ 'a.txt': 'half\n' })
  repo.git('add', 'a.txt')
  const write = { write: { path: 'a.txt', text: 'whole\n' } }
  await tell(app, [write, ask({ kind: 'repo_commit', repo: '.', message: 'All', files: ['a.txt'] })])
  await approve(app, await newest(app, 'pending'))
  await vi.waitUntil(() => existsSync(hooked), PATIENCE)
  app.process.kill('SIGKILL')
  await vi.waitUntil(() => app.process.signalCode !== null, PATIENCE)
  app = await start()
  expect([repo.git('show', ':a.txt'), repo.read('a.txt')]).toEqual(['half', 'whole\n'])
  await app.quit()
})
