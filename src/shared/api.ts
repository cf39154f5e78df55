/*
 * Fixes the contract between the window and the core: the names of the channels, the verbs of
 * remote access and the shape of `kivo`. Nothing here runs beyond two constant tables, from which
 * `Channel` and `RemoteAccessVerb` are derived, so a new entry widens its type by itself. The page
 * either calls a method and awaits the answer, or hands over a listener and gets back the function
 * that ends the subscription. Both ways share their record types, such as `Task` and
 * `KeepAwakeState`, so an answer and an event can update the same state.
 */
import type { McpServerConfig, McpServerView, McpTestResult } from './mcp.ts'
import type { OpenRouterBudget, OpenRouterCatalog, OpenRouterConnection } from './openrouterViews.ts'
import type { PairingEvent, PairingOffer, PhoneView, RemoteAccessSettings, RemoteAccessStatus } from './remoteAccess.ts'
import type {
  AgentConfig,
  AttachmentUpload,
  BackupResult,
  ChatApproval,
  ChatConversation,
  ChatMessage,
  ChatMode,
  ChatSchedule,
  ChatSnapshot,
  ConflictMode,
  ConflictReport,
  CopyResult,
  ApplyResult,
  DiffSummary,
  DocumentEntry,
  FileDiffRequest,
  FileSelection,
  KeepAwakeState,
  LandingRequest,
  LiveRunEvent,
  ModelOption,
  Project,
  ProjectContext,
  ProjectPatch,
  RepoActionResult,
  RepoStatus,
  RestorePreview,
  RoleDefaults,
  Run,
  RunEvent,
  ScheduleSpec,
  AccountListing,
  AccountLogin,
  SubscriptionAccount,
  SubscriptionProvider,
  SubscriptionUsageReport,
  UsageRequest,
  Task,
  TaskColumn,
  TaskCreateInput,
  TaskPatch,
  TaskStartRequest,
} from './types.ts'

