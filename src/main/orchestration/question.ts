import { isPermissionQuestionText } from '../../shared/needsInput.ts'
import { cut } from '../../shared/texts.ts'
import { ANSWERED_QUESTION, finishNeedsInput } from './control.ts'
import { isFollowUp, type TaskStart } from './taskRun.ts'

const MAX_KEPT_REQUEST = 880

/**
 * Leaves the task waiting for an answer. That will start it anew with an agent that remembers nothing, so the question
 * takes along what this start was asked to do. Earlier answers are kept whole: they stand at the end of their questions.
 */
export function askUser(start: Pick<TaskStart, 'options' | 'files'>, taskId: string, question: string): void {
  const request = isFollowUp(start) ? (start.options.feedback ?? '').trim() : ''
  const kept = request.startsWith(ANSWERED_QUESTION) ? request : cut(request, MAX_KEPT_REQUEST)
  const kind = isPermissionQuestionText(question) ? 'permission' : 'question'
  finishNeedsInput(taskId, kept === '' ? question : `${question}\n\nFollow-up request: ${kept}`, kind)
}
