import { existsSync, watch } from 'node:fs'
import { dirname, join } from 'node:path'
import { readIfExists, replaceText } from '../../../base/files.ts'
import { deleteFile } from '../../checkoutFiles.ts'
import { withIndexCopy } from '../../indexCopy.ts'
import { operationInProgress } from '../../mainCheckout.ts'
import {
  checkedOutBranch,
  commonGitDir,
  gitWithoutHooks as git,
  headCommit,
  pathOf,
  readGit,
  resolveGitDir,
  runGit,
  splitNul,
} from '../../run.ts'
import { dropStash, type StashEntry, storeStash } from '../../stash.ts'
import { callsOf } from './calls.ts'
import { holdFiles } from './held.ts'

// All worktrees of a repository share one list of stashes. An agent likes to run "git stash; npm test; git stash pop". Where
// it has nothing to stash, or the user stashes meanwhile, it unpacks the user's changes into its worktree and drops them
// from the list.

/** What has to be known of the time before somebody began to work in a worktree, and of the stashes there were since. */
export interface KnownStashes {
  readonly start: string
  readonly branch: string
  readonly before: readonly string[]
  readonly seen: readonly StashEntry[]
}

/** Stashes that another worker than their own has unpacked, and where. */
const astray = new Map<string, string>()

/**
 * Keeps an eye on the list while somebody works in a task's worktree. Gives what sends everybody's changes back to where they
 * belong, and tells the user of it. What they have unpacked themselves stays where it is.
 */
export async function watchStashes(
  worktree: string,
  /** What git has told of this. */
  toldDropped: () => readonly string[] = () => [],
  /** For `returnStashes`, should this core not live to see the end of the work. */
  keep: (known: KnownStashes) => void = () => undefined,
): Promise<() => Promise<readonly string[]>> {
  const log = join(commonGitDir(worktree), 'logs/refs/stash')
  const start = await headCommit(worktree)
  const branch = await checkedOutBranch(worktree)
  const entries = readEntries(log)
  let known: KnownStashes = { start, branch, before: entries.map(({ commit }) => commit), seen: entries }
  await holdListed(worktree, known.before)
  keep(known)
  const look = (): void => {
    const added = readEntries(log).filter(({ commit }) => known.seen.every((entry) => entry.commit !== commit))
    if (added.length === 0) return
    holdFiles(worktree, added.map(toCommit))
    known = { ...known, seen: [...known.seen, ...added] }
    keep(known)
  }
  const stopWatching = onChange(dirname(log), look)
  return async () => {
    stopWatching()
    return returnStashes(worktree, known, toldDropped)
  }
}

/** Stashes that git has whole. */
const whole = new Set<string>()

/** It may list others, and refuses much as soon as a ref holds one of them. */
async function holdListed(worktree: string, listed: readonly string[]): Promise<void> {
  const unsure = listed.filter((commit) => !whole.has(commit))
  for (const { commit } of await entriesOf(worktree, unsure)) whole.add(commit)
  holdFiles(
    worktree,
    listed.filter((commit) => whole.has(commit)),
  )
}

/**
 * "git reflog expire --all" empties the list, or takes the oldest from it: then its first entry still names another before itself. The
 * last stash stays where it is, and the next one would come after it.
 */
async function relistExpired(worktree: string, log: string, seen: readonly StashEntry[]): Promise<readonly string[]> {
  const text = readIfExists(log)
  if (text === null || /^0+ /.test(text) || seen[0] === undefined || text.includes(` ${seen[0].commit} `)) return []
  const last = (await readGit(worktree, ['rev-parse', 'refs/stash'])).trim()
  const all = [...new Map([...seen, ...readEntries(log)].map((entry) => [entry.commit, entry])).values()]
  // Those after it had been unpacked before.
  const end = all.findIndex(({ commit }) => commit === last)
  const entries = end === -1 ? [...all, ...(await entriesOf(worktree, [last]))] : all.slice(0, end + 1)
  const who = `kivo <kivo@localhost> ${Math.floor(Date.now() / 1000)} +0000`
  const lines = entries.map(({ commit, subject }, index) => {
    const before = entries[index - 1]?.commit ?? '0'.repeat(commit.length)
    return `${before} ${commit} ${who}\t${subject}\n`
  })
  replaceText(log, lines.join(''))
  return ['This task had emptied the list of stashes. All are there again.']
}

