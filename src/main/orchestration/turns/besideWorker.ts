import { existsSync } from 'node:fs'
import { latestRun, listRunEvents } from '../../db/runs.ts'
import { type OpenMerge, openMerge, settleConflicts } from '../../git/openConflicts.ts'
import { rememberSharedFiles, returnSharedFiles, type SharedFiles } from '../../git/worktrees/sharedFiles.ts'
import { type KnownStashes, returnStashes, watchStashes } from '../../git/worktrees/sharedStashes.ts'
import { returnToBranch, type ReturnToBranch } from '../../git/taskBranch.ts'
import { relinkWorktree } from '../../git/worktrees/link.ts'
import { unpackLeftStashes } from '../attempts/leftStashes.ts'
import { logOnLatestRun } from '../control.ts'
import { settleSurroundings } from '../planning/surroundings.ts'
import { extractDecisions } from '../replies.ts'
import { aroundWorker, noteAroundWorker } from '../request.ts'
import type { TaskRun } from '../taskRun.ts'
import type { AgentAttemptResult } from '../types.ts'
import { settleKilledChecks } from './gate.ts'

type Place = Pick<TaskRun, 'task' | 'repoPath' | 'cwd'>

/** How things stood when a worker began. */
interface Before {
  readonly merge?: OpenMerge | undefined
  readonly shared: SharedFiles
}

interface Noted extends Before {
  readonly stashes: KnownStashes
}

/**
 * Lets a worker work, and sets right what it has done to git itself. However it ends, what it has done to the files stays.
 */
export async function besideWorker(
  run: TaskRun,
  work: () => Promise<AgentAttemptResult>,
): Promise<AgentAttemptResult & { readonly back: ReturnToBranch | undefined }> {
  if (run.isWorkspace) return { ...(await work()), back: undefined }
  await settleKilledWorker(run)
  const before = { merge: await openMerge(run.cwd), shared: await rememberSharedFiles(run.repoPath) }
  const returnAll = await watchStashes(run.cwd, toldDropped(run), (stashes) => note(run, { ...before, stashes }))
  let result: AgentAttemptResult
  try {
    result = await work()
  } catch (error) {
    await setRight(run, before, returnAll).catch((failure: unknown) =>
      console.warn('A worktree could not be set right', failure),
    )
    throw error
  }
  await settleSurroundings(run)
  return { ...result, back: await setRight(run, before, returnAll, result.res.finalText) }
}

/** Sets right what a worker or its checks have done whose end this core's predecessor did not live to see. */
export async function settleKilledWorker(place: Place): Promise<void> {
  try {
    await settleKilledChecks(place)
    const noted = aroundWorker(place.task.id) as Noted | undefined
    if (noted) await setRight(place, noted, () => returnStashes(place.cwd, noted.stashes, toldDropped(place)))
  } catch (error) {
    console.warn('A worktree could not be set right after a crash', error)
  }
}

async function setRight(
  place: Place,
  { merge, shared }: Before,
  returnAll: () => Promise<readonly string[]>,
  reply = '',
): Promise<ReturnToBranch | undefined> {
  const { task, cwd } = place
  const back = await repairWorktree(place, shared)
  // First: the user's changes may be in what the worker has stashed since it took them.
  await unpackLeftStashes(task.id, cwd)
  for (const text of await returnAll()) logOnLatestRun(task.id, text)
  if (merge && existsSync(cwd)) await settleConflicts(cwd, merge, extractDecisions(reply))
  note(place, undefined)
  return back
}

function note({ task }: Place, noted: Noted | undefined): void {
  try {
    noteAroundWorker(task.id, noted)
  } catch (error) {
    console.warn('What a crash would leave of a worker could not be noted', error)
  }
}

function toldDropped({ task }: Place): () => readonly string[] {
  return () => {
    const latest = latestRun(task.id)
    const events = latest ? listRunEvents(latest.id) : []
    const printed = events.flatMap(({ event }) => (event.type === 'tool_result' ? [event.output] : []))
    const dropped = printed.flatMap((text) => [...text.matchAll(/\bDropped \S+ \(([0-9a-f]{40,64})\)/g)])
    return dropped.map(([, commit = '']) => commit)
  }
}

async function repairWorktree(
  { task, repoPath, cwd }: Place,
  shared: SharedFiles,
): Promise<ReturnToBranch | undefined> {
  if (!task.branch) return undefined
  await returnSharedFiles(repoPath, cwd, shared, (text) => logOnLatestRun(task.id, text))
  await relinkWorktree(repoPath, cwd, task.branch).catch((error: unknown) =>
    console.warn('A worktree could not be bound to its repository again', error),
  )
  const back = existsSync(cwd) ? await returnToBranch(repoPath, cwd, task.branch) : undefined
  if (back) logOnLatestRun(task.id, back.note)
  return back
}