/** Every channel between the window and the core, in the order of `kivo`. "terminal:write" and "terminal:resize" are one-way; "ev:…" and "…:changed" are events. */
export const IPC = {
  openrouterConnection: 'openrouter:connection',
  openrouterSaveKey: 'openrouter:saveKey',
  openrouterRemoveKey: 'openrouter:removeKey',
  openrouterTest: 'openrouter:test',
  openrouterBudget: 'openrouter:budget',
  openrouterSetBudget: 'openrouter:setBudget',
  openrouterRefreshModels: 'openrouter:refreshModels',
  openrouterCatalog: 'openrouter:catalog',
  openrouterSetEnabledModels: 'openrouter:setEnabledModels',
  openrouterSetFallbackEnabled: 'openrouter:setFallbackEnabled',
  evOpenrouterChanged: 'openrouter:changed',

  mcpList: 'mcp:list',
  mcpSave: 'mcp:save',
  mcpDelete: 'mcp:delete',
  mcpLogin: 'mcp:login',
  mcpCancelLogin: 'mcp:cancelLogin',
  mcpLogout: 'mcp:logout',
  mcpTest: 'mcp:test',

  subscriptionsList: 'subscriptions:list',
  subscriptionsAdd: 'subscriptions:add',
  subscriptionsLogin: 'subscriptions:login',
  subscriptionsRemove: 'subscriptions:remove',
  subscriptionsSetActive: 'subscriptions:setActive',
  subscriptionsRename: 'subscriptions:rename',
  evSubscriptionsChanged: 'subscriptions:changed',

  backupCreate: 'backup:create',
  backupPickRestore: 'backup:pickRestore',
  backupApplyRestore: 'backup:applyRestore',
  backupCancelRestore: 'backup:cancelRestore',
  backupDataPath: 'backup:dataPath',

  workersGet: 'workers:get',
  workersSet: 'workers:set',
  evWorkersChanged: 'workers:changed',

  roleDefaultsGet: 'roleDefaults:get',
  roleDefaultsSet: 'roleDefaults:set',
  evRoleDefaultsChanged: 'roleDefaults:changed',

  evRemoteAccessStatus: 'remoteAccess:status',
  evRemoteAccessPairing: 'remoteAccess:pairing',
  evRemoteAccessDevices: 'remoteAccess:devices',

  projectsList: 'projects:list',
  projectsCreate: 'projects:create',
  projectsUpdate: 'projects:update',
  projectsRemove: 'projects:remove',
  projectsContext: 'projects:context',
  projectsSearchFiles: 'projects:searchFiles',

  reposList: 'repos:list',
  reposRescan: 'repos:rescan',
  reposSetHidden: 'repos:setHidden',
  reposSetScanDepth: 'repos:setScanDepth',
  reposStatus: 'repos:status',
  reposDiff: 'repos:diff',
  reposStage: 'repos:stage',
  reposUnstage: 'repos:unstage',
  reposCommit: 'repos:commit',
  reposPush: 'repos:push',
  reposDeploy: 'repos:deploy',

  documentsList: 'documents:list',
  documentsRead: 'documents:read',
  documentsRemove: 'documents:remove',
  documentsReveal: 'documents:reveal',

  models: 'models:list',

  usage: 'usage:get',

  keepAwakeGet: 'keepAwake:get',
  keepAwakeSet: 'keepAwake:set',
  keepAwakeSetUntilFinished: 'keepAwake:setUntilFinished',

  chatConversations: 'chat:conversations',
  chatCreateConversation: 'chat:createConversation',
  chatDeleteConversation: 'chat:deleteConversation',
  chatHistory: 'chat:history',
  chatSend: 'chat:send',
  chatAttachmentData: 'chat:attachmentData',
  chatCancel: 'chat:cancel',
  chatClear: 'chat:clear',
  chatSchedules: 'chat:schedules',
  chatAgentAvailability: 'chat:agentAvailability',
  chatScheduleCreate: 'chat:scheduleCreate',
  chatScheduleUpdate: 'chat:scheduleUpdate',
  chatScheduleRemove: 'chat:scheduleRemove',
  chatScheduleRun: 'chat:scheduleRun',
  chatApprovals: 'chat:approvals',
  chatApprove: 'chat:approve',
  chatReject: 'chat:reject',
  chatUndoTurn: 'chat:undoTurn',
  chatWhyNotUndone: 'chat:whyNotUndone',
  chatSetViewState: 'chat:setViewState',

  tasksList: 'tasks:list',
  tasksCreate: 'tasks:create',
  tasksUpdate: 'tasks:update',
  tasksRemove: 'tasks:remove',
  tasksMove: 'tasks:move',
  tasksStart: 'tasks:start',
  tasksCancel: 'tasks:cancel',
  tasksRequestChanges: 'tasks:requestChanges',
  tasksSteer: 'tasks:steer',
  tasksAddAttachments: 'tasks:addAttachments',
  tasksRemoveAttachment: 'tasks:removeAttachment',
  tasksAttachmentData: 'tasks:attachmentData',
  tasksDiffSummary: 'tasks:diffSummary',
  tasksDiff: 'tasks:diff',
  tasksApply: 'tasks:apply',
  tasksConflicts: 'tasks:conflicts',
  tasksCopyToMain: 'tasks:copyToMain',
  tasksResolveConflicts: 'tasks:resolveConflicts',
  tasksDiscard: 'tasks:discard',
  tasksRuns: 'tasks:runs',
  tasksEvents: 'tasks:events',

  terminalEnsure: 'terminal:ensure',
  terminalKill: 'terminal:kill',
  terminalWrite: 'terminal:write',
  terminalResize: 'terminal:resize',

  evChatChanged: 'ev:chatChanged',
  evChatConversationChanged: 'ev:chatConversationChanged',
  evChatConversationRemoved: 'ev:chatConversationRemoved',
  evChatScheduleChanged: 'ev:chatScheduleChanged',
  evChatScheduleRemoved: 'ev:chatScheduleRemoved',
  evChatApprovalChanged: 'ev:chatApprovalChanged',
  evOpenChat: 'ev:openChat',
  evChatCleared: 'ev:chatCleared',
  evTaskChanged: 'ev:taskChanged',
  evTaskRemoved: 'ev:taskRemoved',
  evRunEvent: 'ev:runEvent',
  evRunChanged: 'ev:runChanged',
  evTerminalData: 'ev:terminalData',
  evTerminalExit: 'ev:terminalExit',
  evDeployOutput: 'ev:deployOutput',
  evKeepAwakeChanged: 'ev:keepAwakeChanged',
} as const

/**
 * The union of the channel strings, not of the keys: 'tasks:list' belongs to it, 'tasksList' does
 * not. It depends on the `as const` above, without which it would be plain `string`.
 */
export type Channel = (typeof IPC)[keyof typeof IPC]