/** What is known of the work when it has ended. */
interface Ended {
  readonly worktree: string
  readonly start: string
  /** The stashes that there were before it. */
  readonly before: readonly string[]
  /** By commit. */
  readonly told: readonly string[]
  readonly listed: readonly string[]
}

/**
 * Sends everybody's changes back after the work: first what the worker has left in the list, for that may hold what it has unpacked
 * of others; then what it has taken of others, and at last its own that it has got something else for, or nothing.
 */
export async function returnStashes(
  worktree: string,
  { start, branch, before, seen }: KnownStashes,
  toldDropped: () => readonly string[] = () => [],
): Promise<readonly string[]> {
  if (!existsSync(worktree)) return []
  const log = join(commonGitDir(worktree), 'logs/refs/stash')
  const relisted = await relistExpired(worktree, log, seen)
  const listed = readEntries(log).map(toCommit)
  // Of those that were taken as soon as they were made, only git has told.
  const isGone = before.some((commit) => !listed.includes(commit))
  const told = [...toldDropped(), ...(isGone && (await hasCleared(worktree)) ? before : [])]
  const all = await entriesOf(worktree, [...seen.map(toCommit), ...listed, ...told])
  if (all.length === 0) return []
  const ended = { worktree, start, before, told, listed }
  const branchesAt = await whereabouts(worktree)
  const isNew = ({ commit }: StashEntry): boolean => !before.includes(commit)
  const isOwn = (entry: Stash): boolean =>
    wasMadeOn(branch, entry.subject) ||
    (isNew(entry) && branchesAt(entry.time).some((name) => wasMadeOn(name, entry.subject)))
  const others = all.filter((entry) => !isOwn(entry))
  // The newest first: it may hold what is in earlier ones.
  const own = all.filter((entry) => isOwn(entry) && isNew(entry)).reverse()

  const left = await unpackLeft(ended, own)
  const conflicting = await takeOutConflicting(worktree, others, start)
  const missing: StashEntry[] = []
  for (const entry of own) {
    if (!left.includes(entry) && (await unpackedIn(worktree, entry.commit, start)).length === 0) missing.push(entry)
  }
  const taken = [...conflicting, ...(await giveBack(ended, others))]
  const again = await bringBackMissing(ended, missing, taken.length > 0)
  return [...relisted, ...left.map(({ subject }) => unpackedNote(subject)), ...taken, ...again]
}

async function hasCleared(worktree: string): Promise<boolean> {
  return (await callsOf(worktree)).some(({ kind, words }) => kind === 'stash' && words.join() === 'clear')
}

/** "git stash && npm test && git stash pop": when the tests fail, or the worker is stopped, its work is still in the list. */
async function unpackLeft({ worktree, listed }: Ended, own: readonly StashEntry[]): Promise<readonly StashEntry[]> {
  const unpacked: StashEntry[] = []
  for (const entry of own) {
    if (listed.includes(entry.commit) && (await unpack(worktree, entry))) unpacked.push(entry)
  }
  return unpacked
}

