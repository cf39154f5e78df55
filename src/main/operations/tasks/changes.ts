/*
 * Shows what a task has changed in its worktree, lands it in the main checkout, copies it there or
 * throws it away, and sets right at a later start what was interrupted. Landing and copying go the
 * same way: refuse, settle an earlier landing, validate the worktree, write, tell of leftovers,
 * and update the task. A note kept for the repository names the branch that is landing, and it is
 * forgotten only when nothing is left to settle. The task keeps its worktree path and branch until
 * the worktree is removed, so an interrupted step can still be found from it. apply and copyToMain
 * take no repository lock themselves.
 */
import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { worktreeTerminalId } from '../../../shared/terminalIds.ts'
import { isDiskFull } from '../../../shared/texts.ts'
import type {
  ApplyResult,
  ConflictMode,
  ConflictReport,
  CopyResult,
  DiffSummary,
  LandingRefusal,
  LandingRequest,
  Task,
  TaskResult,
} from '../../../shared/types.ts'
import { canonicalPath, entryAt } from '../../base/paths.ts'
import { keepUndone, undoneFolder } from '../../checkpoints/undone.ts'
import { writeForTask } from '../../checkpoints/written.ts'
import { getProject, listProjects } from '../../db/projects.ts'
import { getTask, listTasks, tasksAtWork, updateTask } from '../../db/tasks.ts'
import { STASH_KEPT } from '../../git/landing/collisions.ts'
import { checkConflicts } from '../../git/landing/foresee.ts'
import { settleLanding } from '../../git/landing/interrupted.ts'
import { applyToMain, copyToMain as copyBranchToMain } from '../../git/landing/landing.ts'
import { mergeMainIntoWorktree } from '../../git/landing/mergeMain.ts'
import { followSubmodules } from '../../git/landing/movedSubmodules.ts'
import { forgetLanding, interruptedLanding } from '../../git/landing/note.ts'
import { type CopyOptions, nameSome, readTask } from '../../git/landing/prepare.ts'
import { beginOf, bringResults, foreseeResults, type FormerResults } from '../../git/landing/results.ts'
import { strippedOriginals } from '../../git/landing/stripped.ts'
import { ownChanges } from '../../git/mainCheckout.ts'
import { currentBranch, failureText, isMerging, readGit, splitNul, TASK_PLACES } from '../../git/run.ts'
import { appliedDiff, diffSummary as summarizeDiff, fullDiff, parseNumstat } from '../../git/taskDiff.ts'
import { commitAll, ConflictMarkersError } from '../../git/commitAll.ts'
import { removeBasePlace } from '../../git/worktrees/basePlace.ts'
import { followMove } from '../../git/worktrees/link.ts'
import { clearRemoved, removedCleared, removeWorktree } from '../../git/worktrees/remove.ts'
import { isTaskPlace } from '../../git/worktrees/validate.ts'
import { findUnnotedWorktree } from '../../git/worktrees/worktrees.ts'
import { isRunning, isStopping, logOnLatestRun, startTask, stopTask } from '../../orchestration/control.ts'
import {
  dropRequest,
  dropWork,
  isBeingDiscarded,
  landedResults,
  namedResults,
  noteDiscard,
  noteLanding,
  whatIsUnchecked,
} from '../../orchestration/request.ts'
import { fallbackTitle, isBlankTitle } from '../../orchestration/planning/titles.ts'
import { settleTask } from '../../orchestration/beside.ts'
import { killTerminal } from '../../terminal/terminals.ts'
import { ServiceError } from '../../base/errors.ts'
import { withRepositoryLock } from '../../base/locks.ts'
import { checkpointOperation } from '../../base/operationContext.ts'
import {
  checkWorktreePath,
  hasOwnWorktree,
  isRepoThere,
  STILL_STOPPING,
  taskRepo,
  validateTaskWorktree,
  whenIdle,
  worksInPlace,
} from './access.ts'

/**
 * Both constants are shared between answers, so they must not be changed: withResults makes a copy
 * when it has something to add.
 */
const NO_CHANGES: DiffSummary = { files: [], insertions: 0, deletions: 0, hasChanges: false }
const NO_CONFLICTS: ConflictReport = { withMain: [], inWorktree: [] }

