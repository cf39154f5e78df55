import { randomUUID } from 'node:crypto'
import {
  constants,
  copyFileSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { asRecord, listOf, parseJson } from '../../../../shared/json.ts'
import { type FileLockOptions, withFileLock } from '../../../base/fileLock.ts'
import { canonicalPath, entryAt, inside } from '../../../base/paths.ts'
import { hasEnded, type ProcessIdentity, thisProcess } from '../../../base/processIdentity.ts'
import { probe } from '../../../base/processes.ts'
import { shellQuote } from '../../../base/shellQuote.ts'
import { runGit } from '../../run.ts'
import { COPIES, copyPackages, GENERATORS, LINKED_DEPENDENCIES_MARKER, withCopies } from './ownPackages.ts'

// A fresh worktree has no installed packages. For the length of the checks it gets a folder "node_modules" of its own
// whose packages are links to the main checkout's. The folder itself is real: whatever a check installs, updates or
// removes there replaces links, and the user's own packages stay whole.
// The project's checks and the agent's own test runs can need them at the same time, each in a process of its own.

/** Held while links are made or removed. */
const LOCK = `${LINKED_DEPENDENCIES_MARKER}.lock`
const LOCK_OPTIONS: FileLockOptions = { subject: 'installed packages', pollMs: 20, waitMs: 60_000, staleMs: 50_000 }

const PROGRAMS = '.bin'
/** A minute for some GB on a slow disk. */
const COPY_MS = 60_000

/** Lies inside "node_modules" also when nothing is installed: what tools keep there, and the programs of `guardPackages`. */
const NO_PACKAGES: readonly string[] = ['.vite', '.vite-temp', '.vitest-cache', '.cache', PROGRAMS, COPIES]

/** What the marker says. */
interface Loan {
  readonly borrowers: readonly Borrower[]
  /** What lay there before. */
  readonly kept: readonly unknown[]
  /** Where "node_modules" led before, when it was a link. */
  readonly link?: string | undefined
}

interface Borrower extends ProcessIdentity {
  readonly id: string
  /** By then it has ended, also when its process can't be seen. */
  readonly until: number
}

/** For the one who borrows. The last one's call removes the links. Never rejects. */
export type ReturnDependencies = () => Promise<void>

/** Whether a "node_modules" folder holds packages or programs. */
function hasInstalledDependencies(folder: string): boolean {
  const ignored = [...NO_PACKAGES, LINKED_DEPENDENCIES_MARKER, LOCK]
  try {
    return readdirSync(folder).some((name) => !ignored.includes(name) && existsSync(join(folder, name)))
  } catch {
    return false
  }
}

/** Whether git ignores a folder. */
type IsIgnored = (folder: string) => boolean | Promise<boolean>

const isIgnoredIn =
  (checkout: string): IsIgnored =>
  async (folder) =>
    (await runGit(checkout, ['check-ignore', '-q', `${relative(checkout, folder)}/`])).ok

/**
 * Lends the main checkout's packages to a worktree that has none, for at most so long. Gives nothing when there is nothing
 * to return. Also for a package in a folder of its own, for which the caller has asked git.
 */
export async function borrowDependencies(
  worktree: string,
  repoPath: string,
  forMs: number,
  isIgnored = isIgnoredIn(worktree),
): Promise<ReturnDependencies | undefined> {
  const source = join(repoPath, 'node_modules')
  const target = join(worktree, 'node_modules')
  const found = entryAt(target)
  if (!existsSync(source) || (found && !found.isDirectory()) || hasOwnPackages(target)) return undefined
  return lend({ source, target, isIgnored, forMs })
}

interface Lending {
  readonly source: string
  readonly target: string
  readonly isIgnored: IsIgnored
  readonly forMs: number
  readonly link?: string
}

/**
 * Keeps generators from changing the user's packages, which they find from a worktree. Where `another` has its own, this one gets copies,
 * too: what was generated looks for settings and data from where it lies.
 */
export async function guardPackages(worktree: string, repoPath: string, another?: string): Promise<void> {
  const [source, target] = [join(repoPath, 'node_modules'), join(worktree, 'node_modules')]
  const generators = GENERATORS.filter((name) => existsSync(join(source, PROGRAMS, name)))
  if (generators.length === 0 || entryAt(target)?.isSymbolicLink() || hasInstalledDependencies(target)) return
  if (!(await isIgnoredIn(worktree)(target))) return
  mkdirSync(join(target, PROGRAMS), { recursive: true })
  for (const name of generators) lendProgram(join(source, PROGRAMS, name), join(target, PROGRAMS, name))
  if (another === undefined || !hasOwnPackages(join(another, 'node_modules'))) return
  const { code, stderr } = await probe('sh', ['-c', copyPackages(repoPath, worktree)], { timeoutMs: COPY_MS })
  if (code !== 0) throw new Error(`The installed packages could not be copied: ${stderr}`)
}

/** Makes the links, unless somebody uses them already. Does nothing where git would see the folder. */
async function lend({ source, target, isIgnored, forMs, link }: Lending): Promise<ReturnDependencies | undefined> {
  if (!(await isIgnored(target))) return undefined
  const borrower: Borrower = { ...thisProcess(), id: randomUUID(), until: Date.now() + forMs }
  const giveBack = (): Promise<void> => endLoan(target, borrower.id, link)
  try {
    await withFileLock(join(target, LOCK), LOCK_OPTIONS, () => {
      if (hasOwnPackages(target)) return
      const loan = readLoan(target)
      const others = loan?.borrowers.filter(isBorrowing) ?? []
      // Whoever was killed has left links to the packages of that time.
      if (loan && others.length === 0) removeLinks(target, loan)
      const kept = loan?.kept ?? entriesIn(target).filter((name) => name !== LOCK)
      writeLoan(target, { borrowers: [...others, borrower], kept, link: loan?.link ?? link })
      if (others.length === 0) linkPackages(source, target)
    })
    return giveBack
  } catch (error) {
    console.warn('Could not link the installed packages', error)
    await giveBack()
    return undefined
  }
}

/** Packages that a check has really installed have replaced the marker, too, and stay. */
async function endLoan(target: string, id: string, ownLink: string | undefined): Promise<void> {
  let link = ownLink
  try {
    if (isLent(target)) {
      await withFileLock(join(target, LOCK), LOCK_OPTIONS, () => {
        const loan = readLoan(target)
        const others = loan?.borrowers.filter((borrower) => borrower.id !== id && isBorrowing(borrower)) ?? []
        if (loan && others.length > 0) writeLoan(target, { ...loan, borrowers: others })
        else if (loan) removeLinks(target, loan)
        link = loan?.link ?? link
      })
    }
    removeEmpty(target)
    if (link !== undefined && !entryAt(target)) symlinkSync(link, target)
  } catch (error) {
    console.warn('Could not remove the links to installed packages', error)
  }
}

function isBorrowing(borrower: Borrower): boolean {
  return Date.now() < borrower.until && !hasEnded(borrower)
}

function hasOwnPackages(target: string): boolean {
  return !isLent(target) && hasInstalledDependencies(target)
}

/** Never through a link: a check may have put one there, and what it leads to is not ours to remove. */
function isLent(target: string): boolean {
  const isFolder = entryAt(target)?.isDirectory() ?? false
  return isFolder && existsSync(join(target, LINKED_DEPENDENCIES_MARKER))
}

function readLoan(target: string): Loan | undefined {
  if (!isLent(target)) return undefined
  const { borrowers, kept, link } = asRecord(parseJson(readFileSync(join(target, LINKED_DEPENDENCIES_MARKER), 'utf8')))
  return {
    borrowers: listOf(borrowers) as readonly Borrower[],
    kept: listOf(kept),
    link: typeof link === 'string' ? link : undefined,
  }
}

function writeLoan(target: string, loan: Loan): void {
  writeFileSync(join(target, LINKED_DEPENDENCIES_MARKER), JSON.stringify(loan))
}

/** Removes whatever has come into the folder since. The marker goes last: without it the rest would count as installed. */
function removeLinks(target: string, { kept }: Loan): void {
  const staying = [...kept, LOCK, LINKED_DEPENDENCIES_MARKER]
  for (const name of entriesIn(target)) {
    if (!staying.includes(name)) rmSync(join(target, name), { recursive: true, force: true })
  }
  removeEmpty(join(target, PROGRAMS))
  rmSync(join(target, LINKED_DEPENDENCIES_MARKER))
}

/** Programs each for itself. */
function entriesIn(target: string): readonly string[] {
  return readdirSync(target).flatMap((name) =>
    name === PROGRAMS ? readdirSync(join(target, name)).map((program) => join(name, program)) : [name],
  )
}

function removeEmpty(folder: string): void {
  try {
    rmdirSync(folder)
  } catch {
    // Somebody uses it, or it is gone.
  }
}

function linkPackages(source: string, target: string): void {
  for (const name of readdirSync(source)) {
    const entry = join(source, name)
    if (name === PROGRAMS) lendPrograms(entry, join(target, name))
    // Yarn starts nothing without its notes. An installation writes into them, so a link won't do.
    else if (name === '.yarn-state.yml') copyFileSync(entry, join(target, name))
    // Package managers write their notes of what is installed, and tools their caches, under hidden names.
    else if (name.startsWith('.')) continue
    else if (name.startsWith('@')) {
      mkdirSync(join(target, name))
      linkPackages(entry, join(target, name))
    } else if (isCompiledInPlace(entry)) cpSync(entry, join(target, name), WHOLE)
    else symlinkSync(packageLink(entry, source, target), join(target, name))
  }
}

const WHOLE = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true, mode: constants.COPYFILE_FICLONE }

