/*
 * Works out which steps are open to a landed task, refusing both push and deploy for the workspace
 * target and for a repository that the settings don't list.
 */
import { getDeployCommand } from './repoSettings.ts'
import { type ProjectSettingsData, WORKSPACE_TARGET } from './settings.ts'

interface ApplyFollowUp {
  readonly repoPath: string | null
  readonly canPush: boolean
  readonly canDeploy: boolean
}

/** What can follow once a task has landed in its repository. */
export function applyFollowUp(
  taskRepo: string | null,
  settings: Pick<ProjectSettingsData, 'repos' | 'deployCommands'>,
): ApplyFollowUp {
  // Null and an empty string both stand for '.'.
  const repoPath = taskRepo || '.'
  if (taskRepo === WORKSPACE_TARGET || !settings.repos?.includes(repoPath)) {
    return { repoPath: null, canPush: false, canDeploy: false }
  }
  return { repoPath, canPush: true, canDeploy: getDeployCommand(settings.deployCommands, repoPath).trim() !== '' }
}
