import { withFilesOf } from './indexCopy.ts'
import { commitFiles, isMergeBase, type MergeBase, mergedTree } from './mergeFrom.ts'
import { gitWithoutHooks as git, PLAIN_PATCH, READ_ONLY_ENV, readGit, splitNul } from './run.ts'

// How much of a task's work the user's branch has taken in since the task began, whichever way it went: people squash, rebase,
// cherry-pick and correct it.

/** A command line has no room for many more. */
const MAX_FILES = 5000

/** Git looks for every one of them in every folder of a commit: for more only in those commits that have changed some. */
const MANY_FILES = 200

/** As many versions of files are compared. */
const MAX_VERSIONS = 40_000

const MAX_COMMITS = 2000

/** Each of its turns makes one. */
const MAX_TASK_COMMITS = 20

export interface TaskCommit {
  readonly id: string
  /** It holds all on which the task's work begins by now, and not only what was there before somebody merged more. */
  readonly isWhole: boolean
  readonly subject: string
  /** When it was first made, in seconds. */
  readonly time: number
}

/** The files of a commit, by how they differ from those with which the task began: mode and id by path. */
interface Snapshot extends MergeBase {
  readonly versions: ReadonlyMap<string, string>
}

/** Of a commit of the task's, or of what others have made of it. */
interface TaskSnapshot extends Snapshot {
  /** The place of that commit among all of the task's. */
  readonly index: number
}

interface UserCommit {
  readonly id: string
  readonly tree: string
  readonly time: number
  /** When its change was first made, in seconds: it stays when a commit is picked, rebased or amended. */
  readonly made: number
  readonly message: string
}

type UserSnapshot = UserCommit & Snapshot

export interface Search {
  readonly repo: string
  /** The task's branch. */
  readonly branch: string
  /** The files with which the task's work begins. */
  readonly start: string
  /** The commits of others that it stands on. What lies behind them is older than its work, and can't have taken it in. */
  readonly heads: readonly string[]
  /** The latest first, from the end of its branch. */
  readonly own: readonly TaskCommit[]
  /** What others have made of the task's branch on a server, and on which commit of the task's. */
  readonly pushed: readonly { readonly id: string; readonly onto: string | undefined }[]
  /** The last commits of the user's branch, here and on servers. */
  readonly ends: readonly string[]
  /** Where the branch has been. */
  readonly past: readonly string[]
  /** The task's commits of which the user has got a copy. */
  readonly copied: readonly string[]
}

export interface LandedBase extends MergeBase {
  /** The user's commit that has taken the task's work in. */
  readonly landed: string | undefined
}

/**
 * A commit that holds what of the task's work has landed, and no line of anybody else. Asks of each commit that the user has made
 * since the task began, the oldest first:
 *
 * 1. Does it have all that a commit of the task's would bring? Then that one has landed, and all before it.
 * 2. Does its message name some of the task's, and do its files look like theirs? Then these have landed, and what it lacks of
 *    them was left out: a reviewer has judged it. Of a name that can mean no other, such as an id, one line is enough.
 * 3. Has the user had one of them here, as a copy or in a commit that they have made anew since, and do the files look like
 *    that? Then those files have landed in which something of it stands. People correct a copy before they commit it.
 *
 * A title, a copy and equal lines are no proof, for copies are thrown away and everybody writes "return None". In doubt the work
 * has not landed: what is listed again can be seen and refused, and what is left out is deleted with the worktree.
 */
