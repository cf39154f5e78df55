import type { ChatApproval } from '../../../shared/types.ts'
import { chatApprovalsIn, transitionChatApproval } from '../../db/chatApprovals.ts'
import { findTask } from '../../db/tasks.ts'
import { actionSchema, type TypedAction } from './actions.ts'

// A commit or a landing makes another push or deployment of what the user has read. So these come one after the other.

/** An agent that asks for all steps at once is told to wait, and goes on once the earlier step is done. */
export function assertNothingComesFirst(projectId: string, action: TypedAction): void {
  const open = (['running', 'approved', 'pending'] as const).flatMap((status) => chatApprovalsIn(status, projectId))
  const first = open.find((approval) => changesWhatLeaves(approval, action))
  if (!first) return
  if (!first.continueAfter) transitionChatApproval(first.id, first.status, first.status, { continueAfter: true })
  const wish = action.kind === 'repo_push' ? 'pushed' : 'deployed'
  throw new Error(
    `"${first.title}" comes first, because it changes what would be ${wish}. Request this again after it: the chat goes on by itself then.`,
  )
}

/** Takes back what was asked for before a commit or a landing, and would now be refused. Gives the titles. */
export function withdrawOvertaken(done: ChatApproval): readonly string[] {
  const open = (['approved', 'pending'] as const).flatMap((status) => chatApprovalsIn(status, done.projectId))
  const overtaken = open.filter(({ action }) => changesWhatLeaves(done, actionSchema.parse(action)))
  const result = `"${done.title}" has changed this. Request a new approval.`
  for (const { id, status } of overtaken) {
    transitionChatApproval(id, status, 'stale', { finishedAt: Date.now(), result })
  }
  return overtaken.map(({ title }) => title)
}

function changesWhatLeaves(change: ChatApproval, later: TypedAction): boolean {
  if (later.kind !== 'repo_push' && later.kind !== 'repo_deploy') return false
  const action = actionSchema.parse(change.action)
  switch (action.kind) {
    case 'repo_commit':
      return action.repo === later.repo
    case 'task_copy_to_main':
      return later.kind === 'repo_deploy' && targetOf(action.taskId) === later.repo
    case 'task_apply':
      return targetOf(action.taskId) === later.repo
    default:
      return false
  }
}

function targetOf(taskId: string): string | undefined {
  const task = findTask(taskId)
  return task && (task.repo || '.')
}
