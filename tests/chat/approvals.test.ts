import { afterAll, expect, test } from 'vitest'
import { approve, listApprovals, reject, requestApproval } from '../../src/main/chat/approvals/approvals.ts'
import { getChatApproval } from '../../src/main/db/chatApprovals.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { endChatTurn } from '../../src/main/db/chatMessages.ts'
import { listChatSchedules } from '../../src/main/db/chatSchedules.ts'
import { subscribe } from '../../src/main/events.ts'
import type { ApprovalStatus, ChatApproval, ProjectSettingsData } from '../../src/shared/types.ts'
import type { ApprovalRequest } from '../../src/main/chat/approvals/actions.ts'
import { startCore } from '../support/core.ts'
import { makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)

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

/** A project whose chat's agent can ask for something. */
function beginTurn(folder: string, settings: Partial<ProjectSettingsData> = {}) {
  const project = core.project(folder, { chatMode: 'agent', repos: ['.'], ...settings })
  const newReply = (): string => {
    const [, reply] = recordChatTurn(project.id, 'Go', project.settings.agents.orchestrator, { mode: 'agent' })
    endChatTurn(reply.id, 'completed', null)
    return reply.id
  }
  const messageId = newReply()
  const ask = (action: ApprovalRequest['action'], from = messageId): Promise<ChatApproval> =>
    requestApproval(project.id, from, { title: 'May I?', reason: 'You asked for it.', action })
  return { project, ask, newReply }
}

test('an approved commit takes exactly the listed files, once, and the chat goes on from it', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
  const { project, ask } = beginTurn(repo.path)
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n', 'c.txt': 'new\n' })
  const commit = (): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt', 'c.txt'] })
  const asked = await commit()
  expect(asked.preview).toContain('Exact paths:\na.txt\nc.txt\n')
  expect((await commit()).id).toBe(asked.id)

  expect([approve(asked.id), approve(asked.id)].map(({ status }) => status)).toEqual(['approved', 'approved'])
  expect(await ended(asked.id)).toMatchObject({ status: 'succeeded' })
  expect(repo.git('log', '--format=%s')).toBe('Renew\nInitial commit')
  expect(repo.git('show', '--name-only', '--format=')).toBe('a.txt\nc.txt')
  expect(listChatSchedules(project.id)).toMatchObject([
    { approvalId: asked.id, status: 'active', purpose: 'follow_up' },
  ])
})

test('nothing is committed when a listed file has changed, or another one is staged', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
  const { ask } = beginTurn(repo.path)
  repo.write({ 'a.txt': 'new\n', 'b.txt': 'new\n' })
  const commit = (): Promise<ChatApproval> =>
    ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  const changed = await commit()
  repo.write({ 'a.txt': 'newer\n' })
  approve(changed.id)
  expect(await ended(changed.id)).toMatchObject({
    status: 'stale',
    result: 'The approved state changed. Request a new approval.',
  })

  repo.git('add', 'b.txt')
  const mixed = await commit()
  approve(mixed.id)
  expect(await ended(mixed.id)).toMatchObject({
    status: 'failed',
    result: 'Other staged paths are not included in this approval.',
  })
  expect(repo.git('log', '--format=%s')).toBe('Initial commit')
})

test('a rejected action never runs', async () => {
  const repo = makeRepo()
  const { project, ask } = beginTurn(repo.path)
  repo.write({ 'a.txt': 'new\n' })
  const { id } = await ask({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  expect(reject(id, ' Not today ')).toMatchObject({ status: 'rejected', result: 'Not today' })
  expect(approve(id)).toMatchObject({ status: 'rejected' })
  expect(listApprovals(project.id)).toMatchObject([{ id, status: 'rejected' }])
})
