/*
 * Holds the state of the window in one zustand store, together with the actions that change it.
 * Most of what the user chooses about the view goes straight into the state, and a few of those
 * choices are also saved so that the next start can load them. Changes to projects, workers and
 * role defaults wait for the core and then show its answer, while a task move shows first and is
 * put right if the core refuses. `init` has to run once to fill the lists, and further calls share
 * its promise.
 */
import { create } from 'zustand'
import { errorText } from '../../../shared/texts.ts'
import { DEFAULT_SETTINGS } from '../../../shared/settings.ts'
import { projectTerminalId, worktreeTerminalId } from '../../../shared/terminalIds.ts'
import type { KeepAwakeState, Project } from '../../../shared/types.ts'
import { toast } from '../kit/toast.tsx'
import { inBackground } from '../lib/inBackground.ts'
import { tellPartOf } from '../lib/partOf.ts'
import { announce } from './announce.ts'
import { loadAndFollow } from './loading.ts'
import { restoreMove } from './moves.ts'
import type { Store, TerminalTab } from './state.ts'
import { load, save } from './storage.ts'

/** What the window shows and what it knows of the core. */
export const useStore = create<Store>()((set, get) => {
  let started: Promise<void> | undefined

  // Takes a request that is already under way, so both switches share one way to fail: a toast,
  // with the shown state left as it was.
  const changeKeepAwake = async (request: Promise<KeepAwakeState>): Promise<void> => {
    try {
      set({ keepAwake: await request })
    } catch (error) {
      toast.error('Could not change keep awake', { description: errorText(error) })
    }
  }

  return {
    ready: false,
    projects: [],
    activeProjectId: load('activeProject', null),
    tasks: {},
    models: [],
    workers: [],
    roleDefaults: structuredClone({
      orchestrator: DEFAULT_SETTINGS.agents.orchestrator,
      reviewer: DEFAULT_SETTINGS.agents.reviewer,
    }),
    selectedTaskId: null,
    drawerExpanded: load('drawerExpanded', false),
    settingsOpen: false,
    globalSettingsOpen: false,
    globalSettingsTab: 'subscriptions',
    newTaskOpen: false,
    newTaskPrefill: null,
    selectedDocument: {},
    paletteOpen: false,
    applyTaskId: null,
    pendingMove: null,
    projectTab: load('projectTab', {}),
    repoAttention: {},
    terminalOpen: load('terminalOpen', true),
    terminalHeight: load('terminalHeight', 260),
    extraTerminals: {},
    activeTerminalId: {},
    keepAwake: { enabled: false, supported: true, untilFinished: false },

    // Shows the roster that the core answers with, not the one that was sent. A refusal reaches
    // the caller and leaves the old roster in place.
    setWorkers: async (roster) => set({ workers: await kivo.workers.set(roster) }),
    setRoleDefaults: async (defaults) => set({ roleDefaults: await kivo.roleDefaults.set(defaults) }),
    setKeepAwake: (enabled) => changeKeepAwake(kivo.keepAwake.set(enabled)),
    setKeepAwakeUntilFinished: (enabled) => changeKeepAwake(kivo.keepAwake.setUntilFinished(enabled)),

    // The promise is kept, not a flag, so a second caller also waits until loading is done, and
    // the events are not followed twice.
    init: () => (started ??= loadAndFollow(set, get, announce)),

    setActiveProject: (projectId) => {
      save('activeProject', projectId)
      set({ activeProjectId: projectId, selectedTaskId: null, settingsOpen: false })
    },
    setProjectTab: (projectId, tab) => {
      const projectTab = { ...get().projectTab, [projectId]: tab }
      save('projectTab', projectTab)
      set({ projectTab })
    },
    // A folder whose project is already listed adds no second entry and is just made active. The
    // search for repositories starts afterwards and is not awaited, so the caller gets control
    // back before its toast appears.
    createProject: async () => {
      const project = await kivo.projects.create()
      if (!project) return
      set(({ projects }) => ({
        projects: projects.some(({ id }) => id === project.id) ? projects : [...projects, project],
      }))
      get().setActiveProject(project.id)
      // The project is there: in a large folder the search for repositories takes its time.
      inBackground(
        kivo.projects.context(project.id).then(({ isGitRepo, repos = [], partOf }) => {
          const found = repos.filter((path) => path !== '.')
          if (!isGitRepo) tellOfRepositories(found, partOf)
        }),
      )
    },
    updateProject: async ({ id, name, settings }) => {
      const updated = await kivo.projects.update(id, { name, settings })
      set(({ projects }) => ({ projects: projects.map((project) => (project.id === id ? updated : project)) }))
    },
    // The core goes first: if it refuses, the project and its tasks stay on show. Its tasks leave
    // in the same update, so no render sees tasks of a project that is gone.
    removeProject: async (projectId) => {
      await kivo.projects.remove(projectId)
      set((state) => {
        const projects = state.projects.filter(({ id }) => id !== projectId)
        return {
          projects,
          tasks: Object.fromEntries(Object.entries(state.tasks).filter(([, task]) => task.projectId !== projectId)),
          activeProjectId: projects[0]?.id ?? null,
          settingsOpen: false,
        }
      })
    },

    selectTask: (taskId) => set({ selectedTaskId: taskId }),
    // The default is worked out at each call, so calling without an argument flips the present
    // value.
    toggleDrawerExpanded: (expanded = !get().drawerExpanded) => {
      save('drawerExpanded', expanded)
      set({ drawerExpanded: expanded })
    },
    set: (patch) => set(patch),

    // Gives each listed task the target column and its index as order: with the ids c, b, a, task
    // c gets 0 and a gets 2. Ids the store does not know are skipped but still use up their index.
    // The records are copied, never changed in place, because `before` must still hold the old
    // ones when `restoreMove` needs them.
    moveTask: async (taskId, column, orderedIds) => {
      const before = get().tasks
      const shown = { ...before }
      for (const [order, id] of orderedIds.entries()) {
        const task = before[id]
        if (task) shown[id] = { ...task, column, order }
      }
      set({ tasks: shown })
      try {
        await kivo.tasks.move(taskId, column, orderedIds)
      } catch (error) {
        toast.error('Could not move task', { description: errorText(error) })
        await restoreMove({ taskId, orderedIds, before, shown }, set, get)
      }
    },

    toggleTerminal: (open = !get().terminalOpen) => {
      save('terminalOpen', open)
      set({ terminalOpen: open })
    },
    setTerminalHeight: (height) => {
      // In a window 900 high the result lies between 120 and 680. The upper limit is applied last,
      // so it wins where the two cross: at a height of 300 the result is 80.
      const terminalHeight = Math.round(Math.min(Math.max(height, 120), innerHeight - 220))
      save('terminalHeight', terminalHeight)
      set({ terminalHeight })
    },
    openWorktreeTerminal: (task) => {
      if (task.worktreePath === null) return
      const tab: TerminalTab = {
        id: worktreeTerminalId(task.id),
        title: task.branch ?? task.title,
        cwd: task.worktreePath,
        kind: 'worktree',
      }
      // Opening the same worktree again finds its tab by id and only brings it to the front.
      set(({ extraTerminals, activeTerminalId }) => {
        const tabs = extraTerminals[task.projectId] ?? []
        return {
          terminalOpen: true,
          extraTerminals: {
            ...extraTerminals,
            [task.projectId]: tabs.some(({ id }) => id === tab.id) ? tabs : [...tabs, tab],
          },
          activeTerminalId: { ...activeTerminalId, [task.projectId]: tab.id },
        }
      })
    },
    // The tab goes at once, without waiting for the shell to end.
    closeTerminal: (projectId, terminalId) => {
      // A shell that has ended by itself is no trouble here.
      kivo.terminal.kill(terminalId).catch(() => undefined)
      set(({ extraTerminals, activeTerminalId }) => ({
        extraTerminals: {
          ...extraTerminals,
          [projectId]: (extraTerminals[projectId] ?? []).filter(({ id }) => id !== terminalId),
        },
        activeTerminalId: { ...activeTerminalId, [projectId]: projectTerminalId(projectId) },
      }))
    },
  }
})

/**
 * Null also when the remembered id matches no project, as before the list is loaded.
 */
export function useActiveProject(): Project | null {
  return useStore(({ projects, activeProjectId }) => projects.find(({ id }) => id === activeProjectId) ?? null)
}

function tellOfRepositories(found: readonly string[], partOf?: string): void {
  if (found.length === 0) {
    const usual = 'Tasks can edit workspace files directly or create repositories in subfolders.'
    if (partOf === undefined) toast.info('Workspace folder', { description: usual })
    else toast.info('Folder in a repository', { description: tellPartOf(partOf) })
    return
  }
  toast.success(`Found ${found.length} git ${found.length === 1 ? 'repository' : 'repositories'}`, {
    description: found.length === 1 ? found[0] : 'The orchestrator picks which ones each task changes.',
  })
}
