import { type Channel, IPC } from '../../shared/api.ts'
import { dialogs, handleRequest, onSend, sendToWindows } from '../../platform/shell.ts'
import {
  getGlobalRoleDefaults,
  getGlobalWorkers,
  onRoleDefaultsChanged,
  onWorkersChanged,
  setGlobalRoleDefaults,
  setGlobalWorkers,
} from '../agents/workers.ts'
import { cancelRestore } from '../backup/restore.ts'
import { deleteServer, listServerViews, saveServer } from '../mcp/registry.ts'
import { removeSecret } from '../mcp/secrets.ts'
import { getKeepAwake, setKeepAwake, setKeepAwakeUntilFinished } from '../power/keepAwake.ts'
import { documents } from '../services/documents.ts'
import { authorizeOperation } from '../services/operationContext.ts'
import { createFromPath, projects } from '../services/projects.ts'
import { repos } from '../services/repos.ts'
import { system } from '../services/system.ts'
import { tasks } from '../services/tasks.ts'
import {
  addAccount,
  listAccounts,
  loginAccount,
  onSubscriptionsChanged,
  removeAccount,
  renameAccount,
  setActiveAccount,
} from '../subscriptions/service.ts'
import { ensureTerminal, killTerminal, resizeTerminal, writeTerminal } from '../terminal/terminals.ts'
import { userDataDir } from '../userData.ts'
import { applyRestore, pickRestore, saveBackup } from './backups.ts'
import { registerWindowSink } from './windowSink.ts'

/** Opens the doors of the core to the window. Called once, when everything behind them is ready. */
export function registerIpc(): void {
  registerProjects()
  registerTasks()
  registerSettings()
  registerTerminals()
  registerWindowSink()
}

/** Binds a request channel to the operation that serves it, with the page's arguments as they came. */
function serve<Args extends readonly unknown[]>(channel: Channel, operation: (...args: Args) => unknown): void {
  handleRequest<Args>(channel, (_sender, ...args) => {
    authorizeOperation()
    return operation(...args)
  })
}

/** For operations whose result only phones get to see. */
function silently<Args extends readonly unknown[]>(
  operation: (...args: Args) => Promise<unknown>,
): (...args: Args) => Promise<void> {
  return async (...args) => {
    await operation(...args)
  }
}

function registerProjects(): void {
  serve(IPC.projectsList, projects.list)
  serve(IPC.projectsCreate, async () => {
    const path = await dialogs.openFolder({ title: 'Choose project folder' })
    if (path === null) return null
    authorizeOperation()
    return createFromPath(path)
  })
  serve(IPC.projectsUpdate, projects.update)
  serve(IPC.projectsRemove, projects.remove)
  serve(IPC.projectsContext, projects.context)
  serve(IPC.projectsSearchFiles, projects.searchFiles)

  serve(IPC.reposList, repos.list)
  serve(IPC.reposRescan, repos.rescan)
  serve(IPC.reposSetHidden, repos.setHidden)
  serve(IPC.reposSetScanDepth, repos.setScanDepth)
  serve(IPC.reposStatus, repos.status)
  serve(IPC.reposDiff, repos.diff)
  serve(IPC.reposStage, repos.stage)
  serve(IPC.reposUnstage, repos.unstage)
  serve(IPC.reposCommit, repos.commit)
  serve(IPC.reposPush, repos.push)
  serve(IPC.reposDeploy, repos.deploy)

  serve(IPC.documentsList, documents.list)
  serve(IPC.documentsRead, documents.read)
  serve(IPC.documentsRemove, documents.remove)
  serve(IPC.documentsReveal, documents.reveal)
}

function registerTasks(): void {
  serve(IPC.tasksList, tasks.list)
  serve(IPC.tasksCreate, tasks.create)
  serve(IPC.tasksUpdate, tasks.update)
  serve(IPC.tasksRemove, tasks.remove)
  serve(IPC.tasksMove, tasks.move)
  serve(IPC.tasksStart, silently(tasks.start))
  serve(IPC.tasksCancel, tasks.cancel)
  serve(IPC.tasksRequestChanges, silently(tasks.requestChanges))
  serve(IPC.tasksSteer, silently(tasks.steer))
  serve(IPC.tasksAddAttachments, tasks.addAttachments)
  serve(IPC.tasksRemoveAttachment, tasks.removeAttachment)
  serve(IPC.tasksAttachmentData, tasks.attachmentData)
  serve(IPC.tasksDiffSummary, tasks.diffSummary)
  serve(IPC.tasksDiff, tasks.diff)
  serve(IPC.tasksApply, tasks.apply)
  serve(IPC.tasksConflicts, tasks.conflicts)
  serve(IPC.tasksCopyToMain, tasks.copyToMain)
  serve(IPC.tasksResolveConflicts, tasks.resolveConflicts)
  serve(IPC.tasksDiscard, tasks.discard)
  serve(IPC.tasksRuns, tasks.runs)
  serve(IPC.tasksEvents, tasks.events)
}

function registerSettings(): void {
  serve(IPC.models, system.models)
  serve(IPC.usage, system.usage)

  serve(IPC.workersGet, getGlobalWorkers)
  serve(IPC.workersSet, setGlobalWorkers)
  serve(IPC.roleDefaultsGet, getGlobalRoleDefaults)
  serve(IPC.roleDefaultsSet, setGlobalRoleDefaults)
  onWorkersChanged((roster) => sendToWindows(IPC.evWorkersChanged, roster))
  onRoleDefaultsChanged((defaults) => sendToWindows(IPC.evRoleDefaultsChanged, defaults))

  serve(IPC.subscriptionsList, listAccounts)
  serve(IPC.subscriptionsAdd, addAccount)
  serve(IPC.subscriptionsLogin, loginAccount)
  serve(IPC.subscriptionsRemove, removeAccount)
  serve(IPC.subscriptionsSetActive, setActiveAccount)
  serve(IPC.subscriptionsRename, renameAccount)
  onSubscriptionsChanged(() => sendToWindows(IPC.evSubscriptionsChanged))

  serve(IPC.mcpList, () => listServerViews())
  serve(IPC.mcpSave, saveServer)
  serve(IPC.mcpDelete, deleteServer)
  serve(IPC.mcpLogout, removeSecret)

  serve(IPC.backupCreate, () => saveBackup())
  serve(IPC.backupPickRestore, () => pickRestore())
  serve(IPC.backupApplyRestore, applyRestore)
  serve(IPC.backupCancelRestore, cancelRestore)
  serve(IPC.backupDataPath, () => userDataDir())

  serve(IPC.keepAwakeGet, () => getKeepAwake())
  serve(IPC.keepAwakeSet, setKeepAwake)
  serve(IPC.keepAwakeSetUntilFinished, setKeepAwakeUntilFinished)
}

function registerTerminals(): void {
  serve(IPC.terminalEnsure, (id: string, cwd: string) => ensureTerminal(id, cwd))
  serve(IPC.terminalKill, killTerminal)
  onSend(IPC.terminalWrite, (_sender, id: string, data: string) => writeTerminal(id, data))
  onSend(IPC.terminalResize, (_sender, id: string, cols: number, rows: number) => resizeTerminal(id, cols, rows))
}
