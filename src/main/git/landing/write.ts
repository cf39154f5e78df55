import {
  type BigIntStats,
  chmodSync,
  copyFileSync,
  constants,
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { shellWord } from '../../base/shellQuote.ts'
import { filesAsCommitted, filesStoredAlike } from '../asCommitted.ts'
import { brokenParent, deleteFile, isGarbled, look, lookInside, removeEmptyFolders } from '../checkoutFiles.ts'
import { OWN_FILES } from '../ownFiles.ts'
import { copyIndex, withFilesOf } from '../indexCopy.ts'
import { changesBetween, type RawChange } from '../rawChanges.ts'
import {
  failureText,
  GIT_MARK,
  GitError,
  gitWithoutHooks as git,
  headCommit,
  PATHS_FROM_INPUT,
  readGit,
  resolveGitDir,
} from '../run.ts'
import { FEW_PATHS, sparseArgs } from '../sparse.ts'
import { dropStash, storeStash } from '../stash.ts'
import { type Collisions, withoutRewritten } from './collisions.ts'
import type { Merge } from './foresee.ts'
import { type LandingNote, noteLanding } from './note.ts'
import { copyOriginals, forgetOriginals, keepOriginals, keptIndex, placesToKeep } from './originals.ts'
import { joinOwn } from './own.ts'

/** A landing that has failed, and has left files, index and branch as they were. */
export class NothingLanded extends GitError {}

/** Only because the user has just done something else there: the next attempt sees it. */
export class Meanwhile extends NothingLanded {}

class SavedMeanwhile extends Meanwhile {
  constructor(path: string) {
    super(`${path} was saved at this very moment. Try again.`)
  }
}

export const COMMITTED_MEANWHILE =
  'Something else was committed or checked out in the main checkout at this very moment. Try again.'

/** What git says before it writes anything, of a file that is not as the index has it. */
const NOT_AS_KNOWN =
  /Entry '(.+)' (?:not uptodate|would be overwritten)|Untracked working tree file '(.+)' would be overwritten/

/** What a failure means that has changed nothing; nothing where git may have begun to write. */
function refusalOf(error: unknown, skipped: ReadonlySet<string>): NothingLanded | undefined {
  if (error instanceof NothingLanded) return error
  const [, known, untracked] = NOT_AS_KNOWN.exec(failureText(error)) ?? []
  const path = known ?? untracked
  if (path === undefined) return undefined
  if (!skipped.has(path)) return new SavedMeanwhile(path)
  // No stash takes such changes, and git writes over none.
  return new NothingLanded(
    `The task changes ${path}, where git was told to skip your changes. Run \`git update-index --no-skip-worktree ${shellWord(path)}\` and apply again.`,
  )
}

export interface Landing {
  readonly note: LandingNote
  /** What it makes of the last commit. */
  readonly merge: Merge
  /** The files that this changes. */
  readonly changes: readonly RawChange[]
  /** Those of them that the user has changed as well, and untracked ones that are already what the task brings. */
  readonly own: readonly string[]
  /** What an earlier copy of the task has made of the checkout. */
  readonly copied: string | undefined
  /** Files that git leaves alone. */
  readonly skipped: ReadonlySet<string>
  /** Names the copy of the user's changes in git's list, should they collide with the landing's. */
  readonly subject: string
}

/**
 * Writes files and index, and then calls `record`, which moves the branch. Whatever else the user has changed or staged stays.
 * Meanwhile git lets nobody stage or commit, so that no commit of theirs takes in half of it.
 */
export async function writeLanding(
  repo: string,
  { note, merge, changes, own, copied, skipped, subject }: Landing,
  record: () => Promise<void> = async () => undefined,
): Promise<Collisions> {
  forgetOriginals(repo)
  noteLanding(repo, note)
  const [collisions, written] = await withLockedIndex(repo, async (index, next) => {
    if ((await headCommit(repo)) !== note.head) throw new Meanwhile(COMMITTED_MEANWHILE)
    const env = { GIT_INDEX_FILE: next }
    const joined = own.length === 0 ? undefined : await joinOwn(repo, next, note.head, merge, own, copied)
    const { from, to, entries } = joined ?? { from: note.head, to: merge.tree, entries: merge.entries }
    const replaced = joined ? await changesBetween(repo, from, to) : changes
    const { conflicts: marked = [], left = [], stash } = joined ?? {}
    const paths = new Set([...replaced.map(({ path }) => path), ...own])
    keepOriginals(repo, [...paths], index)
    const trees = [from, to, ...(joined?.staged ?? [])]
    noteLanding(repo, { ...note, trees, stash, unjoined: joined?.unjoined })
    if (stash !== undefined) await storeStash(repo, { commit: stash, subject })
    const refreshed = `${next}-refreshed`
    let undoFiles: (() => void) | undefined
    try {
      undoFiles = await replaceFiles(repo, from, to, replaced, skipped, env)
      if (joined) {
        await keepOutside(repo, to, own, env)
        rmSync(next)
        copyIndex(index, next)
        await git(repo, ['read-tree', '-i', '-m', '--no-recurse-submodules', ...joined.staged], { env })
        await skipLeftOut(repo, replaced, env)
      }
      await stageConflicts(repo, entries, env)
      copyIndex(next, refreshed)
      renameSync(next, index)
      const refreshing = refresh(repo, replaced, { GIT_INDEX_FILE: refreshed })
      await record().finally(async () => refreshing)
    } catch (error) {
      // Git has written, or a hook has written the same anew: then only the originals tell what is ours.
      const isUnknown = !undoFiles || (await headCommit(repo)) === note.head
      if (isUnknown && !(error instanceof NothingLanded)) throw error
      undoFiles?.()
      rmSync(next, { force: true })
      copyIndex(keptIndex(repo), next)
      renameSync(next, index)
      if (stash !== undefined) await dropStash(repo, stash)
      throw error instanceof NothingLanded ? error : new NothingLanded(failureText(error))
    }
    // From here on nothing is undone any more.
    renameSync(refreshed, index)
    return [{ marked, left, outdated: [], stash }, to] as const
  })
  return withoutRewritten(repo, collisions, written, merge.tree).catch(() => collisions)
}

/** Tells git that the files which were just written are those of the index. */
async function refresh(repo: string, changes: readonly RawChange[], env: Env): Promise<void> {
  const written = changes.flatMap(({ path, state }) => (state === 'D' ? [] : path))
  if (written.length === 0) return
  // Of a few, git need not look at all the others.
  const isFew = written.length <= FEW_PATHS && sparseArgs(repo).length === 0
  const some = ['--literal-pathspecs', 'add', '--refresh', ...PATHS_FROM_INPUT]
  const args = isFew ? some : ['update-index', '-q', '--refresh']
  // It fails where a file differs, such as one with the user's own changes.
  await git(repo, args, { env, ...(isFew ? { input: written.join('\0') } : {}) }).catch(() => undefined)
}

/** Git takes away what lies outside a sparse checkout, also where the user has edited it there. */
async function keepOutside(repo: string, tree: string, own: readonly string[], env: Env): Promise<void> {
  const gone = sparseArgs(repo).length === 0 ? [] : own.filter((path) => !look(repo, path))
  if (gone.length === 0) return
  const input = await readGit(repo, ['--literal-pathspecs', 'ls-tree', '-r', '--name-only', '-z', tree, '--', ...gone])
  await git(repo, ['checkout-index', '--ignore-skip-worktree-bits', '-z', '--stdin'], { env, input })
}

/** A sparse checkout holds only some of the new files. The others would count as deleted by the user. */
async function skipLeftOut(repo: string, changes: readonly RawChange[], env: Env): Promise<void> {
  if (sparseArgs(repo).length === 0) return
  const input = changes.flatMap(({ path, state }) => (state === 'A' && !look(repo, path) ? path : [])).join('\0')
  await git(repo, ['update-index', '--skip-worktree', '-z', '--stdin'], { env, input })
}

async function stageConflicts(repo: string, entries: readonly string[], env: Env): Promise<void> {
  if (entries.length === 0) return
  const gone = entries.map((entry) => entry.replace(/^\d+ (\w+) \d/, '0 $1'))
  await git(repo, ['update-index', '-z', '--index-info'], { env, input: [...gone, ...entries, ''].join('\0') })
  // What git has left of another merge or stash would make these look resolved.
  await git(repo, ['update-ref', '-d', 'AUTO_MERGE'])
}

const LOCK_ATTEMPTS = 20
const LOCK_PAUSE_MS = 100

const lockOf = (repo: string): string => join(resolveGitDir(repo), 'index.lock')
const workFolder = (repo: string): string => join(resolveGitDir(repo), OWN_FILES.landingMoves)

/** Gives `fn` the index and a copy of it to change. The lock says whose it is, for the case that this process is killed. */
async function withLockedIndex<T>(repo: string, fn: (index: string, copy: string) => Promise<T>): Promise<T> {
  const lock = lockOf(repo)
  for (let attempt = 1; ; attempt += 1) {
    try {
      writeFileSync(lock, GIT_MARK, { flag: 'wx' })
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
        // A full disk has room for a file, but not for what it is to hold.
        rmSync(lock, { force: true })
        throw new NothingLanded(failureText(error))
      }
      if (attempt === LOCK_ATTEMPTS) {
        throw new NothingLanded(
          `Another git command is using the main checkout. Try again when it has ended. (${lock})`,
        )
      }
      await sleep(LOCK_PAUSE_MS)
    }
  }
  const folder = workFolder(repo)
  try {
    rmSync(folder, { recursive: true, force: true })
    mkdirSync(folder, { mode: 0o700 })
    const index = join(resolveGitDir(repo), 'index')
    copyIndex(index, join(folder, 'index'))
    return await fn(index, join(folder, 'index'))
  } finally {
    rmSync(lock, { force: true })
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Removes the lock of a core that was killed while it moved files. */
export function forgetMove(repo: string, mark: string | undefined): void {
  const lock = lockOf(repo)
  if (mark !== undefined && existsSync(lock) && readFileSync(lock, 'utf8') === mark) rmSync(lock)
  rmSync(workFolder(repo), { recursive: true, force: true })
}

type Env = Readonly<Record<string, string>>

/**
 * Git looks whether a file is unchanged and replaces it later: what is saved in between would be lost. So each file is kept, and
 * compared right before the new one takes its place. Gives what undoes all, unless git itself had to write.
 */
async function replaceFiles(
  repo: string,
  from: string,
  to: string,
  changes: readonly RawChange[],
  skipped: ReadonlySet<string>,
  env: Env,
): Promise<(() => void) | undefined> {
  // A new name may be another spelling of an old one, and then the same file to the disk.
  const before = new Map(changes.map(({ path, state }) => [path, state === 'A' ? undefined : stateOf(repo, path)]))
  const device = statSync(workFolder(repo), { bigint: true }).dev
  const isPlain = ({ path, isLink }: RawChange): boolean =>
    !isLink &&
    !isGarbled(path) &&
    !skipped.has(path) &&
    basename(path) !== '.gitattributes' &&
    (before.get(path)?.dev ?? device) === device
  const present = changes.flatMap(({ path }) => (before.get(path) ? path : []))
  const move = async (...args: readonly string[]): Promise<void> => {
    const readTree = async (): Promise<unknown> =>
      git(repo, ['read-tree', '-m', '--no-recurse-submodules', ...args], { env })
    await readTree().catch(async (error: unknown) => {
      if (!NOT_AS_KNOWN.test(failureText(error))) throw error
      // The file may only have been touched, or copied with the whole project. This fails where another does differ.
      await git(repo, ['update-index', '-q', '--refresh'], { env }).catch(() => undefined)
      const input = (await filesStoredAlike(repo, present)).join('\0')
      await git(repo, ['update-index', '-z', '--stdin'], { env, input })
      await readTree()
    })
  }
  if (sparseArgs(repo).length > 0 || !changes.every(isPlain)) {
    // Only git knows all the rules by which it writes these.
    await copyOriginals(repo)
    await move('-u', from, to).catch((error: unknown) => {
      const refusal = refusalOf(error, skipped)
      if (refusal) throw refusal
      // There was nothing in these places, and a full disk needs their room.
      for (const { path, state } of changes) if (state === 'A') deleteFile(repo, path)
      throw error
    })
    return undefined
  }
  const steps: (() => void)[] = []
  // One file that can't be taken back must not keep the others from it.
  const undo = (): void => {
    const failures = steps.reverse().flatMap((step) => {
      try {
        step()
        return []
      } catch (error) {
        return [error]
      }
    })
    if (failures.length > 0) throw failures[0]
  }
  try {
    // Git would bring it back.
    const deleted = changes.find(({ path, state }) => /[MT]/.test(state) && !before.get(path))
    if (deleted) throw new SavedMeanwhile(deleted.path)
    await move(from, to).catch(async (error: unknown) => {
      const unchanged = await filesAsCommitted(repo, present)
      if (unchanged.size === 0) throw error
      await move('-n', from, await withFilesOf(repo, to, from, [...unchanged]))
      await move('-i', from, to)
    })
    const input = changes.flatMap(({ path, state }) => (state === 'D' ? [] : [path])).join('\0')
    await git(repo, ['checkout-index', `--prefix=${workFolder(repo)}/new/`, '-z', '--stdin'], { env, input })
    exchange(repo, changes, before, steps)
  } catch (error) {
    undo()
    throw refusalOf(error, skipped) ?? new NothingLanded(failureText(error))
  }
  return undo
}

/**
 * Puts the new files in the places of the old ones. `steps` get what takes each change back. A server that reloads does so at
 * once, and some never recover from a file that is missing: no file is for a moment, nor what it newly needs.
 */
function exchange(
  repo: string,
  changes: readonly RawChange[],
  before: ReadonlyMap<string, State>,
  steps: (() => void)[],
): void {
  const asides: [string, string][] = []
  const places = placesToKeep(repo)
  const check = ([path, aside]: readonly [string, string]): void => {
    if (!isSameState(before.get(path), lstatSync(aside, { bigint: true }))) throw new SavedMeanwhile(path)
  }
  // A folder may follow in the place of a file, and a file in that of a folder.
  const isBlocked = changes.some(
    ({ path, state }) => state === 'A' && (brokenParent(repo, path)?.exists || look(repo, path)),
  )
  const turnOf = ({ state }: RawChange): number => (isBlocked ? 'DAMT' : 'AMTD').indexOf(state)
  for (const { path, state } of changes.toSorted((one, other) => turnOf(one) - turnOf(other))) {
    const file = join(repo, path)
    const old = before.get(path)
    let stays = false
    if (old) {
      const aside = places.get(path) ?? join(workFolder(repo), `old-${asides.length}`)
      stays = state !== 'D' && old.isFile() && addName(file, aside)
      if (!stays) renameSync(file, aside)
      steps.push(() => restore(repo, path, aside))
      asides.push([path, aside])
      check([path, aside])
    }
    if (state === 'D') removeEmptyFolders(repo, path)
    else {
      mkdirSync(dirname(file), { recursive: true })
      const written = join(workFolder(repo), 'new', path)
      keepAccess(written, old)
      if (stays) {
        check([path, file])
        renameSync(written, file)
      } else placeNew(written, file, path)
      const placed = stateOf(repo, path)
      steps.push(() => {
        if (!isSameState(placed, stateOf(repo, path))) return
        unlinkSync(file)
        if (!before.get(path)) removeEmptyFolders(repo, path)
      })
    }
  }
  // An editor may have had one of them open.
  asides.forEach(check)
}

type State = BigIntStats | undefined

/** Git knows nothing of who may read a file, or that it can't be written until somebody has locked it for all. */
function keepAccess(written: string, before: State): void {
  const entry = lstatSync(written)
  const access = 0o266
  if (before?.isFile() && entry.isFile()) chmodSync(written, (entry.mode & ~access) | (Number(before.mode) & access))
}

function stateOf(repo: string, path: string): State {
  const entry = lookInside(repo, path)
  return entry && !entry.isDirectory() ? lstatSync(join(repo, path), { bigint: true }) : undefined
}

function isSameState(one: State, other: State): boolean {
  return one !== undefined && one.ino === other?.ino && one.mtimeNs === other.mtimeNs && one.size === other.size
}

/** Unless the user has saved the file anew since. */
function restore(repo: string, path: string, aside: string): void {
  if (look(repo, path)) return
  mkdirSync(dirname(join(repo, path)), { recursive: true })
  renameSync(aside, join(repo, path))
}

/** Whether the file has one more name now. Not every disk knows hard links, and systems refuse them for the files of others. */
function addName(file: string, name: string): boolean {
  try {
    linkSync(file, name)
    return true
  } catch {
    return false
  }
}

/** Fails when something stands there. */
function placeNew(written: string, file: string, path: string): void {
  if (lstatSync(written).isSymbolicLink()) return symlinkSync(readlinkSync(written), file)
  try {
    linkSync(written, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw new SavedMeanwhile(path)
    // Not every disk knows hard links.
    copyFileSync(written, file, constants.COPYFILE_EXCL)
  }
  unlinkSync(written)
}
