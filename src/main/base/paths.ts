import { existsSync, lstatSync, type PathLike, realpathSync, type Stats, statSync } from 'node:fs'
import { opendir } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'

/**
 * Where a path physically lies: links resolved as far as the path exists, the rest appended as it stands.
 * Two names of one place give one text, also on a disk that ignores letter case: only the native call gives the spelling on disk.
 */
export function canonicalPath(path: string): string {
  const absolute = resolve(path)
  let existing = absolute
  while (!exists(existing)) existing = dirname(existing)
  return join(realpathSync.native(existing), relative(existing, absolute))
}

export class OutsideProjectError extends Error {}

/** A relative path inside the root. Refuses what would leave it, by its text or through a link. */
export function projectPath(root: string, path: string): string {
  const refuse = (): never => {
    throw new OutsideProjectError(
      `Resolve repository path failed in ${root} for ${path}: path must stay inside the project folder.`,
    )
  }
  if (path === '' || isAbsolute(path) || path.split(/[/\\]/).includes('..')) refuse()
  const target = join(resolve(root), path)
  if (!inside(resolve(root), target)) refuse()
  assertProjectFolder(root)
  if (!inside(realpathSync.native(root), canonicalPath(target))) refuse()
  return target
}

/** Renamed, or on a drive that is not there: what lies in it is then unknown, and not nothing. */
export function assertProjectFolder(path: string): void {
  if (existsSync(path)) return
  throw Object.assign(new Error(`The project folder ${path} does not exist.`), { code: 'ENOENT' })
}

const PRIVACY =
  ' Allow it in System Settings → Privacy & Security → Files and Folders, for the terminal that kIVO was started from.'

/** Refuses a folder whose entries are kept from us: to say that there are none would be wrong. */
export async function assertReadableFolder(path: string): Promise<void> {
  try {
    // macOS refuses only the reading, and may ask the user first.
    await (await opendir(path)).close()
  } catch (error) {
    if (!['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '')) return
    const advice = process.platform === 'darwin' ? PRIVACY : ''
    throw new Error(`The folder ${path} can't be read.${advice}`, { cause: error })
  }
}

/** Whether the path is the root or lies below it, by their texts alone. */
export function inside(root: string, path: string): boolean {
  const way = relative(root, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/**
 * The name of a file on disk as git, people and agents write it. Many programs of macOS write "ü" as two characters, and its
 * disks find the file by either form.
 */
export function composedName(name: string): string {
  return process.platform === 'darwin' ? name.normalize('NFC') : name
}

/** What stands at the path itself, also a link. */
export function entryAt(path: PathLike): Stats | undefined {
  return unlessNowhere(() => lstatSync(path, { throwIfNoEntry: false }))
}

/** What a path leads to, through links. */
export function targetAt(path: PathLike): Stats | undefined {
  return unlessNowhere(() => statSync(path, { throwIfNoEntry: false }))
}

/** Where a file stands in the place of a folder, or links lead in a circle, there is nothing either. Node fails there. */
function unlessNowhere<T>(look: () => T): T | undefined {
  try {
    return look()
  } catch (error) {
    if (['ENOTDIR', 'ELOOP'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined
    throw error
  }
}

export function isFolder(path: string): boolean {
  return targetAt(path)?.isDirectory() ?? false
}

/** Only what is missing may be made there: all else that keeps the answer from us is an error. */
function exists(path: string): boolean {
  try {
    lstatSync(path)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}
