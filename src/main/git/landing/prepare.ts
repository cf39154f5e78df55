import { shellWord } from '../../base/shellQuote.ts'
import { NO_ROOM } from '../../../shared/texts.ts'
import type { LandingRefusal } from '../../../shared/types.ts'
import { brokenParent, closedFolder, isGarbled, look, lookInside } from '../checkoutFiles.ts'
import { commitAll } from '../commitAll.ts'
import { markedByGit, type PendingChanges, pendingChanges } from '../conflicts.ts'
import {
  bytesOf,
  copiesAmong,
  hasRoomFor,
  operationInProgress,
  type OwnChanges,
  ownChanges,
  type UnseenFiles,
  unseenFiles,
  untrackedInTheWay,
} from '../mainCheckout.ts'
import { changesBetween, type RawChange } from '../rawChanges.ts'
import { undecidedConflicts, waysToResolve } from '../openConflicts.ts'
import { innerReposAround } from '../repos.ts'
import { branchRevision, currentBranch, gitWithoutHooks, headCommit, isMerging } from '../run.ts'
import { commitArgs, isSwitchedOn } from '../settings.ts'
import { linksIn, linksToNowhere } from '../submodules.ts'
import { copiedTree, type TaskBase, taskBase } from '../taskBase.ts'
import { foreseeMerge, type Merge } from './foresee.ts'
import { isBehind } from './movedSubmodules.ts'

export interface CopyOptions {
  /** The main checkout. */
  readonly repo: string
  readonly worktree: string
  readonly branch: string
  readonly title: string
  /** Land beside the main checkout's uncommitted changes. */
  readonly stash?: boolean
  /** Land only what is committed by now: more than that nobody has agreed to. */
  readonly asCommitted?: boolean
  /** The main checkout's branch that the landing was agreed to for. Absent: whichever it is on. */
  readonly onto?: string | undefined
}

export function refusal(message: string): LandingRefusal & { readonly reason: 'error' } {
  return { ok: false, reason: 'error', message }
}

export function nameSome(paths: readonly string[]): string {
  const more = paths.length > 10 ? ` and ${paths.length - 10} more` : ''
  return paths.slice(0, 10).join(', ') + more
}

export interface TaskState {
  readonly base: TaskBase
  readonly pending: PendingChanges
  /** Files of the task that still hold conflict markers, whether committed or not. */
  readonly marked: readonly string[]
}

export async function readTask(repo: string, worktree: string): Promise<TaskState> {
  const [pending, base] = await Promise.all([pendingChanges(worktree), taskBase(repo, worktree)])
  return { base, pending, marked: await markedByGit(worktree, [base.commit, base.main], pending) }
}

/** What the user has in the main checkout, and has set there. */
export interface MainState extends OwnChanges {
  /** The branch that the landing is for. */
  readonly onto: string
  readonly unseen: UnseenFiles
  readonly committer: readonly string[]
  readonly signs: boolean
}

/** Without a branch, the landing is for the one that is checked out now. */
export async function readMain(repo: string, wanted?: string): Promise<MainState> {
  const onto = wanted ?? (await currentBranch(repo))
  const [changes, unseen, committer, signs] = await Promise.all([
    ownChanges(repo),
    unseenFiles(repo),
    commitArgs(repo),
    isSwitchedOn(repo, 'commit.gpgSign'),
  ])
  return { onto, ...changes, unseen, committer, signs }
}

export interface SafeMain extends MainState {
  readonly ok: true
  /** The task's branch, for git. */
  readonly revision: string
  /** The last commit, and the branch that it is on. */
  readonly head: string
  readonly mainBranch: string
  readonly base: TaskBase
  /** What the landing makes of it. */
  readonly merge: Merge
  readonly changes: readonly RawChange[]
  /** Files among them that the user has changed as well, and untracked ones that are already what the task brings. */
  readonly own: readonly string[]
  /** What an earlier copy has made of the checkout. */
  readonly copied: string | undefined
}

