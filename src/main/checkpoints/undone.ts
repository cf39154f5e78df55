import {
  constants,
  copyFileSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { entryAt } from '../base/paths.ts'
import { look } from '../git/checkoutFiles.ts'
import { ignoreFromWithin } from '../git/worktrees/worktrees.ts'
import { isSameContent } from './replaceFile.ts'
import { OWN_FOLDER } from './storage.ts'
import { CheckpointError } from './types.ts'

// What Undo takes away is kept: nobody can tell an agent's work from what the user wrote meanwhile.

const UNDONE = `${OWN_FOLDER}/undone`

/** Where a project keeps what the Undo of one turn takes away: one folder, however often it is tried. */
export function undoneFolder(turnCreatedAt: number): string {
  return `${UNDONE}/${new Date(turnCreatedAt).toISOString().replace(/[:.]/g, '-')}`
}

const NAME = /^\d{4}-\d\d-\d\dT[\d-]+Z$/

export interface Keeper {
  /** Takes the file away. */
  readonly move: (path: string) => void
  /** Keeps the file that the next step replaces. */
  readonly copy: (path: string) => void
  /** Keeps another file as if it stood at the path. Once is enough. */
  readonly keep: (path: string, file: string) => void
}

/** Keeps files of a project, named by their absolute paths. `onFirst` is called before the first one is touched. */
export function keepUndone(projectRoot: string, folder: string, onFirst: () => void): Keeper {
  let isReady = false
  const placeFor = (path: string, isKept?: (place: string) => boolean): string => {
    if (!isReady) {
      prepare(projectRoot, folder)
      onFirst()
    }
    isReady = true
    return freePlace(join(projectRoot, folder), relative(projectRoot, path), isKept)
  }
  return {
    move(path) {
      const place = placeFor(path)
      try {
        renameSync(path, place)
      } catch {
        // It lies on another disk.
        copy(path, place)
        unlinkSync(path)
      }
    },
    copy(path) {
      if (entryAt(path)) copy(path, placeFor(path))
    },
    keep(path, file) {
      const place = placeFor(path, (each) => isSame(each, file))
      if (!entryAt(place)) copy(file, place)
    },
  }
}

/** A second name for the same file costs nothing, and an editor that still has it open writes into what is kept. */
function copy(path: string, place: string): void {
  if (lstatSync(path).isSymbolicLink()) return symlinkSync(readlinkSync(path, 'buffer'), place)
  try {
    linkSync(path, place)
  } catch {
    copyFileSync(path, place, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
  }
}

function prepare(projectRoot: string, folder: string): void {
  // Another user of the same checkout needs a place there, too.
  for (const part of [OWN_FOLDER, UNDONE, folder]) {
    const entry = look(projectRoot, part)
    if (!entry) mkdirSync(join(projectRoot, part), { mode: part === folder ? 0o700 : 0o777 })
    else if (!entry.isDirectory()) throw new CheckpointError(`"${part}" is no folder, and the file could not be kept`)
  }
  // Tells when something last came. What comes into a folder within it doesn't change the date.
  const now = new Date()
  utimesSync(join(projectRoot, folder), now, now)
  ignoreFromWithin(projectRoot)
}

function isSame(one: string, other: string): boolean {
  return [one, other].every((path) => entryAt(path)?.isFile()) && isSameContent(one, other)
}

/** An earlier try may have kept another file of that name, or the very same. */
function freePlace(folder: string, path: string, isKept: (place: string) => boolean = () => false): string {
  for (let round = 1; ; round += 1) {
    const place = join(folder, round === 1 ? '' : `~${round}`, path)
    try {
      mkdirSync(dirname(place), { recursive: true })
      if (!entryAt(place) || isKept(place)) return place
    } catch (error) {
      if (!['EEXIST', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
  }
}

/** Removes all that was kept until then. The worktree of a task can be much older than what it has replaced. */
export function removeUndone(projectRoot: string, until: number): void {
  if (!look(projectRoot, OWN_FOLDER)?.isDirectory() || !look(projectRoot, UNDONE)?.isDirectory()) return
  const undone = join(projectRoot, UNDONE)
  for (const name of readdirSync(undone)) {
    const entry = NAME.test(name) && look(undone, name)
    if (entry && entry.isDirectory() && entry.mtimeMs <= until)
      rmSync(join(undone, name), { recursive: true, force: true })
  }
  if (readdirSync(undone).length === 0) rmdirSync(undone)
}
