import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { makePrivateTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { probe } from '../../base/processes.ts'
import { processTableArgs } from '../../base/processTable.ts'
import { lookInside } from '../checkoutFiles.ts'
import { copyIndex } from '../indexCopy.ts'
import { isAsKept, keptIndex, keptOriginals, type Original, restoreOriginals } from './originals.ts'
import { commonGitDir, gitWithoutHooks as git, resolveGitDir, splitNul } from '../run.ts'

// What a git that was killed leaves behind: its locks, and files of which only some were written.

const SETTLED_LOCK_MS = 500

/** Those that watch files or remember passwords run for days. */
const RUNNING_GIT = /^(?:\S*\/)?git(?: (?!.*daemon)|$)/m

/** Removes the locks of a git that is no more. Nothing happens while any git is running: they may be its own. */
export async function removeDeadLocks(repo: string): Promise<void> {
  const before = findLocks(repo)
  if (before.length === 0) return
  await sleep(SETTLED_LOCK_MS)
  const { code, stdout } = await probe('ps', processTableArgs('args'), { timeoutMs: 5000 })
  if (code !== 0 || RUNNING_GIT.test(stdout)) return
  const still = new Set(findLocks(repo))
  for (const lock of before.filter((path) => still.has(path))) rmSync(lock, { force: true })
}

function findLocks(repo: string): readonly string[] {
  const locksIn = (folder: string, recursive = false): readonly string[] =>
    (existsSync(folder) ? (readdirSync(folder, { recursive }) as string[]) : [])
      .filter((name) => name.endsWith('.lock'))
      .map((name) => join(folder, name))
  const common = commonGitDir(repo)
  const shared = ['refs', 'logs'].flatMap((name) => locksIn(join(common, name), true))
  return [...new Set([...locksIn(resolveGitDir(repo)), ...locksIn(common), ...shared])]
}

/** What an index holds of each path: "<mode> <id> <stage>", several when it is in conflict. */
type Entries = ReadonlyMap<string, string>

async function entriesIn(repo: string, index: string): Promise<Entries> {
  const entries = new Map<string, string>()
  for (const line of splitNul(await git(repo, ['ls-files', '--stage', '-z'], { env: { GIT_INDEX_FILE: index } }))) {
    const [entry, path] = [line.slice(0, line.indexOf('\t')), line.slice(line.indexOf('\t') + 1)]
    entries.set(path, [entries.get(path), entry].filter(Boolean).join())
  }
  return entries
}

/** A tree as git may have written it. */
interface Version {
  readonly entries: Entries
  readonly folders: readonly string[]
}

/**
 * Writes the tree's files at these paths into the folder: by the rules for line ends and filters that the checkout has now,
 * and by the tree's own. Git may have gone by either. Filters can be slow, so nothing is written twice: `written` names what
 * other trees have brought already.
 */
async function writeVersion(
  repo: string,
  tree: string,
  paths: readonly string[],
  folder: string,
  written: Set<string>,
): Promise<Version> {
  const [now, own] = [join(folder, 'now'), join(folder, 'own')]
  mkdirSync(own, { recursive: true })
  const env = { GIT_INDEX_FILE: join(folder, 'index') }
  await git(repo, ['read-tree', tree], { env })
  const entries = await entriesIn(repo, env.GIT_INDEX_FILE)
  const notWritten = (rules: string): string => {
    const nameOf = (path: string): string => [rules, path, entries.get(path)].join('\0')
    const missing = paths.filter((path) => entries.has(path) && !written.has(nameOf(path)))
    for (const path of missing) written.add(nameOf(path))
    return missing.join('\0')
  }
  await git(repo, ['checkout-index', `--prefix=${now}/`, '-z', '--stdin'], { env, input: notWritten('now') })
  const rules = [...entries].filter(([path]) => basename(path) === '.gitattributes').join()
  const input = notWritten(rules)
  await git(repo, ['checkout-index', '-z', '--stdin'], { env: { ...env, GIT_WORK_TREE: own }, input })
  return { entries, folders: [now, own] }
}

/** What the system writes at once: a file that was cut off ends there. */
const PAGE = 4096

/** Whether the file is what one of the versions has there, or the beginning of it, or is gone. */
function isWritten(repo: string, path: string, versions: readonly Version[]): boolean {
  const entry = lookInside(repo, path)
  if (!entry || entry.isDirectory()) return true
  const read = (folder: string, name: string): string | undefined => {
    const found = lookInside(folder, name)
    if (found?.isSymbolicLink()) return `link ${readlinkSync(join(folder, name))}`
    if (!found?.isFile()) return undefined
    return readFileSync(join(folder, name), 'latin1')
  }
  const text = read(repo, path) ?? ''
  const isCutOff = entry.size % PAGE === 0
  return versions
    .flatMap(({ folders }) => folders.map((folder) => read(folder, path)))
    .some((version) => version === text || (isCutOff && version?.startsWith(text)))
}

interface Traces {
  /** Those of the originals in whose places stands nothing but what the landing may have written, or they themselves. */
  readonly ours: readonly Original[]
  /** Whether nothing else was staged either. */
  readonly isAllOurs: boolean
}

/**
 * Tells what a landing has written from what the user has saved or staged since. It may have written any of these trees, and
 * the index may still be as it was before.
 */
async function findTraces(
  repo: string,
  originals: readonly Original[],
  trees: readonly string[],
  ...before: readonly Entries[]
): Promise<Traces> {
  const folder = makePrivateTemp('written')
  try {
    const changed = new Set(originals.filter((original) => !isAsKept(repo, original)))
    const paths = [...changed].map(({ path }) => path)
    const versions: Version[] = []
    const names = new Set<string>()
    for (const [at, tree] of [...new Set(trees)].entries()) {
      versions.push(await writeVersion(repo, tree, paths, join(folder, String(at)), names))
    }
    const ours = originals.filter((original) => !changed.has(original) || isWritten(repo, original.path, versions))
    const saved = new Set(originals.flatMap((original) => (ours.includes(original) ? [] : original.path)))
    const staged = await entriesIn(repo, indexOf(repo))
    const known = [...versions.map(({ entries }) => entries), ...before]
    const isOurs = (path: string): boolean => {
      const entry = staged.get(path)
      if (known.some((entries) => entries.get(path) === entry)) return true
      // A conflict can also leave a file just as the user has it.
      return entry !== undefined && !entry.endsWith(' 0') && !saved.has(path)
    }
    const entered = new Set([staged, ...known].flatMap((entries) => [...entries.keys()]))
    return { ours, isAllOurs: [...entered].every(isOurs) }
  } finally {
    removePrivateTemp(folder)
  }
}

const indexOf = (repo: string): string => join(resolveGitDir(repo), 'index')

/**
 * Takes the checkout back to how it was before a landing that may have written these trees. What the user has saved since
 * stays, and everything does where they have staged something: then they go on from what is there. Tells whether all is as
 * before.
 */
export async function undoWritten(repo: string, trees: readonly string[]): Promise<boolean> {
  const originals = keptOriginals(repo)
  const { ours, isAllOurs } = await findTraces(repo, originals, trees, await entriesIn(repo, keptIndex(repo)))
  if (!isAllOurs) return false
  restoreOriginals(repo, ours)
  // Forgets a merge that had begun.
  await git(repo, ['reset', '--quiet', '--no-recurse-submodules'])
  const lock = `${indexOf(repo)}.lock`
  copyIndex(keptIndex(repo), lock)
  renameSync(lock, indexOf(repo))
  return ours.length === originals.length
}
