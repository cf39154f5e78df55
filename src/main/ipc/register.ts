/*
 * Joins the window to the operations of the core. One table pairs each request with its operation
 * and the checks of its arguments, and serveRequests turns that table into handlers; MCP,
 * OpenRouter and chat bring tables of their own. In the other direction, listeners pass changes on
 * to the windows. Terminal input and resizing stand apart from the table, as messages that get no
 * answer.
 */
import { dialogs, onSend } from '../../platform/shell.ts'
import { IPC } from '../../shared/api.ts'
import type { Project } from '../../shared/types.ts'
import {
  getGlobalRoleDefaults,
  getGlobalWorkers,
  onRoleDefaultsChanged,
  onWorkersChanged,
  setGlobalRoleDefaults,
  setGlobalWorkers,
} from '../db/workers.ts'
import { onOpenRouterChanged } from '../openrouter/connection.ts'
import { cancelRestore } from '../backup/restore.ts'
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
import { chatRequests } from './chat.ts'
import {
  column,
  conflictMode,
  diffRequest,
  fileSelection,
  flag,
  landing,
  newTask,
  projectPatch,
  taskPatch,
  taskStart,
  text,
  texts,
  unchecked,
  uploads,
  usageRequest,
} from './inputs.ts'
import { mcpRequests } from './mcp.ts'
import { openrouterRequests } from './openrouter.ts'
import { serveRequests, tellWindows, type Requests } from './serve.ts'
import { registerWindowSink } from './windowSink.ts'

/** Opens the doors of the core to the window. Called once, when everything behind them is ready. */
export function registerIpc(): void {
  // Walks the nested table: an array becomes one handler, while an object is opened verb by verb,
  // so that the entry list under projects is served as projects.list. The table is a const
  // declared further down, which works because this line runs only when registerIpc is called,
  // after the module has been evaluated.
  serveRequests(requests)
  // Terminal data and size changes expect no answer, so they go through onSend. Starting and
  // ending a terminal are ordinary requests in the table.
  onSend(IPC.terminalWrite, (_sender, id: string, data: string) => writeTerminal(id, data))
  onSend(IPC.terminalResize, (_sender, id: string, cols: number, rows: number) => resizeTerminal(id, cols, rows))

  // tellWindows looks up the channel once, here, and gives back the listener that sends each later
  // payload to the windows. A family or event that KivoApi doesn't have fails to compile.
  onOpenRouterChanged(tellWindows('openrouter', 'onChanged'))
  onWorkersChanged(tellWindows('workers', 'onChanged'))
  onRoleDefaultsChanged(tellWindows('roleDefaults', 'onChanged'))
  onSubscriptionsChanged(tellWindows('subscriptions', 'onChanged'))
  // Events of the bus share one subscription, which picks the channel by the type of the event.
  // projectChanged and projectRemoved are held back there.
  registerWindowSink()
}

/** What answers each request of the window, with a check for each argument. */
const requests: Requests = {
  projects: {
    list: [projects.list],
    create: [createProject],
    update: [projects.update, text, projectPatch],
    remove: [projects.remove, text],
    context: [projects.context, text],
    searchFiles: [projects.searchFiles, text, unchecked, unchecked],
  },
  repos: {
    list: [repos.list, text],
    rescan: [repos.rescan, text],
    setHidden: [repos.setHidden, text, text, flag],
    setScanDepth: [repos.setScanDepth, text, unchecked],
    status: [repos.status, text, text],
    diff: [repos.diff, text, text, diffRequest],
    stage: [repos.stage, text, text, fileSelection],
    unstage: [repos.unstage, text, text, fileSelection],
    commit: [repos.commit, text, text, text],
    push: [repos.push, text, text],
    deploy: [repos.deploy, text, text],
  },
  documents: {
    list: [documents.list, text],
    read: [documents.read, text, text],
    remove: [documents.remove, text, text],
    reveal: [documents.reveal, text, text],
  },
  tasks: {
    list: [tasks.list, text],
    create: [tasks.create, newTask],
    update: [tasks.update, text, taskPatch],
    remove: [tasks.remove, text],
    move: [tasks.move, text, column, texts],
    start: [silently(tasks.start), text, taskStart],
    cancel: [tasks.cancel, text],
    requestChanges: [silently(tasks.requestChanges), text, text, uploads.optional()],
    steer: [silently(tasks.steer), text, text, uploads.optional()],
    addAttachments: [tasks.addAttachments, text, uploads],
    removeAttachment: [tasks.removeAttachment, text, text],
    attachmentData: [tasks.attachmentData, text, text],
    diffSummary: [tasks.diffSummary, text],
    diff: [tasks.diff, text],
    apply: [tasks.apply, text, landing],
    conflicts: [tasks.conflicts, text],
    copyToMain: [tasks.copyToMain, text, landing],
    resolveConflicts: [tasks.resolveConflicts, text, conflictMode],
    discard: [tasks.discard, text],
    runs: [tasks.runs, text],
    events: [tasks.events, text],
  },
  keepAwake: {
    get: [getKeepAwake],
    set: [setKeepAwake, flag],
    setUntilFinished: [setKeepAwakeUntilFinished, flag],
  },
  workers: {
    get: [getGlobalWorkers],
    set: [setGlobalWorkers, unchecked],
  },
  roleDefaults: {
    get: [getGlobalRoleDefaults],
    set: [setGlobalRoleDefaults, unchecked],
  },
  subscriptions: {
    list: [listAccounts],
    add: [addAccount, unchecked, text.nullish()],
    login: [loginAccount, text],
    remove: [removeAccount, text],
    setActive: [setActiveAccount, unchecked, text],
    rename: [renameAccount, text, text.nullable()],
  },
  mcp: mcpRequests,
  backup: {
    create: [saveBackup],
    pickRestore: [pickRestore],
    applyRestore: [applyRestore, text],
    cancelRestore: [cancelRestore, text],
    dataPath: [userDataDir],
  },
  terminal: {
    ensure: [ensureTerminal, text, text],
    kill: [killTerminal, text],
  },
  models: [system.models],
  usage: [system.usage, usageRequest],
  openrouter: openrouterRequests,
  chat: chatRequests,
}

/** Asks for the folder; null when the user cancels. */
async function createProject(): Promise<Project | null> {
  // The request takes no arguments, and serve passes on only as many as have a check, so the path
  // comes from this dialog and not from the page.
  const path = await dialogs.openFolder({ title: 'Choose project folder' })
  if (path === null) return null
  // serve has already called this before the operation began, but the dialog may have been open
  // for a long time since. The second call stands between the user's choice and the new project:
  // if it throws, nothing is created.
  authorizeOperation()
  return createFromPath(path)
}

/** For operations whose result only phones get to see. */
function silently<Args extends readonly unknown[]>(
  operation: (...args: Args) => Promise<unknown>,
): (...args: Args) => Promise<void> {
  // Waits for the operation and drops its result: the window's promise resolves with undefined,
  // and a failure still rejects it. Without the await, the request would be answered before the
  // operation has ended, and its error would no longer reach the window. Args is taken over from
  // the operation, so the checks beside it in the table must still fit its arguments.
  return async (...args) => {
    await operation(...args)
  }
}
