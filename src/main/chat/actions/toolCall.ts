import { isAbsolute } from 'node:path'
import { ASSISTANT_TOOL_LIMITS, type AssistantToolName, type MutatingTool } from '../../../shared/assistantTools.ts'
import { errorText } from '../../../shared/texts.ts'
import { ServiceError } from '../../base/errors.ts'
import { projectPath } from '../../base/paths.ts'
import { getChatMessage } from '../../db/chatMessages.ts'
import { getChatSchedule } from '../../db/chatSchedules.ts'
import { getProject } from '../../db/projects.ts'
import { assertRepoFile, resolveRepo } from '../../operations/repos.ts'
import { assertTaskInProject } from '../../operations/tasks/access.ts'
import type { AssistantToolInput, RequestedAction } from '../../toolServers/assistant/inputs.ts'
import { validateMcpAction } from '../approvals/mcpAction.ts'
import { AssistantToolError, type AssistantToolSession, type AssistantToolsOptions } from '../turns/assistantTools.ts'

/** What a call is about, for the turn's log. */
export interface Subjects {
  taskId?: string
  scheduleId?: string
  approvalId?: string
}

/** One call of a tool while it is carried out. */
export interface ToolCall {
  readonly session: AssistantToolSession
  readonly options: AssistantToolsOptions
  /** Fails once the turn may no longer act, or no longer on this. For after each wait, right before a side effect. */
  readonly check: () => void
  /** Tools add what they create. */
  readonly subjects: Subjects
}

/** How each tool is carried out. */
export type Tools<Names extends AssistantToolName> = {
  readonly [Name in Names]: (input: AssistantToolInput<Name>, call: ToolCall) => object | Promise<object>
}

const MAX_DEPTH = 5

/** Books one use on the turn's budget. It stays booked, however the call ends. */
export function reserve({ counters }: AssistantToolSession, tool: MutatingTool): void {
  const limit = ASSISTANT_TOOL_LIMITS[tool]
  const used = counters.get(tool) ?? 0
  if (used >= limit) throw new AssistantToolError('limit', `${tool} reached its per-turn limit of ${limit}`)
  counters.set(tool, used + 1)
}

/** The depth of a follow-up that the turn makes. */
export function followUpDepth({ depth }: AssistantToolSession): number {
  if (!Number.isInteger(depth) || depth < 0 || depth >= MAX_DEPTH) {
    throw new AssistantToolError('limit', 'Maximum follow-up depth reached')
  }
  return depth + 1
}

/** Whether the turn may act now, and whether all that the call names belongs to its project. */
export function checkCall(session: AssistantToolSession, input: AssistantToolInput): void {
  const { projectId, messageId, mode, authorize } = session
  authorize()
  if (mode !== 'agent') throw new AssistantToolError('forbidden', 'Agent mode is required')
  getProject(projectId)
  const reply = getChatMessage(messageId)
  if (reply?.projectId !== projectId || reply.role !== 'assistant' || reply.status !== 'running') {
    throw new AssistantToolError('revoked', 'Agent turn is no longer active in this project')
  }
  if ('taskId' in input) assertTaskInProject(input.taskId, projectId)
  if ('scheduleId' in input && getChatSchedule(input.scheduleId)?.projectId !== projectId) {
    throw new AssistantToolError('not_found', 'Schedule not found in this project')
  }
  if ('action' in input) checkAction(projectId, input.action)
}

function checkAction(projectId: string, action: RequestedAction): void {
  switch (action.kind) {
    case 'command':
      if (isAbsolute(action.cwd)) {
        throw new AssistantToolError('forbidden', 'Command cwd must be relative to this project')
      }
      projectPath(getProject(projectId).path, action.cwd || '.')
      return
    case 'repo_commit':
      for (const file of action.files) assertRepoFile(projectId, action.repo, file)
      return
    case 'repo_push':
    case 'repo_deploy':
      resolveRepo(projectId, action.repo)
      return
    case 'task_apply':
    case 'task_copy_to_main':
    case 'task_discard':
    case 'task_remove':
      assertTaskInProject(action.taskId, projectId)
      return
    case 'mcp_add':
    case 'mcp_enable':
    case 'mcp_disable':
      try {
        validateMcpAction(projectId, action)
      } catch (error) {
        const isMissing = error instanceof ServiceError && error.code === 'not_found'
        const text = errorText(error) || 'Invalid MCP approval action'
        throw new AssistantToolError(isMissing ? 'not_found' : 'invalid_request', text)
      }
  }
}
