import { chmodSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, expect, test, vi } from 'vitest'
import { noteResults } from '../../src/main/orchestration/request.ts'
import { withRepositoryLock } from '../../src/main/base/locks.ts'
import type { ApprovalRequest } from '../../src/main/chat/approvals/actions.ts'
import {
  approve,
  listApprovals,
  reject,
  requestApproval,
  requestScheduleApproval,
} from '../../src/main/chat/approvals/approvals.ts'
import { runDueTurns } from '../../src/main/chat/schedules/scheduler.ts'
import { createSchedule } from '../../src/main/chat/schedules/schedules.ts'
import { type ActiveChatTurn, enterTurn, leaveTurn } from '../../src/main/chat/turns/activeTurns.ts'
import { getChatApproval } from '../../src/main/db/chatApprovals.ts'
import { createChatConversation } from '../../src/main/db/chatConversations.ts'
import { endChatTurn } from '../../src/main/db/chatMessages.ts'
import { createChatSchedule, getChatSchedule, listChatSchedules } from '../../src/main/db/chatSchedules.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { getDb } from '../../src/main/db/open.ts'
import { getProject, updateProject } from '../../src/main/db/projects.ts'
import { createTask, getTask, updateTask } from '../../src/main/db/tasks.ts'
import { subscribe } from '../../src/main/events.ts'
import { configureMcpLogin } from '../../src/main/mcp/login/login.ts'
import { deleteServer, getServer, listServers, listServerViews, saveServer } from '../../src/main/mcp/registry.ts'
import { configureMcpStorage, getSecret, removeSecret } from '../../src/main/mcp/secrets.ts'
import { repos } from '../../src/main/operations/repos.ts'
import { chat } from '../../src/main/services/chat.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type {
  ApprovalStatus,
  ChatApproval,
  Project,
  ProjectSettingsData,
  ScheduleSpec,
} from '../../src/shared/types.ts'
import { replyTo, whenMessage } from '../support/chat.ts'
import { startCore } from '../support/core.ts'
import { playAuthorization } from '../support/mcp/authorization.ts'
import { playMcpServer } from '../support/mcp/httpServer.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)
configureMcpStorage({
  isEncryptionAvailable: () => true,
  encryptString: (text) => Buffer.from(text).reverse(),
  decryptString: (bytes) => Buffer.from(bytes).reverse().toString(),
})

const FINAL: readonly ApprovalStatus[] = ['succeeded', 'failed', 'stale']

/** The approval, once it is done with. */
function ended(id: string): Promise<ChatApproval> {
  return new Promise((resolve) => {
    const check = (): void => {
      const approval = getChatApproval(id)!
      if (!FINAL.includes(approval.status)) return
      unsubscribe()
      resolve(approval)
    }
    const unsubscribe = subscribe(({ type }) => type === 'chatApprovalChanged' && check())
    check()
  })
}

function newProject(folder: string, settings: Partial<ProjectSettingsData> = {}) {
  const project = core.project(folder, { chatMode: 'agent', repos: ['.'], ...settings })
  return { project, ...agentOf(project) }
}

/** The chat's agent, which can ask for something. */
function agentOf(project: Project) {
  const newReply = (conversationId: string | null = null): string => {
    const meta = { mode: 'agent', conversationId } as const
    const [, reply] = recordChatTurn(project.id, 'Go', project.settings.agents.orchestrator, meta)
    endChatTurn(reply.id, 'completed', null)
    return reply.id
  }
  const messageId = newReply()
  const ask = (action: ApprovalRequest['action'], from = messageId): Promise<ChatApproval> =>
    requestApproval(project.id, from, { title: 'May I?', reason: 'You asked for it.', action })
  return { messageId, ask, newReply }
}

test('an approved commit takes exactly the listed files, once, and the chat goes on from it', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
  const { project, ask } = newProject(repo.path)
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n', 'c.txt': 'new\n' })
  const commit = (): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt', 'c.txt'] })
  const asked = await commit()
  expect(asked.preview).toContain('Exact paths:\n│ a.txt\n│ c.txt\n')
  expect((await commit()).id).toBe(asked.id)

  expect([approve(asked.id), approve(asked.id)].map(({ status }) => status)).toEqual(['approved', 'approved'])
  expect(await ended(asked.id)).toMatchObject({ status: 'succeeded' })
  expect(repo.git('log', '--format=%s')).toBe('Renew\nInitial commit')
  expect(repo.git('show', '--name-only', '--format=')).toBe('a.txt\nc.txt')
  expect(listChatSchedules(project.id)).toMatchObject([
    { approvalId: asked.id, status: 'active', purpose: 'follow_up' },
  ])
})

test('the chat goes on from what a program has said, without its colours', async () => {
  const repo = makeRepo()
  const { project, ask } = newProject(repo.path, {
    deployCommands: { '.': "printf '\\033[31mNo room\\033[0m'; exit 1" },
  })
  const { id } = await ask({ kind: 'repo_deploy', repo: '.' })
  approve(id)
  expect(await ended(id)).toMatchObject({ status: 'failed' })
  expect(listChatSchedules(project.id)).toMatchObject([{ prompt: expect.stringContaining('\nNo room\n') }])
})