/** Many scripts compile such packages for Node before the tests: the user may have them compiled for the application's own shell. */
function isCompiledInPlace(entry: string): boolean {
  return existsSync(join(entry, 'binding.gyp')) && !lstatSync(entry).isSymbolicLink()
}

function lendPrograms(source: string, target: string): void {
  mkdirSync(target, { recursive: true })
  for (const name of readdirSync(source)) lendProgram(join(source, name), join(target, name))
}

/** Programs are links to their packages, or scripts that find these beside themselves: such a script must run where it is. */
function lendProgram(program: string, copy: string): void {
  const generates = GENERATORS.includes(basename(program))
  if (!generates && lstatSync(program).isSymbolicLink()) symlinkSync(readlinkSync(program), copy)
  else {
    const script = generates ? withCopies(program, copy) : `exec ${shellQuote(program)} "$@"`
    // Never through a link that was left there.
    rmSync(copy, { force: true })
    writeFileSync(copy, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
}

/** A workspace's own package is a link out of "node_modules": the worktree has that package too, as the task changed it. */
function packageLink(entry: string, source: string, target: string): string {
  if (!lstatSync(entry).isSymbolicLink()) return entry
  const text = readlinkSync(entry)
  const leavesFolder = !isAbsolute(text) && !inside(source, resolve(source, text))
  return leavesFolder && existsSync(resolve(target, text)) ? text : entry
}

/** Where the links among some packages lead. */
export function linksIn(packages: string): readonly string[] {
  const entries = existsSync(packages) ? readdirSync(packages, { withFileTypes: true }) : []
  return entries.flatMap((entry) => {
    const path = join(packages, entry.name)
    if (entry.isDirectory()) return entry.name.startsWith('@') ? linksIn(path) : []
    return entry.isSymbolicLink() && existsSync(path) ? [canonicalPath(path)] : []
  })
}

/** Whether the worktree's "node_modules" is a folder of links. */
export function hasLentDependencies(worktree: string): boolean {
  return isLent(join(worktree, 'node_modules'))
}

/**
 * Puts a folder of links in the place of a "node_modules" that is itself a link, or that lies further up: through either
 * a check would write into another checkout. Gives what undoes it, or nothing when nothing was done.
 */
export async function localizeDependencies(worktree: string, forMs: number): Promise<ReturnDependencies | undefined> {
  const target = join(worktree, 'node_modules')
  const found = entryAt(target)
  if (!existsSync(join(worktree, 'package.json')) || (found && !found.isSymbolicLink())) return undefined
  const packages = found ? target : packagesAbove(worktree)
  if (packages === undefined || !existsSync(packages)) return undefined

  const lending = { source: canonicalPath(packages), target, isIgnored: isIgnoredIn(worktree), forMs }
  if (!found) return lend(lending)
  const link = readlinkSync(target)
  unlinkSync(target)
  const giveBack = await lend({ ...lending, link })
  if (!giveBack && !entryAt(target)) symlinkSync(link, target)
  return giveBack
}

/** The packages that a program in the folder would find without any of its own. */
function packagesAbove(folder: string): string | undefined {
  const parent = dirname(folder)
  if (parent === folder) return undefined
  const packages = join(parent, 'node_modules')
  return existsSync(packages) ? packages : packagesAbove(parent)
}
