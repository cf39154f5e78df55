/*
 * Lets a phone read usage, the keep-awake state, global agent settings, the budget and project
 * settings, and change all of these but usage. Each entry joins a validator to a handler that
 * takes the parsed input; a third function, where given, throws to refuse the call. Keep-awake
 * changes share one helper for their failures, while the global setters run inside asInvalid.
 */
import type { KeepAwakeState } from '../../../shared/types.ts'
import { ServiceError } from '../../base/errors.ts'
import { getProject } from '../../db/projects.ts'
import { getGlobalRoleDefaults, getGlobalWorkers, setGlobalRoleDefaults, setGlobalWorkers } from '../../db/workers.ts'
import { budget, setBudget } from '../../openrouter/ledger.ts'
import { repos } from '../../operations/repos.ts'
import { getKeepAwake, setKeepAwake, setKeepAwakeUntilFinished } from '../../power/keepAwake.ts'
import { system } from '../../services/system.ts'
import { asInvalid } from '../errors.ts'
import { agentConfig, array, boolean, finiteNumber, nullable, object, optional } from '../validation.ts'
import { mutation, nothing, type Operations, project, query, repository } from './operation.ts'
import { knownRepos, remoteProjectSettings, settingsPatch, updateRemoteSettings } from './projectSettings.ts'

const enabled = object({ enabled: boolean })

/**
 * Operation names must stay unique across all the maps that table.ts spreads into one. On a clash
 * the later map silently wins: these entries would replace those of stateOperations and be
 * replaced by those of terminalOperations.
 */
export const settingsOperations: Operations = {
  'usage.get': query(object({ force: optional(boolean) }), (options) => system.usage(options)),
  'keepAwake.get': query(nothing, getKeepAwake),
  'keepAwake.set': mutation(enabled, ({ enabled }) => keepAwake(() => setKeepAwake(enabled))),
  'keepAwake.setUntilFinished': mutation(enabled, ({ enabled }) => keepAwake(() => setKeepAwakeUntilFinished(enabled))),

  'settings.get': query(nothing, () => ({
    workers: getGlobalWorkers(),
    roleDefaults: getGlobalRoleDefaults(),
    models: system.models(),
    openrouterBudget: budget(),
  })),
  'settings.setWorkers': mutation(object({ workers: array(agentConfig, 50) }), ({ workers }) =>
    asInvalid(() => setGlobalWorkers(workers)),
  ),
  'settings.setRoleDefaults': mutation(object({ orchestrator: agentConfig, reviewer: agentConfig }), (agents) =>
    asInvalid(() => setGlobalRoleDefaults(agents)),
  ),
  'settings.setBudget': mutation(object({ limitUsd: nullable(finiteNumber) }), (limit) =>
    asInvalid(() => setBudget(limit)),
  ),

  'projects.settings': query(object(project), ({ projectId }) => remoteProjectSettings(projectId)),
  'projects.updateSettings': mutation(object({ ...project, patch: settingsPatch }), ({ projectId, patch }) =>
    updateRemoteSettings(projectId, patch),
  ),
  'projects.setRepoHidden': mutation(
    object({ ...repository, hidden: boolean }),
    ({ projectId, repoPath, hidden }) => {
      asInvalid(() => repos.setHidden(projectId, repoPath, hidden))
      // Built after the change by the same function that answers projects.settings, so both
      // replies have one shape.
      return remoteProjectSettings(projectId)
    },
    ({ projectId, repoPath }) => {
      // The path comes from the phone, so it has to equal, character for character, one that
      // knownRepos finds in the project's settings.
      if (knownRepos(getProject(projectId).settings).includes(repoPath)) return
      throw new ServiceError('not_found', 'Repository not found.')
    },
  ),
}

/**
 * Takes a function, not a promise, so that a setter that throws before it returns its promise is
 * caught as well.
 */
async function keepAwake(change: () => Promise<KeepAwakeState>): Promise<KeepAwakeState> {
  try {
    // Without await here, a rejection would pass the catch block by.
    return await change()
  } catch (error) {
    // The cause stays in the desktop's log; the phone gets one fixed message whatever went wrong.
    console.warn('Keep awake failed:', error)
    throw new ServiceError('internal', 'Keeping the computer awake is not supported on this system.')
  }
}
