import { withFilesOf } from './indexCopy.ts'
import { commitFiles, type MergeBase, mergedTree, UNION } from './mergeFrom.ts'
import { gitWithoutHooks as git, READ_ONLY_ENV, readGit, splitNul } from './run.ts'

// How much of a task's work the user's branch has taken in since the task began, whichever way it went: people squash, rebase,
// cherry-pick and correct it.

/** As many tell of a landing of thousands. */
const MAX_FILES = 200

/** As many changes of these files are looked through. */
const MAX_STATES = 200

const MAX_COMMITS = 20

export interface OwnCommit {
  readonly id: string
  readonly subject: string
  /** In seconds. */
  readonly time: number
}

/** Files, and how they differ from those with which the task began: mode and id by path. */
interface Point extends MergeBase {
  readonly versions: ReadonlyMap<string, string>
}

/** The user's branch as one of its commits left it. */
interface State extends Point {
  readonly tree: string
  readonly time: number
  readonly message: string
}

export interface Search {
  readonly repo: string
  /** Where the task's work begins. */
  readonly start: MergeBase
  /** The latest first. */
  readonly own: readonly OwnCommit[]
  /** What others have made of the task's branch on a server, and on which commit of the task's. */
  readonly pushed: readonly { readonly id: string; readonly onto: string | undefined }[]
  /** The last commits of the user's branch, here and on servers. */
  readonly ends: readonly string[]
  /** Where the branch has been. */
  readonly past: readonly string[]
  /** The task's commit of which the user has got a copy. */
  readonly copied: string | undefined
}

export interface LandedBase extends MergeBase {
  /** The user's commit that has taken the task's work in. */
  readonly landed: string | undefined
}

/** A commit that holds what of the task's work has landed, and no line of anybody else. */
export async function landedBase({ repo, start, own, pushed, ends, past, copied }: Search): Promise<LandedBase> {
  const commits = own.slice(0, MAX_COMMITS).toReversed()
  const points = await pointsSince(
    repo,
    start.commit,
    commits.flatMap(({ id }, index) => [
      { id, index },
      ...pushed.filter(({ onto }) => onto === id).map(({ id }) => ({ id, index })),
    ]),
  )
  const paths = [...new Set(points.flatMap(({ versions }) => [...versions.keys()]))].slice(0, MAX_FILES)
  const unchanged: LandedBase = { ...start, landed: undefined }
  if (paths.length === 0) return unchanged
  const [states, lost] = await Promise.all([
    statesOf(repo, start.commit, [...ends, '--not', start.commit], paths),
    statesOf(repo, start.commit, [...past, '--not', start.commit, ...ends], paths),
  ])
  const pointOf = (index: number): Point => points.find(({ commit }) => commit === commits[index]!.id)!

  // People correct a copy before they commit it, and amend what they have committed.
  let given = commits.findIndex(({ id }) => id === copied)
  const begin: Point = { ...start, versions: new Map() }
  for (const state of lost) {
    for (const point of points) {
      const { index } = point
      const isGiven = names(state, commits[index]!, index === given + 1) || (await hasAll(repo, begin, state, point))
      if (isGiven) given = Math.max(given, index)
    }
  }

  let found = { ...unchanged, ...begin }
  let next = 0
  for (const state of states) {
    for (const point of points) {
      if (point.index < next || !(await hasAll(repo, found, state, point))) continue
      found = { ...pointOf(point.index), landed: state.commit }
      next = point.index + 1
    }
    const named = commits.findLastIndex((commit, index) => names(state, commit, index === next))
    const handed = Math.max(given, named)
    if (handed < next) continue
    const taken = await withTaken(repo, found, state, pointOf(handed))
    if (taken) found = { ...taken, landed: state.commit }
  }
  return { commit: found.commit, isCommon: found.isCommon, landed: found.landed }
}

/** A squash merge lists commits. One that was picked or rebased has kept its subject, and brings none of those before it. */
function names({ message, time }: State, { id, subject, time: made }: OwnCommit, isNext: boolean): boolean {
  const [title, ...lines] = message.split('\n').map((line) => line.replace(/^[\s*]+/, ''))
  return title === subject ? isNext : message.includes(id) || (made <= time && lines.includes(subject))
}