test('after an update of kIVO what it can no longer compare is asked for again, and all else goes on', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n' })
  const { ask } = newProject(repo.path)
  repo.write({ 'a.txt': 'new\n' })
  const askUnder = async (version: string): Promise<string> => {
    const { id } = await ask({ kind: 'repo_commit', repo: '.', message: version, files: ['a.txt'] })
    const stored = getDb().prepare('SELECT fingerprint FROM chat_approvals WHERE id = ?').pluck().get(id) as string
    const earlier = version === 'same' ? `${stored.split(' ')[0]} earlier` : 'other'
    getDb().prepare('UPDATE chat_approvals SET fingerprint = ? WHERE id = ?').run(earlier, id)
    return id
  }
  const [other, same] = [await askUnder('other'), await askUnder('same')]
  approve(other)
  expect(await ended(other)).toMatchObject({
    status: 'stale',
    result: expect.stringContaining('kIVO has been updated'),
  })
  approve(same)
  expect(await ended(same)).toMatchObject({ status: 'succeeded' })
})

test('nothing is committed once that would be anything else than the user has read', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n' })
  const { ask } = newProject(repo.path)
  const commit = (): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  await expect(commit()).rejects.toThrow('Nothing to commit')
  const side = repo.git('commit-tree', '-p', 'HEAD', '-m', 'Side', 'HEAD^{tree}')
  const hook = join(repo.path, '.git/hooks/pre-commit')
  const changes = [
    () => repo.write({ 'a.txt': 'newer\n' }),
    () => repo.git('switch', '--quiet', '--create', 'other'),
    () => writeFileSync(hook, '#!/bin/sh\n', { mode: 0o700 }),
    () => repo.git('merge', '--quiet', '--no-ff', '--no-commit', side),
  ]
  repo.write({ 'a.txt': 'new\n' })
  for (const change of changes) {
    const { id } = await commit()
    change()
    approve(id)
    expect(await ended(id), String(change)).toMatchObject({
      status: 'stale',
      result: 'The approved state changed. Request a new approval.',
    })
  }
  expect((await commit()).preview).toMatch(
    /^Branch: other\nBecomes part of the merge that is in progress\.\n[^]+\nHooks that run: pre-commit$/,
  )
  expect(repo.git('log', '--format=%s')).toBe('Initial commit')
})

test('what others do in the last moment is neither committed nor pushed', async () => {
  const remote = makeEmptyRepo()
  remote.git('config', 'receive.denyCurrentBranch', 'ignore')
  // Programs that manage hooks renew them where git says that they are.
  const hook = '#!/bin/sh\ncat > pushed\ngit rev-parse --git-path hooks > place'
  const repo = makeRepo({ 'a.txt': 'old\n', '.git/hooks/pre-push': hook, '.git/info/exclude': 'place\n' })
  chmodSync(join(repo.path, '.git/hooks/pre-push'), 0o700)
  repo.git('remote', 'add', 'origin', remote.path)
  repo.git('config', 'remote.origin.push', '+refs/heads/main:refs/heads/main')
  const { ask, newReply } = newProject(repo.path)
  const approved = async (action: ApprovalRequest['action'], late: () => void = () => undefined): Promise<unknown> => {
    const { id } = await ask(action, newReply())
    const stop = subscribe(({ type, payload }) => {
      if (type === 'chatApprovalChanged' && payload.status === 'running') late()
    })
    approve(id)
    const { status, result } = await ended(id)
    stop()
    return status === 'succeeded' || result
  }
  repo.write({ 'a.txt': 'new\n' })
  const commit: ApprovalRequest['action'] = { kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] }
  expect(await approved(commit, () => repo.write({ 'a.txt': 'newer\n' }))).toContain('Nothing was committed.')
  expect(await approved(commit, () => repo.git('switch', '--quiet', '--create', 'other'))).toContain('Nothing was')
  repo.git('switch', '--quiet', 'main')
  expect(repo.git('status', '--porcelain')).toBe(' M a.txt')
  expect(await approved(commit)).toBe(true)

  const push = { kind: 'repo_push', repo: '.' } as const
  expect(await approved(push, () => repo.commit('Late', { 'b.txt': 'b\n' }))).toContain('Nothing was pushed.')
  expect(await approved(push)).toBe(true)
  expect(repo.read('pushed')).toContain('refs/heads/main')
  expect(repo.read('place')).toBe('.git/hooks\n')
  repo.commit('Mine', { pushed: null })
  expect(await approved(push, () => remote.commit('Of a colleague'))).toContain('Nothing was pushed.')
  expect(remote.git('log', '--format=%s')).toBe('Of a colleague\nLate\nRenew\nInitial commit')
})