/** Puts what the worker has taken of others into the list again, unless they have unpacked it themselves. */
async function giveBack(
  { worktree, start, before, told, listed }: Ended,
  others: readonly StashEntry[],
): Promise<readonly string[]> {
  const notes: string[] = []
  for (const entry of others) {
    const { commit, subject } = entry
    if (listed.includes(commit)) continue
    const unpacked = await unpackedIn(worktree, commit, start)
    const isKnown = told.includes(commit) || astray.get(commit) === worktree
    const isOld = before.includes(commit) && !isTasks(entry)
    if (unpacked.length === 0 && !isKnown && !isOld) continue
    const atHome = await unpackedAtHome(worktree, entry)
    if (unpacked.length === 0 && !isKnown && atHome === 0) {
      const way = `git stash store -m "Again" ${commit.slice(0, 10)}`
      notes.push(`Your stash "${subject}" is gone, and this task may have dropped it. To have it again: \`${way}\`.`)
    }
    if (unpacked.length <= atHome && !isKnown) continue
    const isHome = atHome === (await patchesOf(worktree, commit)).length
    if (!isHome) await storeStash(worktree, entry)
    if (unpacked.length > 0) await git(worktree, [...APPLY, '--reverse'], { input: unpacked.join('') })
    if (isTasks(entry)) astray.set(commit, worktree)
    const now = isHome ? 'Its changes are where it was made.' : 'It is there again, with all its changes.'
    notes.push(`The worker had taken ${whose(entry)} stash "${subject}" from the list. ${now}`)
  }
  return notes
}

async function bringBackMissing(
  { worktree, start, told, listed }: Ended,
  missing: readonly StashEntry[],
  tookAnother: boolean,
): Promise<readonly string[]> {
  const notes: string[] = []
  for (const entry of missing) {
    const { commit } = entry
    if ((await unpackedIn(worktree, commit, start)).length > 0) continue
    const isListed = listed.includes(commit)
    const place = isListed || told.includes(commit) ? undefined : await unpackedElsewhere(worktree, commit)
    const isWithUser = place === dirname(commonGitDir(worktree))
    if (place !== undefined && !isWithUser) astray.set(commit, place)
    // Else the worker wanted it no longer.
    const isWanted = isListed || tookAnother || place !== undefined || astray.has(commit)
    if (isWanted) notes.push(await bringBack(worktree, entry, isWithUser))
  }
  return notes
}

function isTasks({ subject }: StashEntry): boolean {
  return /^(?:WIP on|On) kivo\//.test(subject)
}

function whose(entry: StashEntry): string {
  return isTasks(entry) ? 'another task’s' : 'your'
}

/** Git keeps a stash in the list that it unpacks with conflicts, and the worktree gets all of it. */
async function takeOutConflicting(
  worktree: string,
  entries: readonly StashEntry[],
  start: string,
): Promise<readonly string[]> {
  if (entries.length === 0 || operationInProgress(worktree) !== undefined) return []
  // "<mode> <id> <stage>\t<path>"
  const open = splitNul(await readGit(worktree, ['ls-files', '--unmerged', '-z']))
  const sides = open.map((side) => ({ id: side.split(' ')[1], stage: side.split(' ')[2]![0], path: pathOf(side) }))
  const theirs = sides.filter(({ stage }) => stage === '3')
  if (theirs.length === 0) return []
  const paths = [...new Set(sides.map(({ path }) => path))]
  for (const entry of entries) {
    const { commit, subject } = entry
    const files = splitNul(
      await readGit(worktree, ['--literal-pathspecs', 'ls-tree', '-r', '-z', commit, '--', ...paths]),
    )
    if (!theirs.every(({ id, path }) => files.some((file) => file.endsWith(` ${id}\t${path}`)))) continue
    for (const path of paths) {
      const isKept = sides.some((side) => side.path === path && side.stage === '2')
      if (isKept) await git(worktree, ['--literal-pathspecs', 'checkout', '--ours', '--', path])
      else deleteFile(worktree, path)
    }
    await git(worktree, ['reset', '--quiet'])
    const unpacked = await unpackedIn(worktree, commit, start)
    if (unpacked.length > 0) await git(worktree, [...APPLY, '--reverse'], { input: unpacked.join('') })
    return [`The worker had unpacked ${whose(entry)} stash "${subject}". It was taken out of the worktree again.`]
  }
  return []
}

