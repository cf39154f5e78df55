import { errorText } from '../../../shared/texts.ts'
import type { ChatSchedule, RepoActionResult } from '../../../shared/types.ts'
import { withRepositoryLock } from '../../base/locks.ts'
import { authorizeOperation } from '../../base/operationContext.ts'
import { runProjectShell } from '../../commands/shell.ts'
import { getChatSchedule } from '../../db/chatSchedules.ts'
import { getProject, updateProject } from '../../db/projects.ts'
import { getServer, saveServer } from '../../mcp/registry.ts'
import { executeRepoApproval } from '../../operations/repos.ts'
import { executeTaskApproval } from '../../operations/tasks/entries.ts'
import { activateSchedule } from '../schedules/schedules.ts'
import { chatRuntime } from '../turns/runtime.ts'
import type { ActionOf, TypedAction } from './actions.ts'
import { serverOf } from './mcpAction.ts'
import { commandCwd } from './preview.ts'
import { withoutLogins } from './pushPlan.ts'
import { StaleApproval } from './staleApproval.ts'

export interface Execution {
  /** Checks that the action may begin and marks it as begun. Called once, inside the action's own locks. */
  readonly claim: () => Promise<void>
  /** The token of a new MCP server. */
  readonly secret: string | undefined
}

const NEXT_TURN = 'It becomes available from the next agent turn.'

/** Carries out an approved action in the same locks as the user's own. The result may say that it has failed. */
export async function performAction(projectId: string, action: TypedAction, execution: Execution): Promise<unknown> {
  const { claim } = execution
  switch (action.kind) {
    case 'repo_commit':
    case 'repo_deploy':
      return executeRepoApproval(projectId, action, claim)
    case 'repo_push':
      return push(projectId, action, execution)
    case 'task_apply':
    case 'task_copy_to_main':
    case 'task_discard':
    case 'task_remove':
      return executeTaskApproval(action, claim)
    case 'command':
      return runCommand(projectId, action, execution)
    case 'mcp_add':
      return addServer(projectId, action, execution)
    case 'mcp_enable':
      return enableServer(projectId, action, execution)
    case 'mcp_disable':
      return disableServer(projectId, action, execution)
    case 'schedule_activate':
      return activate(projectId, action, execution)
  }
}

async function push(projectId: string, action: ActionOf<'repo_push'>, { claim }: Execution): Promise<RepoActionResult> {
  const { ok, message } = await executeRepoApproval(projectId, action, claim)
  return { ok, message: withoutLogins(message) }
}

function runCommand(projectId: string, action: ActionOf<'command'>, { claim }: Execution): Promise<unknown> {
  const cwd = commandCwd(projectId, action.cwd)
  return withRepositoryLock(cwd, async () => {
    await claim()
    authorizeOperation()
    return runProjectShell(getProject(projectId).path, cwd, action.command, action.timeoutSec)
  })
}

async function addServer(
  projectId: string,
  action: ActionOf<'mcp_add'>,
  { claim, secret }: Execution,
): Promise<RepoActionResult | string> {
  await claim()
  authorizeOperation()
  const { name, auth, enableForProject } = action
  const { id } = saveServer(serverOf(action), secret)
  if (enableForProject) switchServer(projectId, id, true)
  if (auth.kind !== 'oauth') {
    return `MCP server "${name}" saved${enableForProject ? ' and enabled for this project' : ''}. ${NEXT_TURN}`
  }
  try {
    await logIn(id)
  } catch (error) {
    const saved = `Saved "${name}"${enableForProject ? ' and enabled for this project' : ''}`
    const message = `${saved}; OAuth login failed or was cancelled: ${errorText(error)}. Log in from Settings → MCP.`
    return { ok: false, message }
  }
  return `MCP server "${name}" saved, logged in via OAuth${enableForProject ? ', and enabled for this project' : ''}. ${NEXT_TURN}`
}

async function logIn(serverId: string): Promise<void> {
  const { logInToMcpServer } = chatRuntime()
  if (!logInToMcpServer) throw new Error('this version of kIVO has no such logins yet')
  await logInToMcpServer(serverId)
}

async function enableServer(
  projectId: string,
  { serverId, allowAgent }: ActionOf<'mcp_enable'>,
  { claim }: Execution,
): Promise<string> {
  await claim()
  authorizeOperation()
  const { name } = saveServer({ ...getServer(serverId), allowAgent })
  switchServer(projectId, serverId, true)
  return `MCP server "${name}" enabled for this project${allowAgent ? ' and allowed in Agent mode' : ''}. ${NEXT_TURN}`
}

async function disableServer(
  projectId: string,
  { serverId }: ActionOf<'mcp_disable'>,
  { claim }: Execution,
): Promise<string> {
  await claim()
  authorizeOperation()
  switchServer(projectId, serverId, false)
  const { name } = getServer(serverId)
  return `MCP server "${name}" disabled for this project. It will no longer be supplied from the next agent turn.`
}

/** The settings are replaced whole: nothing may come between reading and writing them. */
function switchServer(projectId: string, serverId: string, on: boolean): void {
  const { settings } = getProject(projectId)
  updateProject(projectId, {
    settings: { ...settings, mcpOverrides: { ...settings.mcpOverrides, [serverId]: on } },
  })
}

async function activate(
  projectId: string,
  { scheduleId }: ActionOf<'schedule_activate'>,
  { claim }: Execution,
): Promise<ChatSchedule> {
  const revision = getChatSchedule(scheduleId)?.revision ?? 0
  await claim()
  try {
    return activateSchedule(projectId, scheduleId, revision)
  } catch (error) {
    throw new StaleApproval(errorText(error), { cause: error })
  }
}
