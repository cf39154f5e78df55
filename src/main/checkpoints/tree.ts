import { accessSync, constants, existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isGitFolder } from '../base/gitFolders.ts'
import { look, lookInside } from '../git/checkoutFiles.ts'
import { filtersOf } from '../git/filters.ts'
import { withIndexCopy } from '../git/indexCopy.ts'
import { isNested } from '../git/repos.ts'
import { gitWithoutHooks, runGit, splitNul } from '../git/run.ts'
import { ignoreHidden } from '../git/settings.ts'
import { resolveGitState } from './gitState.ts'
import { belongsTo, findDatabases } from './databases.ts'
import { filteredFiles, type Marks, markFiles } from './filtered.ts'
import { AS_STORED, mayConvert, stageIds, stageRaw, storeConvertedFiles } from './rawFiles.ts'
import { collectPreExistingDirs } from './replaceFile.ts'
import { addSide, type Staged } from './staged.ts'
import { dedupeStrings, OWN_FOLDER } from './storage.ts'
import type { GitState } from './types.ts'

/** Larger files that git doesn't track stay out of a capture. */
export const MAX_UNTRACKED_BYTES = 50 * 1024 * 1024

const GITLINK = '160000'
const LINK = '120000'

/** The files of a checkout as they are now. */
export interface RepoTreeCapture extends GitState {
  readonly tree: string
  readonly staged: Staged
  /** Repositories inside this one, and submodules: relative to it, and left out. */
  readonly nestedRepos: readonly string[]
  readonly submodules: readonly string[]
  /** Absolute: all that is left out. */
  readonly uncoveredPaths: readonly string[]
  /** Relative: those of them that git ignores. */
  readonly ignored: readonly string[]
  /** Absolute: links that may lead to something uncovered. */
  readonly symlinkCandidates: readonly string[]
  /** Relative. They are not in the tree. */
  readonly databases: readonly string[]
  readonly marks: Marks
}

interface CaptureOptions {
  readonly nestedRepos: readonly string[]
  readonly maxUntrackedBytes: number
  /** An earlier capture. Whatever of it is still there is captured again, even if git ignores it by now. */
  readonly since?: string
  /** Those that the earlier capture had. */
  readonly databases?: readonly string[]
  /** Those of the earlier capture, if it has any. */
  readonly marks?: ReadonlyMap<string, string> | undefined
  /** The turn's private folder, for the bytes of filtered files. */
  readonly folder?: string
}

/**
 * Writes the working state of a checkout into a tree: tracked files, staged ones, new ones that git doesn't ignore, and
 * links even if it does. Index, refs and files stay as they are.
 */