// Reading

export async function diffSummary(taskId: string): Promise<DiffSummary> {
  const task = getTask(taskId)
  if (worksInPlace(task)) return NO_CHANGES
  if (task.worktreePath) {
    checkWorktreePath(task)
    // The two don't depend on each other and are read side by side.
    const [summary, results] = await Promise.all([
      summarizeDiff(taskRepo(task), task.worktreePath, task.branch),
      resultsToCome(task),
    ])
    // Results count as changes of their own. A task that has touched no tracked file but has one
    // result without `left` can still be applied.
    const hasChanges = summary.hasChanges || results.some(({ left }) => left === undefined)
    const unchecked = hasChanges && whatIsUnchecked(taskId)
    return withResults({ ...summary, hasChanges, ...(unchecked ? { unchecked } : {}) }, results)
  }
  // Without a worktree the commit that landed is all there is to show. A task that has landed only
  // results has none, and then its results stand alone.
  const landed = task.appliedCommit
    ? parseNumstat(await appliedDiff(taskRepo(task), task.appliedCommit, true))
    : NO_CHANGES
  return withResults(landed, landedResults(taskId))
}

function withResults(summary: DiffSummary, results: readonly TaskResult[]): DiffSummary {
  return results.length === 0 ? summary : { ...summary, results }
}

/** What git ignores and would come along now. */
export async function resultsToCome(task: Task): Promise<readonly TaskResult[]> {
  const { id: taskId, worktreePath: worktree } = task
  // Empty as well when the task names no results or has lost its worktree, so callers needn't tell
  // these cases apart.
  const names = namedResults(taskId)
  // Its worker may be writing them.
  return worktree && names.length > 0 && !isRunning(taskId)
    ? foreseeResults({ repo: taskRepo(task), worktree, taskId, names, former: formerResults(task, worktree) })
    : []
}

/** What a task's results take the place of is kept where Undo keeps files: in one folder, however often they are brought. */
function formerResults({ projectId }: Task, worktree: string): FormerResults {
  const root = getProject(projectId).path
  // Named after the worktree's beginning and not after the present time. Bringing the results a
  // second time therefore finds the same folder, and `holds` can tell what is kept there already.
  const folder = undoneFolder(beginOf(worktree))
  const { move } = keepUndone(root, folder, () => undefined)
  // Keeps the path below the project: with the project at `/p`, `/p/app/out.csv` goes to
  // `app/out.csv` in the folder. The outcome is itself relative to the project, which is why
  // `holds` joins it with the root.
  const placeOf = (path: string): string => join(folder, relative(root, path))
  return { placeOf, move, holds: (path) => entryAt(join(root, placeOf(path))) !== undefined }
}

export async function diff(taskId: string): Promise<string> {
  const task = getTask(taskId)
  if (worksInPlace(task)) return ''
  if (task.worktreePath) {
    checkWorktreePath(task)
    return fullDiff(taskRepo(task), task.worktreePath, task.branch)
  }
  return task.appliedCommit ? appliedDiff(taskRepo(task), task.appliedCommit) : ''
}

/** Only a forecast: when it can't be made, there are no conflicts to tell of. */
export async function conflicts(taskId: string): Promise<ConflictReport> {
  try {
    // Inside the try, so that even a task that can't be read gives an empty forecast.
    const task = getTask(taskId)
    if (worksInPlace(task) || !task.worktreePath || !task.branch) return NO_CONFLICTS
    checkWorktreePath(task)
    return await checkConflicts(taskRepo(task), task.worktreePath, task.branch)
  } catch (error) {
    console.warn('Conflicts could not be foreseen', error)
    return NO_CONFLICTS
  }
}

// Landing

type Landing = LandingRequest & Pick<CopyOptions, 'asCommitted' | 'onto'>

/** Commits what a task has changed, so that it can be looked at and then landed as it was. False when it isn't ready. */
export async function commitWork(taskId: string): Promise<boolean> {
  const task = getTask(taskId)
  if (isRunning(taskId) || worksInPlace(task) || !task.worktreePath) return false
  // Comes before the commit, which must not be made in a worktree that is no longer the task's.
  await validateTaskWorktree(task)
  // Once main is merged into it, the task's changes are counted from another commit.
  if (isMerging(task.worktreePath)) return false
  await commitAll(task.worktreePath, `kivo: ${task.title}`)
  return true
}

