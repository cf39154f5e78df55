import { withIndexCopy } from './indexCopy.ts'
import { foreseeMerge } from './landing/foresee.ts'
import {
  checkedOutBranch,
  git,
  gitWithoutHooks,
  headCommit,
  PATHS_FROM_INPUT,
  PLAIN_PATCH,
  READ_ONLY_ENV,
  readGit,
  runGit,
  splitNul,
} from './run.ts'
import { commitArgs } from './settings.ts'
import { type ForkPoint, forkPoint, isAncestor, rememberBase } from './taskBase.ts'
import { withWorktreeLock } from './worktrees/lock.ts'

// What is there today of the changes with which a task has landed. People squash, rebase, amend and correct them on their
// way, so the files tell, and not which commits there are.

interface Landing {
  /** By their full ids. */
  readonly before: string
  readonly commit: string
  readonly files: readonly string[]
}

/** What has become of a landed change. */
export interface LandedWork {
  readonly commit: string
  /** On main, as the user wants it by now; taken back by them; or on another branch alone. */
  readonly standing: 'on main' | 'taken back' | { readonly on: string }
  /** The task's worktree holds it. */
  readonly inWorktree: boolean
}

/** How much of a landed change has to be there. Less can be chance, or is what somebody has left of it by mistake. */
const ENOUGH = 0.2

/** As many files tell of a landing of thousands. */
const MAX_FILES = 200

const MAX_BRANCHES = 20

/** As many changes of these files are looked through for the one that took the landed ones away. */
const MAX_STATES = 200