export async function landedBase({
  repo,
  branch,
  start,
  heads,
  own,
  pushed,
  ends,
  past,
  copied,
}: Search): Promise<LandedBase> {
  const commits = own.slice(0, MAX_TASK_COMMITS).toReversed()
  const reading = commits.map(async ({ id, isWhole }, index) => {
    const reviewed = pushed.filter(({ onto }) => onto === id).map((review) => review.id)
    const ids = isWhole ? [id, ...reviewed] : [await onTop(repo, start, id)]
    return ids.map((one) => ({ id: one, index }))
  })
  const [work, isCommon, history] = await Promise.all([
    Promise.all(reading).then((found) => snapshots(repo, start, found.flat())),
    isMergeBase(repo, start, own[0]!.id, ends[0]!),
    commitsIn(repo, [...ends, '--not', ...heads]),
  ])
  const paths = [...new Set(work.flatMap(({ versions }) => [...versions.keys()]))]
  const none: LandedBase = { commit: start, isCommon, landed: undefined }
  const isTooMuch = paths.length > MAX_FILES
  if (paths.length === 0 || isTooMuch || (await changesOf(repo, start, history, paths)).length === 0) return none
  const begin: LandedBase & Snapshot = { ...none, versions: new Map() }
  const moved = await newNames(repo, start, ends[0]!)
  paths.push(...paths.flatMap((path) => moved.get(path) ?? []))
  const [steps, lost] = await Promise.all([
    changesOf(repo, start, history, paths),
    commitsIn(repo, [...past, '--not', ...heads, ...ends]).then((commits) => changesOf(repo, start, commits, paths)),
  ])
  const had = await findHad(repo, begin, lost, commits, work, copied)

  let [found, next] = [begin, 0]
  for (const user of steps) {
    const before = found
    const settle = (landed: Snapshot, upTo: number): void => {
      found = { ...landed, landed: user.commit }
      next = upTo + 1
    }
    const upTo = (wanted: number): TaskSnapshot => work.find(({ index }) => index >= wanted)!
    for (const task of work) {
      if (task.index >= next && (await hasAll(repo, found, user, task))) settle(upTo(task.index), task.index)
    }
    // Nobody has taken in what was made later.
    const made = commits.findLastIndex(({ time }) => time <= user.time)
    const named = lastNamed(user, commits, next)
    const tried = isOthers(user, branch) ? [] : had.filter((index) => index <= made)
    const signs = [
      { last: Math.min(named.index, made), name: named },
      ...tried.map((last) => ({ last, name: undefined })),
    ]
    for (const { last, name } of signs) {
      if (last < next) continue
      const task = upTo(last)
      const taken = await takenOf(repo, before, found, user, task, moved, name)
      if (taken) settle(taken, taken === task ? last : last - 1)
    }
  }
  return { commit: found.commit, isCommon: found.isCommon, landed: found.landed }
}

/** The files of a commit from before somebody has merged more into the task, and what was merged. */
async function onTop(repo: string, start: string, id: string): Promise<string> {
  const { tree } = await mergedTree(repo, { commit: start, isCommon: true }, [start, id], { union: true })
  return commitFiles(repo, tree)
}

/**
 * Those of the task's commits that the user has had in the checkout, the latest first: as a copy, or committed and then committed
 * anew. People correct both.
 */
async function findHad(
  repo: string,
  begin: Snapshot,
  lost: readonly UserSnapshot[],
  commits: readonly TaskCommit[],
  work: readonly TaskSnapshot[],
  copied: readonly string[],
): Promise<readonly number[]> {
  const had = commits.flatMap(({ id }, index) => (copied.includes(id) ? index : []))
  for (const user of lost) {
    const last = (): number => Math.max(-1, ...had)
    had.push(lastNamed(user, commits, last() + 1).index)
    for (const task of work) {
      if (task.index > last() && (await hasAll(repo, begin, user, task))) had.push(task.index)
    }
  }
  return [...new Set(had)].filter((index) => index !== -1).sort((a, b) => b - a)
}

/** A task's commit that a user's one names, and whether it can mean no other. */
interface Name {
  readonly index: number
  readonly isSure: boolean
}

