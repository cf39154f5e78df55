/*
 * Creates, changes, searches and removes projects, joining the database with the parts that work
 * for a project: chat, tasks, terminals and checkpoints. A folder becomes a project through
 * createFromPath, which also records the repositories found in it. Later updates keep those stored
 * values, whatever the caller sends. Removal stops the work first, then deletes the records, and
 * leaves the slower cleanup running in the background.
 */
import { basename } from 'node:path'
import { repoScanDepth } from '../../shared/settings.ts'
import { validateProjectSettings } from '../../shared/settingsSchema.ts'
import { projectTerminalId, worktreeTerminalId } from '../../shared/terminalIds.ts'
import type { Project, ProjectContext, ProjectPatch, ProjectSettingsData } from '../../shared/types.ts'
import { removeOrphanedCheckpoints } from '../checkpoints/prune.ts'
import { removeChatAttachments } from '../chat/conversations.ts'
import { pauseAgentFollowUps } from '../chat/schedules/followUps.ts'
import { withChatProjectLock } from '../chat/turns/projectLock.ts'
import { cancelChat } from '../chat/turns/service.ts'
import { giveBackRoom } from '../db/open.ts'
import { createProject, getProject, listProjects, removeProject, updateProject } from '../db/projects.ts'
import { listTasks } from '../db/tasks.ts'
import { listProjectFilesCached } from '../files/projectFiles.ts'
import { rankFiles } from '../files/rankFiles.ts'
import { depthOfRepos, scanRepos } from '../git/repos.ts'
import { cancelTask } from '../orchestration/control.ts'
import { loadProjectContext } from '../launch/projectContext.ts'
import { killTerminal } from '../terminal/terminals.ts'

const MAX_QUERY = 500

export const projects = {
  list: (): readonly Project[] => listProjects(),

  // Copies just the name and the settings, so other fields in the patch, such as a path, have no
  // effect.
  update: (id: string, patch: ProjectPatch): Project => {
    const project = updateProject(id, {
      ...(patch.name === undefined ? {} : { name: patch.name }),
      ...(patch.settings === undefined ? {} : { settings: withStoredRepos(id, patch.settings) }),
    })
    // Judged by the saved settings, so it also runs after a mere change of name.
    if (project.settings.chatMode !== 'agent') pauseAgentFollowUps(id)
    return project
  },

  /** Tells everything that works for the project to stop, and does not wait for it. */
  remove: (id: string): void => {
    // The order matters: the tasks have to be listed while the project still exists, because its
    // removal takes them along and their terminals could no longer be found.
    cancelChat(id)
    for (const task of listTasks(id)) {
      cancelTask(task.id)
      killTerminal(worktreeTerminalId(task.id))
    }
    killTerminal(projectTerminalId(id))
    removeProject(id)
    removeChatAttachments(id)
    giveBackRoom().catch((error: unknown) => console.error('The database could not be made smaller', error))
    // After the reply that was being written. What a quit prevents is made up for at the next start.
    withChatProjectLock(id, () => removeOrphanedCheckpoints()).catch((error: unknown) => {
      console.error('Could not remove the checkpoints of a project', error)
    })
  },

  context: (id: string): Promise<ProjectContext> => {
    const { path, settings } = getProject(id)
    return loadProjectContext(path, { withRepos: true, scanDepth: repoScanDepth(settings) })
  },

  searchFiles: async (id: string, query?: string, limit?: number): Promise<readonly string[]> => {
    const { path, settings } = getProject(id)
    const files = await listProjectFilesCached(id, path, settings.repos ?? [])
    // Missing, zero or not a number gives 50. The result is then held between 1 and 200: 3.7
    // becomes 3, -5 becomes 1 and 500 becomes 200.
    const wanted = Math.floor(Number(limit)) || 50
    return rankFiles(files, String(query ?? '').slice(0, MAX_QUERY), Math.min(200, Math.max(1, wanted)))
  },
}

/** The project of a folder, created when there is none yet. */
export async function createFromPath(path: string): Promise<Project> {
  // Matches the exact path, so opening a known folder again returns its project without another
  // scan.
  const known = listProjects().find((project) => project.path === path)
  if (known) return known
  // The root of a disk has no name.
  const { id } = createProject(basename(path) || path, path)
  const depth = await depthOfRepos(path)
  const repos = await scanRepos(path, depth)
  const found = { repos, ...(depth > 1 ? { repoScanDepth: depth } : {}) }
  // Reads the settings again, as they may have changed during the scan, and replaces only what the
  // scan found.
  return updateProject(id, { settings: { ...getProject(id).settings, ...found } })
}

/** Which repositories there are, and which are shown, changes only through the repositories service. */
function withStoredRepos(id: string, input: unknown): ProjectSettingsData {
  // Validation sees the whole input first, so unknown fields are refused. Then the three
  // repository fields are dropped and the stored ones put in their place; one that is not stored
  // stays absent.
  const { repos: _repos, hiddenRepos: _hidden, repoScanDepth: _depth, ...settings } = validateProjectSettings(input)
  const stored = getProject(id).settings
  return {
    ...settings,
    ...(stored.repos === undefined ? {} : { repos: stored.repos }),
    ...(stored.hiddenRepos === undefined ? {} : { hiddenRepos: stored.hiddenRepos }),
    ...(stored.repoScanDepth === undefined ? {} : { repoScanDepth: stored.repoScanDepth }),
  }
}
