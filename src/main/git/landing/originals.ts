import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs'
import { constants, copyFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileSha256 } from '../../base/digest.ts'
import { replaceText } from '../../base/files.ts'
import { brokenParent, deleteFile, look, lookInside, removeEmptyFolders } from '../checkoutFiles.ts'
import { copyIndex } from '../indexCopy.ts'
import { GitError, readGit, resolveGitDir } from '../run.ts'

// What a landing is going to write or set aside, byte for byte as it was before. Git converts line ends and runs filters
// on the way in and out, and of a file's mode it knows only whether it can be run.

const folderOf = (repo: string): string => join(resolveGitDir(repo), 'kivo-originals')
const listFileOf = (repo: string): string => join(folderOf(repo), 'list')
const copyOf = (repo: string, { copy }: FileOriginal): string => join(folderOf(repo), copy)
const AT_ONCE = 200

/** What stood at a path: a file, a link, or neither. */
export interface Original {
  readonly path: string
  /** Has changes of the user's that are in a stash meanwhile. */
  readonly isSetAside: boolean
  /** The name of a file's copy. */
  readonly copy?: string | undefined
  /** Under which git kept the file; only of those set aside. */
  readonly id?: string | undefined
  /** Where a link led. */
  readonly target?: string | undefined
}

type FileOriginal = Original & { readonly copy: string }

/** Where a folder stands in a file's place, git writes the file beside it and names the side that it comes from. */
const SIDES = ['~HEAD', '~Updated upstream', '~Stashed changes']

export function withoutSide(path: string): string {
  const side = SIDES.find((name) => path.endsWith(name))
  return side === undefined ? path : path.slice(0, -side.length)
}

/**
 * Keeps what stands in these places, and the index, in the git folder: there it outlives this process. A file that is not set
 * aside gets there only when it is replaced: `moveFiles` moves it, and before git itself writes there it is copied.
 */
export async function keepOriginals(
  repo: string,
  setAside: readonly string[],
  others: readonly string[] = [],
): Promise<void> {
  forgetOriginals(repo)
  const folder = folderOf(repo)
  mkdirSync(folder, { mode: 0o700 })
  copyIndex(join(resolveGitDir(repo), 'index'), keptIndex(repo))
  const changed = setAside.filter((path) => lookInside(repo, path)?.isFile())
  const ids = new Map((await blobIds(repo, changed)).map((id, at) => [changed[at], id]))
  const aside = new Set(setAside)
  const places = [...setAside, ...others].flatMap((path) => [path, ...SIDES.map((side) => path + side)])
  const originals: Original[] = []
  for (const path of new Set(places)) {
    const entry = lookInside(repo, path)
    const copy = entry?.isFile() ? String(originals.length) : undefined
    if (copy && aside.has(path)) await copyShared(join(repo, path), join(folder, copy))
    const target = entry?.isSymbolicLink() ? readlinkSync(join(repo, path)) : undefined
    originals.push({ path, isSetAside: aside.has(path), copy, id: ids.get(path), target })
  }
  replaceText(listFileOf(repo), JSON.stringify(originals))
}

/** Many disks share the contents instead of writing them twice. */
const copyShared = (file: string, copy: string): Promise<void> => copyFile(file, copy, constants.COPYFILE_FICLONE)

/** Where each file that is not kept yet has to be when something else takes its place. */
export function placesToKeep(repo: string): ReadonlyMap<string, string> {
  const files = keptOriginals(repo).filter(isFile)
  const places = files.flatMap((file) => (file.isSetAside ? [] : [[file.path, copyOf(repo, file)] as const]))
  return new Map(places.filter(([, copy]) => !existsSync(copy)))
}

/** Keeps the files that git itself is about to replace. */
export async function copyOriginals(repo: string): Promise<void> {
  for (const [path, copy] of placesToKeep(repo)) {
    if (!lookInside(repo, path)?.isFile()) continue
    // Half of one must not be taken for the file.
    await copyShared(join(repo, path), `${copy}-unfinished`)
    renameSync(`${copy}-unfinished`, copy)
  }
}

export const keptIndex = (repo: string): string => join(folderOf(repo), 'index')

export function keptOriginals(repo: string): readonly Original[] {
  const list = listFileOf(repo)
  return existsSync(list) ? (JSON.parse(readFileSync(list, 'utf8')) as readonly Original[]) : []
}

const isFile = (original: Original): original is FileOriginal => original.copy !== undefined

/**
 * Takes a file or link out of the checkout and gives what puts it back. Fails when the file is no longer as it was copied.
 * It is moved before it is compared, so that nothing can be saved in between.
 */
export async function takeOriginal(repo: string, path: string): Promise<() => void> {
  const file = join(repo, path)
  const entry = look(repo, path)
  if (!entry) return () => undefined
  if (entry.isSymbolicLink()) {
    const target = readlinkSync(file)
    unlinkSync(file)
    return () => symlinkSync(target, file)
  }
  const original = keptOriginals(repo).find((kept) => kept.path === path)
  if (!original || !isFile(original)) throw new GitError(savedMeanwhile(path))
  const copy = copyOf(repo, original)
  const taken = `${copy}-taken`
  moveFile(file, taken)
  if (await isSameText(taken, copy)) return () => moveFile(taken, file)
  if (!look(repo, path)) moveFile(taken, file)
  throw new GitError(savedMeanwhile(path))
}

