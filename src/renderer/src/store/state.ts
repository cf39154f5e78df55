import type {
  AgentConfig,
  KeepAwakeState,
  ModelOption,
  Project,
  RoleDefaults,
  Task,
  TaskColumn,
} from '../../../shared/types.ts'
import type { ProjectTabId } from './storage.ts'

export type { ProjectTabId }

export const PROJECT_TABS: readonly ProjectTabId[] = ['tasks', 'chat', 'repos', 'documents']

export type SettingsTab = 'subscriptions' | 'workers' | 'openrouter' | 'remote' | 'backup'

export type TaskMap = Readonly<Record<string, Task>>

/** Content for the next opening of the new-task dialog. */
export interface NewTaskPrefill {
  readonly title?: string
  readonly description?: string
  readonly mode?: 'plan' | 'implement'
}

/** A drop on the board that the user must confirm. */
export interface PendingMove {
  /** As it was when it was dropped. */
  readonly task: Task
  readonly column: TaskColumn
  /** The whole target column after the move. */
  readonly orderedIds: readonly string[]
  /** Its agents are working, or its worktree holds changes that main lacks. */
  readonly reason: 'running' | 'unapplied'
}

export interface TerminalTab {
  readonly id: string
  readonly title: string
  readonly cwd: string
  readonly kind: 'project' | 'worktree'
}

type ByProject<Value> = Readonly<Record<string, Value>>

export interface StoreData {
  /** Everything has been loaded. */
  readonly ready: boolean
  readonly projects: readonly Project[]
  readonly activeProjectId: string | null
  /** The tasks of all projects. */
  readonly tasks: TaskMap
  readonly models: readonly ModelOption[]
  readonly workers: readonly AgentConfig[]
  readonly roleDefaults: RoleDefaults
  readonly selectedTaskId: string | null
  readonly drawerExpanded: boolean
  readonly settingsOpen: boolean
  readonly globalSettingsOpen: boolean
  readonly globalSettingsTab: SettingsTab
  readonly newTaskOpen: boolean
  readonly newTaskPrefill: NewTaskPrefill | null
  readonly selectedDocument: ByProject<string>
  readonly paletteOpen: boolean
  readonly applyTaskId: string | null
  readonly pendingMove: PendingMove | null
  /** Absent: `tasks`. */
  readonly projectTab: ByProject<ProjectTabId>
  /** How many repositories need attention. */
  readonly repoAttention: ByProject<number>
  readonly terminalOpen: boolean
  readonly terminalHeight: number
  /** The terminals of worktrees. */
  readonly extraTerminals: ByProject<readonly TerminalTab[]>
  /** Absent: the project's own terminal. */
  readonly activeTerminalId: ByProject<string>
  readonly keepAwake: KeepAwakeState
}

interface StoreActions {
  readonly setWorkers: (roster: readonly AgentConfig[]) => Promise<void>
  readonly setRoleDefaults: (defaults: RoleDefaults) => Promise<void>
  readonly setKeepAwake: (enabled: boolean) => Promise<void>
  readonly setKeepAwakeUntilFinished: (enabled: boolean) => Promise<void>
  /** Loads everything and follows the core from then on. Does so once, however often it is called. */
  readonly init: () => Promise<void>
  readonly setActiveProject: (projectId: string) => void
  readonly setProjectTab: (projectId: string, tab: ProjectTabId) => void
  /** Lets the user choose a folder. */
  readonly createProject: () => Promise<void>
  readonly updateProject: (project: Project) => Promise<void>
  readonly removeProject: (projectId: string) => Promise<void>
  readonly selectTask: (taskId: string | null) => void
  readonly toggleDrawerExpanded: (expanded?: boolean) => void
  readonly set: (patch: Partial<StoreData>) => void
  /** Shows the move at once. `orderedIds` is the whole target column, the moved task among them. */
  readonly moveTask: (taskId: string, column: TaskColumn, orderedIds: readonly string[]) => Promise<void>
  readonly toggleTerminal: (open?: boolean) => void
  readonly setTerminalHeight: (height: number) => void
  readonly openWorktreeTerminal: (task: Task) => void
  readonly closeTerminal: (projectId: string, terminalId: string) => void
}

export type Store = StoreData & StoreActions
