import {
  chmodSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { copyFile, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { readIfExists, replaceText } from '../../../base/files.ts'
import { canonicalPath, entryAt } from '../../../base/paths.ts'
import { removeEmptyFolders } from '../../checkoutFiles.ts'
import { commonGitDir, readGit, resolveGitDir, TASK_PLACES } from '../../run.ts'

// Copies of what lies around the main checkout. They can be read and built, and not written.

/** Around all worktrees: a neighbour further up is lent here. */
export const OWN_FOLDER = dirname(TASK_PLACES)

/** Where a copy is made. A killed core leaves it unfinished. */
const NEW_COPY = `${OWN_FOLDER}/.copying`

/** One for each copy, with the state in which each of its files was lent. */
const NOTES = `${OWN_FOLDER}/.copies`

/** For a copy of what is no repository: git would look further up, and commit to the main checkout. */
const NO_REPOSITORY = 'gitdir: none, for this is a copy\n'

const GIT = '.git'

/** Files that are looked at or copied before the core goes on with other things. */
const AT_ONCE = 50
const LARGE_BYTES = 1_000_000

interface Lending {
  /** A folder, or a single file whose path in itself is empty. */
  readonly from: string
  readonly to: string
  /** Where one is ".git", there lies a repository. */
  readonly files: readonly string[]
  /** Of files that lie in the copy and not in the original: those that a build has made, and that may stay. */
  readonly findBuilt: (files: readonly string[]) => Promise<ReadonlySet<string>>
}

/**
 * Makes the copy, or brings it up to date file by file: others may be building there. What somebody has written there is
 * moved aside.
 */
export async function lendCopy(checkout: string, { to, files, findBuilt, ...lending }: Lending): Promise<void> {
  const from = canonicalPath(lending.from)
  const making = join(checkout, NEW_COPY)
  const aside = `${to}.written-${Date.now()}`
  const moveAside = (file: string): void => {
    mkdirSync(dirname(join(aside, file)), { recursive: true })
    renameSync(join(to, file), join(aside, file))
  }
  const known = await readStates(checkout, to)
  const found = entryAt(to)
  // An agent may have put a link there instead.
  if (found && !(known && found.isDirectory() === entryAt(from)?.isDirectory())) moveAside('')
  const isNew = !entryAt(to)
  const place = isNew ? join(making, 'new') : to
  const lent = new Map<string, string>()
  try {
    rmSync(making, { recursive: true, force: true })
    if (!isNew) await clear(to, new Set(files), known ?? new Map(), findBuilt, moveAside)
    for (const [index, file] of files.entries()) {
      if (index % AT_ONCE === 0) await setImmediate()
      if (basename(file) === GIT) {
        lent.set(file, await lendHistory(dirname(join(from, file)), join(place, file), known?.get(file)))
        continue
      }
      const [wanted, copy] = [stateOf(join(from, file)), join(place, file)]
      // Many programs make files for a moment only.
      if (wanted === undefined) continue
      const present = stateOf(copy)
      if (present !== wanted) {
        if (present !== undefined && present !== known?.get(file)) moveAside(file)
        await copyReadOnly(join(from, file), copy)
      }
      lent.set(file, stateOf(copy) ?? '')
    }
    if (entryAt(place)?.isDirectory() && !lent.has(GIT)) writeFileSync(join(place, GIT), NO_REPOSITORY)
    writeStates(checkout, to, lent)
    mkdirSync(dirname(to), { recursive: true })
    if (isNew && lent.size > 0) renameSync(place, to)
  } finally {
    // What is left of a copy may be what fills the disk.
    await rm(making, { recursive: true, force: true, maxRetries: 3 })
  }
}

/** Removes from a copy what the original has no longer. */
async function clear(
  place: string,
  files: ReadonlySet<string>,
  known: ReadonlyMap<string, string>,
  findBuilt: Lending['findBuilt'],
  moveAside: (file: string) => void,
): Promise<void> {
  const others = (await filesIn(place)).filter((file) => !files.has(file))
  const isOurs = (file: string): boolean => known.get(file) === stateOf(join(place, file))
  for (const file of others.filter(isOurs)) rmSync(join(place, file), { force: true })
  const written = others.filter((file) => entryAt(join(place, file)))
  const built = written.length > 0 ? await findBuilt(written) : new Set()
  for (const file of written) if (!built.has(file)) moveAside(file)

  const gone = [...known.keys()].filter((file) => !files.has(file))
  for (const file of gone) if (basename(file) === GIT) rmSync(join(place, file), { recursive: true, force: true })
  // Some programs count them.
  for (const file of gone) removeEmptyFolders(place, file)
}

/**
 * Programs read versions and dates from a repository's history. The copy has one of its own, which borrows all objects: what
 * is committed there reaches nobody. Gives the state of both.
 */
async function lendHistory(repository: string, to: string, known?: string): Promise<string> {
  const gitDir = resolveGitDir(repository)
  const common = commonGitDir(repository, gitDir)
  const state = (): string => [historyOf(gitDir, common), historyOf(to)].join('\n')
  if (known === state()) return known
  const [made, former] = [`${to}.unfinished`, `${to}.former`]
  for (const folder of [made, former]) rmSync(folder, { recursive: true, force: true })
  for (const folder of ['objects/info', 'refs']) mkdirSync(join(made, folder), { recursive: true })
  const refs = ['refs/heads', 'refs/tags', 'refs/remotes']
  const texts = {
    config: '[core]\n\trepositoryformatversion = 0\n',
    'objects/info/alternates': `${join(common, 'objects')}\n`,
    'packed-refs': await readGit(repository, ['for-each-ref', '--format=%(objectname) %(refname)', ...refs]),
  }
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(made, name), text)
  for (const file of [join(gitDir, 'HEAD'), join(gitDir, 'index'), join(common, 'shallow')]) {
    if (entryAt(file)) copyFileSync(file, join(made, basename(file)))
  }
  if (entryAt(to)) renameSync(to, former)
  renameSync(made, to)
  rmSync(former, { recursive: true, force: true })
  return state()
}

/** Another text as soon as a commit, a branch or a tag has come, or something was staged. */
function historyOf(gitDir: string, common = gitDir): string {
  const own = ['HEAD', 'logs/HEAD', 'index'].map((name) => join(gitDir, name))
  const shared = ['packed-refs', 'refs/heads', 'refs/tags'].map((name) => join(common, name))
  return [...own, ...shared].map((path) => entryAt(path)?.mtimeMs ?? '').join(' ')
}

async function copyReadOnly(from: string, to: string): Promise<void> {
  mkdirSync(dirname(to), { recursive: true })
  // Whoever reads there meanwhile finds the old file or the new one.
  const unfinished = `${to}.unfinished`
  rmSync(unfinished, { force: true })
  const { mode, size, atime, mtime } = lstatSync(from)
  if ((mode & constants.S_IFMT) === constants.S_IFLNK) symlinkSync(readlinkSync(from), unfinished)
  else {
    // Small ones take longer to ask for than to copy.
    if (size < LARGE_BYTES) copyFileSync(from, unfinished, constants.COPYFILE_FICLONE)
    else await copyFile(from, unfinished, constants.COPYFILE_FICLONE)
    utimesSync(unfinished, atime, mtime)
    chmodSync(unfinished, mode & 0o555)
  }
  renameSync(unfinished, to)
}

/** Another one as soon as the file changes. */
export function stateOf(path: string): string | undefined {
  const entry = entryAt(path)
  return entry && [entry.size, entry.isFile() && Math.round(entry.mtimeMs)].join(' ')
}

/** All but folders. Of a file, that alone. */
export async function filesIn(path: string): Promise<readonly string[]> {
  if (!entryAt(path)?.isDirectory()) return ['']
  const entries = await readdir(path, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => !entry.isDirectory())
    .map((entry) => relative(path, join(entry.parentPath, entry.name)))
    .filter((file) => !file.split('/').includes(GIT))
}

// Notes

function noteOf(checkout: string, copy: string): string {
  return join(checkout, NOTES, encodeURIComponent(relative(join(checkout, OWN_FOLDER), copy)))
}

export function isCopy(checkout: string, path: string): boolean {
  return existsSync(noteOf(checkout, path))
}

async function readStates(checkout: string, copy: string): Promise<ReadonlyMap<string, string> | undefined> {
  const text = readIfExists(noteOf(checkout, copy))
  if (text !== null) return new Map(JSON.parse(text) as [string, string][])
  // Copies had no notes once.
  if (!readIfExists(join(copy, '.git'))?.startsWith(NO_REPOSITORY.trim())) return undefined
  return new Map((await filesIn(copy)).map((file) => [file, stateOf(join(copy, file)) ?? '']))
}

function writeStates(checkout: string, copy: string, states: ReadonlyMap<string, string>): void {
  mkdirSync(join(checkout, NOTES), { recursive: true })
  replaceText(noteOf(checkout, copy), JSON.stringify([...states]))
}

/** Removes all copies, also one that was never finished. Gives their places. */
export async function removeCopies(checkout: string): Promise<readonly string[]> {
  const notes = join(checkout, NOTES)
  const names = existsSync(notes) ? readdirSync(notes) : []
  const copies = names.map((name) => join(checkout, OWN_FOLDER, decodeURIComponent(name)))
  for (const path of [join(checkout, NEW_COPY), ...copies, notes]) {
    await rm(path, { recursive: true, force: true, maxRetries: 3 })
  }
  return copies
}