export async function apply(
  taskId: string,
  { stash = false, asCommitted = false, onto }: Landing = {},
): Promise<ApplyResult> {
  const task = getTask(taskId)
  const refused = notReady(task, 'apply')
  if (refused) return refused
  // The work is already where it belongs, so there is only the card to finish. The empty commit
  // tells that none was made.
  if (worksInPlace(task)) {
    dropRequest(taskId)
    updateTask(taskId, { column: 'done', runState: 'idle', statusText: 'Changes are already in the workspace.' })
    return { ok: true, commit: '' }
  }
  const { worktreePath: worktree, branch, title, description } = task
  if (!worktree || !branch) return refusal('This task has no worktree.')
  const repo = taskRepo(task)
  // Another landing may have been cut short in this repository. It has to be settled first, and it
  // may even have been this task's own.
  const unsettled = await settleEarlierLanding(taskId, repo)
  if (unsettled) return unsettled
  await validateTaskWorktree(task)
  // Has to be known before the landing: a task may have nothing but results to bring, and
  // applyToMain is told so by `hasResults`.
  const results = await resultsToCome(task)
  const landing = await writeFilesOf(taskId, repo, branch, () =>
    applyToMain({
      repo,
      worktree,
      branch,
      title: isBlankTitle(title) ? fallbackTitle(description) : title,
      taskId,
      strategy: getProject(task.projectId).settings.applyStrategy,
      stash,
      asCommitted,
      onto,
      hasResults: results.some(({ left }) => left === undefined),
    }),
  )
  const result = await withNote(task, landing)
  if (result.ok) {
    // From here on the landing is a fact, even if bringing the results or removing the worktree
    // fails.
    checkpointOperation(result)
    await finishTask(task, result.commit)
  } else if (result.reason === 'conflict') {
    const statusText = `Conflicts with ${await currentBranch(repo)} in ${result.files.length} file(s)`
    updateTask(taskId, { runState: 'waiting', statusText })
  } else if (result.reason === 'error' && result.landed) {
    // Part of the work has landed, so the results come too, but the worktree stays for what is
    // left.
    await bringTaskResults(task, true)
    // It stays with the user, who has something left to do.
    updateTask(taskId, { runState: 'waiting', statusText: result.message })
  }
  // Comes last. If the core is killed before this, the note leads settleLandings back to the task.
  // A result with `unsettled` keeps it on purpose.
  if (!('unsettled' in result)) forgetLanding(repo)
  return result
}

async function withNote(task: Task, result: ApplyResult): Promise<ApplyResult> {
  // Something has reached the main checkout only after a success or a partial landing. In all
  // other cases there is nothing to tell of it.
  const isPartial = !result.ok && result.reason === 'error' && result.landed !== undefined
  const note = result.ok || isPartial ? await settleCheckout(task) : ''
  if (note === '') return result
  // A success carries the note in a field of its own. A partial landing has a message already, and
  // the note is added to its end.
  if (result.ok) return { ...result, note }
  return isPartial ? { ...result, message: `${result.message} ${note}` } : result
}

/** What else a landing asks for in the user's checkout. Gives what they should know of it. */
async function settleCheckout(task: Task): Promise<string> {
  // The two run one after the other, as each is awaited in turn. Their notes go into the task's
  // log and also back to the caller, joined into one text.
  const notes = [await keepStripped(task), await bringSubmodules(task)].filter((note) => note !== '')
  for (const note of notes) logOnLatestRun(task.id, note)
  return notes.join(' ')
}

async function bringSubmodules(task: Task): Promise<string> {
  const behind = await followSubmodules(taskRepo(task), task.worktreePath!)
  if (behind.length === 0) return ''
  return `The task has moved the submodule ${nameSome(behind)}, and your checkout still has the earlier commit. Run \`git submodule update\` before you stage everything, or your next commit takes the move back.`
}

/**
 * Keeps whole files of the user's that the landing has replaced and git would not give back, where Undo keeps such files, and
 * tells where.
 */
