import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ApplyStrategy } from '../../../shared/settings.ts'
import { isDiskFull, NO_ROOM } from '../../../shared/texts.ts'
import type { ApplyResult, ConflictReport, CopyResult, LandingRefusal } from '../../../shared/types.ts'
import { shellWord } from '../../base/shellQuote.ts'
import { closedFolder, deleteFile, isGarbled } from '../checkoutFiles.ts'
import { type PendingChanges, pendingChanges, scanForMarkers, unmergedFiles } from '../conflicts.ts'
import { withIndexCopy } from '../indexCopy.ts'
import { interruptedLanding, noteLanding, takeBack } from './interrupted.ts'
import {
  type BroughtPath,
  type ChangesInTheWay,
  changesInTheWay,
  changesToSetAside,
  dirtyFiles,
  copiesAmong,
  hasRoomFor,
  operationInProgress,
  overlookedEdits,
  pathsNewToMain,
  resetMerge,
  unsavedFiles,
  untrackedInTheWay,
} from '../mainCheckout.ts'
import { moveFiles, NothingLanded } from './write.ts'
import { copyOriginals, keepOriginals, savedMeanwhile } from './originals.ts'
import { withPresentHooks } from './presentHooks.ts'
import { changesBetween } from '../rawChanges.ts'
import {
  branchRevision,
  commitArgs,
  currentBranch,
  failureText,
  git,
  GitError,
  headCommit,
  isMerging,
  isUnknownToGit,
  NO_HOOKS,
  readGit,
  readSetting,
  resolveGitDir,
  splitNul,
  UNSIGNED,
} from '../run.ts'
import { skippedFiles, writeConflicts } from '../sparse.ts'
import {
  clearStashed,
  makeStash,
  RestoreConflict,
  RestoreOutdated,
  restoreStash,
  STASH_KEPT,
  type StashEntry,
} from './stash.ts'
import { innerReposAround } from '../repos.ts'
import { subjectLine } from '../subjectLine.ts'
import { linksToNowhere, unsavedSubmodules } from '../submodules.ts'
import {
  bringsOthers,
  copiedTree,
  type ForkPoint,
  forkPoint,
  isAncestor,
  mergeFrom,
  rememberBase,
  rememberCopy,
  forkSinceCopy,
} from '../taskBase.ts'
import { commitAll, ConflictMarkersError } from '../commitAll.ts'
import { assertWorktree } from '../validateWorktree.ts'
import { withWorktreeLock } from '../worktreeLock.ts'

// Conflicts

/** Foresees the conflicts of a landing and touches neither checkout. Only committed work counts. */
export function checkConflicts(repo: string, worktree: string, branch: string): Promise<ConflictReport> {
  return withWorktreeLock(worktree, async () => {
    const reading = Promise.all([unmergedFiles(worktree), conflictsWithMain(repo, worktree, branch)])
    const [inWorktree, withMain] = await checked(assertWorktree(repo, worktree, branch), reading)
    const resolved = inWorktree.length === 0 && isMerging(worktree)
    return { withMain: resolved ? [] : withMain, inWorktree }
  })
}

async function conflictsWithMain(repo: string, worktree: string, branch: string): Promise<readonly string[]> {
  const revision = await branchRevision(repo, branch)
  const fork = await forkSinceCopy(repo, branch, await forkPoint(repo, worktree))
  return (await foreseeMerge(repo, revision, fork)).conflicts
}

interface ForeseenMerge {
  /** With the conflicts marked in its files. Absent with an old git, which can't merge without a checkout. */
  readonly tree?: string | undefined
  readonly conflicts: readonly string[]
}

export async function foreseeMerge(repo: string, revision: string, fork: ForkPoint): Promise<ForeseenMerge> {
  const merge = ['merge-tree', '--write-tree', '--name-only', '--no-messages', '-z', fork.main, revision]
  try {
    const merged = await mergeFrom(repo, fork, [fork.main, revision], async (options) => git(repo, merge, options))
    return { tree: splitNul(merged)[0], conflicts: [] }
  } catch (error) {
    if (!(error instanceof GitError) || isUnknownToGit(error)) return { conflicts: [] }
    const [tree, ...paths] = splitNul(error.stdout)
    // Such as histories without a common commit: a merge would fail as well, and taking it back costs what was staged since.
    if (tree === undefined) throw error
    return { tree, conflicts: [...new Set(paths)] }
  }
}

