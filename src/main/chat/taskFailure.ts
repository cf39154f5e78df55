import type { Task } from '../../shared/types.ts'
import { sha256 } from '../base/digest.ts'
import { ServiceError } from '../base/errors.ts'
import { getChatFailureContext, saveChatFailureContext } from '../db/chatFailures.ts'
import { getChatMessage } from '../db/chatMessages.ts'
import { transaction } from '../db/open.ts'
import { latestRun, listRunEvents } from '../db/runs.ts'
import { readChatState, writeChatState } from './schedules/state.ts'
import { AssistantToolError } from './turns/assistantTools.ts'

/** Names the way in which a task has failed: the same again when it fails the same way once more. Nothing for other tasks. */
export function taskFailureKey({ id, runState, statusText }: Task): string | undefined {
  if (runState !== 'failed') return undefined
  const run = latestRun(id)
  const errors = (run ? listRunEvents(run.id) : []).flatMap(({ event }) =>
    event.type === 'stderr' || (event.type === 'result' && event.isError) ? [event.text] : [],
  )
  const signature = errors.length > 0 ? errors.join('\n') : (statusText ?? '')
  return `${id}:${sha256(signature.trim() || 'failed')}`
}

/**
 * Lets a turn that no user has started set a failed task going again, once for each failure: or the two would keep each
 * other busy for ever. The caller holds the task's lock and starts the task next.
 */
export function reserveTaskRepair(task: Task, messageId: string): void {
  const message = getChatMessage(messageId)
  if (message?.projectId !== task.projectId || message.role !== 'assistant') {
    throw new ServiceError('forbidden', 'Repair turn does not belong to the project')
  }
  if (message.source === 'user') return
  const failure = taskFailureKey(task)
  if (failure === undefined) return
  transaction(() => {
    const key = `taskRepair:${task.projectId}:${failure}`
    if (readChatState(key) !== undefined) {
      throw new AssistantToolError(
        'limit',
        'This failure already received an automatic repair. Ask the user before retrying.',
      )
    }
    writeChatState(key, { messageId, createdAt: Date.now() })
    saveChatFailureContext('message', messageId, [...getChatFailureContext(messageId), failure])
  }, 'immediate')
}
