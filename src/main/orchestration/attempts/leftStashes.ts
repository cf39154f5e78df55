import { existsSync } from 'node:fs'
import { addRunEvent, listRuns } from '../../db/runs.ts'
import { unpackOwnStashes } from '../../git/worktrees/sharedStashes.ts'

/**
 * "git stash; npm test; git stash pop": whoever is broken off in the middle of it leaves a worktree without its work. To be
 * called when a worker has ended, and before one begins, for the last one may have ended with the application.
 */
export async function unpackLeftStashes(taskId: string, worktree: string): Promise<void> {
  const last = listRuns(taskId).findLast(({ role }) => role === 'worker')
  if (!last || last.status === 'succeeded' || !existsSync(worktree)) return
  try {
    const notes = await unpackOwnStashes(worktree, last.startedAt)
    for (const text of notes) addRunEvent(last.id, taskId, { type: 'system', text })
  } catch (error) {
    console.warn('What a worker had stashed could not be unpacked', error)
  }
}