/** Merges the main checkout's commit into the worktree. Gives the conflicting paths and leaves those to be resolved. */
export function mergeMainIntoWorktree(repo: string, worktree: string): Promise<readonly string[]> {
  return withWorktreeLock(worktree, async () => {
    await assertWorktree(repo, worktree)
    const unmerged = await unmergedFiles(worktree)
    if (unmerged.length > 0) return unmerged
    try {
      await commitAll(worktree, 'kivo: work in progress')
    } catch (error) {
      if (error instanceof ConflictMarkersError) return error.files
      throw error
    }
    // The name that git itself finds unambiguous; on no branch it would mean the worktree's own HEAD.
    const name = (await readGit(repo, ['rev-parse', '--abbrev-ref', 'HEAD'])).trim()
    const main = name === 'HEAD' ? await headCommit(repo) : name
    // As for all that we commit on the task's branch: hooks judge what lands.
    const settings = [...(await commitArgs(worktree)), ...UNSIGNED, ...NO_HOOKS]
    const branch = await currentBranch(worktree)
    const fork = await forkSinceCopy(repo, branch, await forkPoint(repo, worktree))
    await rememberBase(repo, branch, await headCommit(repo))
    try {
      await mergeFrom(worktree, fork, ['HEAD', main], async (options) =>
        git(worktree, [...settings, 'merge', '--ff', '--no-edit', main], options),
      )
      return []
    } catch (error) {
      const conflicts = await unmergedFiles(worktree)
      await writeConflicts(worktree, conflicts)
      if (conflicts.length > 0) return conflicts
      if (!isMerging(worktree)) throw error
      const { marked } = await readTask(repo, worktree)
      // Where git remembers how such a conflict was resolved, it resolves it again and fails all the same.
      if (marked.length === 0) await git(worktree, [...settings, 'commit', '--quiet', '--no-edit', '--cleanup=strip'])
      return marked
    }
  })
}

/** Reads while the worktree is being checked. A broken worktree is told as such, not by what it made fail. */
async function checked<T>(check: Promise<void>, reading: Promise<T>): Promise<T> {
  const [checking, result] = await Promise.allSettled([check, reading])
  if (checking.status === 'rejected') throw checking.reason
  if (result.status === 'rejected') throw result.reason
  return result.value
}

// Landing

export interface CopyOptions {
  /** The main checkout. */
  readonly repo: string
  readonly worktree: string
  readonly branch: string
  readonly title: string
  /** Set the main checkout's uncommitted changes aside and bring them back afterwards. */
  readonly stash?: boolean
  /** Land only what is committed by now: more than that nobody has agreed to. */
  readonly asCommitted?: boolean
  /** The main checkout's branch that the landing was agreed to for. Absent: whichever it is on. */
  readonly onto?: string | undefined
}

export interface ApplyOptions extends CopyOptions {
  readonly taskId: string
  readonly strategy: ApplyStrategy
}

// Whoever calls these records the result and then forgets the note of the landing.

/** Brings the task's changes into the main checkout without committing them. Conflicts stay there to be resolved. */
export function copyToMain(options: CopyOptions): Promise<CopyResult> {
  const { repo, worktree, branch } = options
  return landing(options, async (state) => {
    const { pending, marked } = state
    if (pending.unmerged.length > 0) return refusal('Finish resolving the merge in the task worktree first.')
    if (marked.length > 0) {
      return refusal(`Conflict markers remain in: ${marked.join(', ')}. Resolve them in the task worktree first.`)
    }
    const main = await prepareMain(options, state)
    if (!main.ok) return main
    const ready = await setAside(options, main, `kivo: before copying ${branch}`)
    let conflicts: readonly string[] = []
    let copied: string | undefined
    try {
      const clean = await squash(repo, ready)
      // For the user's next commit, as git does it.
      if (clean !== undefined) writeFileSync(join(resolveGitDir(repo), 'SQUASH_MSG'), `${subjectLine(options.title)}\n`)
      copied = clean
    } catch (error) {
      conflicts = await unmergedFiles(repo)
      if (conflicts.length === 0)
        return refusal(await reasonOf(repo, error), ...(await undoLanding(repo, ready, error)))
      await writeConflicts(repo, conflicts)
    }
    const warning = await tryRestore(repo, ready)
    if (copied !== undefined && warning?.includes(NO_ROOM)) {
      // The copy has taken the room that the user's own files need.
      forgetDrafts(repo)
      return refusal(NO_ROOM, ...(await undoLanding(repo, ready, warning)))
    }
    // Without it a later landing may find conflicts, but this copy is there.
    if (copied !== undefined)
      await rememberCopy(repo, branch, copied, await headCommit(worktree)).catch(() => undefined)
    return { ok: true, conflicts, ...(warning === undefined ? {} : { warning }) }
  })
}

