import {
  type BigIntStats,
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
import { filesAsCommitted } from '../asCommitted.ts'
import { isGarbled, look, lookInside, removeEmptyFolders } from '../checkoutFiles.ts'
import { copyIndex, withFilesOf } from '../indexCopy.ts'
import { copyOriginals, placesToKeep, savedMeanwhile } from './originals.ts'
import { changesBetween, type RawChange } from '../rawChanges.ts'
import { failureText, GIT_MARK, GitError, gitWithoutHooks as git, NO_HOOKS, resolveGitDir, runGit } from '../run.ts'
import { skippedFiles, sparseArgs } from '../sparse.ts'

// Takes the main checkout from one tree to another while its user goes on working in it.

/** A landing that has failed, and has left files, index and branch as they were. */
export class NothingLanded extends GitError {}

/**
 * Takes files and index from one tree to another, and then calls `record`, which moves the branch. Whatever else the user
 * has changed or staged stays. Meanwhile git lets nobody stage or commit, so that no commit of theirs takes in half of it.
 */
export async function moveFiles(
  repo: string,
  from: string,
  to: string,
  record: () => Promise<void> = async () => undefined,
): Promise<void> {
  await withLockedIndex(repo, async (index, next) => {
    const before = `${next}-before`
    copyIndex(index, before)
    const undoFiles = await replaceFiles(repo, from, to, { GIT_INDEX_FILE: next })
    renameSync(next, index)
    try {
      await record()
    } catch (error) {
      copyIndex(index, next)
      await undoFiles()
      renameSync(before, index)
      throw new NothingLanded(failureText(error))
    }
  })
}

/** Stages another tree than the one that the files were just taken to. Only to be called as `record`. */
export async function stageInstead(repo: string, moved: string, staged: string): Promise<void> {
  const index = join(resolveGitDir(repo), 'index')
  const next = join(workFolder(repo), 'staged')
  copyIndex(index, next)
  const args = ['read-tree', '-i', '-m', '--no-recurse-submodules', moved, staged]
  await git(repo, args, { env: { GIT_INDEX_FILE: next } })
  renameSync(next, index)
}

const LOCK_ATTEMPTS = 20
const LOCK_PAUSE_MS = 100

const lockOf = (repo: string): string => join(resolveGitDir(repo), 'index.lock')
const workFolder = (repo: string): string => join(resolveGitDir(repo), 'kivo-moving')

/** Gives `fn` the index and a copy of it to change. The lock says whose it is, for the case that this process is killed. */
async function withLockedIndex(repo: string, fn: (index: string, copy: string) => Promise<void>): Promise<void> {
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
    await fn(index, join(folder, 'index'))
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
 * Git looks whether a file is unchanged and replaces it later: what is saved in between would be lost. So each file is moved
 * aside, compared, and followed by the new one only where nothing stands. Gives what takes all back.
 */
async function replaceFiles(repo: string, from: string, to: string, env: Env): Promise<() => Promise<void>> {
  const changes = await changesBetween(repo, from, to)
  // A new name may be another spelling of an old one, and then the same file to the disk.
  const before = new Map(changes.map(({ path, state }) => [path, state === 'A' ? undefined : stateOf(repo, path)]))
  const device = statSync(workFolder(repo), { bigint: true }).dev
  const skipped = await skippedFiles(repo)
  const isPlain = ({ path, isLink }: RawChange): boolean =>
    !isLink &&
    !isGarbled(path) &&
    !skipped.has(path) &&
    basename(path) !== '.gitattributes' &&
    (before.get(path)?.dev ?? device) === device
  const move = (...args: readonly string[]): Promise<string> =>
    git(repo, ['read-tree', '-m', ...args.slice(0, -2), '--no-recurse-submodules', ...args.slice(-2)], { env })
  if (sparseArgs(repo).length > 0 || !changes.every(isPlain)) {
    // Only git knows all the rules by which it writes these.
    await copyOriginals(repo)
    await move('-u', from, to)
    return async () => {
      await move('-u', to, from)
    }
  }
  const steps: (() => void)[] = []
  // One file that can't be taken back must not keep the others from it.
  const undo = async (): Promise<void> => {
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
    await move('-u', '-n', from, to).catch(async (error: unknown) => {
      const unchanged = await filesAsCommitted(
        repo,
        changes.flatMap(({ path }) => (before.get(path) ? path : [])),
      )
      if (unchanged.size === 0) throw error
      await move('-u', '-n', from, await withFilesOf(repo, to, from, [...unchanged]))
    })
    await move('-i', from, to)
    const input = changes.flatMap(({ path, state }) => (state === 'D' ? [] : [path])).join('\0')
    await git(repo, ['checkout-index', `--prefix=${workFolder(repo)}/new/`, '-z', '--stdin'], { env, input })
    exchange(repo, changes, before, steps)
    await runGit(repo, [...NO_HOOKS, 'update-index', '-q', '--refresh'], { env })
  } catch (error) {
    await undo()
    throw new NothingLanded(failureText(error))
  }
  return undo
}

/** Puts the new files in the places of the old ones. `steps` get what takes each change back. */
function exchange(
  repo: string,
  changes: readonly RawChange[],
  before: ReadonlyMap<string, State>,
  steps: (() => void)[],
): void {
  const asides: [string, string][] = []
  const places = placesToKeep(repo)
  const check = ([path, aside]: readonly [string, string]): void => {
    if (!isSameState(before.get(path), lstatSync(aside, { bigint: true }))) throw new GitError(savedMeanwhile(path))
  }
  // A folder may follow in the place of a file, and a file in that of a folder.
  const [gone, written] = [true, false].map((isGone) => changes.filter(({ state }) => (state === 'D') === isGone))
  for (const { path, state } of [...gone!, ...written!]) {
    const file = join(repo, path)
    if (before.get(path)) {
      const aside = places.get(path) ?? join(workFolder(repo), `old-${asides.length}`)
      renameSync(file, aside)
      steps.push(() => putBack(repo, path, aside))
      asides.push([path, aside])
      check([path, aside])
    }
    if (state === 'D') removeEmptyFolders(repo, path)
    else {
      mkdirSync(dirname(file), { recursive: true })
      placeNew(join(workFolder(repo), 'new', path), file)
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

function stateOf(repo: string, path: string): State {
  const entry = lookInside(repo, path)
  return entry && !entry.isDirectory() ? lstatSync(join(repo, path), { bigint: true }) : undefined
}

function isSameState(one: State, other: State): boolean {
  return one !== undefined && one.ino === other?.ino && one.mtimeNs === other.mtimeNs && one.size === other.size
}

/** Unless the user has saved the file anew since. */
function putBack(repo: string, path: string, aside: string): void {
  if (look(repo, path)) return
  mkdirSync(dirname(join(repo, path)), { recursive: true })
  renameSync(aside, join(repo, path))
}

/** Fails when something stands there. */
function placeNew(written: string, file: string): void {
  if (lstatSync(written).isSymbolicLink()) return symlinkSync(readlinkSync(written), file)
  try {
    linkSync(written, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Not every disk knows hard links.
    copyFileSync(written, file, constants.COPYFILE_EXCL)
  }
  unlinkSync(written)
}