const toCommit = ({ commit }: StashEntry): string => commit

interface Stash extends StashEntry {
  /** In seconds. */
  readonly time: number
}

/**
 * Stashes by what git has written into them: on which branch they were made. The list calls them whatever a tool likes, such
 * as one that keeps a copy while a commit's hook formats the files.
 */
async function entriesOf(worktree: string, commits: readonly string[]): Promise<readonly Stash[]> {
  if (commits.length === 0) return []
  const log = ['log', '--no-walk=unsorted', '--ignore-missing', '--format=%H %ct %s', ...new Set(commits), '--']
  const lines = await readGit(worktree, log).catch(() => '')
  const entries = lines.matchAll(/^(\S+) (\d+) (.*)$/gm)
  return Array.from(entries, ([, commit = '', time, subject = '']) => ({ commit, time: Number(time), subject }))
}

function wasMadeOn(branch: string, subject: string): boolean {
  return [`On ${branch}: `, `WIP on ${branch}: `].some((start) => subject.startsWith(start))
}

/** As git calls it in a stash. */
const NO_BRANCH = '(no branch)'

interface Checkout {
  readonly path: string
  readonly branch: string
}

/** The main one first. */
async function checkoutsOf(worktree: string): Promise<readonly Checkout[]> {
  const list = (await readGit(worktree, ['worktree', 'list', '--porcelain'])).trim().split('\n\n')
  const checkouts = list.map((text) => ({
    path: /^worktree (.*)$/m.exec(text)?.[1] ?? '',
    branch: /^branch refs\/heads\/(.*)$/m.exec(text)?.[1] ?? NO_BRANCH,
  }))
  return checkouts.filter(({ path }) => existsSync(join(path, '.git')))
}

async function unpackedElsewhere(worktree: string, stash: string): Promise<string | undefined> {
  for (const { path } of await checkoutsOf(worktree)) {
    if (path !== worktree && (await unpackedThere(path, stash, 'HEAD')).length > 0) return path
  }
  return undefined
}

/**
 * How much of a stash lies where its owner works. The worker may have made some of the same changes itself: to a file that a
 * tool writes, for one.
 */
async function unpackedAtHome(worktree: string, { commit, subject }: StashEntry): Promise<number> {
  let most = 0
  for (const [position, { path, branch }] of (await checkoutsOf(worktree)).entries()) {
    const isHome = position === 0 || wasMadeOn(branch, subject)
    if (isHome) most = Math.max(most, (await unpackedThere(path, commit, `${commit}^1`)).length)
  }
  return most
}

/** What the worker had wanted to unpack when it took the user's changes, or the user took its own. */
async function bringBack(worktree: string, entry: StashEntry, isWithUser: boolean): Promise<string> {
  const { commit, subject } = entry
  if (!(await unpack(worktree, entry))) {
    await dropStash(worktree, commit)
    return `The worker's stash "${subject}" was not unpacked again. It is kept in commit ${commit.slice(0, 10)}.`
  }
  const copy = isWithUser ? ' You have unpacked it in the main checkout, where its changes are still.' : ''
  return `${unpackedNote(subject)}${copy}`
}

function unpackedNote(subject: string): string {
  return `The worker's stash "${subject}" was unpacked in its worktree again.`
}

async function unpack(worktree: string, { commit }: StashEntry): Promise<boolean> {
  const patches: string[] = []
  for (const patch of await patchesOf(worktree, commit)) {
    // Whoever is killed while it stashes leaves the files as they were.
    if (!(await runGit(worktree, [...APPLY, '--reverse', '--check'], { input: patch })).ok) patches.push(patch)
  }
  const { ok } = await runGit(worktree, [...APPLY, '--allow-empty'], { input: patches.join('') })
  if (ok) await dropStash(worktree, commit)
  return ok
}

