import type { Project } from '../../../shared/types.ts'
import { useStore } from './useStore.ts'

// Nobody tells the window that a project has changed in the core. Who needs to know reads it again.

/** Puts the core's record of a project in place of the window's. */
export function showProject(project: Project): void {
  useStore.setState(({ projects }) => ({
    projects: projects.map((shown) => (shown.id === project.id ? project : shown)),
  }))
}

/** The project as the core has it now; undefined when it is gone. */
export async function readProject(projectId: string): Promise<Project | undefined> {
  const projects = await kivo.projects.list()
  return projects.find(({ id }) => id === projectId)
}

/** Takes over which repositories the core has found and hidden, and nothing else. Gives the project as the core has it. */
export async function syncRepositories(projectId: string): Promise<Project | undefined> {
  const stored = await readProject(projectId)
  const shown = useStore.getState().projects.find(({ id }) => id === projectId)
  if (!stored || !shown) return stored
  const { repos = [], hiddenRepos = [] } = stored.settings
  showProject({ ...shown, settings: { ...shown.settings, repos, hiddenRepos } })
  return stored
}