test('a secret that is encrypted anew each time is committed as approved', async () => {
  const repo = makeRepo({ '.gitattributes': 'säfe* filter=enc\n', säfe: '', 'b.txt': '' })
  repo.git('config', 'filter.enc.clean', 'sh -c "date +%N; tr a-z n-za-m"')
  repo.git('config', 'filter.enc.smudge', 'sh -c "sed 1d | tr a-z n-za-m"')
  const { ask } = newProject(repo.path)
  const asked = async (change: () => void = () => undefined): Promise<ChatApproval> => {
    const { id } = await ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['säfe', 'säfe2'] })
    change()
    approve(id)
    return ended(id)
  }
  // Beside other staged files git takes the listed ones in once more.
  repo.write({ säfe: 'secret\n', säfe2: 'new\n', 'b.txt': 'staged' })
  repo.git('add', 'b.txt')
  expect(await asked(() => repo.write({ säfe: 'other\n' }))).toMatchObject({ status: 'stale' })
  expect(await asked(() => chmodSync(join(repo.path, 'säfe'), 0o755))).toMatchObject({ status: 'stale' })
  expect(await asked()).toMatchObject({ status: 'succeeded' })
  expect(repo.git('show', 'HEAD:säfe')).toMatch(/^\d+\nbgure$/)
  repo.commit('All')
  repo.write({ säfe: 'last\n' })
  // Git looks once more into a file that was written in the same second as its index.
  utimesSync(join(repo.path, 'säfe'), 1, 1)
  expect(await asked()).toMatchObject({ status: 'succeeded' })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('a commit is asked for only when git can make it', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n', 'moved.txt': 'moved\n', '.gitignore': '*.log\n' })
  const { ask } = newProject(repo.path)
  repo.write({ 'a.txt': 'new\n', 'x.log': 'x' })
  repo.git('mv', 'moved.txt', 'to.txt')
  symlinkSync('nowhere', join(repo.path, 'link'))
  const commit = (...files: string[]): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files })
  await expect(commit('a.txt', 'x.log', 'never.txt')).rejects.toThrow("they don't exist: x.log, never.txt")
  await expect(commit('b.txt')).rejects.toThrow('the listed files have no changes')
  const { id } = await commit('a.txt', 'b.txt', 'link', 'moved.txt', 'to.txt')
  approve(id)
  expect(await ended(id)).toMatchObject({ status: 'succeeded' })
  expect(repo.git('status', '--porcelain')).toBe('')
})

test('an action waits for a reply that begins in the last moment', async () => {
  const repo = makeRepo()
  const { project, ask } = newProject(repo.path)
  repo.write({ 'a.txt': 'new\n' })
  const { id } = await ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  let letGo = (): void => undefined
  const isHeld = new Promise<void>((resolve) => (letGo = resolve))
  const held = withRepositoryLock(repo.path, () => isHeld)
  approve(id)
  await delay(100)
  const turn: ActiveChatTurn = {
    projectId: project.id,
    messageId: 'reply',
    conversationId: '',
    content: 'Go',
    mode: 'consult',
    origin: { source: 'user' },
    finalizing: false,
    counters: new Map(),
    ended: Promise.resolve(),
  }
  enterTurn(turn)
  letGo()
  await held
  await delay(200)
  expect(getChatApproval(id)).toMatchObject({ status: 'approved' })
  leaveTurn(turn)
  expect(await ended(id)).toMatchObject({ status: 'succeeded' })
})

test('a reply that waits for an endless deployment says so and can be stopped, and a reader waits for none', async () => {
  const repo = makeRepo()
  const end = join(makeFolder(), 'end')
  const deployCommands = { '.': `until [ -e '${end}' ]; do sleep 0.1; done` }
  const { project, ask } = newProject(repo.path, { deployCommands })
  core.agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'Here.', tasks: [] } }] })
  const { id } = await ask({ kind: 'repo_deploy', repo: '.' })
  approve(id)
  await vi.waitUntil(() => getChatApproval(id)?.status === 'running', PATIENCE)
  const waiting = await chat.send(project.id, 'Go on')
  await whenMessage(waiting.activeMessageId!, ({ activity }) => activity.length > 0)
  chat.cancel(project.id)
  expect(await replyTo(waiting)).toMatchObject({
    status: 'cancelled',
    activity: [{ text: 'Waiting for the approved action to end: May I?' }],
  })
  const later = createChatSchedule({
    projectId: project.id,
    title: 'Look',
    prompt: 'Look',
    mode: 'agent',
    spec: { kind: 'once', at: Date.now() },
    nextRunAt: Date.now(),
  })
  await runDueTurns({ budgetReached: vi.fn(), agentUnavailable: vi.fn() })
  expect(getChatSchedule(later.id)).toMatchObject({ status: 'active', lastRunAt: null })
  updateProject(project.id, { settings: { ...project.settings, chatMode: 'consult' } })
  expect(await replyTo(await chat.send(project.id, 'Are you there?'))).toMatchObject({ content: 'Here.' })
  expect(await repos.list(project.id)).toMatchObject([{ path: '.', deploying: true }])
  expect(getChatApproval(id)).toMatchObject({ status: 'running' })
  writeFileSync(end, '')
  await ended(id)
})

