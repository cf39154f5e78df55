import {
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
import { replaceText } from '../../base/files.ts'
import { brokenParent, deleteFile, look, lookInside, removeEmptyFolders } from '../checkoutFiles.ts'
import { copyIndex } from '../indexCopy.ts'
import { OWN_FILES } from '../ownFiles.ts'
import { resolveGitDir } from '../run.ts'

// What a landing replaces, byte for byte as it was before. Git converts line ends and runs filters on the way in and out, and
// of a file's mode it knows only whether it can be run.

const folderOf = (repo: string): string => join(resolveGitDir(repo), OWN_FILES.landingOriginals)
const listFileOf = (repo: string): string => join(folderOf(repo), 'list')
const copyOf = (repo: string, { copy }: FileOriginal): string => join(folderOf(repo), copy)

/** What stood at a path: a file, a link, or neither. */
export interface Original {
  readonly path: string
  /** The name of a file's copy. */
  readonly copy?: string | undefined
  /** Where a link led. */
  readonly target?: string | undefined
}

type FileOriginal = Original & { readonly copy: string }

/**
 * Keeps the index, and a place for each of these files, in the git folder: there they outlive this process. A file gets there
 * when it is replaced: it is moved, or copied where git itself is about to write.
 */
export function keepOriginals(repo: string, paths: readonly string[], index: string): void {
  forgetOriginals(repo)
  mkdirSync(folderOf(repo), { mode: 0o700 })
  copyIndex(index, keptIndex(repo))
  const originals = paths.map((path, at): Original => {
    const entry = lookInside(repo, path)
    return {
      path,
      copy: entry?.isFile() ? String(at) : undefined,
      target: entry?.isSymbolicLink() ? readlinkSync(join(repo, path)) : undefined,
    }
  })
  replaceText(listFileOf(repo), JSON.stringify(originals))
}

/** Where each file has to be when something else takes its place. */
export function placesToKeep(repo: string): ReadonlyMap<string, string> {
  return new Map(keptOriginals(repo).flatMap((file) => (isFile(file) ? [[file.path, copyOf(repo, file)]] : [])))
}

/** Keeps the files that git itself is about to replace. */
export async function copyOriginals(repo: string): Promise<void> {
  for (const [path, copy] of placesToKeep(repo)) {
    if (!lookInside(repo, path)?.isFile()) continue
    // Many disks share the contents instead of writing them twice. Half of a file must not be taken for it.
    await copyFile(join(repo, path), `${copy}-unfinished`, constants.COPYFILE_FICLONE)
    renameSync(`${copy}-unfinished`, copy)
  }
}

export const keptIndex = (repo: string): string => join(folderOf(repo), 'index')

export function keptOriginals(repo: string): readonly Original[] {
  const list = listFileOf(repo)
  return existsSync(list) ? (JSON.parse(readFileSync(list, 'utf8')) as readonly Original[]) : []
}

const isFile = (original: Original): original is FileOriginal => original.copy !== undefined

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
export function restoreOriginals(repo: string, originals: readonly Original[]): void {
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
