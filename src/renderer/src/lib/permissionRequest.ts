import { hasPermissionNeedsInputAttr, isPermissionQuestionText } from '../../../shared/needsInput.ts'
import type { Task } from '../../../shared/types.ts'
import { splitNeedsInputText } from './needsInput.ts'

/** Whether any question in the text is marked as a request for permission. */
export function hasPermissionTag(text: string): boolean {
  return [...text.matchAll(/<needs_input(\s[^<>]*)?>/gi)].some(([, attributes]) =>
    hasPermissionNeedsInputAttr(attributes),
  )
}

/** Whether a task waits for a yes or no, as far as the task alone can tell. */
export function isTaskPermissionRequest({ runState, needsInputKind, statusText }: Task): boolean {
  if (runState !== 'needs_input') return false
  if (needsInputKind) return needsInputKind === 'permission'
  return hasPermissionTag(statusText ?? '') || isPermissionQuestionText(splitNeedsInputText(statusText).question)
}
