import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { projectPath } from '../../base/paths.ts'
import { dropWorktree } from './remove.ts'
import { git, hasBranch, TASK_PLACES } from '../run.ts'
import { registration } from './validate.ts'
import { addWorktree } from './worktrees.ts'

// Beside a task's worktree another can stand for a while, with the files as they were before the task. It has a branch of its
// own too, for by that the stashes of whatever runs there are told from the user's.

/** Tools cut and wrap what they print by the length of its paths, so this one is as long as the task's own. */
function basePlace(repo: string, taskId: string): string {
  return projectPath(repo, `${TASK_PLACES}/${taskId.slice(0, -5)}-base`)
}

export function baseBranch(taskId: string): string {
  return `kivo/${taskId}-base`
}

/** Makes it as the task's own worktree was made. */
export async function addBasePlace(repo: string, taskId: string, commit: string): Promise<string> {
  const place = basePlace(repo, taskId)
  await removeBasePlace(repo, taskId)
  mkdirSync(dirname(place), { recursive: true })
  try {
    await addWorktree(repo, place, ['-b', baseBranch(taskId), place, commit])
  } catch (error) {
    // A failing post-checkout hook fails the command too, although the worktree is whole.
    if (registration(repo, place)?.lock !== 'none') throw error
  }
  return place
}

/** Also what a killed core has left of it. */
export async function removeBasePlace(repo: string, taskId: string): Promise<void> {
  await dropWorktree(repo, basePlace(repo, taskId))
  const branch = baseBranch(taskId)
  if (await hasBranch(repo, branch)) await git(repo, ['branch', '-D', '--quiet', '--', branch])
}