async function keepStripped(task: Task): Promise<string> {
  const repo = taskRepo(task)
  const stripped = await strippedOriginals(repo)
  if (stripped.size === 0) return ''
  // Named after the present time, unlike the folder for results, so each landing that replaces
  // files keeps them in a folder of its own.
  const folder = undoneFolder(Date.now())
  const { keep } = keepUndone(getProject(task.projectId).path, folder, () => undefined)
  // The paths are relative to the repository, which may lie deeper than the project folder that
  // keepUndone works from.
  for (const [path, file] of stripped) keep(join(repo, path), file)
  return `Git can’t join all that you had in ${nameSome([...stripped.keys()])} with what has landed. Your version is kept in ${folder}.`
}

/** Without a commit, the task had only results to bring. */
async function finishTask(task: Task, commit: string): Promise<void> {
  // The results lie in the worktree, so they are brought before it is removed. What was brought is
  // noted at once, as it can't be read from there later.
  noteLanding(task.id, await bringTaskResults(task, false))
  // After a crash no note of a landing would lead back to this one.
  if (commit === '') updateTask(task.id, { column: 'done', runState: 'idle' })
  // A terminal that is still open in the worktree would be working in a folder that is being
  // removed.
  killTerminal(worktreeTerminalId(task.id))
  const target = await currentBranch(taskRepo(task))
  await removeWorktree(taskRepo(task), task.worktreePath, task.branch, true)
  // The worktree and branch are cleared only after their removal, so a crash in between leaves a
  // task that can still be found by them. Without a commit an earlier appliedCommit stays, and the
  // text is `Applied to main`; with one it is `Applied to main as 1a2b3c`.
  updateTask(task.id, {
    column: 'done',
    runState: 'idle',
    appliedCommit: commit || task.appliedCommit,
    statusText: `Applied to ${target}${commit === '' ? '' : ` as ${commit}`}`,
    worktreePath: null,
    branch: null,
  })
}

async function bringTaskResults(task: Task, worktreeStays: boolean): Promise<readonly TaskResult[]> {
  const { id: taskId, worktreePath: worktree } = task
  const names = namedResults(taskId)
  // The worktree may be gone already when a landing is finished after a crash. Then there is
  // nothing left to bring.
  if (!worktree || names.length === 0 || !existsSync(worktree)) return []
  const former = formerResults(task, worktree)
  return bringResults({ repo: taskRepo(task), worktree, taskId, names, former }, { worktreeStays })
}

function tasksWithWorktree(): readonly Task[] {
  // Goes through all projects, since the task that an interrupted landing belongs to isn't known
  // beforehand.
  const tasks = listProjects().flatMap(({ id }) => listTasks(id))
  return tasks.filter((task) => hasOwnWorktree(task) && isRepoThere(task))
}

/**
 * What a full disk has kept an earlier landing from finishing or taking back. Gives an answer when there is nothing to land
 * any more, or nothing can land yet.
 */
async function settleEarlierLanding(
  taskId: string,
  repo: string,
): Promise<LandingRefusal | Extract<ApplyResult, { ok: true }> | undefined> {
  const note = interruptedLanding(repo)
  // Without a note the branch to look for is undefined. That matches no task, since a branch that
  // is gone is stored as null.
  const owner = tasksWithWorktree().find((task) => task.branch === note?.branch && taskRepo(task) === repo)
  if (!owner) return undefined
  await settleLandings([owner])
  // A note that is still there means that settling has failed. settleLandings has written the
  // reason into the owner's status, and that becomes the refusal.
  if (interruptedLanding(repo)) return refusal(getTask(owner.id).statusText ?? '')
  // Looks at the task that is to land, which may be the owner itself. If it has just been
  // finished, its commit is the answer. If the owner was another task, this landing goes on.
  const { column, appliedCommit } = getTask(taskId)
  return column === 'done' && appliedCommit ? { ok: true, commit: appliedCommit } : undefined
}

