import { changeSizes } from '../changeSizes.ts'
import { withFilesOf } from '../indexCopy.ts'
import { gitWithoutHooks as git, pathOf, readGit, splitNul } from '../run.ts'
import { commitTree } from '../settings.ts'
import { type Merge, mergeCommits, named } from './foresee.ts'

// What the user has changed in the very files that a landing writes.

/** What the user has added to a folder stays there, also when the task has renamed it. */
const KEEP_FOLDERS = ['-c', 'merge.directoryRenames=false']

export interface Joined {
  /** The trees that the files are to be taken from and to. */
  readonly from: string
  readonly to: string
  /** The same for what is staged. */
  readonly staged: readonly [from: string, to: string]
  /** Files in which the user's changes and the landing's collide, with both marked. */
  readonly conflicts: readonly string[]
  /** Files that the landing itself has left in conflict, without the user's changes. */
  readonly left: readonly string[]
  /** Files that can't hold both, such as a picture: the landing's takes the place of the user's. */
  readonly unjoined: readonly string[]
  readonly entries: readonly string[]
  /** The user's changes as git stashes them, where some collide. */
  readonly stash: string | undefined
}

/**
 * Joins the user's changes in these files, and all that is staged, with a merge into the last commit. `index` is a copy of
 * theirs, which knows the files as they are afterwards. `copied` is what an earlier copy of the task has made of the
 * checkout: that is no change of the user's.
 */
export async function joinOwn(
  repo: string,
  index: string,
  head: string,
  merge: Merge,
  files: readonly string[],
  copied: string | undefined,
): Promise<Joined> {
  const env = { GIT_INDEX_FILE: index }
  const commit = async (tree: string, ...parents: readonly string[]): Promise<string> =>
    commitTree(repo, 'Own', tree, ...parents)
  const writeTree = async (): Promise<string> => (await git(repo, ['write-tree'], { env })).trim()
  const [staged, before, landed] = await Promise.all([
    writeTree(),
    readGit(repo, ['rev-parse', `${head}^{tree}`]),
    commit(merge.tree, head),
  ])
  const isStaged = staged !== before.trim()
  const moved = isStaged ? await newNames(repo, head, staged, merge.tree, files) : []
  if (isStaged) await git(repo, ['read-tree', '-i', '-m', '--no-recurse-submodules', head], { env })
  const input = [...files, ...moved].join('\0')
  await git(repo, ['update-index', '--add', '--remove', '-z', '--stdin'], { env, input })
  const from = await writeTree()
  const join = (one: string, own: string): Promise<Merge> =>
    mergeCommits(repo, named('main', one), named('yours', own), KEEP_FOLDERS)
  let joined = await join(landed, await commit(from, head))
  if (joined.conflicts.length > 0 && copied !== undefined) {
    const since = await changedMoreThanCopy(repo, head, copied, from, joined.conflicts).catch(() => [])
    if (since.length > 0) {
      const base = await commit(await withFilesOf(repo, head, copied, since), head)
      joined = await join(await commit(merge.tree, base), await commit(from, base))
    }
  }
  const left = joined.conflicts.filter((path) => merge.conflicts.includes(path))
  const unjoined = (await unmarked(repo, joined)).filter((path) => !left.includes(path))
  const conflicts = joined.conflicts.filter((path) => !left.includes(path) && !unjoined.includes(path))
  const collides = conflicts.length + left.length > 0
  const stagedCommit = isStaged || collides ? await commit(staged, head) : head
  const entries = [...merge.entries, ...joined.entries.filter((entry) => conflicts.includes(pathOf(entry)))]
  return {
    from,
    to: left.length === 0 ? joined.tree : await withFilesOf(repo, joined.tree, merge.tree, left),
    staged: [staged, isStaged ? await joinStaged(repo, head, merge.tree, landed, stagedCommit) : merge.tree],
    conflicts,
    left,
    unjoined,
    entries,
    stash: collides ? await commit(from, head, stagedCommit) : undefined,
  }
}

/** Files in which no markers can stand: git has left the landing's as they are. */
async function unmarked(repo: string, { tree, conflicts, entries }: Merge): Promise<readonly string[]> {
  if (conflicts.length === 0) return []
  const listing = await readGit(repo, ['--literal-pathspecs', 'ls-tree', '-z', tree, '--', ...conflicts])
  const written = splitNul(listing).map((entry) => entry.replace(' blob ', ' ').replace('\t', ' 2\t'))
  const own = new Set(entries.flatMap((entry) => (/^100\d+ \w+ 3\t/.test(entry) ? pathOf(entry) : [])))
  return written.filter((entry) => entries.includes(entry) && own.has(pathOf(entry))).map(pathOf)
}

/** Where the user has moved those of the files that the landing keeps: its changes follow them there. */
async function newNames(
  repo: string,
  head: string,
  staged: string,
  landed: string,
  files: readonly string[],
): Promise<readonly string[]> {
  const renames = ['diff', '--find-renames', '--diff-filter=R', '--name-status', '-z', head, staged, '--']
  const names = splitNul(await readGit(repo, renames))
  const moved = names.flatMap((name, at) => (at % 3 === 1 && files.includes(name) ? [[name, names[at + 1]!]] : []))
  if (moved.length === 0) return []
  const kept = ['--literal-pathspecs', 'ls-tree', '--name-only', '-z', landed, '--', ...moved.map(([old]) => old!)]
  const there = splitNul(await readGit(repo, kept))
  return moved.flatMap(([old, now]) => (there.includes(old!) ? now! : []))
}

/** Those of the files that are nearer to the copy than to the last commit. Where the user has taken it back, it's their text. */
async function changedMoreThanCopy(
  repo: string,
  head: string,
  copied: string,
  own: string,
  files: readonly string[],
): Promise<readonly string[]> {
  const [sinceHead, since] = await Promise.all([changeSizes(repo, head, own), changeSizes(repo, copied, own)])
  return files.filter((path) => (since.get(path) ?? 0) < (sinceHead.get(path) ?? 0))
}

/** What is to be staged afterwards. Where the two don't go together, what has landed stands in the index. */
async function joinStaged(repo: string, head: string, tree: string, landed: string, staged: string): Promise<string> {
  const joined = await mergeCommits(repo, landed, staged, KEEP_FOLDERS)
  if (joined.conflicts.length === 0) return joined.tree
  const changed = splitNul(await readGit(repo, ['diff', '--no-renames', '--name-only', '-z', head, tree, '--']))
  const withLanded = await withFilesOf(repo, joined.tree, tree, joined.conflicts)
  // Such as the new name of a file that is gone under its old one.
  const beside = joined.conflicts.filter((path) => !changed.includes(path))
  return beside.length === 0 ? withLanded : withFilesOf(repo, withLanded, staged, beside)
}