test('a rejected action never runs', async () => {
  const repo = makeRepo()
  const { project, ask } = newProject(repo.path)
  repo.write({ 'a.txt': 'new\n' })
  const { id } = await ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  expect(reject(id, ' Not today ')).toMatchObject({ status: 'rejected', result: 'Not today' })
  expect(approve(id)).toMatchObject({ status: 'rejected' })
  expect(listApprovals(project.id)).toMatchObject([{ id, status: 'rejected' }])
})

test('a task is applied as the user has seen it, and not once it has changed', async () => {
  const repo = makeRepo({ '.gitignore': 'models/\n' })
  repo.git('config', 'color.ui', 'always')
  const { id, projectId, worktreePath } = await core.run(repo.path, 'Write', { chatMode: 'agent', repos: ['.'] })
  const { ask } = agentOf(getProject(projectId))
  repo.write({ 'billing.ts': 'one\ntwo\n' })
  repo.commit('Bill')
  openRepo(worktreePath!).write({ 'new.txt': 'new\n', 'models/a': '', 'models/b': '' })
  noteResults(id, ['models', 'lost'])
  const early = await ask({ kind: 'task_apply', taskId: id })
  expect(early.preview).toContain(
    'Changes:\n   new.txt      | 1 +\n   stand-in.txt | 1 +\n   2 files changed, 2 insertions(+)\n',
  )
  expect(early.preview).toContain('git ignores:\n  models · files: 2\n  lost · not brought: not there\n')
  openRepo(worktreePath!).write({ 'late.txt': 'late\n' })
  approve(early.id)
  expect(await ended(early.id)).toMatchObject({ status: 'stale' })

  const again = await ask({ kind: 'task_apply', taskId: id })
  approve(again.id)
  expect(await ended(again.id)).toMatchObject({
    status: 'succeeded',
    result: `Applied to main as ${repo.git('rev-parse', '--short', 'HEAD')}`,
  })
  expect(repo.read('late.txt')).toBe('late\n')
  const withWords = await ask({ kind: 'task_remove', taskId: id })
  updateTask(id, { description: 'What the next one has to know' })
  approve(withWords.id)
  expect(await ended(withWords.id)).toMatchObject({ status: 'stale' })
  const gone = await ask({ kind: 'task_remove', taskId: id })
  approve(gone.id)
  expect(await ended(gone.id)).toMatchObject({ status: 'succeeded', result: 'Action completed.' })
})

test('what is saved in a task after its approval was checked does not land with it, nor on another branch', async () => {
  const repo = makeRepo()
  const { id, projectId, worktreePath } = await core.run(repo.path, 'Write', { chatMode: 'agent', repos: ['.'] })
  const worktree = openRepo(worktreePath!)
  worktree.write({ 'seen.txt': 'seen\n' })
  const apply = await agentOf(getProject(projectId)).ask({ kind: 'task_apply', taskId: id })
  const stop = subscribe(({ type, payload }) => {
    if (type === 'chatApprovalChanged' && payload.status === 'running') worktree.write({ 'late.txt': 'late\n' })
  })
  approve(apply.id)
  const { result } = await ended(apply.id)
  stop()
  expect(result).toContain('late.txt changed meanwhile in the task worktree. Apply again.')
  expect([repo.read('seen.txt'), repo.read('late.txt')]).toEqual(['seen\n', null])

  const again = await agentOf(getProject(projectId)).ask({ kind: 'task_apply', taskId: id })
  const switching = subscribe(({ type, payload }) => {
    if (type === 'chatApprovalChanged' && payload.status === 'running') repo.git('switch', '--quiet', '-c', 'other')
  })
  approve(again.id)
  expect(await ended(again.id)).toMatchObject({ status: 'failed', result: 'The main checkout is no longer on main.' })
  switching()
})

test('a task that has met the user’s own changes has been applied, and the conflict is not committed', async () => {
  const repo = makeRepo({ 'stand-in.txt': 'old\n' })
  const { id, projectId } = await core.run(repo.path, 'Write', { chatMode: 'agent', repos: ['.'] })
  const { ask } = agentOf(getProject(projectId))
  repo.write({ 'stand-in.txt': 'mine\n' })
  const apply = await ask({ kind: 'task_apply', taskId: id, stash: true })
  approve(apply.id)
  const { status, result } = await ended(apply.id)
  expect([status, result]).toEqual(['succeeded', expect.stringContaining('with your own changes in stand-in.txt')])
  expect(getTask(id)).toMatchObject({ column: 'review', statusText: result })
  const commit = (): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Both', files: ['stand-in.txt'] })
  await expect(commit()).rejects.toThrow('Conflicts are open in stand-in.txt.')
  repo.write({ 'stand-in.txt': 'both\n' })
  const resolved = await commit()
  approve(resolved.id)
  expect(await ended(resolved.id)).toMatchObject({ status: 'succeeded' })
})

