import type { Env } from '../base/env.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/** Where git notes all that is run of it for a task just now, by the task's worktree. */
export const gitCallFiles = new Map<string, string>()

/** Short, for some programs run it thousands of times, and with all addresses as they are. */
const FORM = { GIT_TRACE2_EVENT_BRIEF: '1', GIT_TRACE2_EVENT_NESTING: '1', GIT_TRACE2_REDACT: '0' }

export function withGitCalls<Given extends Env>(folder: string, env: Given): Given {
  const file = gitCallFiles.get(taskWorktreeOf(folder)?.path ?? '')
  return file === undefined ? env : { ...env, ...FORM, GIT_TRACE2_EVENT: file }
}
