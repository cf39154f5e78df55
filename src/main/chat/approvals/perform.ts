/*
 * Runs an approved action and gives back what is reported about it. `performAction` picks the path
 * by the action's kind. Commits, pushes, deploys and task actions hand `claim` on to the operation
 * that carries them out; commands, MCP changes and schedules await it here. These settle first
 * what can fail early, then claim, then write, so that a rejected claim leaves servers, settings
 * and schedules as they were. A failure shows either as a thrown error or as a result with `ok:
 * false`, so callers have to look at both.
 */
import { errorText, withoutLogins } from '../../../shared/texts.ts'
import type { ApplyResult, CopyResult, RepoActionResult } from '../../../shared/types.ts'
import { withRepositoryLock } from '../../base/locks.ts'
import { authorizeOperation } from '../../base/operationContext.ts'
import { runProjectShell } from '../../commands/shell.ts'
import { getChatSchedule } from '../../db/chatSchedules.ts'
import { getProject, updateProject } from '../../db/projects.ts'
import { testConnection } from '../../mcp/connectionTest.ts'
import { loginToServer } from '../../mcp/login/login.ts'
import { deleteServer, getServer, saveServer } from '../../mcp/registry.ts'
import { openSecureStorage } from '../../mcp/secrets.ts'
import { executeRepoApproval } from '../../operations/repos.ts'
import { executeTaskApproval } from '../../operations/tasks/entries.ts'
import { activateSchedule } from '../schedules/schedules.ts'
import type { ActionOf, TypedAction } from './actions.ts'
import { applyText, copyText } from './landingText.ts'
import { serverOf, serverToRenew } from './mcpAction.ts'
import { commandCwd, scheduleTimes } from './preview.ts'
import { StaleApproval } from './staleApproval.ts'

export interface Execution {
  /**
   * Checks that the action may begin and marks it as begun. Called once, inside the action's own locks. Gives what git must
   * still find when it commits or pushes.
   */
  readonly claim: () => Promise<string | undefined>
  /** The token of a new MCP server. */
  readonly secret: string | undefined
  /** Lets replies begin while the action only waits for the user or a server. */
  readonly freeChat: () => void
}

/** From when on which agents have a server that the project has enabled. */
function availability(allowAgent: boolean): string {
  return allowAgent
    ? 'It becomes available from the next agent turn.'
    : "Tasks that the user starts get it. This chat doesn't: it is not allowed in Agent mode."
}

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
      // The kind matched here decides which result type the cast names, and with it which text is
      // made. Discard and remove need no such text and return the answer as it comes.
      return applyText(action.taskId, (await executeTaskApproval(action, claim)) as ApplyResult)
    case 'task_copy_to_main':
      return copyText((await executeTaskApproval(action, claim)) as CopyResult)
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
  // Resolved first, because the lock is taken on this folder. A bad path throws before the lock
  // and the claim, and still reaches the caller as a rejection, since `performAction` is async.
  const cwd = commandCwd(projectId, action.cwd)
  return withRepositoryLock(cwd, async () => {
    // Claimed only once the lock is held: a command that waits behind another hasn't begun yet. If
    // the claim rejects, the shell isn't started.
    await claim()
    authorizeOperation()
    return runProjectShell(getProject(projectId).path, cwd, action.command, action.timeoutSec)
  })
}