test('a consent outlives whatever does not change what the user has read', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
  const remote = makeEmptyRepo()
  remote.git('config', 'core.bare', 'true')
  repo.git('remote', 'add', 'origin', remote.path)
  repo.git('push', '--quiet', '-u', 'origin', 'main')
  const settings = { chatMode: 'agent', repos: ['.'] } as const
  const applied = await core.run(repo.path, 'Apply', settings)
  const discarded = await core.run(repo.path, 'Discard', settings)
  const { projectId } = applied
  const inProject = (id: string): ReturnType<typeof agentOf> => agentOf(getProject(id))
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n' })
  repo.commit('Work')
  const push = await inProject(projectId).ask({ kind: 'repo_push', repo: '.' })
  const discard = await inProject(discarded.projectId).ask({ kind: 'task_discard', taskId: discarded.id })
  const apply = await inProject(projectId).ask({ kind: 'task_apply', taskId: applied.id, stash: true })
  repo.write({ 'a.txt': 'newer\n', 'b.txt': 'newer\n' })
  const commits = [
    await inProject(projectId).ask({ kind: 'repo_commit', repo: '.', message: 'A', files: ['a.txt'] }),
    await inProject(projectId).ask({ kind: 'repo_commit', repo: '.', message: 'B', files: ['b.txt'] }),
  ]

  for (const { id } of [applied, discarded]) {
    updateTask(id, { column: 'backlog', order: 7, runState: 'idle', description: 'Done' })
  }
  repo.write({ 'mine.txt': 'mine\n' })
  repo.git('add', '--all')
  repo.git('remote', 'add', 'other', '/nowhere')
  repo.git('tag', 'v1')
  repo.git('branch', 'kivo/other')
  repo.git('config', 'branch.kivo/other.base', 'main')
  for (const { id } of [push, discard, ...commits, apply]) {
    approve(id)
    expect(await ended(id)).toMatchObject({ status: 'succeeded' })
  }
  expect(repo.git('log', '-2', '--format=%s', '--name-only', 'HEAD^')).toBe('B\n\nb.txt\nA\n\na.txt')
  expect(repo.git('status', '--porcelain')).toBe('A  mine.txt')
})

test('a link to a place outside keeps nothing from being approved, and counts by its own text', async () => {
  const repo = makeRepo({ 'kept/file.txt': 'one\n' })
  symlinkSync(makeFolder({ 'secret.txt': 'x' }), join(repo.path, 'away'))
  symlinkSync('nowhere', join(repo.path, 'lost'))
  repo.commit('Link')
  // Git sees the tracked file behind the new link as deleted.
  renameSync(join(repo.path, 'kept'), join(makeFolder(), 'kept'))
  symlinkSync(makeFolder({ 'file.txt': 'two\n' }), join(repo.path, 'kept'))
  const { ask } = newProject(repo.path, { deployCommands: { '.': 'cat kept/file.txt' } })
  const deploy = (): Promise<ChatApproval> => ask({ kind: 'repo_deploy', repo: '.' })
  const first = await deploy()
  rmSync(join(repo.path, 'lost'))
  symlinkSync('elsewhere', join(repo.path, 'lost'))
  approve(first.id)
  expect(await ended(first.id)).toMatchObject({ status: 'stale' })
  const second = await deploy()
  approve(second.id)
  expect(await ended(second.id)).toMatchObject({ status: 'succeeded', result: 'two' })
})

test('a push tells of the commits that it removes, and of those in submodules', async () => {
  const bare = (): string => {
    const remote = makeEmptyRepo()
    remote.git('config', 'core.bare', 'true')
    return remote.path
  }
  const repo = makeRepo()
  const library = makeRepo()
  library.git('remote', 'add', 'origin', bare())
  library.git('push', '--quiet', 'origin', 'main')
  repo.git('remote', 'add', 'origin', bare())
  repo.git(
    '-c',
    'protocol.file.allow=always',
    'submodule',
    'add',
    '--quiet',
    library.git('remote', 'get-url', 'origin'),
    'lib',
  )
  repo.commit('Link')
  repo.git('push', '--quiet', '-u', 'origin', 'main')
  repo.commit('Of a colleague', { 'b.txt': 'b\n' })
  repo.git('push', '--quiet')
  repo.git('reset', '--quiet', '--hard', 'HEAD^')
  openRepo(join(repo.path, 'lib')).commit('In the library', { 'c.txt': 'c\n' })
  repo.commit('Mine')
  repo.git('config', 'remote.origin.push', '+refs/heads/main:refs/heads/main')
  repo.git('config', 'push.recurseSubmodules', 'on-demand')
  const { id, preview } = await newProject(repo.path).ask({ kind: 'repo_push', repo: '.' })
  expect(preview.replace(/[\da-f]{40} /g, '')).toMatch(
    /Outgoing commits:\n  Mine\nFORCED PUSH\. .+:\n  Of a colleague\n\nSubmodule pushed too: lib\nOutgoing commits:\n  In the library\n/,
  )
  approve(id)
  expect(await ended(id)).toMatchObject({ status: 'succeeded' })
})