export function buildRepoTree(repo: string, options: CaptureOptions): Promise<RepoTreeCapture> {
  return withIndexCopy(repo, async (env) => {
    const index = openIndex(repo, env)
    const entries = parseEntries(await index.git(['ls-files', '-z', '--stage', '-v']))
    await unhide(index.git, entries)
    const paths = entries.filter(({ mode }) => mode !== GITLINK).map(({ path }) => path)
    // Earlier versions have kept what the filter made of a file.
    const isMarked = options.since === undefined || options.marks !== undefined
    const findFiltered = (some: readonly string[]): Promise<readonly string[]> =>
      isMarked ? filteredFiles(repo, some, env) : Promise.resolve([])

    const unmerged = new Set(entries.filter(({ stage }) => stage !== '0').map(({ path }) => path))
    const tracked = await findDatabases(repo, paths)
    // Git would read a database whole, each time that a server has written a row, and start filters, which can ask for a password.
    const known = await findFiltered(paths)
    // Git reads none with open conflicts, and refuses to mark one.
    await index.passOver([...tracked, ...known].filter((path) => !unmerged.has(path)))
    const hidden = await ignoreHidden(repo)
    const [state, status] = await Promise.all([resolveGitState(repo), index.git([...hidden, ...STATUS])])
    const changed = parseStatus(status)
    const untracked = changed.flatMap((entry) => (entry.state === '??' ? entry.path : []))
    const databases = [...tracked, ...(await findDatabases(repo, untracked))]
    const isOfDatabase = belongsTo([...databases, ...(options.databases ?? [])])
    const found = sortOut(repo, entries, changed, { ...options, isOfDatabase })
    const { added, isLeftOut, nestedRepos, submodules, symlinkCandidates } = found

    await index.leaveOut(found.removed)
    // They say which of the others go through a filter.
    await index.put(added.filter(isRules))
    const hasNewRules = changed.some(({ path }) => isRules(path))
    const filtered = dedupeStrings([
      ...(hasNewRules ? await findFiltered([...paths, ...added]) : [...known, ...(await findFiltered(added))]),
      ...(options.marks?.keys() ?? []),
    ]).filter((path) => !isLeftOut(path) && !isOfDatabase(path) && isCapturable(repo, path))
    const marks = await markFiles(repo, filtered, options)
    await stageIds(repo, marks.ids, env)
    await index.leaveOut(filtered.filter((path) => !marks.ids.has(path)))
    const isDone = new Set([...added.filter(isRules), ...filtered])
    await index.put(added.filter((path) => !isDone.has(path)))

    const ignored = [...found.ignored, ...(await ignoredFolders(repo, found.replaced, env))]
    const leftOut = [...ignored, ...marks.tooLarge].map((path) => join(repo, path))
    let uncoveredPaths = dedupeStrings([...found.uncoveredPaths, ...leftOut])
    let tree = await index.writeTree()
    if (options.since !== undefined) {
      const still = (await index.goneSince(options.since, tree)).filter((path) => !isOfDatabase(path))
      await index.put(still)
      if (still.length > 0) tree = await index.writeTree()
      const captured = new Set(still.map((path) => join(repo, path)))
      uncoveredPaths = uncoveredPaths.filter((path) => !captured.has(path))
    }
    const converts = [...entries, ...changed].some(({ path }) => isRules(path)) || (await mayConvert(repo))
    if (converts && (await storeConvertedFiles(repo, tree, env, marks.ids))) tree = await index.writeTree()
    return {
      ...state,
      tree,
      staged: stagedIn(entries, changed, tree.length),
      nestedRepos,
      submodules,
      uncoveredPaths,
      ignored,
      symlinkCandidates,
      databases: databases.filter((path) => !isLeftOut(path)),
      marks,
    }
  })
}

/** Refreshes the copy of the index on the way, so that unchanged files are never read again. */
const STATUS = ['status', '--porcelain', '-z', '-uall', '--ignored=matching', '--no-renames', '--ignore-submodules=all']

function isRules(path: string): boolean {
  return basename(path) === '.gitattributes'
}

type Git = (args: readonly string[], paths?: readonly string[]) => Promise<string>

interface Index {
  readonly git: Git
  /** Takes files as they are. */
  readonly put: (paths: readonly string[]) => Promise<void>
  readonly leaveOut: (paths: readonly string[]) => Promise<void>
  /** Has git take files for unchanged. */
  readonly passOver: (paths: readonly string[]) => Promise<void>
  readonly writeTree: () => Promise<string>
  /** Those that are missing in the tree, unlike in an earlier one, though they are there. */
  readonly goneSince: (earlier: string, tree: string) => Promise<readonly string[]>
}

