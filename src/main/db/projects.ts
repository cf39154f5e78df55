/*
 * Stores projects and publishes each creation, update and removal once it is written. What
 * getProject and listProjects return has passed through withDefaults, so gaps in the stored JSON
 * are filled on reading and stay gaps in the table. forgetMcpOverride works on the stored rows
 * instead.
 */
import { DEFAULT_SETTINGS, type ProjectAgents } from '../../shared/settings.ts'
import type { AgentConfig, Project, ProjectSettingsData, RoleDefaults } from '../../shared/types.ts'
import { getGlobalRoleDefaults } from './workers.ts'
import { ServiceError } from '../base/errors.ts'
import { emit } from '../events.ts'
import { newId } from './ids.ts'
import { sql } from './open.ts'
import { Table } from './table.ts'
import { listTasks, removeTask } from './tasks.ts'

const table = new Table<Project>('projects', {
  id: 'plain',
  name: 'plain',
  path: 'plain',
  settings: 'json',
  createdAt: 'plain',
})

export function listProjects(): readonly Project[] {
  return table.list('TRUE ORDER BY created_at, rowid').map(withDefaults)
}

export function getProject(id: string): Project {
  const project = table.get(id)
  if (!project) throw new ServiceError('not_found', `Project ${id} not found`)
  return withDefaults(project)
}

export function createProject(name: string, path: string): Project {
  const settings = structuredClone(DEFAULT_SETTINGS)
  // The global role defaults come last, so they win over the built-in agents. They are copied into
  // the row: a later change to them reaches this project only where withDefaults finds its stored
  // orchestrator or reviewer unusable.
  const agents = { ...settings.agents, ...getGlobalRoleDefaults() }
  const project = {
    id: newId(10),
    name,
    path,
    settings: { ...settings, codexApps: false, agents },
    createdAt: Date.now(),
  }
  table.insert(project)
  emit.projectChanged(project)
  return project
}

/** `settings` replaces the stored ones whole. */
export function updateProject(
  id: string,
  patch: { readonly name?: string; readonly path?: string; readonly settings?: ProjectSettingsData },
): Project {
  const { name, path, settings } = patch
  table.update(id, { name, path, settings })
  const project = getProject(id)
  emit.projectChanged(project)
  return project
}

/** The project's tasks, runs and chats go with it. */
export function removeProject(id: string): void {
  // One after the other: all of them at once would need much room on the disk first, which may be full of them.
  for (const task of listTasks(id)) removeTask(task.id)
  // A throw in the loop above leaves the project's row in place, so the call can be made again for
  // the tasks that remain.
  sql('DELETE FROM projects WHERE id = ?').run(id)
  emit.projectRemoved(id)
}

/** Drops every project's switch for an MCP server that is gone. Nobody is told: the projects' own settings stay. */
export function forgetMcpOverride(serverId: string): void {
  // Taken from the table and not from listProjects: writing back a project with its defaults
  // filled in would fix those defaults as its own choice.
  for (const { id, settings } of table.list('TRUE')) {
    if (!settings.mcpOverrides || !Object.hasOwn(settings.mcpOverrides, serverId)) continue
    const { [serverId]: _gone, ...mcpOverrides } = settings.mcpOverrides
    table.update(id, { settings: { ...settings, mcpOverrides } })
  }
}

function withDefaults(project: Project): Project {
  const stored: Partial<ProjectSettingsData> = project.settings
  const agents: Partial<ProjectAgents> = stored.agents ?? {}
  const role = (name: keyof RoleDefaults): AgentConfig => {
    const agent = agents[name]
    // Provider and model are replaced together: a stored { provider: 'claude', model: '' } gives
    // the whole global agent, never its model under the stored provider.
    return isUsable(agent) ? agent : getGlobalRoleDefaults()[name]
  }
  // Later spreads win, one level deep: a nested object that is stored replaces its default whole.
  // Only agents are merged a level further.
  return {
    ...project,
    settings: {
      ...DEFAULT_SETTINGS,
      ...stored,
      agents: {
        ...DEFAULT_SETTINGS.agents,
        ...agents,
        orchestrator: role('orchestrator'),
        reviewer: role('reviewer'),
      },
    },
  }
}

function isUsable(agent: Partial<AgentConfig> | null | undefined): agent is AgentConfig {
  return typeof agent?.provider === 'string' && typeof agent.model === 'string' && agent.model !== ''
}