test('a new branch brings only what no other branch of the remote has', async () => {
  const remote = makeEmptyRepo()
  remote.git('config', 'receive.denyCurrentBranch', 'ignore')
  const repo = makeRepo()
  repo.git('remote', 'add', 'origin', remote.path)
  repo.git('push', '--quiet', '-u', 'origin', 'main')
  remote.commit('Of a colleague')
  repo.git('switch', '--quiet', '--create', 'feature')
  repo.commit('Mine')
  const { preview } = await newProject(repo.path).ask({ kind: 'repo_push', repo: '.' })
  expect(preview).toMatch(/Target: \(new ref\)\nOutgoing commits:\n  [\da-f]{40} Mine\n$/)
})

test('nobody is asked for what can not succeed', async () => {
  const repo = makeRepo()
  const remote = makeEmptyRepo()
  remote.git('config', 'core.bare', 'true')
  repo.git('remote', 'add', 'origin', remote.path)
  repo.commit('Of a colleague', { 'b.txt': 'b\n' })
  repo.git('push', '--quiet', '-u', 'origin', 'main')
  repo.git('reset', '--quiet', '--hard', 'HEAD^')
  repo.commit('Mine', { 'c.txt': 'c\n' })
  const task = await core.run(repo.path, 'Write', { chatMode: 'agent', repos: ['.'] })
  const { projectId } = task
  const { ask } = agentOf(getProject(projectId))
  await expect(ask({ kind: 'repo_push', repo: '.' })).rejects.toThrow(/The push would be refused: .+rejected/)
  if (process.platform !== 'darwin') {
    await expect(ask({ kind: 'command', command: 'ls' })).rejects.toThrow('Project write sandbox is unavailable')
  }
  const { id: fresh } = createTask({ projectId, title: 'Fresh', description: '' })
  const { id: plan } = createTask({ projectId, title: 'Plan', description: '', mode: 'plan' })
  repo.write({ 'README.md': 'Mine\n' })
  for (const [taskId, sentence] of [
    [fresh, 'This task has no worktree.'],
    [plan, 'Plan tasks have no code changes to apply.'],
    [task.id, 'Main checkout has uncommitted changes: README.md.'],
  ] as const) {
    await expect(ask({ kind: 'task_apply', taskId })).rejects.toThrow(sentence)
  }
  expect(await ask({ kind: 'task_apply', taskId: task.id, stash: true })).toMatchObject({ status: 'pending' })
})

test('a push or a deployment is asked for after the commits and landings that change it', async () => {
  const repo = makeRepo()
  const remote = makeEmptyRepo()
  remote.git('config', 'core.bare', 'true')
  repo.git('remote', 'add', 'origin', remote.path)
  repo.git('push', '--quiet', '-u', 'origin', 'main')
  const { id: taskId, projectId } = await core.run(repo.path, 'Write', {
    chatMode: 'agent',
    repos: ['.'],
    deployCommands: { '.': 'true' },
  })
  const { ask, newReply } = agentOf(getProject(projectId))
  const [push, deploy] = [{ kind: 'repo_push', repo: '.' } as const, { kind: 'repo_deploy', repo: '.' } as const]
  const goesOn = (id: string): string | undefined =>
    listChatSchedules(projectId).find(({ approvalId }) => approvalId === id)?.prompt
  await expect(ask(push)).rejects.toThrow('Nothing to push: origin has all commits of main already.')
  repo.commit('Mine')

  repo.write({ 'a.txt': 'new\n' })
  const commit: ApprovalRequest['action'] = { kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] }
  const cases: readonly (readonly [change: ApprovalRequest['action'], changed: readonly object[]])[] = [
    [commit, [push, deploy]],
    [{ kind: 'task_apply', taskId, stash: true }, [push, deploy]],
    [{ kind: 'task_copy_to_main', taskId, stash: true }, [deploy]],
    [{ kind: 'task_discard', taskId }, []],
  ]
  for (const [change, changed] of cases) {
    const reply = newReply()
    const { id } = await ask(change, reply)
    for (const action of [push, deploy]) {
      const asked = ask(action, reply)
      if (changed.includes(action)) await expect(asked).rejects.toThrow('"May I?" comes first')
      else expect(await asked, change.kind).toMatchObject({ status: 'pending' })
    }
    // What the user wants later is asked for at once.
    expect(await ask(push, newReply())).toMatchObject({ status: 'pending' })
    reject(id, 'Not yet')
    if (changed.length === 0) expect(goesOn(id)).toBeUndefined()
    else expect(goesOn(id)).toMatch(/ended as rejected\.\nResult:\nNot yet\n"May I\?" had to wait for this\./)
  }

  const early = [await ask(push), await ask(deploy)]
  const elsewhere = createChatConversation(projectId)
  const { id } = await ask(commit, newReply(elsewhere.id))
  approve(id)
  await ended(id)
  expect(early.map((approval) => getChatApproval(approval.id)!.status)).toEqual(['stale', 'stale'])
  expect(goesOn(id)).not.toContain('had to wait')
  expect(goesOn(early[0]!.id)).toMatch(/(?:It has changed what "May I\?" would do.*\n?){2}$/)
  expect(await ask(push, newReply())).toMatchObject({ status: 'pending' })
})