/** Lands the task in the main checkout as one commit or as a merge. A conflict leaves everything as it was. */
export function applyToMain(options: ApplyOptions): Promise<ApplyResult> {
  const { repo, worktree, branch, title, taskId, strategy } = options
  return landing(options, async (state): Promise<ApplyResult> => {
    const { pending, marked } = state
    const unresolved = pending.unmerged.length > 0 ? pending.unmerged : marked
    if (unresolved.length > 0) return { ok: false, reason: 'conflict', files: unresolved }
    const unsaved = await unsavedSubmodules(worktree)
    if (unsaved.length > 0) {
      return refusal(
        `${nameSome(unsaved)} is a submodule with changes in the task worktree that would not land. Commit and push them there first.`,
      )
    }
    const main = await prepareMain(options, state, { onBranch: true })
    if (!main.ok) return main
    const { foreseen } = main
    // Not every merge with conflicts can be taken back.
    if (foreseen.conflicts.length > 0 && !(await settlesConflicts(repo))) {
      return { ok: false, reason: 'conflict', files: foreseen.conflicts }
    }
    if (strategy === 'squash' && foreseen.tree === (await readGit(repo, ['rev-parse', 'HEAD^{tree}'])).trim()) {
      return refusal('Main already has these changes. Move the task to Done.')
    }
    const ready = await setAside(options, main, `kivo: before applying ${taskId}`)
    const message = `${subjectLine(title)}\n\nApplied from kivo task ${taskId} (${branch})`
    let commit: string
    try {
      // A merge would bring back commits that the user has taken out of the branch, or never had in it.
      const merges = strategy === 'merge' && !(await bringsOthers(repo, worktree))
      commit = await (merges ? landAsMerge(repo, ready, message) : landAsOne(repo, ready, message))
    } catch (error) {
      const conflicts = await unmergedFiles(repo)
      const remains = await undoLanding(repo, ready, error)
      if (conflicts.length === 0 || remains.length > 0) return refusal(await reasonOf(repo, error), ...remains)
      return { ok: false, reason: 'conflict', files: conflicts }
    }
    const notRestored = await tryRestore(repo, ready)
    if (notRestored !== undefined) {
      return refusal(
        `Changes were applied, but restoring your stashed changes conflicted. ${notRestored} Then move the task to Done and discard its worktree.`,
      )
    }
    const [late, short] = await Promise.all([
      unsavedFiles(worktree)
        // A submodule that can't be read keeps the rest from being looked at.
        .catch(() => dirtyFiles(worktree, '--ignore-submodules=all'))
        .catch(() => undefined),
      readGit(repo, ['rev-parse', '--short', commit]).catch(() => commit),
    ])
    if (late === undefined) {
      return refusal(
        'Changes were applied, but the task worktree can’t be read any more. Look for newer changes there, then move the task to Done.',
      )
    }
    if (late.length === 0) return { ok: true, commit: short.trim() }
    // Whoever is told that all has landed removes the worktree.
    return refusal(`Changes were applied, but ${nameSome(late)} changed meanwhile in the task worktree. Apply again.`)
  })
}

async function landing<T>(
  { repo, worktree, branch }: CopyOptions,
  land: (state: TaskState) => Promise<T>,
): Promise<T | LandingRefusal> {
  try {
    return await withWorktreeLock(worktree, async () => {
      const state = await checked(assertWorktree(repo, worktree, branch), readTask(repo, worktree))
      return land(state)
    })
  } catch (error) {
    return refusal(await reasonOf(repo, error))
  }
}

function refusal(...lines: readonly string[]): LandingRefusal & { readonly reason: 'error' } {
  const isSaidAgain = (line: string, at: number): boolean =>
    lines.some((other, later) => later > at && other.startsWith(line))
  return { ok: false, reason: 'error', message: lines.filter((line, at) => !isSaidAgain(line, at)).join('\n') }
}