/** The same for a task that is to go on. Tells whether all of it has landed. */
export async function settleOwnLanding(taskId: string): Promise<boolean> {
  const task = getTask(taskId)
  if (!hasOwnWorktree(task) || !isRepoThere(task)) return false
  const repo = taskRepo(task)
  // A look without the lock, so that a task with no interrupted landing doesn't wait for the
  // repository. settleLandings reads the note again under the lock.
  if (interruptedLanding(repo)?.branch !== task.branch) return false
  return withRepositoryLock(repo, async () => {
    await settleLandings([task])
    const { column, statusText } = getTask(taskId)
    // Nothing may go on in a worktree whose landing is neither finished nor taken back.
    if (interruptedLanding(repo)) throw new ServiceError('conflict', statusText ?? '')
    // False when the landing was taken back: the task then still has its work and can continue.
    return column === 'done'
  })
}

const COLLIDED =
  'Applied to main, where your own changes conflict with it. Ask the assistant to resolve that, or do it in an editor. The stash keeps a copy.'

/** Finishes or takes back what was landing when the core was killed. Nobody else may work on the repositories. */
export async function settleLandings(tasks = tasksWithWorktree()): Promise<void> {
  for (const task of tasks) {
    // Each task has its own try, so one that can't be settled doesn't hold up the others.
    try {
      const repo = taskRepo(task)
      const note = interruptedLanding(repo)
      if (note === undefined || note.branch !== task.branch) continue
      // No commit means that the landing was taken back, and the task keeps its worktree.
      const { commit, stashKept } = await settleLanding(repo, note)
      await settleCheckout(task)
      if (commit !== undefined) await finishTask(task, commit)
      // Has to follow finishTask, which writes a status of its own and would replace this one.
      if (stashKept) updateTask(task.id, { statusText: commit === undefined ? STASH_KEPT : COLLIDED })
      // Reached only when all went well. After an error the note stays, and the next call tries
      // again.
      forgetLanding(repo)
    } catch (error) {
      console.warn('An interrupted landing could not be settled', error)
      const statusText = `An interrupted landing could not be taken back: ${failureText(error)}`
      updateTask(task.id, { statusText })
    }
  }
}

export async function copyToMain(
  taskId: string,
  { stash = false, asCommitted = false, onto }: Landing = {},
): Promise<CopyResult> {
  // Goes the way of apply, but commits nothing in the main checkout: the worktree and branch stay,
  // and the task waits for the user in the column where it is.
  const task = getTask(taskId)
  const refused = notReady(task, 'copy')
  if (refused) return refused
  if (worksInPlace(task)) return { ok: true, conflicts: [], warning: 'Changes are already in the workspace.' }
  const { worktreePath: worktree, branch, title } = task
  if (!worktree || !branch) return refusal('This task has no worktree.')
  const repo = taskRepo(task)
  const unsettled = await settleEarlierLanding(taskId, repo)
  // An earlier landing of this very task that has now been finished leaves nothing to copy. That
  // is told as a warning and not as a failure.
  if (unsettled) return unsettled.ok ? { ok: true, conflicts: [], warning: 'The task has landed already.' } : unsettled
  await validateTaskWorktree(task)
  const copied = await writeFilesOf(taskId, repo, branch, () =>
    copyBranchToMain({ repo, worktree, branch, title, stash, asCommitted, onto }),
  )
  // Either part may be missing or empty, and joining only what is there leaves no stray space.
  const warning = copied.ok ? [copied.warning, await settleCheckout(task)].filter(Boolean).join(' ') : ''
  const result = warning === '' ? copied : { ...copied, warning }
  if (result.ok) {
    const count = result.conflicts.length
    const statusText =
      count > 0
        ? `Copied to main checkout (uncommitted) with ${count} conflict(s) — resolve and commit in your main repo`
        : 'Copied to main checkout (uncommitted) — review and commit in your main repo'
    updateTask(taskId, { runState: 'waiting', statusText })
  }
  if (!('unsettled' in result)) forgetLanding(repo)
  if (result.ok) await bringTaskResults(task, true)
  return result
}

