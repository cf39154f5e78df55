import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { canonicalPath } from '../base/paths.ts'
import { entryBelow } from './targets.ts'

const PRIVATE_PREFIX = 'kivo-'

/** Named like private entries, and yet open to agents. Where all users have one temporary folder, theirs end with their numbers. */
const KIVO_SHARED_TEMP_DIRS: readonly string[] = ['kivo-npm-cache', 'kivo-go-cache'].flatMap((name) => [
  name,
  `${name}-${process.getuid?.()}`,
])

/** Whether an entry of a temporary folder belongs to the application alone, judged by its name. */
export function isKivoPrivateTempName(name: string): boolean {
  return name.startsWith(PRIVATE_PREFIX) && !KIVO_SHARED_TEMP_DIRS.includes(name)
}

/** What the application writes for agents to read, such as the packet of a review, lies below its private folder too. */
const READABLE_PRIVATE = /^kivo-(?:review|browser)-/

/** Whether a path below a temporary folder leads to private data that no agent has to read: configurations hold keys. */
export function isUnreadableTemp(root: string, path: string): boolean {
  if (!isKivoPrivateTempName(entryBelow(root, path))) return false
  return !path
    .slice(root.length)
    .split('/')
    .some((segment) => READABLE_PRIVATE.test(segment))
}

/** The system's temporary folders, where agents and checks may keep scratch files; each as named and as it really lies. */
export function systemTempRoots(): readonly string[] {
  // macOS keeps the temporary folders of all users below /var/folders.
  const fixed = ['/tmp', '/private/tmp', '/var/folders', '/private/var/folders']
  const own = isAbsolute(tmpdir()) ? [resolve(tmpdir()), canonicalPath(tmpdir())] : []
  const usable = [...fixed, ...own].filter((path) => path !== '/' && existsSync(path) && canonicalPath(path) !== '/')
  return [...new Set(usable)]
}

/** Filters of the macOS sandbox language. */
interface TempSandboxScope {
  readonly roots: readonly string[]
  /** The application's own entries below the roots. */
  readonly privateEntries: readonly string[]
  /** What stays open although `privateEntries` covers it. */
  readonly sharedEntries: readonly string[]
}

export function tempSandboxScope(tempRoots: readonly string[]): TempSandboxScope {
  const absolute = tempRoots.filter((path) => isAbsolute(path)).map(canonicalPath)
  const roots = [...new Set(absolute)].filter((path) => path !== '/')
  if (roots.length === 0) return { roots: [], privateEntries: [], sharedEntries: [] }
  const privateParents = [...new Set([canonicalPath(tmpdir()), '/private/tmp'])].filter((parent) =>
    roots.some((root) => parent === root || parent.startsWith(`${root}/`)),
  )
  return {
    roots: roots.map(subpath),
    privateEntries: privateParents.map(
      (parent) => `(regex ${sbplString(`^${regexLiteral(parent)}/${PRIVATE_PREFIX}`)})`,
    ),
    // By name and not where it leads: an agent could put a link to any folder there.
    sharedEntries: privateParents.flatMap((parent) => KIVO_SHARED_TEMP_DIRS.map((name) => subpath(join(parent, name)))),
  }
}

/** The rules for writing below the temporary folders. The sandbox goes by the last rule that matches. */
export function tempSandboxRules(tempRoots: readonly string[]): readonly string[] {
  const { roots, privateEntries, sharedEntries } = tempSandboxScope(tempRoots)
  return [
    ...roots.map((filter) => `(allow file-write* ${filter})`),
    ...privateEntries.map((filter) => `(deny file-write* ${filter})`),
    ...sharedEntries.map((filter) => `(allow file-write* ${filter})`),
  ]
}

export function subpath(path: string): string {
  return `(subpath ${sbplString(path)})`
}

function regexLiteral(path: string): string {
  return path.replaceAll(/[.*+?^${}()|[\]\\]/g, String.raw`\$&`)
}

/** A path as a string literal of the macOS sandbox language. */
export function sbplString(path: string): string {
  if (path === '' || /[\0\r\n]/.test(path)) throw new Error('Invalid sandbox path')
  return JSON.stringify(path)
}
