import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ApplyStrategy } from '../../../shared/settings.ts'
import type { ApplyResult, CopyResult, LandingRefusal } from '../../../shared/types.ts'
import { withIndexCopy } from '../indexCopy.ts'
import { dirtyFiles, unsavedFiles } from '../mainCheckout.ts'
import { currentBranch, failureText, git, GitError, headCommit, NO_HOOKS, readGit, resolveGitDir } from '../run.ts'
import { writeConflicts } from '../sparse.ts'
import { subjectLine } from '../subjectLine.ts'
import { unsavedSubmodules } from '../submodules.ts'
import { isAncestor } from '../mergeFrom.ts'
import { bringsOthers, rememberCopy } from '../taskBase.ts'
import { assertWorktree } from '../worktrees/validate.ts'
import { withWorktreeLock } from '../worktrees/lock.ts'
import { type Collisions, NO_COLLISIONS, STASH_KEPT } from './collisions.ts'
import { checked } from './foresee.ts'
import { undoLanding } from './interrupted.ts'
import { interruptedLanding } from './note.ts'
import {
  type CopyOptions,
  type MainState,
  nameSome,
  prepareMain,
  readMain,
  readTask,
  refusal,
  type SafeMain,
  type TaskState,
} from './prepare.ts'
import { withPresentHooks } from '../hooks/present.ts'
import { COMMITTED_MEANWHILE, Meanwhile, NothingLanded, writeLanding } from './write.ts'

// How a task gets into the checkout in which its user goes on working:
//
// 1. `prepare` refuses what could harm the user's own work, and `foresee` computes what the landing will make of the files.
// 2. `write` notes the landing in the git folder and locks the index: until the end nobody can stage or commit.
// 3. Where the user has changed the same files, `own` joins both, still without writing any. The stash gets a copy of their
//    changes only if some collide.
// 4. Each file that changes gets a second name in the git folder (`originals`), and the new one takes its place at once.
// 5. The index is replaced, the branch moves to the new commit, and the lock goes.
// 6. Whoever has called brings what git ignores (`results`), records the result, and then forgets note and originals.
//
// Killed before the branch has moved, a landing leaves some files new and the index locked: nobody can commit. The next start,
// or the next Apply in this repository, undoes it (`interrupted`): it restores all that nobody has changed since, or nothing
// where something has been staged. Killed later, it is whole. The lock may still be there, and the result is still to be
// recorded. A copy moves no branch, so it is undone until its result is recorded.
//
// While it runs, a landing that fails takes its own files back one by one (`steps` in `write`): the disk may be full, or the
// user has committed at that very moment. `undoWritten` in `traces` knows only the note, and is for whoever comes after a kill.
//
// Sparse checkouts, submodules and `.gitattributes` are written by git itself: there step 4 copies instead of moving.

export interface ApplyOptions extends CopyOptions {
  readonly taskId: string
  readonly strategy: ApplyStrategy
  /** The task has something to bring beside its commits. */
  readonly hasResults?: boolean
}

/** Brings the task's changes into the main checkout without committing them. Conflicts stay there to be resolved. */
export function copyToMain(options: CopyOptions): Promise<CopyResult> {
  const { repo, branch, title } = options
  return landing(options, async (state, seen) => {
    const { pending, marked } = state
    if (pending.unmerged.length > 0) return refusal('Finish resolving the merge in the task worktree first.')
    if (marked.length > 0) {
      return refusal(`Conflict markers remain in: ${marked.join(', ')}. Resolve them in the task worktree first.`)
    }
    const main = await prepareMain(options, state, seen)
    if (!main.ok) return main
    const { tree, conflicts } = main.merge
    const collisions = await write(options, main, `kivo: before copying ${branch}`, async () => {
      // For the user's next commit, as git does it.
      writeFileSync(join(resolveGitDir(repo), 'SQUASH_MSG'), `${subjectLine(title)}\n`)
    })
    await writeConflicts(repo, conflicts)
    // With conflicts in it, nobody can tell yet what the user will make of the files.
    await rememberLanded(options, conflicts.length === 0 ? tree : main.head)
    const warning = leftToDo(collisions)
    return { ok: true, conflicts, ...(warning === undefined ? {} : { warning }) }
  })
}