/** The last one that it names. A squash merge lists commits, by their ids or their subjects. */
function lastNamed({ message, time, made }: UserCommit, commits: readonly TaskCommit[], next: number): Name {
  // Servers put the number of the request behind the title.
  const [title, ...lines] = message.split('\n').map((line) => line.replace(/^[\s*]+| \(#\d+\)$/g, ''))
  // What was picked or rebased brings none of the commits before it.
  const isNext = title === commits[next]?.subject && commits[next]!.time <= time
  if (isNext && made === commits[next]!.time) return { index: next, isSure: true }
  if (/\b[0-9a-f]{40}/.test(message)) {
    // A squash merge lists all of them. One that is named without those before it was picked alone.
    const left = commits.findIndex(({ id }, index) => index >= next && !message.includes(id))
    return { index: (left === -1 ? commits.length : left) - 1, isSure: true }
  }
  // All commits of a task can have the same subject, and those of another one with its title: each line names one.
  const listed = commits.findLastIndex(({ subject }, index) => {
    const count = commits.slice(0, index + 1).filter((commit) => commit.subject === subject).length
    return lines.filter((line) => line === subject).length >= count
  })
  return { index: isNext ? Math.max(next, listed) : listed, isSure: false }
}

/** Whether the commit is where another task has landed. */
function isOthers({ message }: UserCommit, branch: string): boolean {
  const applied = /^Applied from kivo task .* \((.*)\)$/m.exec(message)
  return applied !== null && applied[1] !== branch
}

/** Those of the files that one has otherwise than the other. */
function between(one: Snapshot, other: Snapshot, paths: Iterable<string> = one.versions.keys()): readonly string[] {
  return [...paths].filter((path) => one.versions.get(path) !== other.versions.get(path))
}

/** Whether bringing this commit of the task's into the user's branch would change nothing there. */
async function hasAll(repo: string, landed: Snapshot, user: UserSnapshot, task: Snapshot): Promise<boolean> {
  const paths = new Set([landed, user, task].flatMap(({ versions }) => [...versions.keys()]))
  if (between(user, task, paths).length === 0) return task.versions.size > 0
  const open = between(task, landed, paths)
  const missing = between(user, task, open)
  if (open.length === 0 || between(user, landed, missing).length < missing.length) return false
  if (missing.length === 0) return true
  const { ok, tree } = await mergedTree(repo, landed, [user.commit, task.commit])
  return ok && tree === user.tree
}

/** What has landed, together with what the user's commit has taken of the task's, be it with corrections. */
async function takenOf(
  repo: string,
  before: Snapshot,
  landed: Snapshot,
  user: UserSnapshot,
  task: Snapshot,
  moved: ReadonlyMap<string, string>,
  name: Name | undefined,
): Promise<Snapshot | undefined> {
  const missing = between(task, landed)
  const changed = missing.filter((path) => user.versions.has(path))
  const open = between(user, landed, between(user, task, changed))
  if (changed.length === 0) return undefined
  const [own, likeness] = await Promise.all([
    ownFiles(repo, user),
    open.length === 0 ? undefined : compare(repo, before, user, task, missing, moved),
  ])
  // A branch that lags behind a server can have a file as the task has made it, too.
  const isOwn = (path: string): boolean => own.includes(path) || own.includes(moved.get(path) ?? path)
  const asMade = changed.filter((path) => isOwn(path) && user.versions.get(path) === task.versions.get(path))
  const all = [...(likeness ?? [])].map(([path, file]) => (isOwn(path) ? file : { ...file, there: 0 }))
  const isLike = name?.isSure || (name && asMade.length > 0) || isMostlyThere(all, asMade.length > 0)
  const corrected = open.filter((path) => {
    const { there, isWhole } = likeness!.get(path)!
    return there > 0 && (isLike || isWhole)
  })
  const taken = [...asMade, ...corrected]
  if (taken.length === 0) return undefined
  if (taken.length === missing.length || name?.isSure) return task
  if (name && isLike && own.every((path) => task.versions.has(path))) return task
  if (isLike)
    taken.push(...open.filter((path) => !taken.includes(path) && isOwn(path) && likeness!.get(path)!.collides))
  const commit = await commitFiles(repo, await withFilesOf(repo, landed.commit, task.commit, taken))
  const versions = new Map([...landed.versions, ...taken.map((path) => [path, task.versions.get(path)!] as const)])
  return { commit, isCommon: false, versions }
}

/** Those that the user's commit itself has changed. */
async function ownFiles(repo: string, { commit }: UserSnapshot): Promise<readonly string[]> {
  const log = ['log', '--max-count=1', '-m', '--first-parent', '--no-renames', '--name-only', '-z', '--format=']
  return splitNul(await readGit(repo, [...log, commit, '--']))
}

/** How much of what the task has made of a file stands in the user's. */
interface Likeness {
  readonly there: number
  readonly lines: number
  /** The task would change nothing more there. */
  readonly isWhole: boolean
  /** The user has other lines where the task's would come. */
  readonly collides: boolean
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, one) => total + one, 0)

/** Beside a file that is as the task has made it, half of the others is enough. */
const isMostlyThere = (files: readonly Likeness[], hasWhole: boolean): boolean =>
  sum(files.map(({ there }) => there)) * 2 >= sum(files.map(({ lines }) => lines)) + (hasWhole ? 0 : 1)

async function compare(
  repo: string,
  before: Snapshot,
  user: UserSnapshot,
  task: Snapshot,
  paths: readonly string[],
  moved: ReadonlyMap<string, string>,
): Promise<ReadonlyMap<string, Likeness>> {
  const namesOf = (path: string): readonly string[] => [path, moved.get(path) ?? path]
  const { tree } = await mergedTree(repo, before, [user.commit, task.commit])
  const [left, whole] = await Promise.all([
    changedLines(repo, user.tree, tree, paths.flatMap(namesOf)),
    changedLines(repo, before.commit, task.commit, paths),
  ])
  return new Map(
    paths.map((path) => {
      const open = namesOf(path).flatMap((name) => left.get(name) ?? [])
      const collides = open.some(({ all }) => [...all].some((line) => /^\+>{7}/.test(line)))
      // Both sides of a conflict can hold the same line. Elsewhere a merge adds only what is not there yet.
      const isLeft = (line: string): boolean => open.some(({ all, unique }) => (collides ? unique : all).has(line))
      const lines = telling(whole.get(path)?.unique)
      const there = lines.filter((line) => !isLeft(line)).length
      return [path, { there, lines: lines.length, isWhole: open.length === 0, collides }]
    }),
  )
}

/** Where the user has moved files since then. */
async function newNames(repo: string, start: string, main: string): Promise<ReadonlyMap<string, string>> {
  const diff = ['diff', '--name-status', '--find-renames', '--diff-filter=R', '-z', start, main, '--']
  const pieces = splitNul(await readGit(repo, diff))
  return new Map(pieces.flatMap((path, at) => (at % 3 === 1 ? [[path, pieces[at + 1]!] as const] : [])))
}

/** Lines by which a change is known. That one is gone can also come of a change of the user's own. */
function telling(lines: ReadonlySet<string> = new Set()): readonly string[] {
  const added = [...lines].filter((line) => /^\+.*[\p{L}\p{N}]/u.test(line))
  return added.length > 0 ? added : [...lines]
}

interface ChangedLines {
  readonly all: ReadonlySet<string>
  /** Those that the other version has nowhere: "}" alone tells nothing of who has written it. */
  readonly unique: ReadonlySet<string>
}

/** The lines that only one of two versions of a file has at their place. */
async function changedLines(
  repo: string,
  from: string,
  to: string,
  paths: readonly string[],
): Promise<ReadonlyMap<string, ChangedLines>> {
  const whole = ['diff', '--raw', '-z', ...PLAIN_PATCH, '--patch', '--no-textconv', '--no-renames', '--unified=1000000']
  const pieces = splitNul(await readGit(repo, ['--literal-pathspecs', ...whole, from, to, '--', ...paths]))
  const names = pieces.slice(0, -1).filter((_, at) => at % 2 === 1)
  const patches = (pieces.at(-1) ?? '').split(/^diff --git /m).slice(1)
  return new Map(
    patches.map((patch, at) => {
      const text = patch.split('\n')
      const lines = text.slice(text.findIndex((line) => line.startsWith('@@')) + 1)
      const has = (sign: string): ReadonlySet<string> =>
        new Set(lines.flatMap((line) => (line.startsWith(sign) || line.startsWith(' ') ? line.slice(1) : [])))
      const [before, after] = [has('-'), has('+')]
      const isUnique = (line: string): boolean => !(line.startsWith('+') ? before : after).has(line.slice(1))
      const all = lines.filter((line) => /^[+-]/.test(line))
      return [names[at]!, { all: new Set(all), unique: new Set(all.filter(isUnique)) }]
    }),
  )
}

/** The latest first. */
async function commitsIn(repo: string, range: readonly string[]): Promise<readonly UserCommit[]> {
  // Asked for the changes of some files, git would pass over merges here.
  const options = ['--first-parent', '--date-order', `--max-count=${MAX_COMMITS}`, '--ignore-missing']
  const log = await readGit(repo, ['log', '-z', '--format=%H %T %ct %at%n%B', ...options, ...range, '--'])
  return splitNul(log).map((entry) => {
    const [, id = '', tree = '', time, made, message = ''] = /^(\S+) (\S+) (\d+) (\d+)\n([^]*)$/.exec(entry) ?? []
    return { id, tree, time: Number(time), made: Number(made), message }
  })
}

/** Those of the commits, the latest first, after which these files were others than before. Gives the oldest first. */
async function changesOf(
  repo: string,
  start: string,
  commits: readonly UserCommit[],
  paths: readonly string[],
): Promise<readonly UserSnapshot[]> {
  const all = commits.toReversed()
  const max = Math.floor(MAX_VERSIONS / Math.max(paths.length, MANY_FILES))
  if (paths.length > MANY_FILES) {
    const steps = await differences(
      repo,
      all.map(({ id }, index) => [id, all[index - 1]?.id ?? start]),
    )
    const changed = all.filter(({ id }) => paths.some((path) => steps.get(id)?.has(path)))
    return snapshots(repo, start, changed.slice(-max), paths)
  }
  const found = (await snapshots(repo, start, all, paths)).map((one) => ({
    one,
    files: JSON.stringify([...one.versions]),
  }))
  return found
    .filter(({ files }, index) => files !== (found[index - 1]?.files ?? '[]'))
    .map(({ one }) => one)
    .slice(-max)
}

/** With what these commits have made of the files since then. */
async function snapshots<T extends { readonly id: string }>(
  repo: string,
  start: string,
  commits: readonly T[],
  paths: readonly string[] = [],
): Promise<readonly (T & Snapshot)[]> {
  const found = await differences(
    repo,
    commits.map(({ id }) => [id, start]),
    paths,
  )
  return commits.map((commit) => ({
    ...commit,
    commit: commit.id,
    isCommon: false,
    versions: found.get(commit.id) ?? new Map<string, string>(),
  }))
}

/** For each commit, the files that it has otherwise than the other one: mode and id by path. */
async function differences(
  repo: string,
  pairs: readonly (readonly [id: string, from: string])[],
  paths: readonly string[] = [],
): Promise<ReadonlyMap<string, ReadonlyMap<string, string>>> {
  const found = new Map<string, Map<string, string>>()
  if (pairs.length === 0) return found
  const diff = ['--literal-pathspecs', 'diff-tree', '--stdin', '-r', '-z', '--raw', '--no-renames', '--', ...paths]
  const input = pairs.map((pair) => `${pair.join(' ')}\n`).join('')
  const pieces = splitNul(await git(repo, diff, { input, env: READ_ONLY_ENV })).values()
  let versions = new Map<string, string>()
  for (const piece of pieces) {
    // ":<mode> <mode> <id> <id> <state>", then the path; or a commit, before what it has changed.
    if (piece.startsWith(':')) versions.set(pieces.next().value!, piece.split(' ')[3]! + piece.split(' ')[1]!)
    else found.set(piece, (versions = new Map()))
  }
  return found
}
