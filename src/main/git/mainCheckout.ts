import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { withIndexCopy } from './indexCopy.ts'
import { git, headCommit, readGit, resolveGitDir, splitNul } from './run.ts'

// The user's own checkout, into which tasks land. Nothing of theirs may get lost on the way.

const OPERATIONS = [
  ['MERGE_HEAD', 'merge'],
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
  ['sequencer', 'cherry-pick or revert'],
] as const

/** What the user has begun in the checkout and not finished; a landing would end it or become part of it. */
export function operationInProgress(repo: string): string | undefined {
  const gitDir = resolveGitDir(repo)
  return OPERATIONS.find(([mark]) => existsSync(join(gitDir, mark)))?.[1]
}

/** Uncommitted paths as git words them; only for showing. */
export async function dirtyFiles(repo: string): Promise<readonly string[]> {
  const status = await readGit(repo, ['status', '--porcelain'])
  return status
    .split('\n')
    .map((line) => line.slice(3))
    .filter((path) => path !== '' && !path.startsWith('.kivo/'))
}

export interface BroughtPath {
  readonly path: string
  /** A commit of another repository in place of files. */
  readonly isLink: boolean
}

/** What the branch has changed since it left main and main's commit does not hold at all. */
export async function pathsNewToMain(repo: string, base: string, branch: string): Promise<readonly BroughtPath[]> {
  const diff = async (...args: readonly string[]): Promise<readonly string[]> =>
    splitNul(await readGit(repo, ['diff', '--no-renames', '-z', ...args, branch]))
  const head = await headCommit(repo)
  const [missing, changed] = await Promise.all([
    diff('--raw', '--diff-filter=A', head),
    // What main lacks was brought by the branch for certain when main has stayed where the branch began.
    head === base ? undefined : diff('--name-only', '--diff-filter=d', base),
  ])
  const ours = changed && new Set(changed)
  // Each path follows a field with its modes: ":000000 100644 …".
  return missing.flatMap((path, index) =>
    index % 2 === 1 && (ours?.has(path) ?? true)
      ? [{ path, isLink: missing[index - 1]?.split(' ')[1] === '160000' }]
      : [],
  )
}

/**
 * Where the checkout holds something untracked in place of what the branch brings. Git overwrites it when it is
 * ignored, and a stash leaves it where it is.
 */
export async function untrackedInTheWay(repo: string, brought: readonly BroughtPath[]): Promise<readonly string[]> {
  const found = new Set(brought.flatMap(({ path }) => occupied(repo, path) ?? []))
  if (found.size === 0) return []
  // What git tracks there makes a conflict like any other.
  const tracked = new Set<string>()
  for (const path of splitNul(await readGit(repo, ['ls-files', '-z']))) {
    for (let end = path.length; end > 0; end = path.lastIndexOf('/', end - 1)) tracked.add(path.slice(0, end))
  }
  return [...found].filter((path) => !tracked.has(path))
}

/** The path itself when something is there, or the file that stands where one of its folders should be. */
function occupied(root: string, path: string): string | undefined {
  const segments = path.split('/')
  for (let length = 1; length <= segments.length; length += 1) {
    const part = segments.slice(0, length).join('/')
    const entry = lstatSync(join(root, part), { throwIfNoEntry: false })
    if (!entry) return undefined
    if (length === segments.length || !entry.isDirectory()) return part
  }
  return undefined
}

/**
 * Files with edits that the user has told git to overlook ("update-index --assume-unchanged"). No status shows them,
 * and a stash resets them without keeping the edits; so does a merge that stumbles over them.
 */
export async function overlookedEdits(repo: string): Promise<readonly string[]> {
  // Marked by a small letter. Those of "--skip-worktree", an "s", git leaves alone.
  const entries = splitNul(await readGit(repo, ['ls-files', '-v', '-z']))
  const overlooked = new Set(entries.flatMap((entry) => (entry.startsWith('h ') ? entry.slice(2) : [])))
  if (overlooked.size === 0) return []
  return withIndexCopy(repo, async (env) => {
    const input = [...overlooked].join('\0')
    await git(repo, ['update-index', '--no-assume-unchanged', '-z', '--stdin'], { env, input })
    const edited = splitNul(await git(repo, ['diff', '--name-only', '--diff-filter=d', '-z'], { env }))
    return edited.filter((path) => overlooked.has(path))
  })
}

export interface StashEntry {
  readonly commit: string
  readonly subject: string
}

/** Sets all uncommitted changes aside. Gives nothing when git found none that it can stash. */
export async function stashChanges(repo: string, message: string): Promise<StashEntry | undefined> {
  const before = new Set((await stashEntries(repo)).map((entry) => entry.commit))
  await git(repo, ['stash', 'push', '-u', '-m', message])
  return (await stashEntries(repo)).find((entry) => !before.has(entry.commit) && entry.subject.endsWith(message))
}

/** The newest stash with this message. */
export async function findStash(repo: string, message: string): Promise<StashEntry | undefined> {
  return (await stashEntries(repo)).find(({ subject }) => subject.endsWith(message))
}

/** Brings exactly these changes back, staged ones staged again where that is possible. */
export async function restoreStash(repo: string, { commit }: StashEntry): Promise<void> {
  // By its own id: a position in the list means another entry as soon as somebody else stashes.
  await git(repo, ['stash', 'apply', '--index', commit]).catch(() => git(repo, ['stash', 'apply', commit]))
  await dropStash(repo, commit)
}

/** Git drops by position alone. An entry that has slipped into ours meanwhile is stored again. */
async function dropStash(repo: string, commit: string): Promise<void> {
  const position = (await stashEntries(repo)).findIndex((entry) => entry.commit === commit)
  if (position === -1) return
  const [dropped] = /[0-9a-f]+(?=\)\s*$)/.exec(await git(repo, ['stash', 'drop', `stash@{${position}}`])) ?? []
  if (dropped === undefined || dropped === commit) return
  const subject = (await readGit(repo, ['log', '-1', '--format=%s', dropped])).trim()
  await git(repo, ['stash', 'store', '-m', subject, dropped])
  await dropStash(repo, commit)
}

/** The newest first. The list is shared by all worktrees, and agents may stash too. */
async function stashEntries(repo: string): Promise<readonly StashEntry[]> {
  const lines = (await readGit(repo, ['stash', 'list', '--format=%H %gs'])).split('\n')
  return lines.filter(Boolean).map((line) => {
    const blank = line.indexOf(' ')
    return { commit: line.slice(0, blank), subject: line.slice(blank + 1) }
  })
}