test('a request that the user has met by hand is over once the next step is asked for', async () => {
  const repo = makeRepo()
  const { id: taskId, projectId } = await core.run(repo.path, 'Write', {
    chatMode: 'agent',
    repos: ['.'],
    deployCommands: { '.': 'true' },
  })
  const { ask } = agentOf(getProject(projectId))
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n' })
  const commit = { kind: 'repo_commit', repo: '.', message: 'Renew' } as const
  const met = [await ask({ ...commit, files: ['a.txt'] }), await ask({ kind: 'task_apply', taskId, stash: true })]
  const open = await ask({ ...commit, files: ['b.txt'] })
  repo.git('add', 'a.txt')
  repo.git('commit', '--quiet', '-m', 'Mine')
  await tasks.apply(taskId, { stash: true })
  const deploy = ask({ kind: 'repo_deploy', repo: '.' })
  await expect(deploy).rejects.toThrow('"May I?" comes first')
  expect(met.map(({ id }) => getChatApproval(id)!.status)).toEqual(['stale', 'stale'])
  expect(getChatApproval(open.id)!.status).toBe('pending')
  expect(listChatSchedules(projectId)).toEqual([])
})

test('an address gives no login away when its server can not be reached', async () => {
  const repo = makeRepo()
  repo.git('remote', 'add', 'origin', 'http://me:token-4711@127.0.0.1:9/repo.git')
  const { ask } = newProject(repo.path)
  const failure = await ask({ kind: 'repo_push', repo: '.' }).catch((error: Error) => error.message)
  expect(failure).toContain('http://127.0.0.1:9/repo.git')
  expect(failure).not.toContain('token-4711')
})

test('the token of a new server comes from the user and is stored encrypted only', async () => {
  const server = await playMcpServer(
    ({ headers }, response) => headers.authorization !== 'Bearer token-4711' && Boolean(response.writeHead(401).end()),
  )
  const { project, ask } = newProject(makeFolder())
  const add = { kind: 'mcp_add', name: 'docs', transport: 'http', url: server.url, auth: { kind: 'bearer' } } as const
  const mistyped = await ask(add)
  approve(mistyped.id, { secret: 'token-471' })
  expect(await ended(mistyped.id)).toMatchObject({
    status: 'failed',
    result: 'The server refused the token. MCP server "docs" was not added. To try again, request it once more.',
  })
  const { id } = await ask(add)
  expect(() => approve(id)).toThrow('A token is required to approve this MCP server')
  expect(() => approve(id, { secret: ' \n' })).toThrow('A token is required')
  approve(id, { secret: ' token-4711 ' })
  expect(await ended(id)).toMatchObject({
    status: 'succeeded',
    result: expect.stringMatching(
      /^MCP server "docs" saved and enabled for this project\. .+ not allowed in Agent mode\.$/,
    ),
  })
  const [docs] = listServers()
  expect(getSecret(docs!.id)).toEqual({ token: 'token-4711' })
  expect(getProject(project.id).settings.mcpOverrides).toEqual({ [docs!.id]: true })
  expect(getDb().serialize().includes('token-4711')).toBe(false)

  const renewed = await ask(add)
  expect(renewed.preview).toContain('Log in anew to MCP server: docs')
  approve(renewed.id, { secret: 'other' })
  expect(await ended(renewed.id)).toMatchObject({ status: 'failed' })
  expect(getSecret(docs!.id)).toEqual({ token: 'other' })
  server.close()
})

test('a new MCP server with a login is there once the user has logged in, and gets another login later', async () => {
  const service = await playAuthorization()
  const { project, ask } = newProject(makeFolder(), { chatMode: 'consult' })
  core.agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'Here.', tasks: [] } }] })
  configureMcpLogin(async (page) => {
    // The chat goes on while the user is in the browser.
    expect(await replyTo(await chat.send(project.id, 'Are you there?'))).toMatchObject({ content: 'Here.' })
    await service.visit(page)
  })
  const add = { kind: 'mcp_add', name: 'tools', transport: 'http', url: service.url, auth: { kind: 'oauth' } } as const
  const approved = async (action: ApprovalRequest['action']): Promise<unknown> => {
    const { id } = await ask(action)
    approve(id)
    return (await ended(id)).result
  }
  const found = () => listServerViews().find(({ name }) => name === 'tools')
  service.behave({ callback: { error: 'access_denied' } })
  expect(await approved(add)).toContain('OAuth login failed or was cancelled: OAuth authorization was declined.')
  expect(found()).toBeUndefined()
  service.behave({})
  expect(await approved(add)).toContain('MCP server "tools" saved, logged in via OAuth')
  await expect(ask(add)).rejects.toThrow('An MCP server named "tools" already exists.')
  for (const action of [add, { kind: 'mcp_enable', serverId: found()!.id } as const]) {
    removeSecret(found()!.id)
    await approved(action)
    expect(found()).toMatchObject({ authStatus: 'ok' })
  }
  await service.close()
})

