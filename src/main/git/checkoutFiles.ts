import { accessSync, constants, readdirSync, rmdirSync, type Stats, unlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { entryAt, targetAt } from '../base/paths.ts'

// What stands in a checkout where git names a path: other files, folders or links may have taken its place.

/** The first of the path's parents that is no real folder. Nothing may be looked up below it: it may be a link. */
export function brokenParent(
  root: string,
  path: string,
): { readonly path: string; readonly exists: boolean } | undefined {
  for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
    const parent = path.slice(0, end)
    const entry = look(root, parent)
    if (!entry?.isDirectory()) return { path: parent, exists: entry !== undefined }
  }
  return undefined
}

/** What stands at the path itself, also a link. */
export function look(root: string, path: string): Stats | undefined {
  return entryAt(join(root, path))
}

/** The same, unless it could only be reached through a link. */
export function lookInside(root: string, path: string): Stats | undefined {
  return brokenParent(root, path) ? undefined : look(root, path)
}

/** The first folder in which one of these paths can't be made, changed or deleted: it is protected, or somebody else's. */
export function closedFolder(root: string, paths: Iterable<string>): string | undefined {
  const folders = new Set(Array.from(paths, (path) => nearestFolder(root, path)))
  return [...folders].find((folder) => {
    try {
      accessSync(join(root, folder), constants.W_OK | constants.X_OK)
      return false
    } catch {
      return true
    }
  })
}

function nearestFolder(root: string, path: string): string {
  let folder = dirname(path)
  while (folder !== '.' && !lookInside(root, folder)?.isDirectory()) folder = dirname(folder)
  return folder
}

/**
 * Finds the one of the paths that is another spelling of a given one: disks of macOS take "Readme.md" and "README.md" for
 * one name, and "ü" for one letter whether it is written as one character or as two.
 */
export function otherSpelling(root: string, paths: Iterable<string>): (path: string) => string | undefined {
  const plain = (path: string): string => path.normalize('NFC').toLowerCase()
  let spellings: ReadonlyMap<string, string> | undefined
  return (path) => {
    spellings ??= new Map(Array.from(paths, (each) => [plain(each), each]))
    const other = spellings.get(plain(path))
    return other !== path && other !== undefined && isSameFile(root, path, other) ? other : undefined
  }
}

export function isSameFile(root: string, path: string, other: string): boolean {
  const [one, two] = [look(root, path), look(root, other)]
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev
}

/** Linux allows names that are no UTF-8. We read each of their stray bytes as this character, and no such path leads to the file. */
export function isGarbled(path: string): boolean {
  return path.includes('\uFFFD')
}

/** Where a path leads that may be garbled: to the first file or folder whose name reads the same. */
export function placeOf(root: string, path: string): string | Buffer {
  if (!isGarbled(path)) return join(root, path)
  return path.split('/').reduce((folder, name) => {
    const isFolder = isGarbled(name) && targetAt(folder)?.isDirectory()
    const names = isFolder ? readdirSync(folder, 'buffer') : []
    return Buffer.concat([
      folder,
      Buffer.from('/'),
      names.find((each) => each.toString() === name) ?? Buffer.from(name),
    ])
  }, Buffer.from(root))
}

/** Leaves folders, and whatever could only be reached through a link. */
export function deleteFile(root: string, path: string): void {
  const entry = lookInside(root, path)
  if (entry && !entry.isDirectory()) unlinkSync(join(root, path))
}

/** Those in which a file was the last one. */
export function removeEmptyFolders(root: string, path: string): void {
  try {
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder)) {
      if (look(root, folder)) rmdirSync(join(root, folder))
    }
  } catch {
    // It holds something else.
  }
}
