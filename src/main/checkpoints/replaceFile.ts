import { randomBytes } from 'node:crypto'
import {
  closeSync,
  createReadStream,
  existsSync,
  lstatSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
} from 'node:fs'
import { chmod, mkdir, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isCheckout } from '../base/gitFolders.ts'
import { look } from '../git/checkoutFiles.ts'
import { CheckpointError } from './types.ts'
import type { Keeper } from './undone.ts'

// Single files of the user, brought back or taken away. Each is the old or the new one, never half.

/** Files of any size are compared, and none has to fit into memory. */
const PIECE = 65_536

const LEFT_OVER = /^\.kivo-restore-[0-9a-f]{12}$/

/** Whether a stored path names a file inside its root, and nothing of git's or of our own. */
export function isSafeRelPosixPath(path: string): boolean {
  if (path === '' || path.includes('\0') || /^[a-z]:/i.test(path)) return false
  // Disks of macOS ignore letter case: there ".GIT" is the same folder.
  return path.split('/').every((part) => !['', '.', '..', '.git', '.kivo'].includes(part.toLowerCase()))
}

/** Refuses a path that leads through a link or into another repository. Parents that are missing do no harm. */
export function assertSafeAncestors(root: string, path: string): void {
  for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
    const ancestor = path.slice(0, end)
    const entry = look(root, ancestor)
    if (!entry) return
    if (entry.isSymbolicLink()) throw new CheckpointError(`Refusing to traverse symlink directory "${ancestor}"`)
    if (!entry.isDirectory()) throw new CheckpointError(`Expected directory at "${ancestor}"`)
    if (isCheckout(join(root, ancestor))) {
      throw new CheckpointError(`Refusing to cross nested repository boundary "${ancestor}"`)
    }
  }
}

export async function writeFileAtomically(
  target: string,
  { source, mode }: { readonly source: string; readonly mode: number },
  keeper: Keeper,
): Promise<void> {
  await replace(target, keeper, async (temporary) => {
    // Written anew: a copy would take over the group of its private source, and on macOS its times, too.
    await writeFile(temporary, createReadStream(source), { flag: 'wx', mode })
    await chmod(temporary, mode)
  })
}

export async function writeSymlinkAtomically(target: string, leadsTo: Buffer, keeper: Keeper): Promise<void> {
  await replace(target, keeper, (temporary) => symlink(leadsTo, temporary))
}

export async function replace(
  target: string,
  keeper: Keeper,
  write: (temporary: string) => void | Promise<void>,
): Promise<void> {
  const folder = dirname(target)
  await mkdir(folder, { recursive: true })
  const temporary = join(folder, `.kivo-restore-${randomBytes(6).toString('hex')}`)
  try {
    await write(temporary)
    // Nothing comes between the two: an editor may save the file at any moment.
    keeper.copy(target)
    renameSync(temporary, target)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Removes what a core that was killed while it wrote into the folder has left there. */
export function removeLeftOvers(folder: string): void {
  if (!existsSync(folder)) return
  for (const name of readdirSync(folder)) if (LEFT_OVER.test(name)) rmSync(join(folder, name), { force: true })
}

/** Takes away a file that the turn has made, a link itself and not what it leads to. Whole folders end with a "/". */
export function deleteAdded(root: string, path: string, keeper: Keeper): void {
  const entry = look(root, path)
  if (entry?.isDirectory() && !path.endsWith('/')) {
    throw new CheckpointError(`Expected file at "${path}", found a directory`)
  }
  if (entry) keeper.move(join(root, path))
}

export function isSameContent(one: string, other: string): boolean {
  return statSync(one).size === statSync(other).size && beginsWith(one, other)
}

/** Whether a file holds all that is in the other one, and maybe more behind it. */
export function beginsWith(file: string, beginning: string): boolean {
  const files = [beginning, file].map((each) => openSync(each, 'r'))
  const pieces = files.map(() => Buffer.alloc(PIECE))
  try {
    for (;;) {
      const length = readSync(files[0]!, pieces[0]!)
      if (length === 0) return true
      if (readSync(files[1]!, pieces[1]!, 0, length, null) !== length) return false
      if (pieces[0]!.compare(pieces[1]!, 0, length, 0, length) !== 0) return false
    }
  } finally {
    for (const file of files) closeSync(file)
  }
}

/** Clears the way for a file that comes back. A regular file stays until it is replaced. */
export function makeRoom(root: string, path: string): void {
  if (!look(root, path)?.isDirectory()) return
  try {
    removeEmptyFolders(join(root, path))
  } catch {
    throw new CheckpointError(`Cannot overwrite non-empty directory at "${path}"`)
  }
}

/** Fails if there is anything else in it than folders. */
function removeEmptyFolders(folder: string): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) removeEmptyFolders(join(folder, entry.name))
  }
  rmdirSync(folder)
}

/** Removes the folders that a deletion has left empty, up to one that was there before. */
export function pruneEmptyParentDirs(root: string, path: string, before: ReadonlySet<string>): void {
  for (let folder = dirname(path); folder !== '.' && !before.has(folder); folder = dirname(folder)) {
    try {
      if (!lstatSync(join(root, folder)).isDirectory()) return
      rmdirSync(join(root, folder))
    } catch {
      return
    }
  }
}

/** Every folder above one of the paths. */
export function collectPreExistingDirs(paths: Iterable<string>): ReadonlySet<string> {
  const folders = new Set<string>()
  for (const path of paths) {
    for (let folder = dirname(path); folder !== '.' && !folders.has(folder); folder = dirname(folder)) {
      folders.add(folder)
    }
  }
  return folders
}
