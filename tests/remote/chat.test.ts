/*
 * Drives the chat through the remote calls of paired phones, against one core that all tests here
 * share and with scripted replies in place of an agent. The runtime hooks are set once, before the
 * tests, so that a turn begun from a phone can tie that phone to the tasks it creates. The tests
 * then follow a turn to its end: by completion, by revoking the phone that began it, or through
 * approvals that the phone grants, rejects or is refused. Each test makes its own projects and
 * phones, so that they do not meet in the shared core.
 */
import { afterAll, expect, test } from 'vitest'
import { requestApproval } from '../../src/main/chat/approvals/approvals.ts'
import type { ApprovalRequest } from '../../src/main/chat/approvals/actions.ts'
import { configureChatRuntime } from '../../src/main/chat/turns/runtime.ts'
import { getChatApproval } from '../../src/main/db/chatApprovals.ts'
import { endChatTurn, getChatMessage } from '../../src/main/db/chatMessages.ts'
import { recordChatTurn } from '../../src/main/db/chatTurns.ts'
import { taskWatchers } from '../../src/main/db/remoteWatches.ts'
import { localRevoke } from '../../src/main/remote/revocation.ts'
import { clearChatOrigin, watchChatTask } from '../../src/main/remote/watches.ts'
import type { ChatApproval, ChatSnapshot } from '../../src/shared/types.ts'
import { replyTo } from '../support/chat.ts'
import { startCore } from '../support/core.ts'
import { pairPhone } from '../support/remote.ts'
import { makeRepo } from '../support/repos.ts'

const core = startCore()
afterAll(core.close)
configureChatRuntime({ watchChatTask, clearChatOrigin })

test('the phone that has asked for tasks in the chat hears of them', async () => {
  const { id: projectId } = core.project(makeRepo().path)
  const tasks = [{ title: 'One', description: 'Do it.' }]
  core.agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'It is on the board.', tasks } }] })
  const phone = pairPhone()
  const reply = await replyTo(await phone.get<ChatSnapshot>('chat.send', { projectId, content: 'Create a task' }))
  // One inner list for each created task: a single task with a single watcher gives [[phone.id]],
  // so a second task or watcher would fail here too.
  expect(reply.createdTaskIds.map(taskWatchers)).toEqual([[phone.id]])
  // The message is real but belongs to the first project. The pair of ids has to match, and a
  // mismatch is answered as if there were no such message.
  const foreign = { projectId: core.project(makeRepo().path).id, messageId: reply.id }
  await expect(phone.get('chat.cancel', foreign)).rejects.toThrow('not_found: Message not found in this project.')
})

test('what a phone has the agent do ends with its access, and what another has it do goes on', async () => {
  // A hanging agent does not end its turn by itself, so a cancelled status further down must come
  // from the revocation.
  core.agents.play({ rules: [{ when: { role: 'chat' }, do: [{ hang: true }] }] })
  const phones = [pairPhone(), pairPhone()] as const
  const [removed, kept] = await Promise.all(
    phones.map(({ get }) => {
      const { id: projectId } = core.project(makeRepo().path)
      return get<ChatSnapshot>('chat.send', { projectId, content: 'Tidy up' })
    }),
  )
  const hanging = (): number => core.agents.journal().filter(({ event }) => event === 'hang').length
  // Both agents have to be at work before the phone is revoked. Otherwise the second turn could
  // still be running merely because it had started late.
  await expect.poll(hanging).toBe(2)
  localRevoke(phones[0].id)
  expect(await replyTo(removed!)).toMatchObject({ status: 'cancelled' })
  expect(getChatMessage(kept!.activeMessageId!)).toMatchObject({ status: 'running' })
})

test('a phone approves what needs no token, which is then carried out also without the phone', async () => {
  const repo = makeRepo({ 'a.txt': 'old\n' })
  const project = core.project(repo.path, { chatMode: 'agent', repos: ['.'] })
  const projectId = project.id
  const [, reply] = recordChatTurn(projectId, 'Go', project.settings.agents.orchestrator, { mode: 'agent' })
  // The turn is recorded and ended by hand, which gives the approvals a message to hang on without
  // an agent run.
  endChatTurn(reply.id, 'completed', null)
  const request = (action: ApprovalRequest['action']): Promise<ChatApproval> =>
    requestApproval(projectId, reply.id, { title: 'May I?', reason: 'You asked for it.', action })
  repo.write({ 'a.txt': 'new\n' })
  const commit = await request({ kind: 'repo_commit', repo: '.', message: 'Renew', files: ['a.txt'] })
  const server = await request({
    kind: 'mcp_add',
    name: 'tools',
    transport: 'http',
    url: 'https://tools.example/mcp',
    auth: { kind: 'bearer' },
    enableForProject: true,
    allowAgent: false,
  })

  const phone = pairPhone()
  expect(await phone.get('chat.approvals', { projectId })).toMatchObject([{ id: commit.id }, { id: server.id }])
  // The bearer authentication is what calls for a token here. The refusal leaves the approval
  // open, so the same one can be rejected next.
  await expect(phone.get('chat.approve', { projectId, approvalId: server.id })).rejects.toThrow(
    'forbidden: This approval requires a token. Approve it on the desktop.',
  )
  const no = { projectId, approvalId: server.id, note: 'No' }
  expect(await phone.get('chat.reject', no)).toMatchObject({ status: 'rejected' })
  const other = { projectId: core.project(makeRepo().path).id, approvalId: commit.id }
  await expect(phone.get('chat.approve', other)).rejects.toThrow('not_found: Approval not found in this project.')

  expect(await phone.get('chat.approve', { projectId, approvalId: commit.id })).toMatchObject({ status: 'approved' })
  // Access ends as soon as the approval is granted, so the result is read from the database and
  // polled until the commit is done.
  localRevoke(phone.id)
  await expect.poll(() => getChatApproval(commit.id)?.status).toBe('succeeded')
  expect(repo.git('log', '-1', '--format=%s')).toBe('Renew')
})