/** Lands the files of a task. The Undo of a reply must not take them for its own. */
function writeFilesOf<Result extends ApplyResult | CopyResult>(
  taskId: string,
  repo: string,
  branch: string,
  write: () => Promise<Result>,
): Promise<Result> {
  // With three dots git compares the branch with the commit where it left HEAD, so later changes
  // in main don't count. Without rename detection a file moved from `a.ts` to `b.ts` is listed
  // under both names, and both places are written to. NUL separators keep unusual file names
  // whole.
  const changed = ['diff', '--name-only', '--no-renames', '-z', `HEAD...refs/heads/${branch}`, '--']
  // A diff that fails counts as one without output, so it doesn't itself stop the landing.
  const filesOf = async (): Promise<readonly string[]> =>
    splitNul(await readGit(repo, changed).catch(() => '')).map((path) => join(canonicalPath(repo), path))
  return writeForTask(taskId, filesOf, write)
}

function refusal(message: string): LandingRefusal {
  return { ok: false, reason: 'error', message }
}

function notReady(task: Task, wish: 'apply' | 'copy'): LandingRefusal | undefined {
  if (isStopping(task.id)) return refusal(STILL_STOPPING)
  if (isRunning(task.id)) return refusal('Agents are still working on this task. Stop them first.')
  // Has to be asked before worksInPlace, which is also true for plans and would let them through
  // as ready.
  if (task.mode === 'plan') return refusal(`Plan tasks have no code changes to ${wish}.`)
  if (worksInPlace(task) || (task.worktreePath && task.branch)) return undefined
  // A task that has landed only results has no commit, so those are looked at as well.
  const hasLanded = task.appliedCommit !== null || landedResults(task.id).length > 0
  return refusal(hasLanded ? 'This task has already been applied.' : 'This task has no worktree.')
}

/** What would be refused before the task's changes are even looked at. */
export async function foreseeRefusal(
  task: Task,
  wish: 'apply' | 'copy',
  { stash = false }: LandingRequest,
): Promise<LandingRefusal | undefined> {
  const refused = notReady(task, wish)
  // With `stash` the user's own changes are no reason to refuse, and a task that works in place
  // has nothing to land on them.
  if (refused || stash || worksInPlace(task)) return refused
  const { dirty: files } = await ownChanges(taskRepo(task))
  return files.length > 0 ? { ok: false, reason: 'dirty', files } : undefined
}

/** Brings main into the worktree, where an agent or the user resolves what conflicts. */
export async function resolveConflicts(
  taskId: string,
  mode: ConflictMode,
): Promise<{ readonly conflicts: readonly string[] }> {
  await whenIdle(taskId)
  const task = getTask(taskId)
  if (worksInPlace(task) || !task.worktreePath) return { conflicts: [] }
  // The empty list doesn't mean that there are no conflicts, only that an agent has been started
  // to deal with them. The worktree is validated and merged here only for the user's own way.
  if (mode === 'agent') {
    startTask(taskId, { resolveConflicts: true })
    return { conflicts: [] }
  }
  await validateTaskWorktree(task)
  const conflicted = await mergeMain(task, task.worktreePath)
  const statusText =
    conflicted.length > 0
      ? `Resolve ${conflicted.length} conflict(s) in the worktree terminal, run \`git add\` on the resolved files, then Apply again`
      : 'Main merged cleanly. Ready to apply.'
  updateTask(taskId, { runState: 'waiting', statusText })
  return { conflicts: conflicted }
}

async function mergeMain(task: Task, worktree: string): Promise<readonly string[]> {
  try {
    const conflicts = await mergeMainIntoWorktree(taskRepo(task), worktree)
    // A merge without conflicts may still leave files with conflict markers in them. Those count
    // as conflicts too, or the task would be called ready to apply.
    return conflicts.length > 0 ? conflicts : (await readTask(taskRepo(task), worktree)).marked
  } catch (error) {
    // Markers can also show up as an error during the merge. It names the files, so it gives the
    // same answer as a conflict.
    if (error instanceof ConflictMarkersError) return error.files
    throw error
  }
}

// Throwing away

export async function discard(taskId: string): Promise<void> {
  await stopTask(taskId)
  const task = getTask(taskId)
  // The wish to discard is noted before anything is removed, so that settleDiscards can finish it
  // after a crash. A task without a worktree needs no note and counts as having room.
  const hasRoom = !hasOwnWorktree(task) || announceDiscard(taskId)
  try {
    await dropWorktree(task)
    // Without a note no later start would finish the job, so it is waited for here before the task
    // lets go of its worktree.
    if (!hasRoom) await removedCleared()
  } catch (error) {
    // The discard has failed and the user is told so. If the note stayed, the next start would
    // throw the work away after all.
    noteDiscard(taskId, false)
    throw error
  }
  finishDiscard(task)
}