/** The verbs of remote access; their channels are "remoteAccess." and the verb. */
export const REMOTE_ACCESS_VERBS = [
  'getSettings',
  'setSettings',
  'getStatus',
  'retry',
  'startPairing',
  'cancelPairing',
  'listDevices',
  'renameDevice',
  'removeDevice',
  'resetIdentity',
] as const

/**
 * Also needs its `as const`. The verbs match the request methods of `kivo.remoteAccess` by name,
 * so a method added there needs its verb here. The three subscriptions of that group are not verbs
 * and have their channels in `IPC`.
 */
export type RemoteAccessVerb = (typeof REMOTE_ACCESS_VERBS)[number]

/**
 * Whoever subscribes has to keep this and call it when done, as the cleanup in `useOpenRouter`
 * does.
 */
export type Unsubscribe = () => void
/**
 * Without a type argument the event carries no data: it says that something changed, and the
 * listener has to ask for the new state.
 */
type Subscribe<Payload = void> = (listener: (payload: Payload) => void) => Unsubscribe

/** The page's only way to the core: the object `kivo`. Every request resolves with the core's answer or rejects with its sentence. */
export interface KivoApi {
  /**
   * `saveKey`, `removeKey` and `test` answer with the same type as `connection`, so a page can
   * show the outcome without a second request.
   */
  readonly openrouter: {
    readonly connection: () => Promise<OpenRouterConnection>
    readonly saveKey: (input: { readonly key?: string }) => Promise<OpenRouterConnection>
    readonly removeKey: () => Promise<OpenRouterConnection>
    readonly test: () => Promise<OpenRouterConnection>
    readonly budget: () => Promise<OpenRouterBudget>
    /**
     * The field must be given, so null has to be written out: an empty object does not compile.
     */
    readonly setBudget: (input: { readonly limitUsd: number | null }) => Promise<OpenRouterBudget>
    readonly refreshModels: () => Promise<readonly ModelOption[]>
    readonly catalog: () => Promise<OpenRouterCatalog>
    /**
     * Answers with the enabled ids alone, so a page that holds a catalog has to merge them in or
     * load it again.
     */
    readonly setEnabledModels: (input: {
      readonly models: readonly string[]
    }) => Promise<{ readonly enabled: readonly string[] }>
    readonly setFallbackEnabled: (input: { readonly enabled: boolean }) => Promise<{ readonly fallback: boolean }>
    /**
     * Carries no data. `useOpenRouter` loads everything again, but waits for 50 ms of quiet first,
     * so a burst of changes costs one reload.
     */
    readonly onChanged: Subscribe
  }
  /**
   * This group has no change event, and several of its requests resolve with nothing. A page that
   * wants to show their effect has to call `list` again.
   */
  readonly mcp: {
    readonly list: () => Promise<readonly McpServerView[]>
    /**
     * A secret that is left out, one that is null and a string are three different inputs to this
     * type, so a wrapper should pass on exactly what it was given.
     */
    readonly save: (config: McpServerConfig, secret?: string | null) => Promise<McpServerView>
    readonly delete: (id: string) => Promise<void>
    readonly login: (id: string) => Promise<void>
    readonly cancelLogin: (id: string) => Promise<void>
    readonly logout: (id: string) => Promise<void>
    readonly test: (id: string) => Promise<McpTestResult>
  }
  readonly subscriptions: {
    readonly list: () => Promise<AccountListing>
    /**
     * The account and its login come in one answer, so the caller has both without a call to
     * `login`.
     */
    readonly add: (
      provider: SubscriptionProvider,
      label?: string | null,
    ) => Promise<{ readonly account: SubscriptionAccount; readonly login: AccountLogin }>
    readonly login: (id: string) => Promise<AccountLogin>
    /**
     * Like `setActive` and `rename`, this answers with the whole listing, which can simply replace
     * the one on show.
     */
    readonly remove: (id: string) => Promise<AccountListing>
    readonly setActive: (provider: SubscriptionProvider, id: string) => Promise<AccountListing>
    readonly rename: (id: string, label: string | null) => Promise<AccountListing>
    readonly onChanged: Subscribe
  }
  readonly backup: {
    /**
     * Null is a regular answer here and has to be checked before the result is read; a failure
     * rejects instead.
     */
    readonly create: () => Promise<BackupResult | null>
    /**
     * Restoring is split up: this call gives a preview or null, and `applyRestore` or
     * `cancelRestore` follows as a call of its own with a staging id.
     */
    readonly pickRestore: () => Promise<RestorePreview | null>
    readonly applyRestore: (stagingId: string) => Promise<void>
    readonly cancelRestore: (stagingId: string) => Promise<void>
    readonly dataPath: () => Promise<string>
  }
  readonly workers: {
    readonly get: () => Promise<readonly AgentConfig[]>
    /**
     * Takes the whole roster, not a change to it, and answers with a whole roster too. The store
     * shows that answer.
     */
    readonly set: (roster: readonly AgentConfig[]) => Promise<readonly AgentConfig[]>
    /**
     * Carries the new roster itself, so unlike the events without data it needs no further
     * request.
     */
    readonly onChanged: Subscribe<readonly AgentConfig[]>
  }
  readonly roleDefaults: {
    readonly get: () => Promise<RoleDefaults>
    readonly set: (defaults: RoleDefaults) => Promise<RoleDefaults>
    readonly onChanged: Subscribe<RoleDefaults>
  }
  readonly remoteAccess: {
    readonly getSettings: () => Promise<RemoteAccessSettings>
    readonly setSettings: (settings: RemoteAccessSettings) => Promise<RemoteAccessSettings>
    readonly getStatus: () => Promise<RemoteAccessStatus>
    readonly retry: () => Promise<void>
    /**
     * Gives the offer to show; what becomes of it arrives through `onPairing`. `cancelPairing`
     * asks for a handle, so the caller has to name the pairing it means.
     */
    readonly startPairing: () => Promise<PairingOffer>
    readonly cancelPairing: (handle: string) => Promise<void>
    readonly listDevices: () => Promise<readonly PhoneView[]>
    /**
     * Resolves with nothing, as does `removeDevice`. The list of devices comes from `listDevices`
     * or, whole again, with `onDevices`.
     */
    readonly renameDevice: (id: string, name: string) => Promise<void>
    readonly removeDevice: (id: string) => Promise<void>
    readonly resetIdentity: () => Promise<void>
    readonly onStatus: Subscribe<RemoteAccessStatus>
    readonly onPairing: Subscribe<PairingEvent>
    readonly onDevices: Subscribe<readonly PhoneView[]>
  }
  readonly projects: {
    readonly list: () => Promise<readonly Project[]>
    /** Asks for a folder; null when the user cancels. */
    readonly create: () => Promise<Project | null>
    /**
     * Answers with the complete project, which the store puts in place of the old record instead
     * of merging the patch itself.
     */
    readonly update: (id: string, patch: ProjectPatch) => Promise<Project>
    readonly remove: (id: string) => Promise<void>
    /**
     * Kept apart from the project record. The store takes a missing `repos` for an empty list.
     */
    readonly context: (id: string) => Promise<ProjectContext>
    readonly searchFiles: (id: string, query: string, limit?: number) => Promise<readonly string[]>
  }
  /**
   * A repository is named by its project and its path together, so a path alone is not enough to
   * tell two of them apart across projects.
   */
  readonly repos: {
    readonly list: (projectId: string) => Promise<readonly RepoStatus[]>
    readonly rescan: (projectId: string) => Promise<readonly RepoStatus[]>
    /**
     * Answers with the project, as `setScanDepth` does, not with repositories. A page that lists
     * those has to ask for them separately.
     */
    readonly setHidden: (projectId: string, repoPath: string, hidden: boolean) => Promise<Project>
    readonly setScanDepth: (projectId: string, depth: number) => Promise<Project>
    readonly status: (projectId: string, repoPath: string) => Promise<RepoStatus>
    readonly diff: (projectId: string, repoPath: string, request?: FileDiffRequest) => Promise<string>
    /**
     * Gives no new status, nor does `unstage`; a page has to call `status` to see what is staged
     * now.
     */
    readonly stage: (projectId: string, repoPath: string, files: FileSelection) => Promise<void>
    readonly unstage: (projectId: string, repoPath: string, files: FileSelection) => Promise<void>
    readonly commit: (projectId: string, repoPath: string, message: string) => Promise<RepoActionResult>
    readonly push: (projectId: string, repoPath: string) => Promise<RepoActionResult>
    /**
     * The promise gives the final result. Output on the way comes through `on.deployOutput`, whose
     * events name the project and the path so that two deployments can be told apart.
     */
    readonly deploy: (projectId: string, repoPath: string) => Promise<RepoActionResult>
  }
  /**
   * There is no event for documents, so after `remove` the list on show stays old until `list` is
   * called again.
   */
  readonly documents: {
    readonly list: (projectId: string) => Promise<readonly DocumentEntry[]>
    readonly read: (projectId: string, path: string) => Promise<string>
    readonly remove: (projectId: string, path: string) => Promise<void>
    readonly reveal: (projectId: string, path: string) => Promise<void>
  }
  readonly models: () => Promise<readonly ModelOption[]>
  readonly usage: (options?: UsageRequest) => Promise<SubscriptionUsageReport>
  /**
   * Two switches over one state. Both setters answer with all of it, so the store can replace its
   * copy whichever was used, and `on.keepAwakeChanged` carries the same type.
   */
  readonly keepAwake: {
    readonly get: () => Promise<KeepAwakeState>
    readonly set: (enabled: boolean) => Promise<KeepAwakeState>
    readonly setUntilFinished: (enabled: boolean) => Promise<KeepAwakeState>
  }
  readonly chat: {
    readonly conversations: (projectId: string) => Promise<readonly ChatConversation[]>
    readonly createConversation: (projectId: string, title?: string) => Promise<ChatConversation>
    /**
     * Answers with a snapshot rather than nothing, so the page has a chat to show once the
     * conversation is gone.
     */
    readonly deleteConversation: (projectId: string, conversationId: string) => Promise<ChatSnapshot>
    readonly history: (projectId: string, conversationId?: string) => Promise<ChatSnapshot>
    /**
     * `images` cannot be left out: a message without any passes an empty array, and the
     * conversation comes after it.
     */
    readonly send: (
      projectId: string,
      content: string,
      images: readonly AttachmentUpload[],
      conversationId?: string,
    ) => Promise<ChatSnapshot>
    readonly attachmentData: (messageId: string, attachmentId: string) => Promise<string>
    readonly cancel: (projectId: string, messageId?: string) => Promise<void>
    readonly clear: (projectId: string, conversationId?: string) => Promise<ChatSnapshot>
    readonly schedules: (projectId: string) => Promise<readonly ChatSchedule[]>
    /**
     * `reason` exists only on the unavailable side, so the compiler lets a caller read it only
     * after checking `available`.
     */
    readonly agentAvailability: (
      projectId: string,
    ) => Promise<{ readonly available: true } | { readonly available: false; readonly reason: string }>
    /**
     * The schedule methods and their channels put the words in a different order: this one belongs
     * to 'chat:scheduleCreate', and `runScheduleNow` to 'chat:scheduleRun'. Search for both when
     * changing one.
     */
    readonly createSchedule: (input: ChatScheduleInput) => Promise<ChatSchedule>
    /**
     * A patch names just the fields to change, so `{ status: 'paused' }` is a complete one.
     */
    readonly updateSchedule: (id: string, patch: Partial<ChatScheduleInput>) => Promise<ChatSchedule>
    readonly removeSchedule: (id: string) => Promise<void>
    readonly runScheduleNow: (id: string, conversationId?: string) => Promise<ChatSnapshot>
    readonly approvals: (projectId: string) => Promise<readonly ChatApproval[]>
    readonly approve: (id: string, input?: { readonly secret?: string }) => Promise<ChatApproval>
    readonly reject: (id: string, note?: string) => Promise<ChatApproval>
    readonly undoTurn: (messageId: string) => Promise<ChatMessage>
    /** Null when it can be undone. */
    readonly whyNotUndone: (messageId: string) => Promise<string | null>
    /**
     * Unlike the requests above, this one accepts null for the project.
     */
    readonly setViewState: (projectId: string | null, conversationId?: string | null) => Promise<void>
  }
  readonly tasks: {
    /**
     * Lists one project at a time; no request here gives the tasks of all projects together.
     */
    readonly list: (projectId: string) => Promise<readonly Task[]>
    readonly create: (input: TaskCreateInput) => Promise<Task>
    readonly update: (id: string, patch: TaskPatch) => Promise<Task>
    readonly remove: (id: string) => Promise<void>
    /** `orderedIds` is the whole target column, the moved task among them. */
    readonly move: (id: string, column: TaskColumn, orderedIds: readonly string[]) => Promise<Task>
    /**
     * Resolves with nothing, not with the task. A page follows what happens next through
     * `on.taskChanged`, `on.runChanged` and `on.runEvent`.
     */
    readonly start: (id: string, request?: TaskStartRequest) => Promise<void>
    readonly cancel: (id: string) => Promise<void>
    readonly requestChanges: (id: string, comment: string, images?: readonly AttachmentUpload[]) => Promise<void>
    readonly steer: (id: string, comment: string, images?: readonly AttachmentUpload[]) => Promise<void>
    readonly addAttachments: (id: string, uploads: readonly AttachmentUpload[]) => Promise<Task>
    readonly removeAttachment: (id: string, attachmentId: string) => Promise<Task>
    /** The file as a data URL. */
    readonly attachmentData: (id: string, attachmentId: string) => Promise<string>
    readonly diffSummary: (id: string) => Promise<DiffSummary>
    readonly diff: (id: string) => Promise<string>
    readonly apply: (id: string, request?: LandingRequest) => Promise<ApplyResult>
    readonly conflicts: (id: string) => Promise<ConflictReport>
    readonly copyToMain: (id: string, request?: LandingRequest) => Promise<CopyResult>
    /**
     * Resolves with a list of conflicts, so a resolved promise alone does not mean that none are
     * left; check that the list is empty.
     */
    readonly resolveConflicts: (id: string, mode: ConflictMode) => Promise<{ readonly conflicts: readonly string[] }>
    readonly discard: (id: string) => Promise<void>
    readonly runs: (id: string) => Promise<readonly Run[]>
    /**
     * Takes the id of a run, not of the task, so `runs` comes first. Events of a run in progress
     * arrive through `on.runEvent`.
     */
    readonly events: (runId: string) => Promise<readonly RunEvent[]>
  }
  readonly terminal: {
    /** Starts the terminal unless it runs, and gives what it has printed so far. */
    readonly ensure: (id: string, cwd: string) => Promise<string>
    /**
     * Can reject for a shell that has already ended, which is why the store ignores a failure
     * here.
     */
    readonly kill: (id: string) => Promise<void>
    /**
     * Returns no promise, and neither does `resize`, so a caller cannot wait for it or learn that
     * it failed. What the shell prints in return arrives through `on.terminalData`.
     */
    readonly write: (id: string, data: string) => void
    readonly resize: (id: string, cols: number, rows: number) => void
  }
  /**
   * A "changed" event carries the whole record, so a listener can replace its copy by id. A
   * "removed" event carries just the ids, with the project among them, so a listener can skip
   * projects it does not show.
   */
  readonly on: {
    readonly chatChanged: Subscribe<ChatMessage>
    readonly chatConversationChanged: Subscribe<ChatConversation>
    readonly chatConversationRemoved: Subscribe<{ readonly projectId: string; readonly conversationId: string }>
    readonly chatScheduleChanged: Subscribe<ChatSchedule>
    readonly chatScheduleRemoved: Subscribe<{ readonly id: string; readonly projectId: string }>
    readonly chatApprovalChanged: Subscribe<ChatApproval>
    readonly openChat: Subscribe<OpenChat>
    /**
     * The conversation may be absent or null, so a listener has to handle both, for example with
     * `== null`.
     */
    readonly chatCleared: Subscribe<{ readonly projectId: string; readonly conversationId?: string | null }>
    readonly taskChanged: Subscribe<Task>
    readonly taskRemoved: Subscribe<{ readonly id: string; readonly projectId: string }>
    readonly runEvent: Subscribe<LiveRunEvent>
    readonly runChanged: Subscribe<Run>
    /**
     * All terminals share this event, so each listener has to pick out its own by id.
     */
    readonly terminalData: Subscribe<{ readonly id: string; readonly data: string }>
    readonly terminalExit: Subscribe<{ readonly id: string; readonly code: number }>
    readonly deployOutput: Subscribe<{ readonly projectId: string; readonly repoPath: string; readonly data: string }>
    readonly keepAwakeChanged: Subscribe<KeepAwakeState>
  }
}

/** A chat that a notification asks to open. */
export interface OpenChat {
  readonly projectId: string
  readonly conversationId?: string
  readonly approvalId?: string
}

/**
 * What a caller may choose about a schedule. It has no id: `createSchedule` returns a
 * `ChatSchedule`, and `updateSchedule` takes the id beside a partial copy of this type.
 */
export interface ChatScheduleInput {
  readonly projectId: string
  readonly title: string
  readonly prompt: string
  readonly spec: ScheduleSpec
  readonly mode?: ChatMode
  readonly status?: 'active' | 'paused'
  readonly conversationId?: string
}
