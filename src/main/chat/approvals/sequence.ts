import { stripVTControlCharacters } from 'node:util'
import { cutFront } from '../../../shared/texts.ts'
import type { ChatApproval } from '../../../shared/types.ts'
import { operationContext, operationsStopping } from '../../base/operationContext.ts'
import { groupBy } from '../../base/grouped.ts'
import { chatApprovalsIn, heldBackBy, holdBack, transitionChatApproval } from '../../db/chatApprovals.ts'
import { findTask } from '../../db/tasks.ts'
import { hasOwnWorktree } from '../../operations/tasks/access.ts'
import { enqueueFollowUp } from '../schedules/followUps.ts'
import { actionSchema, type TypedAction } from './actions.ts'
import { describeAction, NothingToCommit } from './preview.ts'

// A commit or a landing makes another push or deployment of what the user has read. So these come one after the other.

const MAX_TOLD_RESULT = 4000

/** Ends what the user has committed or landed by hand meanwhile: agreeing to it would only have the chat learn so. */
export async function endWhatIsDone(projectId: string, before: TypedAction): Promise<void> {
  for (const { id, action } of chatApprovalsIn('pending', projectId)) {
    const change = actionSchema.parse(action)
    if (!changesWhatLeaves(change, before) || !(await isDone(projectId, change))) continue
    transitionChatApproval(id, 'pending', 'stale', { finishedAt: Date.now(), result: 'This has been done by hand.' })
  }
}

async function isDone(projectId: string, change: TypedAction): Promise<boolean> {
  if ('taskId' in change) return !hasOwnWorktree(findTask(change.taskId)!)
  return describeAction(projectId, change).then(
    () => false,
    (error: unknown) => error instanceof NothingToCommit,
  )
}

/** An agent that asks for all steps in one reply is told to wait, and goes on once the user has decided on the earlier one. */
export function assertNothingComesFirst(
  messageId: string,
  projectId: string,
  title: string,
  action: TypedAction,
): void {
  const open = (['running', 'approved', 'pending'] as const).flatMap((status) => chatApprovalsIn(status, projectId))
  const ofThisReply = open.filter((approval) => approval.messageId === messageId)
  const first = ofThisReply.find((approval) => changesWhatLeaves(actionSchema.parse(approval.action), action))
  if (!first) return
  holdBack(first.id, title)
  const wish = action.kind === 'repo_push' ? 'pushed' : 'deployed'
  throw new Error(
    `"${first.title}" comes first, because it changes what would be ${wish}. Request this again once the user has decided on that: the chat goes on by itself then.`,
  )
}

/** Has each conversation go on for which the end of an approval opens or changes something. */
export function goOnFrom(ended: ChatApproval): void {
  const overtaken = ended.status === 'succeeded' ? withdrawOvertaken(ended) : []
  if (operationsStopping()) return
  const groups = groupBy(overtaken, ({ conversationId }) => conversationId)
  const here = groups.get(ended.conversationId) ?? []
  // Of a conversation that is gone nobody waits for the next step.
  const next = ended.conversationId === null ? [] : [...heldBackBy(ended.id), ...here.map(({ title }) => title)]
  // The action is done, whatever has become of the rights of the one who has approved it.
  operationContext.runOutside(() => {
    if (next.length > 0 || (ended.continueAfter && ended.status !== 'rejected')) tellResult(ended, next)
    for (const [conversationId, withdrawn] of groups) {
      if (conversationId !== null && conversationId !== ended.conversationId) tellWithdrawn(ended, withdrawn)
    }
  })
}

function tellResult(ended: ChatApproval, next: readonly string[]): void {
  const { title, action, status, result } = ended
  goOn(ended, [
    `Action "${title}" (${action.kind}) ended as ${status}.`,
    'Result:',
    cutFront(stripVTControlCharacters(result ?? ''), MAX_TOLD_RESULT),
    ...next.map((other) => `"${other}" had to wait for this. Request it again if it is still wanted.`),
    'Continue from this result. Do not execute the approved action again.',
  ])
}

function tellWithdrawn(ended: ChatApproval, withdrawn: readonly ChatApproval[]): void {
  goOn(withdrawn[0]!, [
    `"${ended.title}", which another conversation had asked for, is done.`,
    ...withdrawn.map(
      ({ title }) => `It has changed what "${title}" would do. Request that again if it is still wanted.`,
    ),
  ])
}

function goOn({ id, projectId, messageId }: ChatApproval, lines: readonly string[]): void {
  enqueueFollowUp(projectId, lines.join('\n'), { depth: 0, approvalId: id, parentMessageId: messageId })
}

/** Takes back what was asked for before a commit or a landing, and would now be refused. */
function withdrawOvertaken(done: ChatApproval): readonly ChatApproval[] {
  const change = actionSchema.parse(done.action)
  const open = (['approved', 'pending'] as const).flatMap((status) => chatApprovalsIn(status, done.projectId))
  const overtaken = open.filter(({ action }) => changesWhatLeaves(change, actionSchema.parse(action)))
  const result = `"${done.title}" has changed this. Request a new approval.`
  for (const { id, status } of overtaken) {
    transitionChatApproval(id, status, 'stale', { finishedAt: Date.now(), result })
  }
  return overtaken
}

function changesWhatLeaves(change: TypedAction, later: TypedAction): boolean {
  if (later.kind !== 'repo_push' && later.kind !== 'repo_deploy') return false
  switch (change.kind) {
    case 'repo_commit':
      return change.repo === later.repo
    case 'task_copy_to_main':
      return later.kind === 'repo_deploy' && targetOf(change.taskId) === later.repo
    case 'task_apply':
      return targetOf(change.taskId) === later.repo
    default:
      return false
  }
}

function targetOf(taskId: string): string | undefined {
  const task = findTask(taskId)
  return task && (task.repo || '.')
}
