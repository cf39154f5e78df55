import { withFilesOf } from './indexCopy.ts'
import { commitFiles, isMergeBase, type MergeBase, mergedTree } from './mergeFrom.ts'
import { gitWithoutHooks as git, PLAIN_PATCH, READ_ONLY_ENV, readGit, splitNul } from './run.ts'

// How much of a task's work the user's branch has taken in since the task began, whichever way it went: people squash, rebase,
// cherry-pick and correct it.

/** As many tell of a landing of thousands. */
const MAX_FILES = 200

/** As many changes of these files are looked through. */
const MAX_STATES = 200

const MAX_COMMITS = 2000

/** The task's own. Each of its turns makes one. */
const MAX_TURNS = 20

export interface OwnCommit {
  readonly id: string
  /** It holds all on which the task's work begins by now, and not only what was there before somebody merged more. */
  readonly isWhole: boolean
  readonly subject: string
  /** When it was first made, in seconds. */
  readonly time: number
}

/** Files, and how they differ from those with which the task began: mode and id by path. */
interface Point extends MergeBase {
  readonly versions: ReadonlyMap<string, string>
}

interface Commit {
  readonly id: string
  readonly tree: string
  readonly time: number
  readonly message: string
}

/** The user's branch as one of its commits left it. */
type State = Commit & Point

