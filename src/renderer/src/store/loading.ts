import type { Task } from '../../../shared/types.ts'
import type { Store, StoreData } from './state.ts'

type Set = (patch: Partial<StoreData> | ((state: Store) => Partial<StoreData>)) => void

/**
 * Loads what the core has and keeps it up to date. Answers and events arrive in the order in which the core
 * gave them, so that whatever is announced while the lists are on their way is newer than the lists.
 */
export async function loadAndFollow(
  set: Set,
  get: () => Store,
  announce: (before: Task, after: Task) => void,
): Promise<void> {
  let early: Partial<StoreData> | null = {}
  const earlyTasks = new Map<string, Task | null>()
  const follow = (patch: Partial<StoreData>): void => {
    if (early) Object.assign(early, patch)
    else set(patch)
  }

  const changes: Task[] = []
  const takeChanges = (): void => {
    const changed = changes.splice(0)
    const known: Record<string, Task> = { ...get().tasks }
    const announcements: (() => void)[] = []
    for (const task of changed) {
      const before = known[task.id]
      if (before) announcements.push(() => announce(before, task))
      known[task.id] = task
    }
    if (changed.length > 0) set({ tasks: known })
    for (const tell of announcements) tell()
  }

  kivo.on.keepAwakeChanged((keepAwake) => set({ keepAwake }))
  kivo.workers.onChanged((workers) => follow({ workers }))
  kivo.roleDefaults.onChanged((roleDefaults) => follow({ roleDefaults }))
  kivo.on.taskChanged((task) => {
    if (early) {
      earlyTasks.set(task.id, task)
      return
    }
    // A drag changes every card of a column, and the core tells of all of them at once.
    if (changes.length === 0) queueMicrotask(takeChanges)
    changes.push(task)
  })
  kivo.on.taskRemoved(({ id }) => {
    if (early) earlyTasks.set(id, null)
    else {
      takeChanges()
      set((state) => withoutTask(state, id))
    }
  })
  const reloadModels = (): void => {
    // The list at hand stays good until the next change.
    kivo.models().then(
      (models) => follow({ models }),
      () => undefined,
    )
  }
  kivo.openrouter.onChanged(reloadModels)
  kivo.keepAwake.get().then(
    (keepAwake) => set({ keepAwake }),
    () => undefined,
  )

  const [projects, models, workers, roleDefaults] = await Promise.all([
    kivo.projects.list(),
    kivo.models(),
    kivo.workers.get(),
    kivo.roleDefaults.get(),
  ])
  const lists = await Promise.all(projects.map(({ id }) => kivo.tasks.list(id)))
  const tasks = Object.fromEntries(lists.flat().map((task) => [task.id, task]))
  for (const [id, task] of earlyTasks) {
    if (task) tasks[id] = task
    else delete tasks[id]
  }
  const later = early
  early = null
  set((state) => {
    // A project may have been added meanwhile, by the button that is there from the start.
    const added = state.projects.filter(({ id }) => projects.every((project) => project.id !== id))
    const all = [...projects, ...added]
    const kept = all.find(({ id }) => id === state.activeProjectId) ?? all[0]
    return {
      projects: all,
      models,
      workers,
      roleDefaults,
      tasks,
      activeProjectId: kept?.id ?? null,
      ...later,
      ready: true,
    }
  })
  reloadModels()
}

function withoutTask({ tasks, selectedTaskId }: Store, id: string): Partial<StoreData> {
  const { [id]: _removed, ...rest } = tasks
  return { tasks: rest, selectedTaskId: selectedTaskId === id ? null : selectedTaskId }
}