/** Whether bringing this commit of the task's into the user's branch would change nothing there. */
async function hasAll(repo: string, landed: Point, user: State, task: Point): Promise<boolean> {
  const open = [...new Set([...landed.versions.keys(), ...task.versions.keys()])].filter(
    (path) => task.versions.get(path) !== landed.versions.get(path),
  )
  const missing = open.filter((path) => user.versions.get(path) !== task.versions.get(path))
  if (open.length === 0 || missing.some((path) => user.versions.get(path) === landed.versions.get(path))) return false
  if (missing.length === 0) return true
  const { ok, tree } = await mergedTree(repo, landed, [user.commit, task.commit])
  return ok && tree === user.tree
}

/** The same point, but with those files of the given commit that the user has taken in, be it with corrections. */
async function withTaken(repo: string, landed: Point, user: State, task: Point): Promise<Point | undefined> {
  const missing = [...task.versions.keys()].filter((path) => task.versions.get(path) !== landed.versions.get(path))
  const changed = missing.filter((path) => user.versions.has(path))
  const known = (path: string): string | undefined => user.versions.get(path)
  const open = changed.filter((path) => ![task.versions.get(path), landed.versions.get(path)].includes(known(path)))
  let taken = changed.filter((path) => known(path) === task.versions.get(path))
  if (open.length > 0) {
    const { tree } = await mergedTree(repo, landed, [user.commit, task.commit], UNION)
    const [left, whole] = await Promise.all([
      changedLines(repo, user.tree, tree, open),
      changedLines(repo, landed.commit, task.commit, open),
    ])
    taken = [...taken, ...open.filter((path) => (left.get(path) ?? 0) < (whole.get(path) ?? 0))]
  }
  if (taken.length === 0) return undefined
  if (taken.length === missing.length) return task
  const commit = await commitFiles(repo, await withFilesOf(repo, landed.commit, task.commit, taken))
  const versions = new Map([...landed.versions, ...taken.map((path) => [path, task.versions.get(path)!] as const)])
  return { commit, isCommon: false, versions }
}

async function changedLines(
  repo: string,
  from: string,
  to: string,
  paths: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const diff = ['--literal-pathspecs', 'diff', '--numstat', '--no-renames', '-z', from, to, '--', ...paths]
  return new Map(
    splitNul(await readGit(repo, diff)).map((line) => {
      const [added, removed, ...path] = line.split('\t')
      return [path.join('\t'), Math.max(Number(added), Number(removed))]
    }),
  )
}

/** Those of the commits that changed these files, the oldest first. */
async function statesOf(
  repo: string,
  start: string,
  commits: readonly string[],
  paths: readonly string[],
): Promise<readonly State[]> {
  const options = ['--first-parent', '--date-order', `--max-count=${MAX_STATES}`, '--ignore-missing']
  const log = ['--literal-pathspecs', 'log', '-z', '--format=%H %T %ct%n%B', ...options, ...commits, '--', ...paths]
  const states = splitNul(await readGit(repo, log)).map((entry) => {
    const [, id = '', tree = '', time, message = ''] = /^(\S+) (\S+) (\d+)\n([^]*)$/.exec(entry) ?? []
    return { id, tree, time: Number(time), message }
  })
  return (await pointsSince(repo, start, states, paths)).toReversed()
}

/** With what these commits have made of the files since then. */
async function pointsSince<T extends { readonly id: string }>(
  repo: string,
  start: string,
  commits: readonly T[],
  paths: readonly string[] = [],
): Promise<readonly (T & Point)[]> {
  if (commits.length === 0) return []
  const diff = ['--literal-pathspecs', 'diff-tree', '--stdin', '-r', '-z', '--raw', '--no-renames', '--', ...paths]
  const input = commits.map(({ id }) => `${id} ${start}\n`).join('')
  const pieces = splitNul(await git(repo, diff, { input, env: READ_ONLY_ENV })).values()
  const found = new Map<string, Map<string, string>>()
  let versions = new Map<string, string>()
  for (const piece of pieces) {
    // ":<mode> <mode> <id> <id> <state>", then the path; or a commit, before what it has changed.
    if (piece.startsWith(':')) versions.set(pieces.next().value!, piece.split(' ')[3]! + piece.split(' ')[1]!)
    else found.set(piece, (versions = new Map()))
  }
  return commits.map((commit) => ({
    ...commit,
    commit: commit.id,
    isCommon: false,
    versions: found.get(commit.id) ?? new Map<string, string>(),
  }))
}
