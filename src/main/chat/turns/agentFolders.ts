import { join } from 'node:path'
import { canonicalPath, inside } from '../../base/paths.ts'
import { listProjects } from '../../db/projects.ts'
import { setting, writeSetting } from '../../db/settings.ts'
import { agentEnters, agentLeaves, plantedSettings, recallPlantedSettings } from '../../git/plantedSettings.ts'
import { scanRepos } from '../../git/repos.ts'

// Where the assistant is at work, and what it has left there. Stored, for a killed core must know of it when it starts again.

export const PLANTED_SETTINGS_KEY = 'plantedSettings'

/** As deep as any project can be searched: its depth may be changed later. */
const SCAN_DEPTH = 5

/** Before the first command of the turn. Gives every checkout in the folder. */
export async function enterFolder(folder: string): Promise<readonly string[]> {
  const root = canonicalPath(folder)
  const checkouts = await findCheckouts(root)
  agentEnters(root, checkouts)
  writeSetting(PLANTED_SETTINGS_KEY, plantedSettings())
  return checkouts
}

/** After the last one. Can be repeated when the store had no room. */
export async function leaveFolder(folder: string): Promise<void> {
  const root = canonicalPath(folder)
  if (root in plantedSettings().atWork) agentLeaves(root, await findCheckouts(root))
  writeSetting(PLANTED_SETTINGS_KEY, plantedSettings())
}

/** For the start of the application, before git is started anywhere. */
export async function recoverAgentFolders(): Promise<void> {
  recallPlantedSettings(setting(PLANTED_SETTINGS_KEY, plantedSettings()))
  for (const folder of Object.keys(plantedSettings().atWork)) await leaveFolder(folder)
}

async function findCheckouts(root: string): Promise<readonly string[]> {
  const inner = listProjects().map(({ path }) => canonicalPath(path))
  const found = [root, ...inner.filter((path) => inside(root, path))].map(async (folder) =>
    (await scanRepos(folder, SCAN_DEPTH)).map((path) => canonicalPath(join(folder, path))),
  )
  return [...new Set((await Promise.all(found)).flat())]
}
