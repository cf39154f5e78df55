import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { canonicalPath, inside } from '../../base/paths.ts'
import { runGit } from '../../git/run.ts'
import { shellQuote } from '../../base/shellQuote.ts'

// A fresh worktree has no installed packages. For the length of the checks it gets a folder "node_modules" of its own
// whose packages are links to the main checkout's. The folder itself is real: whatever a check installs, updates or
// removes there replaces links, and the user's own packages stay whole.

/** Lies in a "node_modules" folder that was made of links. Such a folder goes whole and doesn't count as installed. */
export const LINKED_DEPENDENCIES_MARKER = '.kivo-verify-dependencies'

/** Kept by tools inside "node_modules", also when nothing is installed. */
export const DEPENDENCY_CACHE_DIRS: readonly string[] = ['.vite', '.vite-temp', '.vitest-cache', '.cache']

/** Whether a "node_modules" folder holds packages or programs. */
export function hasInstalledDependencies(folder: string): boolean {
  const ignored = [...DEPENDENCY_CACHE_DIRS, LINKED_DEPENDENCIES_MARKER]
  try {
    return readdirSync(folder).some((name) => !ignored.includes(name) && existsSync(join(folder, name)))
  } catch {
    return false
  }
}

/**
 * Lends the main checkout's packages to a worktree that has none. Gives whether there is something to remove later. Also
 * for a package in a folder of its own: git is then asked in the worktree that holds it.
 */
export async function prepareVerifyDependencies(
  worktree: string,
  repoPath: string,
  checkout = worktree,
): Promise<boolean> {
  // An earlier run that was killed has left its links.
  removeVerifyDependencies(worktree)
  const source = join(repoPath, 'node_modules')
  const target = join(worktree, 'node_modules')
  const found = lstatSync(target, { throwIfNoEntry: false })
  if (!existsSync(source) || (found && (!found.isDirectory() || hasInstalledDependencies(target)))) return false
  return linkDependencies(worktree, source, checkout)
}

/** Fills the worktree's "node_modules" with links. Does nothing where git would see the folder. Gives whether it did. */
async function linkDependencies(worktree: string, source: string, checkout = worktree): Promise<boolean> {
  const target = join(worktree, 'node_modules')
  if (!(await runGit(checkout, ['check-ignore', '-q', `${relative(checkout, target)}/`])).ok) return false
  try {
    mkdirSync(target, { recursive: true })
    writeFileSync(join(target, LINKED_DEPENDENCIES_MARKER), '')
    linkPackages(source, target)
    return true
  } catch (error) {
    console.warn('Could not link the installed packages', error)
    removeVerifyDependencies(worktree)
    return false
  }
}

function linkPackages(source: string, target: string): void {
  for (const name of readdirSync(source)) {
    const entry = join(source, name)
    if (name === '.bin') lendPrograms(entry, join(target, name))
    // Package managers write their notes of what is installed, and tools their caches, under hidden names.
    else if (name.startsWith('.')) continue
    else if (name.startsWith('@')) {
      mkdirSync(join(target, name))
      linkPackages(entry, join(target, name))
    } else symlinkSync(packageLink(entry, source, target), join(target, name))
  }
}

/** Programs are links to their packages, or scripts that find these beside themselves: such a script must run where it is. */
function lendPrograms(source: string, target: string): void {
  mkdirSync(target)
  for (const name of readdirSync(source)) {
    const program = join(source, name)
    if (lstatSync(program).isSymbolicLink()) symlinkSync(readlinkSync(program), join(target, name))
    else writeFileSync(join(target, name), `#!/bin/sh\nexec ${shellQuote(program)} "$@"\n`, { mode: 0o755 })
  }
}

/** A workspace's own package is a link out of "node_modules": the worktree has that package too, as the task changed it. */
function packageLink(entry: string, source: string, target: string): string {
  if (!lstatSync(entry).isSymbolicLink()) return entry
  const text = readlinkSync(entry)
  const leavesFolder = !isAbsolute(text) && !inside(source, resolve(source, text))
  return leavesFolder && existsSync(resolve(target, text)) ? text : entry
}

/** Whether the worktree's "node_modules" is a folder of links. */
export function hasLentDependencies(worktree: string): boolean {
  const target = join(worktree, 'node_modules')
  const isFolder = lstatSync(target, { throwIfNoEntry: false })?.isDirectory() ?? false
  return isFolder && existsSync(join(target, LINKED_DEPENDENCIES_MARKER))
}

/** Removes the folder of links, whatever it holds by now. Packages that a check has really installed stay. */
export function removeVerifyDependencies(worktree: string): void {
  if (hasLentDependencies(worktree)) rmSync(join(worktree, 'node_modules'), { recursive: true, force: true })
}

/**
 * Puts a folder of links in the place of a "node_modules" that is itself a link, or that lies further up: through either
 * a check would write into another checkout. Gives what undoes it, or nothing when nothing was done.
 */
export async function localizeDependencies(worktree: string): Promise<(() => void) | undefined> {
  const target = join(worktree, 'node_modules')
  const found = lstatSync(target, { throwIfNoEntry: false })
  if (!existsSync(join(worktree, 'package.json')) || (found && !found.isSymbolicLink())) return undefined
  const source = found ? target : packagesAbove(worktree)
  if (source === undefined || !existsSync(source)) return undefined

  const packages = canonicalPath(source)
  const link = found ? readlinkSync(target) : undefined
  const restoreLink = (): void => {
    const free = !lstatSync(target, { throwIfNoEntry: false })
    if (link !== undefined && free) symlinkSync(link, target)
  }
  if (link !== undefined) unlinkSync(target)
  if (await linkDependencies(worktree, packages)) {
    return () => {
      removeVerifyDependencies(worktree)
      restoreLink()
    }
  }
  restoreLink()
  return undefined
}

/** The packages that a program in the folder would find without any of its own. */
function packagesAbove(folder: string): string | undefined {
  const parent = dirname(folder)
  if (parent === folder) return undefined
  const packages = join(parent, 'node_modules')
  return existsSync(packages) ? packages : packagesAbove(parent)
}
