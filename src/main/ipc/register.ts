import { type Channel, IPC } from '../../shared/api.ts'
import { dialogs, handleRequest, onSend, sendToWindows } from '../../platform/shell.ts'
import {
  getGlobalRoleDefaults,
  getGlobalWorkers,
  onRoleDefaultsChanged,
  onWorkersChanged,
  setGlobalRoleDefaults,
  setGlobalWorkers,
} from '../db/workers.ts'
import { cancelRestore } from '../backup/restore.ts'
import { deleteServer, listServerViews, saveServer } from '../mcp/registry.ts'
import { removeSecret } from '../mcp/secrets.ts'
import { getKeepAwake, setKeepAwake, setKeepAwakeUntilFinished } from '../power/keepAwake.ts'
import { documents } from '../services/documents.ts'
import { authorizeOperation } from '../base/operationContext.ts'
import { createFromPath, projects } from '../services/projects.ts'
import { repos } from '../operations/repos.ts'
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
} from '../accounts/service.ts'
import { ensureTerminal, killTerminal, resizeTerminal, writeTerminal } from '../terminal/terminals.ts'
import { userDataDir } from '../base/userData.ts'
import { applyRestore, pickRestore, saveBackup } from './backups.ts'
import {
  checkInputs,
  column,
  conflictMode,
  diffRequest,
  fileSelection,
  flag,
  landing,
  mcpServer,
  newTask,
  projectPatch,
  taskPatch,
  taskStart,
  text,
  texts,
  unchecked,
  uploads,
  usageRequest,
  type Inputs,
} from './inputs.ts'
import { registerWindowSink } from './windowSink.ts'

/** Opens the doors of the core to the window. Called once, when everything behind them is ready. */
export function registerIpc(): void {
  registerProjects()
  registerTasks()
  registerSettings()
  registerTerminals()
  registerWindowSink()
}

/** Binds a request channel to the operation that serves it, with the page's arguments as they came once they fit. */
function serve<Args extends readonly unknown[]>(
  channel: Channel,
  operation: (...args: Args) => unknown,
  ...inputs: Inputs<Args>
): void {
  handleRequest<Args>(channel, (_sender, ...args) => {
    authorizeOperation()
    checkInputs(channel, inputs, args)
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
  serve(IPC.projectsUpdate, projects.update, text, projectPatch)
  serve(IPC.projectsRemove, projects.remove, text)
  serve(IPC.projectsContext, projects.context, text)
  serve(IPC.projectsSearchFiles, projects.searchFiles, text, unchecked, unchecked)

  serve(IPC.reposList, repos.list, text)
  serve(IPC.reposRescan, repos.rescan, text)
  serve(IPC.reposSetHidden, repos.setHidden, text, text, flag)
  serve(IPC.reposSetScanDepth, repos.setScanDepth, text, unchecked)
  serve(IPC.reposStatus, repos.status, text, text)
  serve(IPC.reposDiff, repos.diff, text, text, diffRequest)
  serve(IPC.reposStage, repos.stage, text, text, fileSelection)
  serve(IPC.reposUnstage, repos.unstage, text, text, fileSelection)
  serve(IPC.reposCommit, repos.commit, text, text, text)
  serve(IPC.reposPush, repos.push, text, text)
  serve(IPC.reposDeploy, repos.deploy, text, text)

  serve(IPC.documentsList, documents.list, text)
  serve(IPC.documentsRead, documents.read, text, text)
  serve(IPC.documentsRemove, documents.remove, text, text)
  serve(IPC.documentsReveal, documents.reveal, text, text)
}

function registerTasks(): void {
  serve(IPC.tasksList, tasks.list, text)
  serve(IPC.tasksCreate, tasks.create, newTask)
  serve(IPC.tasksUpdate, tasks.update, text, taskPatch)
  serve(IPC.tasksRemove, tasks.remove, text)
  serve(IPC.tasksMove, tasks.move, text, column, texts)
  serve(IPC.tasksStart, silently(tasks.start), text, taskStart)
  serve(IPC.tasksCancel, tasks.cancel, text)
  serve(IPC.tasksRequestChanges, silently(tasks.requestChanges), text, text, uploads.optional())
  serve(IPC.tasksSteer, silently(tasks.steer), text, text, uploads.optional())
  serve(IPC.tasksAddAttachments, tasks.addAttachments, text, uploads)
  serve(IPC.tasksRemoveAttachment, tasks.removeAttachment, text, text)
  serve(IPC.tasksAttachmentData, tasks.attachmentData, text, text)
  serve(IPC.tasksDiffSummary, tasks.diffSummary, text)
  serve(IPC.tasksDiff, tasks.diff, text)
  serve(IPC.tasksApply, tasks.apply, text, landing)
  serve(IPC.tasksConflicts, tasks.conflicts, text)
  serve(IPC.tasksCopyToMain, tasks.copyToMain, text, landing)
  serve(IPC.tasksResolveConflicts, tasks.resolveConflicts, text, conflictMode)
  serve(IPC.tasksDiscard, tasks.discard, text)
  serve(IPC.tasksRuns, tasks.runs, text)
  serve(IPC.tasksEvents, tasks.events, text)
}

function registerSettings(): void {
  serve(IPC.models, system.models)
  serve(IPC.usage, system.usage, usageRequest)

  serve(IPC.workersGet, getGlobalWorkers)
  serve(IPC.workersSet, setGlobalWorkers, unchecked)
  serve(IPC.roleDefaultsGet, getGlobalRoleDefaults)
  serve(IPC.roleDefaultsSet, setGlobalRoleDefaults, unchecked)
  onWorkersChanged((roster) => sendToWindows(IPC.evWorkersChanged, roster))
  onRoleDefaultsChanged((defaults) => sendToWindows(IPC.evRoleDefaultsChanged, defaults))

  serve(IPC.subscriptionsList, listAccounts)
  serve(IPC.subscriptionsAdd, addAccount, unchecked, text.nullish())
  serve(IPC.subscriptionsLogin, loginAccount, text)
  serve(IPC.subscriptionsRemove, removeAccount, text)
  serve(IPC.subscriptionsSetActive, setActiveAccount, unchecked, text)
  serve(IPC.subscriptionsRename, renameAccount, text, text.nullable())
  onSubscriptionsChanged(() => sendToWindows(IPC.evSubscriptionsChanged))

  serve(IPC.mcpList, () => listServerViews())
  serve(IPC.mcpSave, saveServer, mcpServer, unchecked)
  serve(IPC.mcpDelete, deleteServer, text)
  serve(IPC.mcpLogout, removeSecret, text)

  serve(IPC.backupCreate, () => saveBackup())
  serve(IPC.backupPickRestore, () => pickRestore())
  serve(IPC.backupApplyRestore, applyRestore, text)
  serve(IPC.backupCancelRestore, cancelRestore, text)
  serve(IPC.backupDataPath, () => userDataDir())

  serve(IPC.keepAwakeGet, () => getKeepAwake())
  serve(IPC.keepAwakeSet, setKeepAwake, flag)
  serve(IPC.keepAwakeSetUntilFinished, setKeepAwakeUntilFinished, flag)
}

function registerTerminals(): void {
  serve(IPC.terminalEnsure, (id: string, cwd: string) => ensureTerminal(id, cwd), text, text)
  serve(IPC.terminalKill, killTerminal, text)
  onSend(IPC.terminalWrite, (_sender, id: string, data: string) => writeTerminal(id, data))
  onSend(IPC.terminalResize, (_sender, id: string, cols: number, rows: number) => resizeTerminal(id, cols, rows))
}