/** Lines of git about a file that is no longer as it was a moment ago. */
const SAVED_SINCE =
  /^.*Entry '(.+)' (?:not uptodate|would be overwritten).*|^(.+) already exists, no checkout$|^.*checkout-index: (.+) is not in the cache$/gm

async function reasonOf(repo: string, error: unknown): Promise<string> {
  const text = failureText(error)
  const skipped = text.match(SAVED_SINCE) ? await skippedFiles(repo).catch(() => undefined) : undefined
  return text.replace(SAVED_SINCE, (_, ...paths: readonly string[]) => {
    const path = paths.find(Boolean)!
    return skipped?.has(path) ? skippedByGit(path) : savedMeanwhile(path)
  })
}

/** No stash takes such changes, and git writes over none. */
const skippedByGit = (path: string): string =>
  `The task changes ${path}, where git was told to skip your changes. Run \`git update-index --no-skip-worktree ${shellWord(path)}\` and apply again.`

interface TaskState {
  readonly fork: ForkPoint
  readonly pending: PendingChanges
  /** Files of the task that still hold conflict markers, whether committed or not. */
  readonly marked: readonly string[]
}

async function readTask(repo: string, worktree: string): Promise<TaskState> {
  const changedSince = async ({ commit }: ForkPoint): Promise<string> =>
    readGit(worktree, ['diff', '--name-only', '--no-renames', '-z', commit, 'HEAD', '--'])
  const finding = forkPoint(repo, worktree)
  const [pending, fork, committed] = await Promise.all([pendingChanges(worktree), finding, finding.then(changedSince)])
  // Without a merge such lines are the text itself: of a page that explains conflicts, or a test's fixture.
  const merges = ['rev-list', '--merges', '--max-count=1', `${fork.commit}..HEAD`, '--']
  const hasMerged = isMerging(worktree) || (await readGit(worktree, merges)) !== ''
  const suspected = hasMerged ? [...splitNul(committed), ...pending.paths] : []
  return { fork, pending, marked: await scanForMarkers(worktree, suspected) }
}

interface SafeMain {
  readonly ok: true
  readonly committer: readonly string[]
  /** The task's branch, for git. */
  readonly revision: string
  readonly fork: ForkPoint
  readonly brought: readonly BroughtPath[]
  readonly head: string
  readonly mainBranch: string
  readonly foreseen: ForeseenMerge
  /** The paths that the landing writes, as far as they are foreseen. */
  readonly touched: readonly string[] | undefined
  /** What the user has changed where the landing writes. */
  readonly inTheWay: ChangesInTheWay
  /** Untracked files that equal those that the task brings. */
  readonly copies: readonly string[]
  /** What an earlier copy has made of the checkout. */
  readonly copied: string | undefined
}

interface ReadyMain extends SafeMain {
  /** What the landing makes of the checkout. Absent when git itself has to merge. */
  readonly tree: string | undefined
  readonly stash: StashEntry | undefined
}