/** Commits the task's work and makes sure that a landing can harm nothing in the main checkout. */
export async function prepareMain(
  { repo, worktree, branch, title, stash, asCommitted }: CopyOptions,
  { base: begun, pending }: TaskState,
  found: MainState,
  { onBranch = false } = {},
): Promise<SafeMain | LandingRefusal> {
  const wasMerging = isMerging(worktree)
  if (!asCommitted) await commitAll(worktree, `kivo: ${title}`, pending)
  const [mainBranch, head] = [await currentBranch(repo), await headCommit(repo)]
  if (mainBranch !== found.onto) return refusal(`The main checkout is no longer on ${found.onto}.`)
  const operation = operationInProgress(repo)
  if (operation) return refusal(`The main checkout is in the middle of a ${operation}. Finish or abort it first.`)
  let state = found
  if (found.unmerged.length > 0) {
    // Such as those of a copied task. Git can't stash them.
    const undecided = (await undecidedConflicts(repo)).map(({ path }) => path)
    if (undecided.length > 0) {
      return refusal(`The main checkout has conflicts in ${nameSome(undecided)}. ${waysToResolve(repo)}`)
    }
    const input = found.unmerged.join('\0')
    await gitWithoutHooks(repo, ['update-index', '--add', '--remove', '-z', '--stdin'], { input })
    state = await readMain(repo, found.onto)
  }
  const { dirty, unseen } = state
  if (onBranch && mainBranch === 'HEAD') {
    return refusal('The main checkout is on no branch, so the commit could get lost. Check out a branch first.')
  }
  const revision = await branchRevision(repo, branch)
  // A merge of main that the user has resolved is in the task's branch only now, and they may just have amended main.
  const base = wasMerging || begun.main !== head ? await taskBase(repo, worktree, head) : begun
  // The user may commit meanwhile; what they do is never the task's.
  const merge = await foreseeMerge(repo, revision, base)
  const changes = await changesBetween(repo, head, merge.tree)
  const brought = changes.filter(({ state }) => state === 'A')
  const unregistered = await linksToNowhere(worktree, brought)
  if (unregistered.length > 0) {
    return refusal(
      `${nameSome(unregistered)} is a git repository of its own in the task worktree, so its files would not land. Remove its .git folder there, or register it as a submodule.`,
    )
  }
  const replaced = changes.find(
    ({ path, state, isLink }) =>
      state === 'D' && isLink && look(repo, `${path}/.git`) && brought.some((file) => file.path.startsWith(`${path}/`)),
  )
  if (replaced) {
    const command = `git submodule deinit ${shellWord(replaced.path)}`
    return refusal(
      `The task puts files of its own in the place of the submodule ${replaced.path}. Run \`${command}\` first, which keeps the commits that you have there.`,
    )
  }
  const others = await innerReposAround(
    repo,
    brought.map(({ path }) => path),
  )
  if (others.length > 0) {
    return refusal(
      `The task brings files into ${nameSome(others)}, which is a git repository of its own. Have the task put them elsewhere, or run it in a project for that folder.`,
    )
  }
  const touched = [...new Set([...changes.map(({ path }) => path), ...merge.conflicts])]
  // SQLite keeps the latest changes there, and git sees none. With another file beside them the database would be broken.
  const inUse = touched.filter((path) => lookInside(repo, `${path}-wal`) && !touched.includes(`${path}-wal`))
  if (inUse.length > 0) {
    return refusal(
      `The task changes ${nameSome(inUse)}, a database that a program has open in the main checkout. Tell the task to leave it as it is on ${mainBranch}, or quit that program first.`,
    )
  }
  if (dirty.length > 0 && !stash) return { ok: false, reason: 'dirty', files: dirty }
  const [untracked, bytes] = await Promise.all([untrackedInTheWay(repo, brought), bytesOf(repo, merge.tree, touched)])
  const changed = new Set(state.changed)
  const files = touched.filter((path) => changed.has(path))
  const copies = await copiesAmong(repo, revision, untracked)
  const occupied = untracked.filter((path) => !copies.includes(path))
  if (occupied.length > 0) {
    return refusal(
      `The task brings files where the main checkout holds untracked ones: ${nameSome(occupied)}. Move those away first, or have the task leave them out.`,
    )
  }
  const atRisk = unseen.overlooked.filter((path) => touched.includes(path))
  if (atRisk.length > 0) {
    return refusal(
      `Git was told to overlook your changes in ${nameSome(atRisk)} ("assume unchanged") and would lose them. Run \`git update-index --no-assume-unchanged\` for these files, or commit the changes first.`,
    )
  }
  const links = files.length === 0 ? [] : await linksIn(repo, {})
  const submodules = files.filter((path) => links.includes(path))
  if (submodules.length > 0) {
    // To commit an older one would take back what has moved it.
    const choice = (await isBehind(repo, submodules)) ? '' : ', or commit it,'
    return refusal(
      `The task changes the submodule ${nameSome(submodules)}, of which another commit is checked out. Run \`git submodule update\`${choice} first.`,
    )
  }
  const reason = files.length === 0 ? undefined : notToBeJoined(repo, files, state.announced)
  if (reason !== undefined) return refusal(reason)
  const closed = closedFolder(repo, touched)
  if (closed !== undefined) {
    return refusal(
      `The task changes files in ${closed}/, which is write-protected or belongs to another user. Make it writable first.`,
    )
  }
  if (!hasRoomFor(repo, bytes, touched, files)) return refusal(NO_ROOM)
  const own = [...files, ...copies]
  const copied = own.length === 0 ? undefined : await copiedTree(repo, branch)
  return { ok: true, ...state, base, revision, head, mainBranch, merge, changes, own, copied }
}

/** Why the user's changes in these files can't be brought together with those of a landing. */
function notToBeJoined(repo: string, files: readonly string[], announced: readonly string[]): string | undefined {
  const garbled = files.filter(isGarbled)
  if (garbled.length > 0) {
    return `The task changes ${nameSome(garbled)} as well, and your changes can’t be set aside: the name is no UTF-8. Commit them first.`
  }
  const replaced = files.find((path) => brokenParent(repo, path)?.exists || look(repo, path)?.isDirectory())
  if (replaced !== undefined) {
    return `Your changes can’t be set aside: something else stands where git knows the file ${replaced}. Stage or commit that first.`
  }
  const unstaged = files.find((path) => announced.includes(path))
  if (unstaged !== undefined) {
    return `Your changes can’t be set aside: ${unstaged} is marked with \`git add -N\`. Stage it or unstage it first.`
  }
  return undefined
}
