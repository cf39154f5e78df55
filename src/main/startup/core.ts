import { join } from 'node:path'
import { version } from '../../../package.json'
import { dialogs, openExternal, secureStorage } from '../../platform/shell.ts'
import { initAttachments } from '../attachments.ts'
import { configureBackup } from '../backup/contents.ts'
import { applyPendingRestore, cancelUnanswered, sweepBackupLeftovers } from '../backup/restore.ts'
import { pruneCheckpoints } from '../checkpoints/prune.ts'
import { recoverApprovals } from '../chat/approvals/approvals.ts'
import {
  notifyChatAgentUnavailable,
  notifyChatBudget,
  notifyChatResult,
  notifyChatUser,
  startChatNotifications,
} from '../chat/notifications.ts'
import { recoverScheduledTurns, settleScheduledTurn } from '../chat/schedules/scheduledTurns.ts'
import { startChatScheduler } from '../chat/schedules/scheduler.ts'
import { startTaskTransitions } from '../chat/taskTransitions.ts'
import { recoverAgentFolders } from '../chat/turns/agentFolders.ts'
import { closeStaleReplies, recoverTurnChanges } from '../chat/turns/agentTurn.ts'
import { resetAgentAvailabilityCache } from '../chat/turns/availability.ts'
import { configureChatRuntime } from '../chat/turns/runtime.ts'
import { giveBackRoom, initDb } from '../db/open.ts'
import { recoverStaleRuns } from '../db/runs.ts'
import { onWorkersChanged } from '../db/workers.ts'
import { registerIpc } from '../ipc/register.ts'
import { cancelAllLogins, configureMcpLogin } from '../mcp/login/login.ts'
import { configureMcpStorage, openSecrets, openSecureStorage } from '../mcp/secrets.ts'
import { changed, openKey } from '../openrouter/connection.ts'
import { startOpenRouter } from '../openrouter/upkeep.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { settleDiscards, settleLandings, settleWorktrees } from '../operations/tasks/changes.ts'
import { configureSubscriptions } from '../accounts/store.ts'
import { startRemoteAccess } from '../remote/start.ts'
import { clearChatOrigin, watchChatTask } from '../remote/watches.ts'
import { endOnQuit } from './lifecycle.ts'
import { endRunningWorkOnQuit } from './runningWork.ts'
import { createWindow, onLastWindowClosed } from './window.ts'

/** On macOS the application goes on for weeks, and each turn in Agent mode leaves a checkpoint in every repository. */
const PRUNE_AGAIN_MS = 24 * 60 * 60_000

/**
 * Opens the store and repairs what the last run left behind before anybody can ask for anything. No program is started by
 * its name before `shellPath` has resolved.
 */
export async function openCore(userData: string, shellPath: Promise<void>): Promise<void> {
  const restore = applyPendingRestore(userData)
  if (restore.status === 'failed') tellOfFailedRestore(restore.error)
  sweepBackupLeftovers(userData)
  const db = initDb(userData)
  endOnQuit('database', 'store', () => db.close())
  endRunningWorkOnQuit()
  configureBackup({ userDataDir: userData, appVersion: version, decrypt })
  configureMcpStorage(secureStorage)
  configureMcpLogin(openExternal)
  onLastWindowClosed(() => {
    cancelAllLogins()
    cancelUnanswered()
  })
  initAttachments(join(userData, 'attachments'))
  configureSubscriptions(join(userData, 'subscriptions'))
  configureChatRuntime({ watchChatTask, clearChatOrigin })
  const interrupted = recoverStaleRuns()
  closeStaleReplies()
  recoverScheduledTurns()
  // Tasks still settle, and go, while the application quits.
  endOnQuit('outcomes of tasks', 'outcome', startTaskTransitions())
  onWorkersChanged(resetAgentAvailabilityCache)
  await shellPath
  if (operationsStopping()) return
  await recoverAgentFolders()
  await settleWorktrees(interrupted)
  await settleLandings()
  await recoverApprovals()
  await settleDiscards()
  await recoverTurnChanges()
  await pruneChat()
  if (operationsStopping()) return
  // A quit may have kept it from that.
  giveBackRoom().catch((error: unknown) => console.error('The database could not be made smaller', error))
  const pruning = setInterval(() => {
    pruneChat().catch((error: unknown) => console.error('Chat checkpoint pruning failed', error))
  }, PRUNE_AGAIN_MS)
  endOnQuit('pruning of the chat', 'work', () => clearInterval(pruning))
  registerIpc()
  // The window shows whether they can be used, and waits for nothing.
  Promise.all([openKey(), openSecrets()])
    .then(changed)
    .catch((error: unknown) => console.error('Stored secrets could not be opened', error))
  endOnQuit('hosted models', 'work', startOpenRouter())
  endOnQuit('remote access', 'work', startRemoteAccess(userData))
}

async function pruneChat(): Promise<void> {
  const { errors } = await pruneCheckpoints()
  if (errors.length > 0) console.error('Chat checkpoint pruning failed', errors)
}

/** Who has pressed "Restore" would take the data from before for that of the backup. */
function tellOfFailedRestore(reason: string): void {
  dialogs
    .errorBox(`The backup was not restored. kIVO goes on with the data from before.\n\n${reason}`)
    .catch((error: unknown) => console.error('The user could not be told', error))
}

/** Only a restore asks for it, which the user has pressed. */
async function decrypt(bytes: Uint8Array): Promise<string> {
  await openSecureStorage(true)
  return secureStorage.decryptString(bytes)
}

/** Lets the chat act without the user, and tell them. The window has to be there: it shows the notices. */
export function startAssistant(): void {
  endOnQuit('notices of the chat', 'work', startChatNotifications(createWindow))
  configureChatRuntime({
    notify: notifyChatUser,
    settled(reply) {
      if (operationsStopping()) return
      settleScheduledTurn(reply)
      notifyChatResult(reply)
    },
  })
  const notices = { budgetReached: notifyChatBudget, agentUnavailable: notifyChatAgentUnavailable }
  endOnQuit('schedules of the chat', 'work', startChatScheduler(notices))
}