async function addServer(
  projectId: string,
  action: ActionOf<'mcp_add'>,
  { claim, secret, freeChat }: Execution,
): Promise<RepoActionResult | string> {
  const { name, auth, enableForProject, allowAgent } = action
  // Comes before the claim, so that a failure here leaves the action unbegun. A server with
  // neither a token nor OAuth has nothing to keep secret and skips it.
  if (secret || auth.kind === 'oauth') await openSecureStorage(true)
  await claim()
  authorizeOperation()
  // From here to `freeChat` nothing is awaited, so no other request can come between looking the
  // server up, saving it and enabling it.
  const known = serverToRenew(action)
  const { id } = saveServer(known ? { ...known, allowAgent } : serverOf(action), secret)
  if (enableForProject) switchServer(projectId, id, true)
  freeChat()
  // OAuth is tried by logging in, a token by testing the connection. With neither, `fault` stays
  // empty and the server counts as added.
  const fault = auth.kind === 'oauth' ? await loginFault(id) : secret && (await tokenFault(id))
  if (fault) {
    // One that can't be used would only be in the way of the next request.
    if (!known) deleteServer(id)
    const state = known ? 'still needs a login' : 'was not added'
    return { ok: false, message: `${fault} MCP server "${name}" ${state}. To try again, request it once more.` }
  }
  const done = auth.kind === 'oauth' ? 'saved, logged in via OAuth' : 'saved'
  const enabled = auth.kind === 'oauth' ? ', and enabled for this project' : ' and enabled for this project'
  return enableForProject
    ? `MCP server "${name}" ${done}${enabled}. ${availability(allowAgent)}`
    : `MCP server "${name}" ${done}. It is not enabled for this project.`
}

async function loginFault(id: string): Promise<string | undefined> {
  // A rejection becomes a sentence, so that the callers can still tidy up and answer. One final
  // period is cut before another is added: "Timed out." ends with one period, not two.
  return loginToServer(id).then(
    () => undefined,
    (error: unknown) => `OAuth login failed or was cancelled: ${errorText(error).replace(/\.$/, '')}.`,
  )
}

/** A server that can't be reached now may still know the token. */
async function tokenFault(id: string): Promise<string | undefined> {
  const answer = await testConnection(id)
  // Both parts must hold: a failed test without a refusal gives no fault, and the server stays.
  return !answer.ok && answer.refused ? 'The server refused the token.' : undefined
}

async function enableServer(
  projectId: string,
  { serverId, allowAgent }: ActionOf<'mcp_enable'>,
  { claim, freeChat }: Execution,
): Promise<RepoActionResult | string> {
  await claim()
  authorizeOperation()
  // Saved and enabled before the login state is looked at, so a login that fails below still
  // leaves the server enabled.
  const server = saveServer({ ...getServer(serverId), allowAgent })
  switchServer(projectId, serverId, true)
  const enabled = `MCP server "${server.name}" enabled for this project${allowAgent ? ' and allowed in Agent mode' : ''}.`
  if (server.authStatus !== 'needs_login') return `${enabled} ${availability(allowAgent)}`
  // A login can be carried out from here, but a token has to come from the user. Hence `ok:
  // false`, although the server is enabled.
  if (server.auth.kind !== 'oauth') {
    return {
      ok: false,
      message: `${enabled} It has no token yet: request \`mcp_add\` for it, and the user enters one.`,
    }
  }
  freeChat()
  const fault = await loginFault(serverId)
  return fault
    ? { ok: false, message: `${enabled} ${fault} To try again, request it once more.` }
    : `${enabled} ${availability(allowAgent)}`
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
  // Switching off stores `false` and doesn't drop the entry: with `{ a: true }` stored, switching
  // `b` off gives `{ a: true, b: false }`.
  updateProject(projectId, {
    settings: { ...settings, mcpOverrides: { ...settings.mcpOverrides, [serverId]: on } },
  })
}

async function activate(
  projectId: string,
  { scheduleId }: ActionOf<'schedule_activate'>,
  { claim }: Execution,
): Promise<string> {
  // Read before the claim is awaited, so that an edit made during that wait doesn't pass as the
  // revision to activate. A missing schedule gives 0.
  const revision = getChatSchedule(scheduleId)?.revision ?? 0
  await claim()
  // The claim stays outside, so its errors pass unchanged. One from the activation means that the
  // approval no longer fits, and keeps the original as its cause.
  try {
    const schedule = activateSchedule(projectId, scheduleId, revision)
    return [`Schedule "${schedule.title}" is active.`, ...scheduleTimes(schedule)].join('\n')
  } catch (error) {
    throw new StaleApproval(errorText(error), { cause: error })
  }
}