const APPLY = ['apply', '--whitespace=nowarn']

/** The part of a stash that lies in the files of a checkout, but not in the commit with which they began, as patches. */
async function unpackedIn(checkout: string, stash: string, start: string): Promise<readonly string[]> {
  const patches = await patchesOf(checkout, stash)
  return withIndexCopy(checkout, async (env) => {
    await git(checkout, ['read-tree', start], { env })
    const holds = async (input: string, ...where: readonly string[]): Promise<boolean> =>
      (await runGit(checkout, [...APPLY, '--reverse', '--check', ...where], { env, input })).ok
    const found: string[] = []
    for (const patch of patches) if ((await holds(patch)) && !(await holds(patch, '--cached'))) found.push(patch)
    return found
  })
}

/** The same in a checkout of others, which may be removed at any moment. */
async function unpackedThere(checkout: string, stash: string, start: string): Promise<readonly string[]> {
  return unpackedIn(checkout, stash, start).catch((error: unknown) => {
    if (existsSync(join(checkout, '.git'))) throw error
    return []
  })
}

/** What a stash changes, each file by itself. */
async function patchesOf(checkout: string, stash: string): Promise<readonly string[]> {
  const [parent = '', , untracked] = (await readGit(checkout, ['rev-parse', `${stash}^@`])).trim().split('\n')
  const diff = ['diff-tree', '-p', '--binary', '--no-renames', '--no-commit-id', '--ignore-submodules=all']
  const texts = [await readGit(checkout, [...diff, parent, stash])]
  if (untracked !== undefined) texts.push(await readGit(checkout, [...diff, '--root', untracked]))
  return texts.flatMap((text) => text.split(/^(?=diff --git )/m)).filter(Boolean)
}

/** The oldest first. */
function readEntries(log: string): readonly StashEntry[] {
  const lines = (readIfExists(log) ?? '').matchAll(/^\S+ (\S+) .*?> \d+ \S+\t(.*)$/gm)
  const subjects = new Map(Array.from(lines, ([, commit = '', subject = '']) => [commit, subject]))
  return Array.from(subjects, ([commit, subject]) => ({ commit, subject }))
}

const MOVES =
  /> (\d+) \S+\t(?:(?:checkout: moving from|Branch: renamed) (?:refs\/heads\/)?(\S+) to|rebase.* returning to) (?:refs\/heads\/)?(\S+)$/gm

/**
 * Tells on which branch the worktree was at a time: agents like to work on branches of their own making, or on none, and to look at
 * others. There the user may stash, too.
 */
async function whereabouts(worktree: string): Promise<(time: number) => readonly string[]> {
  const log = readIfExists(join(resolveGitDir(worktree), 'logs/HEAD')) ?? ''
  const moves = Array.from(log.matchAll(MOVES), ([, at, from = NO_BRANCH, to = '']) => ({
    at: Number(at),
    from: /^[0-9a-f]{40,64}$/.test(from) ? NO_BRANCH : from,
    to,
  }))
  const others = (await checkoutsOf(worktree)).filter(({ path }) => path !== worktree)
  return (time) => {
    const names = [...moves, undefined].flatMap((next, index) => {
      const last = moves[index - 1]
      const isThen = (last?.at ?? 0) <= time && time <= (next?.at ?? Infinity)
      return isThen ? [last?.to, next?.from] : []
    })
    return names.filter((name) => name !== undefined).filter((name) => others.every(({ branch }) => branch !== name))
  }
}

function onChange(folder: string, look: () => void): () => void {
  try {
    const watcher = watch(folder, { persistent: false }, () => {
      try {
        look()
      } catch (error) {
        console.warn('The list of stashes could not be read', error)
      }
    })
    watcher.on('error', (error) => console.warn('The list of stashes is no longer watched', error))
    return () => watcher.close()
  } catch {
    // There has never been a list, or git keeps it elsewhere.
    return () => undefined
  }
}