/** Where the change of a landed commit is today. */
export async function standingOf(checkout: string, landed: string): Promise<LandedWork['standing']> {
  const landing = await readLanding(checkout, landed)
  // When git has forgotten the commit, nobody can say that its changes are missing.
  if (!landing || (await holds(checkout, 'HEAD', landing))) return 'on main'
  const moved = { ...landing, files: [...landing.files, ...(await newNames(checkout, landing))] }
  const log = ['log', '--first-parent', '--format=%H %at %ae']
  const [[, amended] = []] = await readStates(checkout, [...log, '--max-count=1', landing.commit])
  const range = [`--max-count=${MAX_STATES}`, `${landing.before}..HEAD`, '--', ...moved.files]
  const states = await readStates(checkout, [...log, ...range])
  for (const [index, [state, authored]] of states.entries()) {
    if (authored !== amended && !(await holds(checkout, state, moved))) continue
    const next = states[index - 1]?.[0]
    return next !== undefined && (await saysRevert(checkout, next, moved)) ? 'taken back' : 'on main'
  }
  if (states.length === MAX_STATES || (await isAncestor(checkout, landing.commit, 'HEAD'))) return 'on main'
  for (const ref of await branchesWith(checkout, landing.commit)) {
    if (await holds(checkout, ref, landing)) return { on: ref.replace(/^refs\/(heads|remotes)\//, '') }
  }
  return 'taken back'
}

async function readLanding(checkout: string, landed: string): Promise<Landing | undefined> {
  const ends = await readGit(checkout, ['rev-parse', `${landed}^1`, `${landed}^{commit}`]).catch(() => undefined)
  if (ends === undefined) return undefined
  const [before = '', commit = ''] = ends.split('\n')
  const names = ['diff', '--name-only', '--no-renames', '-z', before, commit, '--']
  return { before, commit, files: splitNul(await readGit(checkout, names)).slice(0, MAX_FILES) }
}

/** Whether the files of a commit are nearer to the landed ones than those before the landing, if only by a part of the way. */
async function holds(checkout: string, at: string, { before, commit, files }: Landing): Promise<boolean> {
  const [landed, sinceBefore, sinceLanded] = await Promise.all([
    difference(checkout, before, commit, files),
    difference(checkout, before, at, files),
    difference(checkout, commit, at, files),
  ])
  return (landed + sinceBefore - sinceLanded) / 2 >= landed * ENOUGH
}

/** A landed change can be one of the indentation alone. */
const WORDS_AND_GAPS = '--word-diff-regex=[^[:space:]]+|[[:space:]]+'

/** How many characters differ, word by word. That there is a file counts as well. */
async function difference(checkout: string, from: string, to: string, files: readonly string[]): Promise<number> {
  const words = ['--no-textconv', '--word-diff=porcelain', WORDS_AND_GAPS, '--unified=0', '--find-renames']
  const diff = ['--literal-pathspecs', 'diff', ...PLAIN_PATCH, ...words, from, to, '--', ...files]
  // Of a patch without measure, its beginning tells enough.
  const { stdout } = await runGit(checkout, diff, { env: READ_ONLY_ENV })
  const changes = stdout
    .split('\n')
    .filter((line) => /^(?:\+(?!\+\+ )|-(?!-- )|new file|deleted file|new mode|Binary)/.test(line))
  return changes.join('').length
}

/** Where files of the landing that are missing may have been moved to. */
async function newNames(checkout: string, { commit, files }: Landing): Promise<readonly string[]> {
  const moves = ['diff', '--name-status', '--find-renames', '--diff-filter=R', '-z', commit, 'HEAD', '--']
  const entries = splitNul(await readGit(checkout, moves))
  return entries.filter((_, index) => index % 3 === 2 && files.includes(entries[index - 1]!))
}

async function readStates(checkout: string, log: readonly string[]): Promise<readonly (readonly [string, string])[]> {
  const lines = (await readGit(checkout, ['--literal-pathspecs', ...log])).split('\n').filter(Boolean)
  return lines.map((line) => [line.slice(0, line.indexOf(' ')), line.slice(line.indexOf(' '))])
}

async function saysRevert(checkout: string, commit: string, { files }: Landing): Promise<boolean> {
  const says = ['--max-count=1', '-i', '--extended-regexp', '--grep=^[^[:alnum:]]*revert', '--grep=this reverts']
  const log = ['--literal-pathspecs', 'rev-list', ...says, `${commit}^1..${commit}`, '--', ...files]
  return (await readGit(checkout, log)) !== ''
}

/** Those of other tasks hold whatever was on main when they began. */
async function branchesWith(checkout: string, commit: string): Promise<readonly string[]> {
  const refs = ['for-each-ref', `--contains=${commit}`, '--format=%(refname)', 'refs/heads', 'refs/remotes']
  const names = (await readGit(checkout, refs)).split('\n')
  return names.filter((name) => name !== '' && !/\/kivo\/|\/HEAD$/.test(name)).slice(0, MAX_BRANCHES)
}

/**
 * Lets a worktree that builds on a landed change follow what the user has made of it on main: once they have taken it back,
 * it is the task's own work again, and lands with what came after it.
 */
export async function followLanding(repo: string, worktree: string, commit: string): Promise<LandedWork> {
  const standing = await standingOf(repo, commit)
  const inWorktree = await withWorktreeLock(worktree, async () => {
    const landing = await readLanding(worktree, commit)
    if (!landing) return false
    const isOwn = standing === 'taken back'
    const fork = await forkPoint(repo, worktree)
    const isInBase = await holds(worktree, fork.commit, landing)
    if (isInBase && !isOwn) return true
    if (!(await holds(worktree, 'HEAD', landing))) return false
    if (isInBase || (!isOwn && (await holds(repo, 'HEAD', landing)))) {
      await moveBase(repo, worktree, fork, landing, isOwn)
    }
    return true
  })
  return { commit, standing, inWorktree }
}

/** Has the task's work counted from a commit that lacks the landed change, or has it. */
async function moveBase(
  repo: string,
  worktree: string,
  fork: ForkPoint,
  { before, commit }: Landing,
  isOwn: boolean,
): Promise<void> {
  const [from, to] = isOwn ? [commit, before] : [before, commit]
  const message = `kivo: ${commit.slice(0, 10)} is ${isOwn ? 'no longer ' : ''}on main`
  const commitTree = [...(await commitArgs(worktree)), 'commit-tree', '-m', message]
  const merged = await foreseeMerge(worktree, to, { commit: from, main: fork.commit, isCommon: false })
  const settled = await withFilesOf(worktree, merged.tree, to, merged.conflicts)
  const base = (await git(worktree, [...commitTree, '-p', fork.commit, settled])).trim()
  const head = await headCommit(worktree)
  const joined = (await git(worktree, [...commitTree, '-p', head, '-p', base, `${head}^{tree}`])).trim()
  await gitWithoutHooks(worktree, ['update-ref', 'HEAD', joined, head])
  await rememberBase(repo, await checkedOutBranch(worktree), base)
}

async function withFilesOf(checkout: string, tree: string, commit: string, files: readonly string[]): Promise<string> {
  if (files.length === 0) return tree
  return withIndexCopy(checkout, async (env) => {
    await gitWithoutHooks(checkout, ['read-tree', tree], { env })
    const reset = ['--literal-pathspecs', 'reset', '--quiet', ...PATHS_FROM_INPUT, commit]
    await gitWithoutHooks(checkout, reset, { env, input: files.join('\0') })
    return (await gitWithoutHooks(checkout, ['write-tree'], { env })).trim()
  })
}
