import type { ApplyResult, CopyResult, RepoActionResult } from '../../../shared/types.ts'
import { getTask } from '../../db/tasks.ts'

// What has come of a landing, for the user and for the agent that goes on from it.

export function applyText(taskId: string, result: ApplyResult): RepoActionResult {
  // With something left to do it has landed all the same.
  if (!result.ok) return { ok: 'landed' in result, message: refusalText(result) }
  return { ok: true, message: [getTask(taskId).statusText, result.note].filter(Boolean).join('\n') }
}

export function copyText(result: CopyResult): RepoActionResult {
  if (!result.ok) return { ok: false, message: refusalText(result) }
  const { conflicts, warning } = result
  const next =
    conflicts.length > 0 ? `Resolve the conflicts there: ${conflicts.join(', ')}` : 'Review and commit there.'
  return { ok: true, message: ['Copied to the main checkout, uncommitted.', next, warning].filter(Boolean).join('\n') }
}

export function refusalText(result: Extract<ApplyResult, { readonly ok: false }>): string {
  switch (result.reason) {
    case 'conflict':
      return `Conflicts with main in ${result.files.length} file(s): ${result.files.join(', ')}`
    case 'dirty':
      return `Main checkout has uncommitted changes: ${result.files.join(', ')}. Commit them, or request this with \`stash\`.`
    case 'error':
      return result.message
  }
}
