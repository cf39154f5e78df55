import { existsSync } from 'node:fs'
import { type Decision, type OpenMerge, openMerge, settleConflicts } from '../openConflicts.ts'
import { keepFiles, type ReturnToBranch, returnToBranch } from '../taskBranch.ts'
import { beginCalls, endCalls } from './beside/calls.ts'
import { lockCopies, removeCopies } from './beside/copies.ts'
import { type FilesBefore, rememberFiles, returnFiles } from './beside/files.ts'
import { type Installs, rememberInstalls, returnInstalls } from './beside/installs.ts'
import { relinkWorktree } from './link.ts'
import { rememberHooks, returnHooks, type SharedHooks } from './beside/hooks.ts'
import { releaseRefs, rememberRefs, returnRefs } from './beside/refs.ts'
import { type KnownSettings, rememberSettings, returnSettings } from './beside/settings.ts'
import { type KnownStashes, returnStashes, watchStashes } from './beside/stashes.ts'
import { endDeadLoans } from './lent/loans.ts'

// A task's worktree shares the repository's git folder with its user, and more: hooks, stashes, branches, the environment that a
// Python project is installed in. Whatever runs for a task runs in `besideRepository`: workers, the project's checks, and the same
// checks without the task. However it ends, this is set right afterwards, in this order:
//
// 1. Hooks that the work has written or removed, or that lead to the task, are as they were (`beside/hooks`).
// 2. So are Python environments in which the project was installed from there (`beside/installs`).
// 3. The worktree belongs to its repository (`link`).
// 4. It has none of the user's files any more that a killed check was lent (`lent/loans`).
// 5. It is on the task's branch, with the commits that a worker has made on the way (`taskBranch`).
// 6. The user's stashes are in the list, and the task's own unpacked in its worktree (`beside/stashes`).
// 7. Of a merge that was open, all that nobody has decided is open again (`openConflicts`).
// 8. Git's settings that the work has changed are as they were, also those for all of the user's repositories (`beside/settings`).
// 9. The user's branches, tags and worktrees that it has deleted are there again (`beside/refs`).
// 10. What a worker has written stays. What a check has written or committed goes (`beside/files`).
//
// A kill leaves all this undone, and a note with the task of how things stood before. `settleRepository` does the same by that
// note, when the application starts again or the task does.

/** Where something runs for a task. */
export interface Place {
  /** The user's own checkout. */
  readonly repo: string
  readonly worktree: string
  readonly branch: string
}

export interface Beside extends Place {
  readonly filesStay: boolean
  /** Keeps the note for the next start. */
  readonly note: (before: Before | undefined) => void
  /** Tells the user. */
  readonly tell: (text: string) => void
  /** What is run. What was run of git is known from git itself (`beside/calls`). */
  readonly commands: () => readonly string[]
  /** The stashes that a worker has dropped, as git has told it. */
  readonly dropped?: () => readonly string[]
  /** What a worker has decided of an open merge. */
  readonly decisions?: () => ReadonlyMap<string, Decision>
  readonly onReturn?: (back: ReturnToBranch | undefined) => void
}

/** How things stood when the work began. */
export interface Before {
  /** Missing in notes of earlier versions: then it is the task's own. */
  readonly place?: Place
  readonly shared?: SharedHooks
  readonly installs?: Installs
  readonly stashes?: KnownStashes
  readonly merge?: OpenMerge | undefined
  readonly config?: KnownSettings
  readonly refs?: string
  /** Those of a worker are known from its timeline. */
  readonly commands?: readonly string[] | undefined
  /** Those of a worker stay. */
  readonly files?: FilesBefore | undefined
}

export async function besideRepository<T>(beside: Beside, work: () => Promise<T>): Promise<T> {
  const { repo, worktree, branch, filesStay, dropped, note } = beside
  lockCopies(worktree)
  beginCalls(worktree)
  const before: Before = {
    place: { repo, worktree, branch },
    shared: await rememberHooks(repo),
    installs: await rememberInstalls(repo),
    merge: await openMerge(worktree),
    commands: filesStay ? undefined : beside.commands(),
    files: filesStay ? undefined : await rememberFiles(worktree),
    config: await rememberSettings(repo, worktree),
    refs: await rememberRefs(repo, worktree),
  }
  const returnAll = await watchStashes(worktree, filesStay ? dropped : undefined, (stashes) =>
    note({ ...before, stashes }),
  )
  const end = async (): Promise<void> => {
    await setRight(beside, before, returnAll)
    await releaseRefs(repo, worktree)
    endCalls(worktree)
    removeCopies(worktree)
    note(undefined)
  }
  let result: T
  try {
    result = await work()
  } catch (error) {
    await end().catch((failure: unknown) => console.warn('A worktree could not be set right', failure))
    throw error
  }
  await end()
  return result
}

/** Sets right what a kill has broken off, and then what anybody has done to the worktree since. */
export async function settleRepository(beside: Beside, noted: Before | undefined): Promise<void> {
  if (noted) {
    const { place = beside, stashes, files, commands = beside.commands() } = noted
    // The place of checks without the task goes as a whole.
    const isOwn = place.worktree === beside.worktree
    const before = { installs: await rememberInstalls(beside.repo), ...noted, files: isOwn ? files : undefined }
    const returnAll = async (): Promise<readonly string[]> =>
      stashes ? returnStashes(place.worktree, stashes, files ? undefined : beside.dropped) : []
    try {
      await setRight({ ...beside, ...place, filesStay: !files, commands: () => commands }, before, returnAll, true)
      await releaseRefs(beside.repo, place.worktree)
      removeCopies(place.worktree)
      beside.note(undefined)
    } catch (error) {
      console.warn('A worktree could not be set right after a crash', error)
    }
  } else await releaseRefs(beside.repo, beside.worktree)
  await setRight(beside, {})
}

async function setRight(
  { repo, worktree, branch, filesStay, tell, commands, decisions, onReturn }: Beside,
  { shared, installs, merge, config, refs, files }: Before,
  returnAll: () => Promise<readonly string[]> = () => Promise.resolve([]),
  wasKilled = false,
): Promise<void> {
  if (shared) await returnHooks(repo, worktree, shared, commands(), tell)
  if (installs) await returnInstalls(repo, worktree, installs)
  await relinkWorktree(repo, worktree, branch).catch((error: unknown) =>
    console.warn('A worktree could not be bound to its repository again', error),
  )
  endDeadLoans(worktree)
  const back = existsSync(worktree) ? await returnToBranch(repo, worktree, branch) : undefined
  onReturn?.(back)
  const notes = [...(back ? [back.note] : []), ...(await returnAll())]
  if (filesStay) notes.forEach(tell)
  if (!existsSync(worktree)) return
  if (merge) await settleConflicts(worktree, merge, decisions?.() ?? new Map())
  const remotes = config ? await returnSettings(repo, worktree, config, tell) : []
  if (refs !== undefined) await returnRefs(repo, worktree, refs, remotes, tell)
  if (!files) return
  const kept = wasKilled ? await keepFiles(worktree, files.commit, '-A') : ''
  if (kept !== '') tell(`The app was closed while checks ran; the worktree is as it was before them.${kept}`)
  await returnFiles(worktree, files)
}