/** Commits the task's work and makes sure that a landing can harm nothing in the main checkout. */
async function prepareMain(
  { repo, worktree, branch, title, stash, asCommitted, onto }: CopyOptions,
  { fork: begun, pending }: TaskState,
  { onBranch = false } = {},
): Promise<SafeMain | LandingRefusal> {
  const merging = isMerging(worktree)
  // Processes start one after the other, so the longest way comes first.
  const [, mainBranch, head, dirty, overlooked, committer] = await Promise.all([
    asCommitted || commitAll(worktree, `kivo: ${title}`, pending),
    currentBranch(repo),
    headCommit(repo),
    changesToSetAside(repo),
    overlookedEdits(repo),
    commitArgs(repo),
  ])
  if (onto !== undefined && mainBranch !== onto) return refusal(`The main checkout is no longer on ${onto}.`)
  const operation = operationInProgress(repo)
  if (operation) return refusal(`The main checkout is in the middle of a ${operation}. Finish or abort it first.`)
  // Such as those of a copied task. Git can't stash them.
  const unmerged = dirty.length > 0 ? await unmergedFiles(repo) : []
  if (unmerged.length > 0) {
    return refusal(`The main checkout has conflicts in ${nameSome(unmerged)}. Resolve them and run \`git add\` first.`)
  }
  if (onBranch && mainBranch === 'HEAD') {
    return refusal('The main checkout is on no branch, so the commit could get lost. Check out a branch first.')
  }
  const revision = await branchRevision(repo, branch)
  // A merge of main that the user has resolved is in the task's branch only now, and they may just have amended main.
  const fork = merging || begun.main !== head ? await forkPoint(repo, worktree, head) : begun
  const ofBranch = await pathsNewToMain(repo, fork.commit, revision)
  const links = await linksToNowhere(worktree, ofBranch)
  if (links.length > 0) {
    return refusal(
      `${nameSome(links)} is a git repository of its own in the task worktree, so its files would not land. Remove its .git folder there, or register it as a submodule.`,
    )
  }
  const others = await innerReposAround(
    repo,
    ofBranch.map(({ path }) => path),
  )
  if (others.length > 0) {
    return refusal(
      `The task brings files into ${nameSome(others)}, which is a git repository of its own. Have the task put them elsewhere, or run it in a project for that folder.`,
    )
  }
  if (dirty.length > 0 && !stash) return { ok: false, reason: 'dirty', files: dirty }
  // The user may commit meanwhile; what they do is never the task's.
  const base = await forkSinceCopy(repo, branch, fork)
  const foreseen = await foreseeMerge(repo, revision, base)
  const { tree, conflicts } = foreseen
  const changes = tree === undefined ? undefined : await changesBetween(repo, head, tree)
  const touched = changes && [...changes.map(({ path }) => path), ...conflicts]
  // Where the task has renamed a folder, git moves what main has added there.
  const brought = [...ofBranch, ...(changes ?? []).filter(({ state }) => state === 'A')]
  const untracked = await untrackedInTheWay(repo, brought)
  const copies = await copiesAmong(repo, revision, untracked)
  const occupied = untracked.filter((path) => !copies.includes(path))
  if (occupied.length > 0) {
    return refusal(
      `The task brings files where the main checkout holds untracked ones: ${nameSome(occupied)}. Move those away first.`,
    )
  }
  const atRisk = overlooked.filter((path) => touched?.includes(path) ?? true)
  if (atRisk.length > 0) {
    return refusal(
      `Git was told to overlook your changes in ${nameSome(atRisk)} ("assume unchanged") and would lose them. Run \`git update-index --no-assume-unchanged\` for these files, or commit the changes first.`,
    )
  }
  const inTheWay = await changesInTheWay(repo, touched)
  const submodules = (changes ?? []).filter(({ path, isLink }) => isLink && inTheWay.files.includes(path))
  if (submodules.length > 0) {
    return refusal(
      `The task changes the submodule ${nameSome(submodules.map(({ path }) => path))}, of which another commit is checked out. Run \`git submodule update\`, or commit it first.`,
    )
  }
  const garbled = inTheWay.files.filter(isGarbled)
  if (garbled.length > 0) {
    return refusal(
      `The task changes ${nameSome(garbled)} as well, and your changes can’t be set aside: the name is no UTF-8. Commit them first.`,
    )
  }
  const closed = closedFolder(repo, touched ?? [])
  if (closed !== undefined) {
    return refusal(
      `The task changes files in ${closed}/, which is write-protected or belongs to another user. Make it writable first.`,
    )
  }
  if (tree !== undefined && !(await hasRoomFor(repo, tree, touched ?? [], inTheWay.files))) {
    return refusal(NO_ROOM)
  }
  const copied = await copiedTree(repo, branch)
  return {
    ok: true,
    committer,
    revision,
    fork: base,
    brought,
    head,
    mainBranch,
    foreseen,
    touched,
    inTheWay,
    copies,
    copied,
  }
}

/** From here on the main checkout changes. */
async function setAside(
  { repo, worktree, branch }: CopyOptions,
  main: SafeMain,
  stashMessage: string,
): Promise<ReadyMain> {
  const { copies } = main
  const { files, isStaged } = main.inTheWay
  const stashes = files.length > 0 || isStaged || copies.length > 0
  const { head, foreseen, touched, revision } = main
  await keepOriginals(repo, [...files, ...copies], touched ?? (await changedBetween(repo, head, revision)))
  const tree = foreseen.conflicts.length > 0 || (await settlesConflicts(repo)) ? undefined : foreseen.tree
  if (tree === undefined) await copyOriginals(repo)
  const stash = stashes ? await makeStash(repo, stashMessage, files, copies) : undefined
  noteLanding(repo, { branch, worktree, head, tree: foreseen.tree, stash })
  if (stash) await clearStashed(repo, stash, files, copies)
  return { ...main, tree, stash }
}