test('a server is enabled only as the user has read of it, and disabled whatever it starts by now', async () => {
  const { project, ask } = newProject(makeFolder())
  const server = { name: 'local', transport: 'stdio', command: 'true', auth: { kind: 'none' } } as const
  const { id: serverId } = saveServer({
    ...server,
    enabledByDefault: true,
    allowReadOnlyRoles: false,
    allowAgent: false,
  })
  const enable = await ask({ kind: 'mcp_enable', serverId })
  const disable = await ask({ kind: 'mcp_disable', serverId })
  saveServer({ ...getServer(serverId), args: ['other'] })
  for (const { id } of [enable, disable]) approve(id)
  expect([await ended(enable.id), await ended(disable.id)]).toMatchObject([
    { status: 'stale', result: 'The approved state changed. Request a new approval.' },
    { status: 'succeeded' },
  ])
  expect(getProject(project.id).settings.mcpOverrides).toEqual({ [serverId]: false })
  deleteServer(serverId)
})

test('a schedule of an agent starts when the user agrees to it as it stands', async () => {
  const { project, messageId } = newProject(makeFolder())
  const propose = async (title: string): Promise<ChatApproval> => {
    const content = { title, prompt: 'Look', spec: { kind: 'daily', time: '02:30', weekdays: [1, 3] } } as const
    const { id } = createSchedule(project.id, { ...content, parentMessageId: messageId }, 'agent')
    const action = { kind: 'schedule_activate', scheduleId: id } as const
    return requestScheduleApproval(project.id, messageId, { title, reason: 'It helps.', action })
  }
  const wanted = await propose('Wanted')
  expect(wanted.preview).toMatch(
    /^│ Wanted\n│ Look\nWhen: Mon, Wed at 02:30 \(local time\)\nNext run: .*2:30.*\nMode: agent$/,
  )
  const edited = await propose('Edited')
  const [first, second] = listChatSchedules(project.id)
  expect(first).toMatchObject({ status: 'pending_approval', approvalId: wanted.id })
  chat.updateSchedule(second!.id, { prompt: 'Look elsewhere' })
  expect(getChatApproval(edited.id)).toMatchObject({ status: 'stale', result: 'Schedule changed or removed.' })
  approve(wanted.id)
  expect(await ended(wanted.id)).toMatchObject({
    status: 'succeeded',
    result: expect.stringContaining('Schedule "Wanted" is active.\nWhen: Mon, Wed at 02:30'),
  })
  expect(getChatSchedule(first!.id)).toMatchObject({ status: 'active' })
  expect(getChatSchedule(second!.id)).toMatchObject({ status: 'pending_approval', approvalId: null })
})

test('a schedule that the user agrees to late has missed nothing, and one whose time is over is refused', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const { project, messageId } = newProject(makeFolder())
  const propose = async (spec: ScheduleSpec): Promise<ChatApproval> => {
    const content = { title: 'Look', prompt: 'Look', spec, parentMessageId: messageId }
    const action = { kind: 'schedule_activate', scheduleId: createSchedule(project.id, content, 'agent').id } as const
    return requestScheduleApproval(project.id, messageId, { title: 'Look', reason: 'It helps.', action })
  }
  const daily = await propose({ kind: 'daily', time: '09:00' })
  const once = await propose({ kind: 'once', at: Date.now() + 1000 })
  chat.deleteConversation(project.id, daily.conversationId)
  vi.advanceTimersByTime(47 * 3_600_000)
  for (const { id } of [daily, once]) approve(id)
  expect([await ended(daily.id), await ended(once.id)]).toMatchObject([
    { status: 'succeeded' },
    { status: 'stale', result: 'Schedule must be in the future' },
  ])
  expect(listChatSchedules(project.id)[0]!.nextRunAt).toBeGreaterThan(Date.now())
  vi.useRealTimers()
})

test('a turn can ask five times, a project has twenty open questions, and none stays open for ever', async () => {
  const { project, ask, newReply } = newProject(makeFolder())
  const server = { kind: 'mcp_add', transport: 'stdio', command: 'true', auth: { kind: 'none' } } as const
  const add = (name: string, from?: string): Promise<ChatApproval> => ask({ ...server, name }, from)
  for (let turn = 0; turn < 4; turn += 1) {
    const reply = newReply()
    for (let count = 0; count < 5; count += 1) await add(`${turn}-${count}`, reply)
    if (turn === 0) await expect(add('more', reply)).rejects.toThrow('At most 5 new approvals')
  }
  await expect(add('more', newReply())).rejects.toThrow('At most 20 pending approvals')
  const [oldest] = listApprovals(project.id)
  getDb().prepare('UPDATE chat_approvals SET expires_at = ? WHERE id = ?').run(Date.now(), oldest!.id)
  expect(approve(oldest!.id)).toMatchObject({ status: 'expired' })
  expect(await add('more', newReply())).toMatchObject({ status: 'pending' })
})