export const savedMeanwhile = (path: string): string => `${path} was saved at this very moment. Try again.`

async function isSameText(one: string, other: string): Promise<boolean> {
  return statSync(one).size === statSync(other).size && (await fileSha256(one)) === (await fileSha256(other))
}

/** Under which names git would keep these files now. A landing can bring rules by which they would get others. */
export async function blobIds(repo: string, files: readonly string[]): Promise<readonly string[]> {
  const ids: string[] = []
  for (let start = 0; start < files.length; start += AT_ONCE) {
    const some = files.slice(start, start + AT_ONCE)
    const hashes = await readGit(repo, ['hash-object', '--', ...some]).catch(() => '')
    ids.push(...some.map((_, at) => hashes.split('\n')[at] ?? ''))
  }
  return ids
}

/**
 * Puts back the files that `isUntouched` names, which git has just taken out of this stash. Others have been merged, or
 * saved by the user since they were copied: they only get back who may read them.
 */
export async function restoreOriginals(
  repo: string,
  stash: string,
  isUntouched: (path: string) => boolean,
): Promise<void> {
  for (const original of keptOriginals(repo).filter(isFile)) {
    const { path, isSetAside } = original
    const copy = copyOf(repo, original)
    const entry = lookInside(repo, path)
    if (!isSetAside || (entry ? !entry.isFile() : (brokenParent(repo, path)?.exists ?? look(repo, path)))) continue
    const file = join(repo, path)
    if (isUntouched(path) && (!entry || (await isStillStashed(repo, stash, original)))) {
      mkdirSync(dirname(file), { recursive: true })
      // Should this process be killed, the next start needs the copy again.
      const second = `${copy}-back`
      await copyShared(copy, second)
      moveFile(second, file)
    } else if (entry) {
      const others = 0o066
      chmodSync(file, (entry.mode & ~others) | (statSync(copy).mode & others))
    }
  }
}

/** Whether the same stands there again, or still. */
export function isAsKept(repo: string, original: Original): boolean {
  const { path, target } = original
  const entry = lookInside(repo, path)
  if (!isFile(original)) {
    return target === undefined
      ? !entry || entry.isDirectory()
      : !!entry?.isSymbolicLink() && readlinkSync(join(repo, path)) === target
  }
  const copy = copyOf(repo, original)
  // It was never replaced, or put back before, and the user may have gone on from there.
  if (!existsSync(copy)) return true
  const { mode, size } = statSync(copy)
  const isAlike = entry?.isFile() && entry.mode === mode && entry.size === size
  return !!isAlike && readFileSync(join(repo, path)).equals(readFileSync(copy))
}

/** Brings the checkout back to how it was in these places. Where something else stands in the way by now, that stays. */
export function putBackOriginals(repo: string, originals: readonly Original[]): void {
  const isGone = ({ copy, target }: Original): boolean => copy === undefined && target === undefined
  for (const { path } of originals.filter(isGone)) {
    deleteFile(repo, path)
    removeEmptyFolders(repo, path)
  }
  for (const original of originals.filter((each) => !isGone(each) && !isAsKept(repo, each))) {
    const { path, target } = original
    const file = join(repo, path)
    if (brokenParent(repo, path)?.exists || look(repo, path)?.isDirectory()) continue
    mkdirSync(dirname(file), { recursive: true })
    if (isFile(original)) moveFile(copyOf(repo, original), file)
    else if (target !== undefined) {
      deleteFile(repo, path)
      symlinkSync(target, file)
    }
  }
}

/** Whether the copy is what git has stashed, and the file still is. What git has converted on the way is no difference. */
async function isStillStashed(repo: string, stash: string, original: FileOriginal): Promise<boolean> {
  const { path, id = '' } = original
  const copy = copyOf(repo, original)
  const file = join(repo, path)
  if (await isSameText(file, copy)) return true
  const ask = (...args: readonly string[]): Promise<string> => readGit(repo, args).catch(() => '')
  const [[now, then], ...stashed] = await Promise.all([
    ask('hash-object', `--path=${path}`, '--', file, copy).then((hashes) => hashes.split('\n')),
    ask('rev-parse', '--verify', '--quiet', `${stash}:${path}`),
    ask('rev-parse', '--verify', '--quiet', `${stash}^3:${path}`),
  ])
  const blobs = stashed.map((blob) => blob.trim()).filter(Boolean)
  return now === then || (now !== undefined && blobs.includes(now) && blobs.includes(id))
}

export function forgetOriginals(repo: string): void {
  rmSync(folderOf(repo), { recursive: true, force: true })
}

/** In one step, unless the git folder lies on another disk. */
function moveFile(from: string, to: string): void {
  try {
    renameSync(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    copyFileSync(from, to)
    unlinkSync(from)
  }
}
