import { isPermissionQuestionText } from '../../shared/needsInput.ts'
import { cut } from '../../shared/texts.ts'
import { finishNeedsInput } from './control.ts'

const MAX_KEPT_REQUEST = 880

/** Leaves the task waiting for an answer to its planner, and reminds the user of the follow-up that was being planned. */
export function askUser(taskId: string, question: string, request = ''): void {
  const kept = cut(request.trim(), MAX_KEPT_REQUEST)
  const kind = isPermissionQuestionText(question) ? 'permission' : 'question'
  finishNeedsInput(taskId, kept === '' ? question : `${question}\n\nFollow-up request: ${kept}`, kind)
}
