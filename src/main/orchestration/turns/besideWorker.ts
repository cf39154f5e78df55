import { existsSync } from 'node:fs'
import { latestRun, listRunEvents } from '../../db/runs.ts'
import { openMerge, settleConflicts } from '../../git/openConflicts.ts'
import { returnSharedFiles } from '../../git/sharedFiles.ts'
import { watchStashes } from '../../git/sharedStashes.ts'
import { returnToBranch, type ReturnToBranch } from '../../git/taskBranch.ts'
import { relinkWorktree } from '../../git/worktreeLink.ts'
import { logOnLatestRun } from '../control.ts'
import { settleSurroundings } from '../planning/surroundings.ts'
import { extractDecisions } from '../replies.ts'
import type { TaskRun } from '../taskRun.ts'
import type { AgentAttemptResult } from '../types.ts'

/**
 * Lets a worker work, and sets right what it has done to git itself. However it ends, what it has done to the files stays.
 */
export async function besideWorker(
  run: TaskRun,
  work: () => Promise<AgentAttemptResult>,
): Promise<AgentAttemptResult & { readonly back: ReturnToBranch | undefined }> {
  if (run.isWorkspace) return { ...(await work()), back: undefined }
  const merge = await openMerge(run.cwd)
  const returnStashes = await watchStashes(run.cwd, (commit) => wasPrinted(run, commit))
  const setRight = async (reply: string): Promise<ReturnToBranch | undefined> => {
    const back = await repairWorktree(run)
    for (const note of await returnStashes()) logOnLatestRun(run.task.id, note)
    if (merge && existsSync(run.cwd)) await settleConflicts(run.cwd, merge, extractDecisions(reply))
    return back
  }
  let result: AgentAttemptResult
  try {
    result = await work()
  } catch (error) {
    await setRight('').catch((failure: unknown) => console.warn('A worktree could not be set right', failure))
    throw error
  }
  await settleSurroundings(run)
  return { ...result, back: await setRight(result.res.finalText) }
}

function wasPrinted({ task }: TaskRun, text: string): boolean {
  const latest = latestRun(task.id)
  const events = latest ? listRunEvents(latest.id) : []
  return events.some(({ event }) => event.type === 'tool_result' && event.output.includes(text))
}

async function repairWorktree({ task, repoPath, cwd }: TaskRun): Promise<ReturnToBranch | undefined> {
  if (!task.branch) return undefined
  await returnSharedFiles(repoPath, cwd).catch((error: unknown) =>
    console.warn('A hook or an environment of the user may still lead to a worktree', error),
  )
  await relinkWorktree(repoPath, cwd, task.branch).catch((error: unknown) =>
    console.warn('A worktree could not be bound to its repository again', error),
  )
  const back = existsSync(cwd) ? await returnToBranch(repoPath, cwd, task.branch) : undefined
  if (back) logOnLatestRun(task.id, back.note)
  return back
}