/** Lands the task in the main checkout as one commit or as a merge. A conflict leaves everything as it was. */
export function applyToMain(options: ApplyOptions): Promise<ApplyResult> {
  const { repo, worktree, branch, title, taskId, strategy, hasResults } = options
  return landing(options, async (state, seen): Promise<ApplyResult> => {
    const { pending, marked } = state
    const unresolved = pending.unmerged.length > 0 ? pending.unmerged : marked
    if (unresolved.length > 0) return { ok: false, reason: 'conflict', files: unresolved }
    const unsaved = await unsavedSubmodules(worktree)
    if (unsaved.length > 0) {
      return refusal(
        `${nameSome(unsaved)} is a submodule with changes in the task worktree that would not land. Commit and push them there first.`,
      )
    }
    const main = await prepareMain(options, state, seen, { onBranch: true })
    if (!main.ok) return main
    const { conflicts } = main.merge
    if (conflicts.length > 0) return { ok: false, reason: 'conflict', files: conflicts }
    if (main.changes.length === 0 && hasResults) return { ok: true, commit: '' }
    const message = `${subjectLine(title)}\n\nApplied from kivo task ${taskId} (${branch})`
    // A merge would bring back commits that the user has taken out of the branch, or never had in it. And git would never
    // look again at what it leaves out.
    const merges = strategy === 'merge' && main.base.isCommon && !(await bringsOthers(repo, worktree))
    // The user may have taken it out again, or have moved it to another branch.
    if (!merges && main.changes.length === 0) {
      return refusal(
        'Nothing of this task is left to land. Move it to Done, or, if it was taken back, ask for it again.',
      )
    }
    const { commit, collisions } = await (merges ? landAsMerge : landAsOne)(options, main, message)
    const [late, short] = await Promise.all([
      unsavedFiles(worktree)
        // A submodule that can't be read keeps the rest from being looked at.
        .catch(() => dirtyFiles(worktree, '--ignore-submodules=all'))
        .catch(() => undefined),
      readGit(repo, ['rev-parse', '--short', commit]).catch(() => commit),
    ])
    const left = leftToDo(collisions)
    if (left === undefined && late?.length === 0) return { ok: true, commit: short.trim() }
    // It can land again, and a squashed commit doesn't tell what of it is there.
    await rememberLanded(options, main.merge.tree)
    const collided = left && `Changes were applied. ${left}`
    // Whoever is told that all has landed removes the worktree.
    if (late !== undefined && late.length > 0) {
      const changed = `${nameSome(late)} changed meanwhile in the task worktree.`
      const message = `Changes were applied, but ${changed} Apply again.`
      return landed('some', collided ? `${collided} Then apply again: ${changed}` : message)
    }
    if (collided) return landed('all', `${collided} Then approve the task.`)
    return landed(
      'all',
      'Changes were applied, but the task worktree can’t be read any more. Look for newer changes there, then move the task to Done.',
    )
  })
}

/** The commit is made, and the user has something left to do. */
function landed(what: 'all' | 'some', message: string): LandingRefusal {
  return { ok: false, reason: 'error', message, landed: what }
}

/** Without it a later landing may find conflicts, but this one is there. */
async function rememberLanded({ repo, worktree, branch }: CopyOptions, tree: string): Promise<void> {
  try {
    await rememberCopy(repo, branch, tree, await headCommit(worktree))
  } catch (error) {
    console.warn('What has landed could not be remembered', error)
  }
}

const ATTEMPTS = 3

async function landing<T>(
  options: CopyOptions,
  land: (state: TaskState, main: MainState) => Promise<T>,
  attempt = 1,
): Promise<T | LandingRefusal> {
  const { repo, worktree, branch } = options
  let { onto } = options
  try {
    return await withWorktreeLock(worktree, async () => {
      const reading = Promise.all([readTask(repo, worktree), readMain(repo, onto)])
      const [state, main] = await checked(assertWorktree(repo, worktree, branch), reading)
      onto = main.onto
      return land(state, main)
    })
  } catch (error) {
    // Whoever has checked out another branch meanwhile has asked for no landing there.
    if (error instanceof Meanwhile && attempt < ATTEMPTS) return landing({ ...options, onto }, land, attempt + 1)
    if (!(error instanceof Unfinished)) return refusal(failureText(error))
    const later = 'The main checkout could not be taken back yet. The next Apply or start tries it again.'
    return { ...refusal(`${failureText(error)}\n${later}`), unsettled: true }
  }
}

/** A landing that was begun and could neither be ended nor undone yet. */
class Unfinished extends GitError {}

async function write(
  { repo, worktree, branch }: CopyOptions,
  main: SafeMain,
  subject: string,
  record: () => Promise<void>,
): Promise<Collisions> {
  try {
    const note = { branch, worktree, head: main.head }
    return await writeLanding(repo, { ...main, skipped: main.unseen.skipped, note, subject }, record)
  } catch (error) {
    if (error instanceof NothingLanded) throw error
    try {
      await undoLanding(repo, interruptedLanding(repo)!)
    } catch (failure) {
      throw new Unfinished([...new Set([failureText(error), failureText(failure)])].join('\n'))
    }
    throw error
  }
}