/** Whether the user has told git how to merge into this branch, such as "-X theirs": then only git can tell what conflicts. */
async function settlesConflicts(repo: string): Promise<boolean> {
  const name = `branch.${await currentBranch(repo)}.mergeOptions`
  return /(^|\s)(-X|-s|--strategy)/.test(await readSetting(repo, ['config', name]).catch(() => ''))
}

async function changedBetween(repo: string, from: string, to: string): Promise<readonly string[]> {
  return (await changesBetween(repo, from, to)).map(({ path }) => path)
}

/** Would take the user's changes away and bring them back by itself. */
const NO_AUTOSTASH = ['-c', 'merge.autoStash=false']

/** Titles may begin with "#". */
const KEEP_MESSAGE = '--cleanup=whitespace'

/** Brings the changes into files and index. Gives the tree that they make when it was known beforehand. */
async function squash(repo: string, ready: ReadyMain): Promise<string | undefined> {
  const { committer, revision, fork, head, tree } = ready
  if (tree !== undefined) {
    await moveFiles(repo, head, tree)
    return tree
  }
  // Git asks who merges although nothing is committed, and fails when the user forbids fast-forwards, or all else.
  const how = ['--squash', '--ff', '--no-commit', '--no-verify-signatures']
  const args = [...committer, ...NO_AUTOSTASH, ...NO_HOOKS, 'merge', ...how, revision]
  await mergeFrom(repo, fork, ['HEAD', revision], async (options) => git(repo, args, options))
}

/** Commits what the merge gives, and nothing that the user stages or commits at the same time. */
async function landAsOne(repo: string, ready: ReadyMain, message: string): Promise<string> {
  const { head } = ready
  if (ready.tree === undefined) await squash(repo, ready)
  const tree = ready.tree ?? (await git(repo, ['write-tree'])).trim()
  const commit = await commitTree(repo, ready, tree, message, [head])
  const record = async (): Promise<void> => {
    await moveBranch(repo, ready, commit, `commit: ${message.split('\n')[0]}`, NO_HOOKS)
    forgetDrafts(repo)
  }
  await (ready.tree === undefined ? record() : moveFiles(repo, head, tree, record))
  return commit
}

/** Makes the merge as git does, with the hooks that the main checkout has before it. */
async function landAsMerge(repo: string, ready: ReadyMain, message: string): Promise<string> {
  const { committer, revision, head, touched, tree } = ready
  const changing = touched ?? (await changedBetween(repo, head, revision))
  return withPresentHooks(repo, changing, async (hooks) => {
    if (tree === undefined) {
      const how = ['--no-ff', '--no-squash', '--commit', '--no-verify-signatures', KEEP_MESSAGE]
      await git(repo, [...committer, ...hooks, ...NO_AUTOSTASH, 'merge', ...how, '-m', message, revision])
      // The user may go on committing from here on.
      const commit = await headCommit(repo)
      await readGit(repo, ['merge-base', '--is-ancestor', revision, commit])
      return commit
    }
    if (await isAncestor(repo, revision, head)) return head
    let commit = head
    await moveFiles(repo, head, tree, async () => {
      commit = await commitMerge(repo, ready, tree, message, hooks)
    })
    // It comes too late to stop anything.
    await runHook(repo, hooks, 'post-merge', ['0']).catch(() => undefined)
    return commit
  })
}

async function commitMerge(
  repo: string,
  ready: ReadyMain,
  tree: string,
  message: string,
  hooks: readonly string[],
): Promise<string> {
  const { revision, head } = ready
  const merged = (await readGit(repo, ['rev-parse', `${revision}^{commit}`])).trim()
  const draft = join(resolveGitDir(repo), 'MERGE_MSG')
  try {
    // The index itself is locked.
    await withIndexCopy(repo, async (env) => {
      await runHook(repo, hooks, 'pre-merge-commit', [], env)
      writeFileSync(draft, `${message}\n`)
      writeFileSync(join(resolveGitDir(repo), 'MERGE_HEAD'), `${merged}\n`)
      await runHook(repo, hooks, 'prepare-commit-msg', [draft, 'merge'], env)
      await runHook(repo, hooks, 'commit-msg', [draft], env)
    })
    const text = await git(repo, ['stripspace'], { input: readFileSync(draft, 'utf8') })
    const commit = await commitTree(repo, ready, tree, text, [head, merged])
    await moveBranch(repo, ready, commit, `merge ${revision}`, hooks)
    return commit
  } finally {
    forgetDrafts(repo)
  }
}