function openIndex(repo: string, env: Readonly<Record<string, string>>): Index {
  const git: Git = (args, paths) =>
    gitWithoutHooks(repo, [...AS_STORED, ...args], { env, ...(paths ? { input: paths.join('\0') } : {}) })
  const update = async (option: string, paths: readonly string[]): Promise<void> => {
    if (paths.length > 0) await git(['update-index', '--add', '--replace', option, '-z', '--stdin'], paths)
  }
  return {
    git,
    async put(paths) {
      const filtered = await filtersOf(repo, paths, env)
      const isRaw = (path: string): boolean => !filtered.has(path) && (look(repo, path)?.isFile() ?? false)
      // A file that has vanished since is none.
      await update(
        '--remove',
        paths.filter((path) => !isRaw(path)),
      )
      await stageRaw(repo, paths.filter(isRaw), env)
    },
    leaveOut: (paths) => update('--force-remove', paths),
    passOver: (paths) =>
      update(
        '--assume-unchanged',
        paths.filter((path) => isCapturable(repo, path)),
      ),
    writeTree: async () => (await git(['write-tree'])).trim(),
    async goneSince(earlier, tree) {
      if (earlier === tree) return []
      const args = ['diff-tree', '-r', '-z', '--no-renames', '--name-only', '--diff-filter=D', earlier, tree]
      return splitNul(await git(args)).filter((path) => isCapturable(repo, path))
    },
  }
}

function stagedIn(entries: readonly IndexEntry[], status: readonly StatusEntry[], idLength: number): Staged {
  // " A" has an entry without content, as "git add -N" makes it.
  const paths = status.filter(({ state }) => /^(?:[^ ?!]| A)/.test(state)).map(({ path }) => path)
  if (paths.length === 0) return {}
  const ids = new Map<string, string>()
  for (const { mode, id, stage, path } of entries) {
    if (stage === '0') ids.set(path, `${mode} ${id}`)
    else addSide(ids, path, `${mode} ${id} ${stage}`)
  }
  return Object.fromEntries(paths.map((path) => [path, ids.get(path) ?? `000000 ${'0'.repeat(idLength)}`]))
}

