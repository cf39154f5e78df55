import { setTimeout as delay } from 'node:timers/promises'
import { isRecord, textOf } from '../../../shared/json.ts'
import { errorText } from '../../../shared/texts.ts'
import type { ApprovalStatus, ChatApproval } from '../../../shared/types.ts'
import { onceThereIsRoom } from '../../base/diskRoom.ts'
import { authorizeOperation, operationsStopping } from '../../base/operationContext.ts'
import { getChatApproval, getChatApprovalFingerprint, transitionChatApproval } from '../../db/chatApprovals.ts'
import { transaction } from '../../db/open.ts'
import { activeTurn } from '../turns/activeTurns.ts'
import { withChatProjectLock } from '../turns/projectLock.ts'
import { chatRuntime } from '../turns/runtime.ts'
import { actionSchema } from './actions.ts'
import { differenceOf } from './description.ts'
import { performAction } from './perform.ts'
import { describeAction } from './preview.ts'
import { goOnFrom } from './sequence.ts'
import { StaleApproval } from './staleApproval.ts'

/** A reply has begun in the last moment: the action waits for its end. */
class ChatConflict extends Error {
  override readonly name = 'ChatConflict'
}

const NOT_APPROVED = 'Approval is no longer approved'
const CHANGED = {
  state: 'The approved state changed. Request a new approval.',
  build:
    'kIVO has been updated since this was requested, and can’t compare the approved state any more. Request a new approval.',
}
const POLL_MS = 25

const executing = new Set<Promise<void>>()

/** Resolves when no approved action is under way. Those that still wait for their turn give up once quit has begun. */
export async function approvalsEnded(): Promise<void> {
  await Promise.allSettled(executing)
}

/** Carries out what the user has approved, once, as soon as no reply of the project is being written. */
export function executeApproval(approval: ChatApproval, secret?: string): Promise<void> {
  const execution = execute(approval, secret).finally(() => {
    executing.delete(execution)
    chatRuntime().freed?.()
  })
  executing.add(execution)
  return execution
}

/** Can wait for hours, so it asks for nothing but the running turn and the one row. */
async function execute({ id, projectId }: ChatApproval, secret: string | undefined): Promise<void> {
  while (isWaiting(id)) {
    if (!activeTurn(projectId)) {
      let attempted = Promise.resolve(false)
      const untilFree = (): Promise<void> =>
        new Promise((free) => {
          attempted = attempt(id, projectId, secret, free).finally(free)
        })
      await withChatProjectLock(projectId, untilFree)
      if (await attempted) return
    }
    await delay(POLL_MS, undefined, { ref: false })
  }
}

/** An approval that quit leaves behind is ended by the next start. */
function isWaiting(id: string): boolean {
  return !operationsStopping() && getChatApproval(id)?.status === 'approved'
}

type Outcome = { readonly status: ApprovalStatus; readonly text: string }

/** Whether the approval is done with. The caller holds the project's chat lock until `freeChat` is called. */
async function attempt(
  id: string,
  projectId: string,
  secret: string | undefined,
  freeChat: () => void,
): Promise<boolean> {
  if (!isWaiting(id)) return true
  let claimed = false
  let outcome: Outcome
  try {
    const action = actionSchema.parse(getChatApproval(id)?.action)
    const claim = async (): Promise<string | undefined> => {
      authorizeOperation()
      if (getChatApproval(id)?.status !== 'approved') throw new StaleApproval(NOT_APPROVED)
      assertNoTurn(projectId)
      const { fingerprint, approved } = await describeAction(projectId, action)
      authorizeOperation()
      const difference = differenceOf(getChatApprovalFingerprint(id), fingerprint)
      if (difference !== 'none') throw new StaleApproval(CHANGED[difference])
      assertNoTurn(projectId)
      if (!transitionChatApproval(id, 'approved', 'running')) throw new StaleApproval(NOT_APPROVED)
      claimed = true
      return approved
    }
    outcome = outcomeOf(await performAction(projectId, action, { claim, secret, freeChat }))
  } catch (error) {
    if (error instanceof ChatConflict) return false
    if (!claimed && operationsStopping()) return true
    outcome = { status: claimed && !(error instanceof StaleApproval) ? 'failed' : 'stale', text: errorText(error) }
  }
  const { status, text } = outcome
  await onceThereIsRoom(() => finishApproval(id, claimed ? 'running' : 'approved', status, withoutSecret(text, secret)))
  return true
}

function assertNoTurn(projectId: string): void {
  if (activeTurn(projectId)) throw new ChatConflict('A chat turn has begun')
}

function outcomeOf(result: unknown): Outcome {
  const fields = isRecord(result) ? result : {}
  const text = typeof result === 'string' ? result : (textOf(fields['message']) ?? textOf(fields['output']))
  return {
    status: fields['ok'] === false ? 'failed' : 'succeeded',
    text: text ?? (result === undefined || result === null ? 'Action completed.' : JSON.stringify(result)),
  }
}

/** Ends an approval and, where the agent wants to go on from the result, has the chat do so. */
export function finishApproval(
  id: string,
  from: 'approved' | 'running',
  status: ApprovalStatus,
  result: string,
): ChatApproval | undefined {
  return transaction(() => {
    const finished = transitionChatApproval(id, from, status, { result, finishedAt: Date.now() })
    if (finished) goOnFrom(finished)
    return finished
  })
}

export function withoutSecret(text: string, secret: string | undefined): string {
  return secret ? text.replaceAll(secret, '[redacted]') : text
}