/** What is to go may be what has filled the disk: then it goes without a note that would outlive a crash. Gives false then. */
function announceDiscard(taskId: string): boolean {
  try {
    noteDiscard(taskId, true)
    return true
  } catch (error) {
    // Only a full disk is passed over. Any other error ends the discard before the worktree is
    // touched.
    if (!isDiskFull(error)) throw error
    return false
  }
}

function finishDiscard(task: Task): void {
  const taskId = task.id
  // Goes by the task as it was read before the removal, so it still tells whether there was a
  // worktree.
  if (hasOwnWorktree(task)) dropWork(task)
  else dropRequest(taskId)
  updateTask(taskId, { worktreePath: null, branch: null, runState: 'idle', statusText: discarded(task) })
}

/** Finishes what the user had confirmed before the core was killed. */
export async function settleDiscards(): Promise<void> {
  for (const task of tasksWithWorktree().filter(({ id }) => isBeingDiscarded(id))) {
    // One discard that fails again keeps its note and doesn't hold up the rest.
    try {
      await dropWorktree(task)
      finishDiscard(task)
    } catch (error) {
      console.warn('An interrupted discard could not be finished', error)
    }
  }
}

/**
 * Sets right what a killed core's agents and checks have done to repositories, and lets tasks know of what it was making for
 * them: else nobody could throw it away with them.
 */
export async function settleWorktrees(interrupted: readonly string[]): Promise<void> {
  // Comes first, because the steps below work with the saved worktree paths.
  for (const task of tasksWithWorktree()) {
    if (task.worktreePath) followMove(taskRepo(task), task.worktreePath)
  }
  // The set keeps a task that is in both lists from being handled twice: `a, b` and `b, c` give a,
  // b and c.
  for (const task of [...new Set([...interrupted, ...tasksAtWork()])].map(getTask)) {
    if (task.repo === null || worksInPlace(task) || !isRepoThere(task)) continue
    try {
      if (task.worktreePath) await settleTask({ task, repoPath: taskRepo(task), cwd: task.worktreePath })
      await removeBasePlace(taskRepo(task), task.id)
      // Only a task that knows of no worktree or branch is searched for one. The core may have
      // been killed after making them and before saving that.
      if (hasOwnWorktree(task)) continue
      const { path, branch } = await findUnnotedWorktree(taskRepo(task), task.id, task.title)
      // Either may exist without the other, and one of them is enough for a later discard to find
      // it.
      if (path || branch) updateTask(task.id, { worktreePath: path ?? null, branch: branch ?? null })
    } catch (error) {
      console.warn('Could not look for the worktree of an interrupted task', error)
    }
  }
  for (const { path, settings } of listProjects()) {
    // Goes by the registered repositories and not by tasks, as a task forgets its worktree once
    // that is removed.
    for (const repo of settings.repos ?? []) clearRemoved(join(path, repo, TASK_PLACES))
  }
}

function discarded(task: Task): string {
  // Plans also count as working in place, so they have to be told apart first to get their own
  // text.
  if (task.mode === 'plan') return 'Stopped. Plan document was kept.'
  return worksInPlace(task) ? 'Stopped. Workspace files were kept; edits are made in place.' : 'Changes discarded'
}

/** Removes the task's worktree and branch. Its agents must have stopped. */
export async function dropWorktree(task: Task): Promise<void> {
  // Done even for a task without a worktree of its own, before the early return.
  killTerminal(worktreeTerminalId(task.id))
  if (!hasOwnWorktree(task)) return
  const repo = taskRepo(task)
  const { worktreePath } = task
  // An agent may have put a link to elsewhere in the task's own place: that goes, and not what it leads to.
  if (worktreePath && !isTaskPlace(repo, worktreePath)) checkWorktreePath(task)
  // The task itself isn't updated here: callers clear its worktree and branch or remove it
  // afterwards, and until then a failed removal can be tried again.
  await removeWorktree(repo, worktreePath, task.branch, true)
}