/** What the user has to do where their own changes have collided with what has landed. */
function leftToDo({ marked, outdated, left }: Collisions): string | undefined {
  const todo = [
    ...(marked.length > 0
      ? [
          `Ask the assistant to resolve the conflicts with your own changes in ${nameSome(marked)}, or do it in an editor. The stash keeps a copy.`,
        ]
      : []),
    ...(outdated.length > 0
      ? [
          `Look whether something of yours is missing in ${nameSome(outdated)}, which changed meanwhile. Your earlier version is in the stash.`,
        ]
      : []),
    ...(left.length > 0 ? [STASH_KEPT] : []),
  ]
  return todo.length > 0 ? todo.join(' ') : undefined
}

interface Landed {
  readonly commit: string
  readonly collisions: Collisions
}

/** Commits what the merge gives, and nothing that the user stages or commits at the same time. */
async function landAsOne(options: ApplyOptions, main: SafeMain, message: string): Promise<Landed> {
  const { repo } = options
  const making = commitTree(repo, main, main.merge.tree, message, [main.head])
  // Nobody else can stage while the files are written, and a signing key may want its passphrase.
  if (main.signs) await making
  making.catch(() => undefined)
  const collisions = await write(options, main, stashSubject(options), async () => {
    await moveBranch(repo, main, await making, `commit: ${message.split('\n')[0]}`, NO_HOOKS)
    forgetDrafts(repo, message)
  })
  return { commit: await making, collisions }
}

const stashSubject = ({ taskId }: ApplyOptions): string => `kivo: before applying ${taskId}`

/** Makes the merge as git does, with the hooks that the main checkout has before it. */
async function landAsMerge(options: ApplyOptions, main: SafeMain, message: string): Promise<Landed> {
  const { repo } = options
  const { revision, head, changes } = main
  if (await isAncestor(repo, revision, head)) return { commit: head, collisions: NO_COLLISIONS }
  const paths = changes.map(({ path }) => path)
  return withPresentHooks(repo, paths, async (hooks) => {
    let commit = head
    const collisions = await write(options, main, stashSubject(options), async () => {
      commit = await commitMerge(repo, main, message, hooks)
    })
    // It comes too late to stop anything.
    await runHook(repo, hooks, 'post-merge', ['0']).catch(() => undefined)
    return { commit, collisions }
  })
}

async function commitMerge(repo: string, main: SafeMain, message: string, hooks: readonly string[]): Promise<string> {
  const { revision, head, merge, own } = main
  const merged = (await readGit(repo, ['rev-parse', `${revision}^{commit}`])).trim()
  const draft = join(resolveGitDir(repo), 'MERGE_MSG')
  try {
    // The index itself is locked, and may hold more.
    await withIndexCopy(repo, async (env) => {
      if (own.length > 0) await git(repo, [...NO_HOOKS, 'read-tree', '--reset', '-i', merge.tree], { env })
      await runHook(repo, hooks, 'pre-merge-commit', [], env)
      writeFileSync(draft, `${message}\n`)
      writeFileSync(join(resolveGitDir(repo), 'MERGE_HEAD'), `${merged}\n`)
      await runHook(repo, hooks, 'prepare-commit-msg', [draft, 'merge'], env)
      await runHook(repo, hooks, 'commit-msg', [draft], env)
    })
    const text = await git(repo, ['stripspace'], { input: readFileSync(draft, 'utf8') })
    const commit = await commitTree(repo, main, merge.tree, text, [head, merged])
    await moveBranch(repo, main, commit, `merge ${revision}`, hooks)
    return commit
  } finally {
    forgetDrafts(repo, message)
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

/** What git keeps while a merge is not committed yet. Of what the user is about to commit, only a copy of this task's. */
function forgetDrafts(repo: string, message: string): void {
  const draft = (name: string): string => join(resolveGitDir(repo), name)
  for (const name of ['MERGE_HEAD', 'MERGE_MSG']) rmSync(draft(name), { force: true })
  const squashed = draft('SQUASH_MSG')
  if (existsSync(squashed) && message.startsWith(readFileSync(squashed, 'utf8'))) rmSync(squashed)
}

async function commitTree(
  repo: string,
  { committer, signs }: SafeMain,
  tree: string,
  message: string,
  parents: readonly string[],
): Promise<string> {
  const args = ['commit-tree', ...(signs ? ['-S'] : []), ...parents.flatMap((parent) => ['-p', parent]), tree]
  return (await git(repo, [...committer, ...args], { input: `${message.trimEnd()}\n` })).trim()
}

async function moveBranch(
  repo: string,
  { head, mainBranch }: SafeMain,
  commit: string,
  note: string,
  hooks: readonly string[],
): Promise<void> {
  if ((await headCommit(repo)) !== head || (await currentBranch(repo)) !== mainBranch) {
    throw new GitError(COMMITTED_MEANWHILE)
  }
  await git(repo, [...hooks, 'update-ref', '-m', note, 'HEAD', commit, head])
}
