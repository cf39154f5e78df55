import { IPC, REMOTE_ACCESS_VERBS, type KivoApi, type Unsubscribe } from '../shared/api.ts'
import type { Connection } from './connection.ts'

/** Every member of `kivo` is one channel; its types stand in `KivoApi`. */
export function createApi(connection: Connection): KivoApi {
  type Request<Value> = (...args: readonly unknown[]) => Promise<Value>
  const request =
    <Value>(channel: string): Request<Value> =>
    (...args) =>
      connection.request(channel, args) as Promise<Value>
  const event =
    <Payload>(channel: string) =>
    (listener: (payload: Payload) => void): Unsubscribe =>
      connection.listen(channel, listener as (payload: unknown) => void)
  const send =
    (channel: string) =>
    (...args: readonly unknown[]): void =>
      connection.send(channel, args)

  const remoteAccess = Object.fromEntries(
    REMOTE_ACCESS_VERBS.map((verb) => [verb, request(`remoteAccess.${verb}`)]),
  ) as Record<(typeof REMOTE_ACCESS_VERBS)[number], Request<unknown>>

  return {
    openrouter: {
      connection: request(IPC.openrouterConnection),
      saveKey: request(IPC.openrouterSaveKey),
      removeKey: request(IPC.openrouterRemoveKey),
      test: request(IPC.openrouterTest),
      budget: request(IPC.openrouterBudget),
      setBudget: request(IPC.openrouterSetBudget),
      refreshModels: request(IPC.openrouterRefreshModels),
      catalog: request(IPC.openrouterCatalog),
      setEnabledModels: request(IPC.openrouterSetEnabledModels),
      setFallbackEnabled: request(IPC.openrouterSetFallbackEnabled),
      onChanged: event(IPC.evOpenrouterChanged),
    },
    mcp: {
      list: request(IPC.mcpList),
      save: request(IPC.mcpSave),
      delete: request(IPC.mcpDelete),
      login: request(IPC.mcpLogin),
      cancelLogin: request(IPC.mcpCancelLogin),
      logout: request(IPC.mcpLogout),
      test: request(IPC.mcpTest),
    },
    subscriptions: {
      list: request(IPC.subscriptionsList),
      add: request(IPC.subscriptionsAdd),
      login: request(IPC.subscriptionsLogin),
      remove: request(IPC.subscriptionsRemove),
      setActive: request(IPC.subscriptionsSetActive),
      rename: request(IPC.subscriptionsRename),
      onChanged: event(IPC.evSubscriptionsChanged),
    },
    backup: {
      create: request(IPC.backupCreate),
      pickRestore: request(IPC.backupPickRestore),
      applyRestore: request(IPC.backupApplyRestore),
      cancelRestore: request(IPC.backupCancelRestore),
      dataPath: request(IPC.backupDataPath),
    },
    workers: {
      get: request(IPC.workersGet),
      set: request(IPC.workersSet),
      onChanged: event(IPC.evWorkersChanged),
    },
    roleDefaults: {
      get: request(IPC.roleDefaultsGet),
      set: request(IPC.roleDefaultsSet),
      onChanged: event(IPC.evRoleDefaultsChanged),
    },
    remoteAccess: {
      ...remoteAccess,
      onStatus: event(IPC.evRemoteAccessStatus),
      onPairing: event(IPC.evRemoteAccessPairing),
      onDevices: event(IPC.evRemoteAccessDevices),
    },
    projects: {
      list: request(IPC.projectsList),
      create: request(IPC.projectsCreate),
      update: request(IPC.projectsUpdate),
      remove: request(IPC.projectsRemove),
      context: request(IPC.projectsContext),
      searchFiles: request(IPC.projectsSearchFiles),
    },
    repos: {
      list: request(IPC.reposList),
      rescan: request(IPC.reposRescan),
      setHidden: request(IPC.reposSetHidden),
      setScanDepth: request(IPC.reposSetScanDepth),
      status: request(IPC.reposStatus),
      diff: request(IPC.reposDiff),
      stage: request(IPC.reposStage),
      unstage: request(IPC.reposUnstage),
      commit: request(IPC.reposCommit),
      push: request(IPC.reposPush),
      deploy: request(IPC.reposDeploy),
    },
    documents: {
      list: request(IPC.documentsList),
      read: request(IPC.documentsRead),
      remove: request(IPC.documentsRemove),
      reveal: request(IPC.documentsReveal),
    },
    models: request(IPC.models),
    usage: request(IPC.usage),
    keepAwake: {
      get: request(IPC.keepAwakeGet),
      set: request(IPC.keepAwakeSet),
      setUntilFinished: request(IPC.keepAwakeSetUntilFinished),
    },
    chat: {
      conversations: request(IPC.chatConversations),
      createConversation: request(IPC.chatCreateConversation),
      deleteConversation: request(IPC.chatDeleteConversation),
      history: request(IPC.chatHistory),
      send: request(IPC.chatSend),
      attachmentData: request(IPC.chatAttachmentData),
      cancel: request(IPC.chatCancel),
      clear: request(IPC.chatClear),
      schedules: request(IPC.chatSchedules),
      agentAvailability: request(IPC.chatAgentAvailability),
      createSchedule: request(IPC.chatScheduleCreate),
      updateSchedule: request(IPC.chatScheduleUpdate),
      removeSchedule: request(IPC.chatScheduleRemove),
      runScheduleNow: request(IPC.chatScheduleRun),
      approvals: request(IPC.chatApprovals),
      approve: request(IPC.chatApprove),
      reject: request(IPC.chatReject),
      undoTurn: request(IPC.chatUndoTurn),
      setViewState: request(IPC.chatSetViewState),
    },
    tasks: {
      list: request(IPC.tasksList),
      create: request(IPC.tasksCreate),
      update: request(IPC.tasksUpdate),
      remove: request(IPC.tasksRemove),
      move: request(IPC.tasksMove),
      start: request(IPC.tasksStart),
      cancel: request(IPC.tasksCancel),
      requestChanges: request(IPC.tasksRequestChanges),
      steer: request(IPC.tasksSteer),
      addAttachments: request(IPC.tasksAddAttachments),
      removeAttachment: request(IPC.tasksRemoveAttachment),
      attachmentData: request(IPC.tasksAttachmentData),
      diffSummary: request(IPC.tasksDiffSummary),
      diff: request(IPC.tasksDiff),
      apply: request(IPC.tasksApply),
      conflicts: request(IPC.tasksConflicts),
      copyToMain: request(IPC.tasksCopyToMain),
      resolveConflicts: request(IPC.tasksResolveConflicts),
      discard: request(IPC.tasksDiscard),
      runs: request(IPC.tasksRuns),
      events: request(IPC.tasksEvents),
    },
    terminal: {
      ensure: request(IPC.terminalEnsure),
      kill: request(IPC.terminalKill),
      write: send(IPC.terminalWrite),
      resize: send(IPC.terminalResize),
    },
    on: {
      chatChanged: event(IPC.evChatChanged),
      chatConversationChanged: event(IPC.evChatConversationChanged),
      chatConversationRemoved: event(IPC.evChatConversationRemoved),
      chatScheduleChanged: event(IPC.evChatScheduleChanged),
      chatScheduleRemoved: event(IPC.evChatScheduleRemoved),
      chatApprovalChanged: event(IPC.evChatApprovalChanged),
      openChat: event(IPC.evOpenChat),
      chatCleared: event(IPC.evChatCleared),
      taskChanged: event(IPC.evTaskChanged),
      taskRemoved: event(IPC.evTaskRemoved),
      runEvent: event(IPC.evRunEvent),
      runChanged: event(IPC.evRunChanged),
      terminalData: event(IPC.evTerminalData),
      terminalExit: event(IPC.evTerminalExit),
      deployOutput: event(IPC.evDeployOutput),
      keepAwakeChanged: event(IPC.evKeepAwakeChanged),
    },
  }
}