export interface Search {
  readonly repo: string
  /** Where the task's work begins. */
  readonly start: string
  /** The latest first, from the end of its branch. */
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

/** One of the task's commits, or what others have made of it, and the place of that among all. */
interface Turn extends Point {
  readonly index: number
}

/** A commit that holds what of the task's work has landed, and no line of anybody else. */
export async function landedBase({ repo, start, own, pushed, ends, past, copied }: Search): Promise<LandedBase> {
  const commits = own.slice(0, MAX_TURNS).toReversed()
  const tries = commits.map(async ({ id, isWhole }, index) => {
    const reviewed = pushed.filter(({ onto }) => onto === id).map((review) => review.id)
    const tried = isWhole ? [id, ...reviewed] : await onTop(repo, start, id)
    return tried.map((one) => ({ id: one, index }))
  })
  const tried = (await Promise.all(tries)).flat()
  const [turns, isCommon, history] = await Promise.all([
    pointsSince(repo, start, tried),
    isMergeBase(repo, start, own[0]!.id, ends[0]!),
    commitsIn(repo, [...ends, '--not', start]),
  ])
  const paths = [...new Set(turns.flatMap(({ versions }) => [...versions.keys()]))].slice(0, MAX_FILES)
  const none: LandedBase = { commit: start, isCommon, landed: undefined }
  if (paths.length === 0 || (await statesOf(repo, start, history, paths)).length === 0) return none
  const begin: LandedBase & Point = { ...none, versions: new Map() }
  const moved = await newNames(repo, start, ends[0]!)
  paths.push(...paths.flatMap((path) => moved.get(path) ?? []))
  const [states, lost] = await Promise.all([
    statesOf(repo, start, history, paths),
    commitsIn(repo, [...past, '--not', start, ...ends]).then((commits) => statesOf(repo, start, commits, paths)),
  ])
  const copy = commits.findIndex(({ id }) => id === copied)
  const given = await lastGiven(repo, begin, lost, commits, turns, copy)
  const turnOf = (wanted: number): Point => turns.find(({ index }) => index >= wanted)!

  let [found, next] = [begin, 0]
  for (const state of states) {
    const before = found
    const named = commits.findLastIndex((commit, index) => names(state, commit, index === next))
    for (const turn of turns) {
      if (turn.index < next || !(await hasAll(repo, found, state, turn))) continue
      found = { ...turnOf(turn.index), landed: state.commit }
      next = turn.index + 1
    }
    // Nobody has taken in what was made later.
    const made = commits.findLastIndex(({ time }) => time <= state.time)
    const handed = Math.min(Math.max(given, named), made)
    const isNamed = named >= next
    const taken =
      handed < next ? undefined : await withTaken(repo, before, found, state, turnOf(handed), moved, isNamed)
    if (!taken) continue
    found = { ...taken, landed: state.commit }
    next = taken === turnOf(handed) ? handed + 1 : handed
  }
  return { commit: found.commit, isCommon: found.isCommon, landed: found.landed }
}

/** The files of a commit from before somebody has merged more into the task, and what was merged. Nothing where these collide. */
async function onTop(repo: string, start: string, id: string): Promise<readonly string[]> {
  const { ok, tree } = await mergedTree(repo, { commit: start, isCommon: true }, [start, id])
  return ok ? [await commitFiles(repo, tree)] : []
}

/**
 * The last of the task's commits that the user has had in the checkout: as a copy, or committed and then committed anew. People
 * correct both.
 */
async function lastGiven(
  repo: string,
  begin: Point,
  lost: readonly State[],
  commits: readonly OwnCommit[],
  turns: readonly Turn[],
  copy: number,
): Promise<number> {
  let given = copy
  for (const state of lost) {
    const next = given + 1
    for (const turn of turns) {
      const isNamed = names(state, commits[turn.index]!, turn.index === next)
      if (isNamed || (await hasAll(repo, begin, state, turn))) given = Math.max(given, turn.index)
    }
  }
  return given
}

/**
 * A squash merge lists commits, by their ids or their subjects. One that was picked or rebased has kept its subject, and brings
 * none of those before it.
 */
function names({ message, time }: State, { id, subject, time: made }: OwnCommit, isNext: boolean): boolean {
  const [title, ...lines] = message.split('\n').map((line) => line.replace(/^[\s*]+/, ''))
  if (title !== subject && /\b[0-9a-f]{40}/.test(message)) return message.includes(id)
  return made <= time && (title === subject ? isNext : lines.includes(subject))
}

/** Those of the files that one has otherwise than the other. */
function between(one: Point, other: Point, paths: Iterable<string> = one.versions.keys()): readonly string[] {
  return [...paths].filter((path) => one.versions.get(path) !== other.versions.get(path))
}

/** Whether bringing this commit of the task's into the user's branch would change nothing there. */
async function hasAll(repo: string, landed: Point, user: State, task: Point): Promise<boolean> {
  const paths = new Set([landed, user, task].flatMap(({ versions }) => [...versions.keys()]))
  if (between(user, task, paths).length === 0) return task.versions.size > 0
  const open = between(task, landed, paths)
  const missing = between(user, task, open)
  if (open.length === 0 || between(user, landed, missing).length < missing.length) return false
  if (missing.length === 0) return true
  const { ok, tree } = await mergedTree(repo, landed, [user.commit, task.commit])
  return ok && tree === user.tree
}

/** The same point, but with those files of the given commit that the user has taken in, be it with corrections. */
async function withTaken(
  repo: string,
  before: Point,
  landed: Point,
  user: State,
  task: Point,
  moved: ReadonlyMap<string, string>,
  isNamed: boolean,
): Promise<Point | undefined> {
  const missing = between(task, landed)
  const changed = missing.filter((path) => user.versions.has(path))
  const open = between(user, landed, between(user, task, changed))
  let taken = changed.filter((path) => user.versions.get(path) === task.versions.get(path))
  if (open.length > 0) {
    const { tree } = await mergedTree(repo, before, [user.commit, task.commit], { union: true })
    const namesOf = (path: string): readonly string[] => [path, moved.get(path) ?? path]
    const [left, whole] = await Promise.all([
      changedLines(repo, user.tree, tree, open.flatMap(namesOf)),
      changedLines(repo, before.commit, task.commit, open),
    ])
    const isTaken = (path: string): boolean =>
      telling(whole.get(path)).some((line) => !namesOf(path).some((name) => left.get(name)?.includes(line)))
    taken = [...taken, ...open.filter(isTaken)]
    const others = open.filter((path) => !taken.includes(path))
    if (isNamed || taken.length > 0) taken = [...taken, ...(await rewritten(repo, before, user, task, tree, others))]
  }
  if (taken.length === 0) return undefined
  if (taken.length === missing.length) return task
  const commit = await commitFiles(repo, await withFilesOf(repo, landed.commit, task.commit, taken))
  const versions = new Map([...landed.versions, ...taken.map((path) => [path, task.versions.get(path)!] as const)])
  return { commit, isCommon: false, versions }
}

/** Those of these files in which the user's commit itself has other lines where the task's would come. */
async function rewritten(
  repo: string,
  before: Point,
  user: State,
  task: Point,
  joined: string,
  paths: readonly string[],
): Promise<readonly string[]> {
  if (paths.length === 0) return []
  const log = ['log', '--max-count=1', '-m', '--first-parent', '--no-renames', '--name-only', '-z', '--format=']
  const changed = splitNul(await readGit(repo, ['--literal-pathspecs', ...log, user.commit, '--', ...paths]))
  if (changed.length === 0) return []
  // Only what contradicts each other differs between a merge that joins it and one that tells of it.
  const { tree } = await mergedTree(repo, before, [user.commit, task.commit])
  return [...(await changedLines(repo, joined, tree, changed)).keys()]
}

/** That a line is gone can also come of a change of the user's own. */
function telling(lines: readonly string[] = []): readonly string[] {
  const added = lines.filter((line) => line.startsWith('+'))
  return added.length > 0 ? added : lines
}

/** Where the user has moved files since then. */
async function newNames(repo: string, start: string, main: string): Promise<ReadonlyMap<string, string>> {
  const diff = ['diff', '--name-status', '--find-renames', '--diff-filter=R', '-z', start, main, '--']
  const pieces = splitNul(await readGit(repo, diff))
  return new Map(pieces.flatMap((path, at) => (at % 3 === 1 ? [[path, pieces[at + 1]!] as const] : [])))
}

/** The lines that one of two versions of a file has and the other has nowhere: "}" alone tells nothing of who has written it. */
async function changedLines(
  repo: string,
  from: string,
  to: string,
  paths: readonly string[],
): Promise<ReadonlyMap<string, readonly string[]>> {
  const whole = ['diff', '--raw', '-z', ...PLAIN_PATCH, '--patch', '--no-textconv', '--no-renames', '--unified=1000000']
  const pieces = splitNul(await readGit(repo, ['--literal-pathspecs', ...whole, from, to, '--', ...paths]))
  const names = pieces.slice(0, -1).filter((_, at) => at % 2 === 1)
  const patches = (pieces.at(-1) ?? '').split(/^diff --git /m).slice(1)
  return new Map(
    patches.map((patch, at) => {
      const lines = patch.split('\n').slice(patch.split('\n').findIndex((line) => line.startsWith('@@')) + 1)
      const has = (sign: string): ReadonlySet<string> =>
        new Set(lines.flatMap((line) => (line.startsWith(sign) || line.startsWith(' ') ? line.slice(1) : [])))
      const [before, after] = [has('-'), has('+')]
      const isNew = (line: string): boolean => !(line.startsWith('+') ? before : after).has(line.slice(1))
      return [names[at]!, lines.filter((line) => /^[+-]/.test(line) && isNew(line))]
    }),
  )
}

/** The latest first. */
async function commitsIn(repo: string, range: readonly string[]): Promise<readonly Commit[]> {
  // Asked for the changes of some files, git would pass over merges here.
  const options = ['--first-parent', '--date-order', `--max-count=${MAX_COMMITS}`, '--ignore-missing']
  const log = await readGit(repo, ['log', '-z', '--format=%H %T %ct%n%B', ...options, ...range, '--'])
  return splitNul(log).map((entry) => {
    const [, id = '', tree = '', time, message = ''] = /^(\S+) (\S+) (\d+)\n([^]*)$/.exec(entry) ?? []
    return { id, tree, time: Number(time), message }
  })
}

/** Those of the commits after which these files were others than before, the oldest first. */
async function statesOf(
  repo: string,
  start: string,
  commits: readonly Commit[],
  paths: readonly string[],
): Promise<readonly State[]> {
  const points = (await pointsSince(repo, start, commits.toReversed(), paths)).map((point) => ({
    point,
    files: JSON.stringify([...point.versions]),
  }))
  return points
    .filter(({ files }, index) => files !== (points[index - 1]?.files ?? '[]'))
    .map(({ point }) => point)
    .slice(-MAX_STATES)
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