/** Git's status is silent about an ignored folder as long as the index has a file in its place. */
async function ignoredFolders(
  repo: string,
  replaced: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<readonly string[]> {
  if (replaced.length === 0) return []
  const { stdout } = await runGit(repo, ['check-ignore', '-z', '--stdin'], { env, input: replaced.join('\0') })
  return splitNul(stdout)
}

interface IndexEntry {
  readonly tag: string
  readonly mode: string
  readonly id: string
  /** "0", or of open conflicts the number of a side. */
  readonly stage: string
  readonly path: string
}

/** "H 100644 <id> <stage>", a tab and the path. */
function parseEntries(output: string): readonly IndexEntry[] {
  return splitNul(output).map((record) => {
    const tab = record.indexOf('\t')
    const [tag = '', mode = '', id = '', stage = ''] = record.slice(0, tab).split(' ')
    return { tag, mode, id, stage, path: record.slice(tab + 1) }
  })
}

/** Has git look at the files that it was told to take for unchanged or absent. */
async function unhide(git: Git, entries: readonly IndexEntry[]): Promise<void> {
  const clear = async (flag: string, isSet: (tag: string) => boolean): Promise<void> => {
    const paths = entries.filter(({ tag }) => isSet(tag)).map(({ path }) => path)
    if (paths.length > 0) await git(['update-index', flag, '-z', '--stdin'], paths)
  }
  await clear('--no-assume-unchanged', (tag) => tag !== tag.toUpperCase())
  await clear('--no-skip-worktree', (tag) => tag.toUpperCase() === 'S')
}

interface StatusEntry {
  /** Two letters: what is staged, and what the checkout has beyond that. */
  readonly state: string
  readonly path: string
}

function parseStatus(output: string): readonly StatusEntry[] {
  return splitNul(output).map((record) => ({ state: record.slice(0, 2), path: record.slice(3) }))
}

interface SortedOut extends Omit<RepoTreeCapture, keyof GitState | 'tree' | 'staged' | 'databases' | 'marks'> {
  readonly isLeftOut: (path: string) => boolean
  readonly added: readonly string[]
  readonly removed: readonly string[]
  /** Those of the removed files in whose places there are folders now. */
  readonly replaced: readonly string[]
}

function sortOut(
  repo: string,
  entries: readonly IndexEntry[],
  status: readonly StatusEntry[],
  {
    nestedRepos: known,
    maxUntrackedBytes,
    isOfDatabase,
  }: CaptureOptions & { readonly isOfDatabase: (path: string) => boolean },
): SortedOut {
  const bare = (path: string): string => path.replace(/\/$/, '')
  const holdsGit = (folder: string): boolean => existsSync(join(repo, folder, '.git'))
  const untracked = status.filter(({ state }) => state === '??')
  const submodules = dedupeStrings(entries.filter(({ mode }) => mode === GITLINK).map(({ path }) => path))
  const nestedRepos = dedupeStrings([
    ...known.filter((path) => path !== '.'),
    // Git names a whole folder where a repository lies inside this one.
    ...untracked
      .filter(({ path }) => path.endsWith('/'))
      .map(({ path }) => bare(path))
      .filter(holdsGit),
    // It sees mere files in a bare one. Those that it was given are test data.
    ...untracked
      .filter(({ path }) => basename(path) === 'HEAD' && path !== 'HEAD')
      .map(({ path }) => dirname(path))
      .filter((folder) => isGitFolder(join(repo, folder))),
    ...[...collectPreExistingDirs([...entries, ...untracked].map(({ path }) => path))].filter(holdsGit),
  ]).filter((path) => !isOwn(path))
  const excluded = new Set([...nestedRepos, ...submodules])
  const isLeftOut = (path: string): boolean => isOwn(path) || isNestedIn(path, excluded)

  const added: string[] = []
  const removed = entries.map(({ path }) => path).filter((path) => isLeftOut(path) || isOfDatabase(path))
  const replaced: string[] = []
  const ignored: string[] = []
  const uncovered = [...excluded].map((path) => join(repo, path))
  if (look(repo, OWN_FOLDER)) uncovered.push(join(repo, OWN_FOLDER))
  const links = entries.filter(({ mode, path }) => mode === LINK && !isLeftOut(path)).map(({ path }) => path)

  for (const { state, path } of status) {
    if (isOwn(path) || isOfDatabase(path)) continue
    if (state === '!!') {
      if (look(repo, bare(path))?.isSymbolicLink()) {
        // Costs nothing to keep, and the agent may turn it elsewhere.
        links.push(bare(path))
        if (!isLeftOut(bare(path))) added.push(bare(path))
      } else ignored.push(bare(path))
    } else if (isLeftOut(path) || path.endsWith('/')) {
      continue
    } else if (state === '??') {
      const entry = look(repo, path)
      if (entry?.isSymbolicLink()) links.push(path)
      if (!entry) continue
      const isKept =
        entry.isSymbolicLink() || (entry.isFile() && entry.size <= maxUntrackedBytes && isReadable(repo, path))
      if (isKept) added.push(path)
      else uncovered.push(join(repo, path))
    } else if (!state.endsWith(' ')) {
      const entry = lookInside(repo, path)
      if (entry?.isSymbolicLink()) links.push(path)
      if (entry?.isDirectory()) replaced.push(path)
      if (!entry?.isFile() && !entry?.isSymbolicLink()) removed.push(path)
      // One that nobody can read stays as it was last staged.
      else if (isCapturable(repo, path)) added.push(path)
    }
  }
  return {
    isLeftOut,
    added,
    removed,
    replaced,
    nestedRepos,
    submodules,
    uncoveredPaths: dedupeStrings([...uncovered, ...ignored.map((path) => join(repo, path))]),
    ignored,
    symlinkCandidates: dedupeStrings(links.map((path) => join(repo, path))),
  }
}

function isOwn(path: string): boolean {
  return isNested(path, [OWN_FOLDER])
}

function isNestedIn(path: string, folders: ReadonlySet<string>): boolean {
  if (folders.size === 0) return false
  for (let place = path; place !== '.'; place = dirname(place)) if (folders.has(place)) return true
  return false
}

function isCapturable(repo: string, path: string): boolean {
  const entry = lookInside(repo, path)
  return entry !== undefined && (entry.isSymbolicLink() || (entry.isFile() && isReadable(repo, path)))
}

function isReadable(repo: string, path: string): boolean {
  try {
    accessSync(join(repo, path), constants.R_OK)
    return true
  } catch {
    return false
  }
}
