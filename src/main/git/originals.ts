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
import { fileSha256 } from '../base/digest.ts'
import { replaceText } from '../base/files.ts'
import { brokenParent, look, lookInside } from './checkoutFiles.ts'
import { GitError, readGit, resolveGitDir } from './run.ts'

// The user's changed files byte for byte, while git holds them in a stash. Git converts line ends and runs filters on
// the way in and out, and of a file's mode it knows only whether it can be run.

const folderOf = (repo: string): string => join(resolveGitDir(repo), 'kivo-originals')
const listFileOf = (repo: string): string => join(folderOf(repo), 'list')
const idsFileOf = (repo: string): string => join(folderOf(repo), 'ids')
const AT_ONCE = 200

/** Copies the regular files among the paths into the git folder, where they outlive this process. */
export async function keepOriginals(repo: string, paths: readonly string[]): Promise<void> {
  forgetOriginals(repo)
  const folder = folderOf(repo)
  mkdirSync(folder, { mode: 0o700 })
  const files = paths.filter((path) => lookInside(repo, path)?.isFile())
  for (const [index, path] of files.entries()) {
    // Many disks share the contents instead of writing them twice.
    await copyFile(join(repo, path), join(folder, String(index)), constants.COPYFILE_FICLONE)
  }
  replaceText(idsFileOf(repo), JSON.stringify(await blobIds(repo, files)))
  replaceText(listFileOf(repo), JSON.stringify(files))
}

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
  const files = JSON.parse(readFileSync(listFileOf(repo), 'utf8')) as readonly string[]
  const copy = join(folderOf(repo), String(files.indexOf(path)))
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
export async function putBackOriginals(
  repo: string,
  stash: string,
  isUntouched: (path: string) => boolean,
): Promise<void> {
  if (!existsSync(listFileOf(repo))) return
  const files = JSON.parse(readFileSync(listFileOf(repo), 'utf8')) as readonly string[]
  const ids = existsSync(idsFileOf(repo))
    ? (JSON.parse(readFileSync(idsFileOf(repo), 'utf8')) as readonly string[])
    : []
  for (const [index, path] of files.entries()) {
    const copy = join(folderOf(repo), String(index))
    const entry = lookInside(repo, path)
    if (!existsSync(copy) || (entry ? !entry.isFile() : (brokenParent(repo, path)?.exists ?? look(repo, path))))
      continue
    const file = join(repo, path)
    if (isUntouched(path) && (!entry || (await isStillStashed(repo, stash, { path, copy, id: ids[index] })))) {
      mkdirSync(dirname(file), { recursive: true })
      moveFile(copy, file)
    } else if (entry) {
      const others = 0o066
      chmodSync(file, (entry.mode & ~others) | (statSync(copy).mode & others))
    }
  }
}

interface Original {
  readonly path: string
  readonly copy: string
  /** Under which git kept it before the landing. */
  readonly id: string | undefined
}

/** Whether the copy is what git has stashed, and the file still is. What git has converted on the way is no difference. */
async function isStillStashed(repo: string, stash: string, { path, copy, id = '' }: Original): Promise<boolean> {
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