async function runHook(
  repo: string,
  hooks: readonly string[],
  name: string,
  args: readonly string[],
  env: Readonly<Record<string, string>> = {},
): Promise<void> {
  const run = [...hooks, 'hook', 'run', '--ignore-missing', name, '--', ...args]
  await git(repo, run, { env: { GIT_EDITOR: ':', ...env } })
}

/** What git keeps while a merge is not committed yet. */
function forgetDrafts(repo: string): void {
  for (const name of ['MERGE_HEAD', 'MERGE_MSG', 'SQUASH_MSG']) rmSync(join(resolveGitDir(repo), name), { force: true })
}

async function commitTree(
  repo: string,
  { committer }: ReadyMain,
  tree: string,
  message: string,
  parents: readonly string[],
): Promise<string> {
  const signs = (await readGit(repo, ['config', '--type=bool', 'commit.gpgSign']).catch(() => '')).trim() === 'true'
  const args = ['commit-tree', ...(signs ? ['-S'] : []), ...parents.flatMap((parent) => ['-p', parent]), tree]
  return (await git(repo, [...committer, ...args], { input: `${message.trimEnd()}\n` })).trim()
}

async function moveBranch(
  repo: string,
  { head, mainBranch }: ReadyMain,
  commit: string,
  note: string,
  hooks: readonly string[],
): Promise<void> {
  if ((await headCommit(repo)) !== head || (await currentBranch(repo)) !== mainBranch) {
    throw new GitError(
      'Something else was committed or checked out in the main checkout at this very moment. Try again.',
    )
  }
  await git(repo, [...hooks, 'update-ref', '-m', note, 'HEAD', commit, head])
}

const NOT_TAKEN_BACK = 'The main checkout could not be taken back yet. The next Apply or start tries it again.'

/** Whether the landing's note is still needed. A stash that the user was told of is theirs: nobody unpacks it again. */
export function isUnsettled(result: ApplyResult | CopyResult): boolean {
  return !result.ok && result.reason === 'error' && result.message.includes(NOT_TAKEN_BACK)
}

/** Takes the main checkout back to where it was before the failure, and says what could not be taken back. */
async function undoLanding(repo: string, ready: ReadyMain, failure: unknown): Promise<readonly string[]> {
  const { brought, stash } = ready
  // The user has changed something meanwhile, and git has touched nothing then.
  const untouched =
    failure instanceof NothingLanded || /would be overwritten by merge|not uptodate/.test(failureText(failure))
  if (untouched) {
    const notRestored = await tryRestore(repo, ready)
    return notRestored === undefined ? [] : [notRestored]
  }
  const kept = [NOT_TAKEN_BACK, ...(stash ? [STASH_KEPT] : [])]
  try {
    // New files that git had written before it failed; there were none in their places. A full disk needs their room.
    const places = new Set(brought.map(({ path }) => path))
    for (const path of await untrackedInTheWay(repo, brought)) if (places.has(path)) deleteFile(repo, path)
    // Only git knows what it has merged by itself.
    if (ready.tree === undefined) await resetMerge(repo)
    return (await takeBack(repo, interruptedLanding(repo)!)) ? [] : kept
  } catch (error) {
    return [failureText(error), ...kept]
  }
}

/** Gives what is left for the user to do. */
async function tryRestore(repo: string, { stash, copied }: ReadyMain): Promise<string | undefined> {
  if (!stash) return undefined
  return restoreStash(repo, stash, copied).then(
    () => undefined,
    (error: unknown) => {
      if (error instanceof RestoreConflict) {
        return `Resolve the conflicts in ${nameSome(error.files)}. The stash is kept as a copy.`
      }
      if (error instanceof RestoreOutdated) {
        return `Look whether something of yours is missing in ${nameSome(error.files)}, which changed meanwhile. Your earlier version is in the stash.`
      }
      return `${isDiskFull(error) ? `${NO_ROOM} ` : ''}${STASH_KEPT}`
    },
  )
}

function nameSome(paths: readonly string[]): string {
  const more = paths.length > 10 ? ` and ${paths.length - 10} more` : ''
  return paths.slice(0, 10).join(', ') + more
}
