/*
 * Takes back the file changes of one chat turn, out of the checkpoints stored with it. Control
 * runs in two halves: everything that can refuse, such as expiry, running work, moved history or
 * later turns, comes first and changes none of the files being restored, and only then are files
 * replaced, deleted or databases brought back. Refusals are thrown as Refusal and turned into a
 * result at the entry point, while trouble with a single file is gathered and reported beside what
 * did succeed. The turn is marked undone only when no file has failed, so a partial failure can be
 * tried again.
 */
import { readFileSync, readlinkSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { cut } from '../../shared/texts.ts'
import type { ChangeRecord, ChatMessage, Project } from '../../shared/types.ts'
import { isUnguardedProvider } from '../agentGuard/admission.ts'
import { withSortedRepositoryLocks } from '../base/locks.ts'
import { isGitFolder } from '../base/gitFolders.ts'
import { openForWriting } from '../base/openFiles.ts'
import { canonicalPath, inside, targetAt } from '../base/paths.ts'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { chatApprovalsIn } from '../db/chatApprovals.ts'
import {
  addChatActivity,
  getChatMessage,
  getChatTurnState,
  laterChangingTurns,
  markChatTurnUndone,
  setUndoneFolder,
} from '../db/chatMessages.ts'
import { getProject } from '../db/projects.ts'
import { emit } from '../events.ts'
import { look } from '../git/checkoutFiles.ts'
import { readGit, splitNul } from '../git/run.ts'
import { bundleFolder, rootOf } from './bundle.ts'
import { databaseOf, type DatabaseStep, databaseStep, releaseDatabases, restoreDatabase } from './databases.ts'
import { keepFormer } from './former.ts'
import { groupBy } from '../base/grouped.ts'
import {
  EXPIRED,
  findMove,
  planGitRestore,
  planLooseRestore,
  Refusal,
  type RestorePlan,
  type RestoreStep,
  type Surroundings,
} from './restorePlan.ts'
import {
  assertSafeAncestors,
  beginsWith,
  collectPreExistingDirs,
  deleteAdded,
  isSafeRelPosixPath,
  isSameContent,
  makeRoom,
  pruneEmptyParentDirs,
  removeLeftOvers,
  writeFileAtomically,
  writeSymlinkAtomically,
} from './replaceFile.ts'
import { unstage } from './staged.ts'
import { listed } from './storage.ts'
import {
  type HistoryChange,
  isTurnCheckpoint,
  type RestoreFailure,
  type RestoreResult,
  type TurnCheckpoint,
} from './types.ts'
import { isBelowAny } from './uncovered.ts'
import { type Keeper, keepUndone, undoneFolder } from './undone.ts'

const NAMED_FAILURES = 10

interface RestoreOptions {
  /**
   * Serves both as the moment that expiry is measured against and as the time stamped on the
   * activity and the undone mark.
   */
  readonly now?: number
  /** Throws while something else is at work in the project. */
  readonly assertCanRestore?: () => void
  /** Only finds out whether it can be done. */
  readonly isTrial?: boolean
}

/** Puts every file that a chat turn has changed back to what it was before. */
export async function restoreCheckpoint(messageId: string, options: RestoreOptions = {}): Promise<RestoreResult> {
  const now = options.now ?? Date.now()
  try {
    // This first reading only serves to find out which repositories to lock. What it says may be
    // out of date once the locks are held, so restoreLocked reads the turn again.
    const { message, checkpoints } = readTurn(messageId, now)
    const projectRoot = findProjectRoot(message)
    // The locks go by resolved paths, so two spellings of one folder, such as through a link, meet
    // at the same lock.
    const places = checkpoints.map((checkpoint) => locate(checkpoint, projectRoot))
    return await withSortedRepositoryLocks(places, () => restoreLocked(messageId, projectRoot, now, options))
  } catch (error) {
    // Only a Refusal is an answer for the user. Any other error is passed on to the caller
    // unchanged.
    if (!(error instanceof Refusal)) throw error
    const { reason, message, historyChanges } = error
    const refused = { ok: false, reason, partial: false, error: message, restored: [], failed: [] } as const
    return historyChanges ? { ...refused, historyChanges } : refused
  }
}

async function restoreLocked(
  messageId: string,
  projectRoot: string,
  now: number,
  { assertCanRestore, isTrial }: RestoreOptions,
): Promise<RestoreResult> {
  // Another Undo of the same turn may have finished while this one waited for the locks; then this
  // reading refuses with "already_undone".
  const { message, changes: told, checkpoints } = readTurn(messageId, now)
  const byRepo = new Map(checkpoints.map((checkpoint) => [checkpoint.repo, checkpoint]))
  const own = await withoutGitFolders(told, byRepo)
  // A change without a database step gives an empty list here and so drops out.
  const databases = own.flatMap((change) => databaseStep(change, byRepo.get(change.repo)) ?? [])
  // Files that belong to a database must not be written back one by one as well, so they are left
  // out of the plain changes, including those that have no step themselves.
  const changes = own.filter((change) => {
    const checkpoint = byRepo.get(change.repo)
    const isOfDatabase = checkpoint && databaseOf(rootOf(checkpoint), change.path) !== undefined
    return !isOfDatabase && !databases.some((step) => step.change === change)
  })
  // Asked twice: at the start, and again after the plans are made, since other work may have begun
  // during the awaits in between.
  const assertIdle = (): void => {
    if (chatApprovalsIn('running', message.projectId).length > 0) {
      throw new Refusal('busy', 'Cannot undo while an approved operation is running for this project.')
    }
    try {
      assertCanRestore?.()
    } catch (error) {
      throw new Refusal('busy', (error as Error).message)
    }
  }
  assertIdle()
  for (const { repo, path } of own) {
    // A folder is recorded with a "/" at its end. Without cutting it, "build/" would split into
    // "build" and an empty part, and the check would refuse it.
    if (!isSafeRelPosixPath(path.replace(/\/$/, ''))) {
      throw new Refusal('invalid_state', `Refusing to restore unsafe path "${path}".`)
    }
    if (!byRepo.has(repo)) throw new Refusal('invalid_state', `No checkpoint found for target "${repo}".`)
  }

  // What has become of the others since, such as a pull, is no matter to this turn.
  const touched = checkpoints.filter(({ repo }) => own.some((change) => change.repo === repo))
  /** Nobody else has what these files were before. */
  const withFormer = async (text: string, lost: readonly ChangeRecord[]): Promise<string> => {
    // If nothing could be kept, the text stays as it is, without a promise of a folder.
    const kept = await keepFormer(projectRoot, touched, lost)
    if (kept === undefined) return text
    const changed = setUndoneFolder(messageId, kept)
    if (changed) emit.chatChanged(changed)
    return `${text} What these files were before is kept in ${kept}.`
  }
  try {
    await assertInPlace(touched)
  } catch (error) {
    // Undo is refused for the whole turn here, so the former contents of all its changes are set
    // aside, and the message tells the user where.
    if (!(error instanceof Refusal)) throw error
    throw new Refusal(error.reason, await withFormer(error.message, own), error.historyChanges)
  }
  assertNewest(message, own)

  // The planners get this folder to work with. It has to outlive carryOut, which reads the sources
  // of the steps, so it goes only in the outer finally.
  const folder = makePrivateTemp('undo')
  try {
    const hasStaged = isUnguardedProvider(message.provider)
    const plans = await prepare(touched, changes, projectRoot, { privateFolder: folder, hasStaged })
    assertIdle()
    // A trial has passed all the checks and planning by now. It must end before the next lines,
    // which touch the index and the files.
    if (isTrial) return { ok: true, message, restored: [] }
    // There is a first checkpoint: readTurn has refused an empty list.
    const undone = undoneFolder(checkpoints[0]!.createdAt)
    const keeper = keepUndone(projectRoot, undone, () => void setUndoneFolder(messageId, undone))
    for (const { root, staged } of plans) await unstage(root, staged)
    const growing = await findGrowing(plans)
    const { restored, failed } = await carryOut(plans, growing, databases, keeper)
    // The turn is not marked undone, and its databases are not released, so it can be undone once
    // more. Files that are back already are recognised by takeStep and not written again. Only the
    // failed ones get their former contents set aside.
    if (failed.length > 0) {
      const text = failureText(restored.length, restored.length + failed.length, failed)
      const error = await withFormer(text, failed)
      // Read anew, because the message from the start doesn't know of a folder noted since.
      const message = getChatMessage(messageId)
      if (message) emit.chatChanged(message)
      return { ok: false, reason: 'partial_failure', partial: restored.length > 0, error, restored, failed }
    }
    // These files count as restored, though they were left alone, so the chat has to say so.
    if (growing.size > 0) {
      const names = listed([...growing].map((file) => relative(projectRoot, file)))
      const text = `Undo has left what a running program is writing into: ${names}.`
      addChatActivity(messageId, { kind: 'progress', text, ts: now }, true)
    }
    // Nothing comes back if the turn already bears the mark. The files have been dealt with by
    // then, which is why the answer still lists them.
    const changed = markChatTurnUndone(messageId, now)
    if (!changed) {
      const error = 'Turn was already marked undone.'
      return { ok: false, reason: 'already_undone', partial: restored.length > 0, error, restored, failed }
    }
    // Comes only after the mark is set: until then another try may need the stored databases.
    releaseDatabases(bundleFolder(checkpoints[0]!))
    emit.chatChanged(changed)
    return { ok: true, message: changed, restored }
  } finally {
    removePrivateTemp(folder)
  }
}

/**
 * Turns that have changed the same file go back newest first: each knows the file only as it was before its own work, and
 * would bring back what another Undo has taken away.
 */
function assertNewest(message: ChatMessage, changes: readonly ChangeRecord[]): void {
  // What a turn has hidden is named by its folder.
  const keyOf = ({ repo, path }: ChangeRecord): string => `/${repo}/${path.replace(/\/$/, '')}`
  // Keys join repository and path, so "src/a.ts" in two repositories gives two different keys,
  // while "build" and "build/" in one give the same.
  const own = new Set(changes.map(keyOf))
  for (const later of laterChangingTurns(message)) {
    // The later turn's path is looked for under this turn's keys, not the other way round: a later
    // change within a folder that this turn recorded as a whole counts as shared.
    const shared = later.changes.find((change) => isBelowAny(keyOf(change), own))
    if (!shared) continue
    // The local time in hours and minutes: "14:05:09 GMT+0200" becomes "14:05".
    const time = new Date(later.createdAt).toTimeString().slice(0, 5)
    const text = `A later turn has changed "${shared.path}" too. Undo that one first: "${cut(later.question, 80)}", ${time}.`
    throw new Refusal('later_turn', text)
  }
}

/** Earlier versions took what lies in bare repositories for files of the user, and recorded it. */
async function withoutGitFolders(
  changes: readonly ChangeRecord[],
  checkpoints: ReadonlyMap<string, TurnCheckpoint>,
): Promise<readonly ChangeRecord[]> {
  // Here these are the changes that are git's own and get dropped, the opposite of what
  // restoreLocked calls by this name.
  const own = new Set<ChangeRecord>()
  for (const [repo, checkpoint] of checkpoints) {
    const root = rootOf(checkpoint)
    const here = changes.filter((change) => change.repo === repo)
    // Looks at every folder above a changed path: for "a/b/c.txt" these are "a/b" and "a".
    const folders = [...collectPreExistingDirs(here.map(({ path }) => path))].filter((path) =>
      isGitFolder(join(root, path)),
    )
    if (folders.length === 0) continue
    const heads = folders.map((folder) => `${folder}/HEAD`)
    // A repository inside the project may be test data that the user has committed; its HEAD is
    // then tracked, and its files stay in the undo. Literal pathspecs keep a folder name with "*"
    // or "[" from matching others. Loose folders have no index to ask, so there every git folder
    // is dropped.
    const tracked =
      checkpoint.kind === 'git' ? await readGit(root, ['--literal-pathspecs', 'ls-files', '-z', '--', ...heads]) : ''
    const testData = splitNul(tracked)
    const gitFolders = new Set(folders.filter((folder) => !testData.includes(`${folder}/HEAD`)))
    for (const change of here) if (isBelowAny(change.path, gitFolders)) own.add(change)
  }
  // Goes by the identity of the records, so this must be the same list that was filtered above.
  return changes.filter((change) => !own.has(change))
}

interface Turn {
  readonly message: ChatMessage
  readonly changes: readonly ChangeRecord[]
  readonly checkpoints: readonly TurnCheckpoint[]
}

/** The turn as it is stored, if it can still be undone. */
function readTurn(messageId: string, now: number): Turn {
  // The order of these checks decides which reason the user gets when several apply.
  const message = getChatMessage(messageId)
  const state = getChatTurnState(messageId)
  if (!message || !state) throw new Refusal('not_found', 'Chat turn not found.')
  if (message.status === 'running') throw new Refusal('running', 'Cannot undo a turn while it is still running.')
  if (state.undoneAt !== null) throw new Refusal('already_undone', 'This turn has already been undone.')
  if (state.changes.length === 0) throw new Refusal('no_changes', 'This turn has no file changes to undo.')
  if (state.checkpoints.length === 0) throw new Refusal('expired', 'No checkpoint is available for this turn.')
  // Stored data is not taken at its type's word, hence the unknown and the check. One invalid or
  // expired checkpoint refuses the whole turn, and one that expires exactly now counts as expired.
  const checkpoints = state.checkpoints.map((checkpoint: unknown) => {
    if (!isTurnCheckpoint(checkpoint)) {
      throw new Refusal('invalid_state', 'Checkpoint metadata is incomplete or invalid.')
    }
    if (checkpoint.expiresAt > now) return checkpoint
    throw new Refusal('expired', EXPIRED)
  })
  return { message, changes: state.changes, checkpoints }
}

function findProjectRoot({ projectId }: ChatMessage): string {
  let project: Project
  try {
    project = getProject(projectId)
  } catch {
    throw new Refusal('not_found', 'Project for this chat turn was not found.')
  }
  if (!targetAt(project.path)?.isDirectory()) {
    throw new Refusal('invalid_state', `Project folder is missing: ${project.path}`)
  }
  // Resolved, because locate compares it with resolved checkpoint paths.
  return canonicalPath(project.path)
}

function locate(checkpoint: TurnCheckpoint, projectRoot: string): string {
  const path = rootOf(checkpoint)
  let place: string
  try {
    place = canonicalPath(path)
  } catch {
    throw new Refusal('invalid_state', `Checkpoint path "${path}" is missing or unreadable.`)
  }
  // Compared only after links are resolved, so a checkpoint folder that has become a link out of
  // the project is refused.
  if (inside(projectRoot, place)) return place
  throw new Refusal('invalid_state', `Checkpoint path "${path}" is outside the project folder.`)
}

/** Refuses where others have brought files into a repository since: the turn's are no longer told from theirs. */
async function assertInPlace(checkpoints: readonly TurnCheckpoint[]): Promise<void> {
  const moved: HistoryChange[] = []
  for (const checkpoint of checkpoints) {
    // Only git checkpoints have a history that can move. All moves are gathered before refusing,
    // so that the message names every repository concerned.
    const move = checkpoint.kind === 'git' ? await findMove(checkpoint) : undefined
    if (move) moved.push(move)
  }
  if (moved.length === 0) return
  // The project's own repository is recorded as "." and is shown by its folder name: "/work/shop"
  // reads "shop".
  const repos = moved.map(({ repo, repoPath }) => (repo === '.' ? basename(repoPath) : repo)).join(', ')
  const text = `Since this reply, ${repos} has changed by more than commits made here, such as a pull, a merge or another branch. Undo could take some of that away. Ask the assistant to take back what it has done.`
  throw new Refusal('history_changed', text, moved)
}

/** Finds everything that is needed, before the first file is touched. */
async function prepare(
  checkpoints: readonly TurnCheckpoint[],
  changes: readonly ChangeRecord[],
  projectRoot: string,
  around: Surroundings,
): Promise<readonly RestorePlan[]> {
  const groups = groupBy(changes, ({ repo }) => repo)
  const plans = new Map<string, RestorePlan>()
  for (const checkpoint of checkpoints) {
    // May be empty, if all changes of the repository went to its databases. Such a checkpoint is
    // still planned, but has no group and so no place in the result.
    const own = groups.get(checkpoint.repo) ?? []
    const plan =
      checkpoint.kind === 'git'
        ? await planGitRestore(checkpoint, own, around)
        : planLooseRestore(checkpoint, own, projectRoot)
    plans.set(checkpoint.repo, plan)
  }
  return [...groups.keys()].flatMap((repo) => plans.get(repo) ?? [])
}

/** Logs and the like: a running program would go on writing into a file that is no longer there. */
async function findGrowing(plans: readonly RestorePlan[]): Promise<ReadonlySet<string>> {
  // Keyed by the same joined path that carryOut asks for later; another spelling would not be
  // found there.
  const sources = new Map(
    plans.flatMap(({ root, steps }) => steps.map((step) => [join(root, step.change.path), step.source])),
  )
  const open = [...(await openForWriting(new Set(sources.keys())))]
  return new Set(
    open.filter((file) => {
      const source = sources.get(file)
      // A file that the turn added is left as soon as it is open for writing. One that existed
      // before is left only if it has merely grown: with 100 bytes stored and 140 now, the first
      // 100 must be equal. If its beginning differs, it goes back even while open.
      return !source || (source.kind === 'file' && beginsWith(file, source.file))
    }),
  )
}

interface Outcome {
  readonly restored: readonly ChangeRecord[]
  readonly failed: readonly RestoreFailure[]
}

async function carryOut(
  plans: readonly RestorePlan[],
  growing: ReadonlySet<string>,
  databases: readonly DatabaseStep[],
  keeper: Keeper,
): Promise<Outcome> {
  const restored: ChangeRecord[] = []
  const failed: RestoreFailure[] = []
  // One failure doesn't stop the rest. Work that returns without doing anything counts as
  // restored.
  const attempt = async (change: ChangeRecord, work: () => void | Promise<void>): Promise<void> => {
    try {
      await work()
      restored.push(change)
    } catch (error) {
      failed.push({ ...change, reason: (error as Error).message })
    }
  }
  for (const { root, foldersBefore, steps } of plans) {
    // Each parent folder is searched for leftovers once per plan, not once per file.
    const swept = new Set<string>()
    // What the turn has added goes first: it may stand in the way of what comes back.
    const ordered = [...steps.filter(({ source }) => !source), ...steps.filter(({ source }) => source)]
    for (const step of ordered) {
      const { path } = step.change
      await attempt(step.change, async () => {
        // Asked when the step's turn comes, not beforehand, since earlier steps may have changed
        // what stands there.
        if (isReplacedFolder(root, path) || growing.has(join(root, path))) return
        // Has to come before the sweep, which would otherwise delete in a folder reached through a
        // link.
        assertSafeAncestors(root, path)
        const parent = dirname(join(root, path))
        if (!swept.has(parent)) removeLeftOvers(parent)
        swept.add(parent)
        await takeStep(root, step, foldersBefore, keeper)
      })
    }
  }
  for (const step of databases) await attempt(step.change, () => restoreDatabase(step, keeper))
  return { restored, failed }
}

/** A folder of the turn is gone, and what stands in its place is a file that came back, or the user's. */
function isReplacedFolder(root: string, path: string): boolean {
  // The "/" is cut so that a link in the folder's place is seen as a link and not followed.
  // Nothing at all in its place counts as replaced too.
  return path.endsWith('/') && !look(root, path.slice(0, -1))?.isDirectory()
}

async function takeStep(
  root: string,
  { change: { path }, source }: RestoreStep,
  foldersBefore: ReadonlySet<string>,
  keeper: Keeper,
): Promise<void> {
  const target = join(root, path)
  // No source means that the file wasn't there before the turn. Emptied parents go as well, up to
  // a folder that existed before.
  if (!source) {
    deleteAdded(root, path, keeper)
    pruneEmptyParentDirs(root, path, foldersBefore)
    return
  }
  // Must run before the look below, so that an empty folder in the way is gone and doesn't count
  // as standing.
  makeRoom(root, path)
  const standing = look(root, path)
  if (source.kind === 'link') {
    const leadsTo = readFileSync(source.file)
    // Compared as bytes, since the target of a link need not be valid UTF-8.
    if (standing?.isSymbolicLink() && leadsTo.equals(readlinkSync(target, 'buffer'))) return undefined
    return writeSymlinkAtomically(target, leadsTo, keeper)
  }
  const mode = source.mode ?? modeLike(standing?.isFile() ? standing.mode : undefined, source.isProgram)
  // An earlier try may have brought it back.
  const isBack = standing?.isFile() && (standing.mode & 0o777) === mode && isSameContent(target, source.file)
  return isBack ? undefined : writeFileAtomically(target, { source: source.file, mode }, keeper)
}

/** For files whose permissions nobody has noted: who else may read them stays as it is. */
function modeLike(standing: number | undefined, isProgram: boolean): number {
  // Takes only the read and write bits, 0o644 if no file stands there. A program may then be run
  // by whoever may read it: 0o640 has the read bits 0o440, shifted by two 0o110, which makes
  // 0o750.
  const access = (standing ?? 0o644) & 0o666
  return isProgram ? access | ((access & 0o444) >> 2) : access
}

function failureText(restored: number, total: number, failed: readonly RestoreFailure[]): string {
  const named = failed.slice(0, NAMED_FAILURES).map(({ repo, path, reason }) => `${repo}:${path} (${reason})`)
  // With 12 failures, ten are named and "(+2 more)" follows.
  const more = failed.length > NAMED_FAILURES ? ` (+${failed.length - NAMED_FAILURES} more)` : ''
  const list = named.join('; ') + more
  if (restored === 0) return `Failed to restore ${failed.length} files: ${list}.`
  return `Partially restored ${restored} of ${total} files; failed to restore ${failed.length}: ${list}.`
}
