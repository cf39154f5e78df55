/*
 * Compares the project as it is now with what a checkpoint bundle holds, and collects the file
 * changes, moves of git history and warnings that result. Every repository that is still there
 * gets a fresh tree, which is compared with the checkpoint's; loose files are compared apart. Both
 * results pass through one inner function, which separates databases from ordinary files and adds
 * to shared lists. Only after the last repository are those lists sorted, noted in the manifest
 * and, given a message id, stored with the chat message.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { entryAt } from '../base/paths.ts'
import type { ChangeRecord } from '../../shared/types.ts'
import { setChatTurnChanges } from '../db/chatMessages.ts'
import { otherSpelling } from '../git/checkoutFiles.ts'
import { readRawChanges } from '../git/rawChanges.ts'
import { isRepositoryRoot, readGit, splitNul } from '../git/run.ts'
import { ignoreHidden, showHidden } from '../git/settings.ts'
import { rootOf } from './bundle.ts'
import { belongsTo, databaseChanges, databaseOf, keepDatabase, keptDatabases, releaseDatabases } from './databases.ts'
import { keptMarks } from './filtered.ts'
import { historyChange } from './gitState.ts'
import { hiddenSince } from './hidden.ts'
import { diffLooseFiles } from './loose.ts'
import { changedModes } from './modes.ts'
import { collectPreExistingDirs } from './replaceFile.ts'
import { keepStagedByTurn } from './staged.ts'
import { dedupeStrings, listed, OWN_FOLDER, writePrivateJson } from './storage.ts'
import { buildRepoTree, MAX_UNTRACKED_BYTES } from './tree.ts'
import type { CheckpointBundle, CheckpointDiff, GitCheckpoint, HistoryChange, TurnCheckpoint } from './types.ts'
import { isBelowAny, shouldIncludeSymlinkInGuardUncovered } from './uncovered.ts'
import { keepUndone, undoneFolder } from './undone.ts'

/**
 * Only sets the flag changesTruncated: 200 changes leave it false, 201 make it true. The list
 * itself is returned whole.
 */
const SHOWN_CHANGES = 200

interface DiffOptions {
  readonly maxUntrackedBytes?: number
  /** The chat message that keeps the changes. */
  readonly messageId?: string
}

/** What has changed in the project's files since the checkpoint. */
export async function diffSinceCheckpoint(
  bundle: CheckpointBundle,
  { maxUntrackedBytes = MAX_UNTRACKED_BYTES, messageId }: DiffOptions = {},
): Promise<CheckpointDiff> {
  const found: ChangeRecord[] = []
  const written: string[] = []
  const historyChanges: HistoryChange[] = []
  // A copy, so that the warnings added below do not end up in the caller's bundle.
  const warnings = [...bundle.warnings]
  const undone = undoneFolder(bundle.createdAt)
  // The callback does nothing here, because each database that is kept gets a warning of its own
  // below.
  const keeper = keepUndone(bundle.projectPath, undone, () => undefined)
  // Takes paths relative to the checkpoint's root. Files of a kept database, and those that are a
  // database now, leave the ordinary changes, since databaseChanges answers for them; otherwise
  // they could be listed twice.
  const tell = (checkpoint: TurnCheckpoint, changes: readonly ChangeRecord[], present: readonly string[]): void => {
    const root = rootOf(checkpoint)
    // Names a path as seen from the project: with the project at /p and a root of /p/sub, a.db
    // becomes sub/a.db.
    const nameOf = (path: string): string => relative(bundle.projectPath, join(root, path))
    // An ordinary file can have become a database.
    const became = changes.flatMap(({ path }) => databaseOf(root, path) ?? [])
    const databases = databaseChanges(checkpoint, new Set([...present, ...became]))
    const wasOfDatabase = belongsTo(keptDatabases(checkpoint).keys())
    const others = changes.filter(({ path }) => !wasOfDatabase(path) && databaseOf(root, path) === undefined)
    found.push(...others, ...databases.changes)
    written.push(...databases.written.map(nameOf))
    for (const { path, link } of databases.replaced) {
      keepDatabase(join(root, path), link, keeper)
      warnings.push(`Another database has taken the place of ${nameOf(path)}. The former one is kept in ${undone}.`)
    }
  }
  for (const checkpoint of bundle.repos) {
    const { repo, repoPath } = checkpoint
    // A repository that has gone does not end the comparison. Its files are missing from the
    // changes, and only the warning tells of it.
    if (!(await isRepositoryRoot(repoPath))) {
      warnings.push(`Repository "${repo}" is no longer available at ${repoPath}.`)
      continue
    }
    const { nestedRepos, tree } = checkpoint
    // The nested repositories, databases and marks of the checkpoint go in again, so that both
    // trees are built on the same terms and differ only where files do.
    const now = await buildRepoTree(repoPath, {
      nestedRepos,
      maxUntrackedBytes,
      since: tree,
      databases: [...keptDatabases(checkpoint).keys()],
      marks: keptMarks(checkpoint),
    })
    keepStagedByTurn(checkpoint, now.staged)
    const contents = await diffTrees(checkpoint, now.tree)
    const seen = new Set(contents.map(({ path }) => path))
    // A file whose content has changed is listed already. Only those with nothing but a new mode
    // are added, so no path comes twice.
    const modes = changedModes(checkpoint).filter((path) => !seen.has(path))
    const changed = [...contents, ...modes.map((path) => ({ repo, path, status: 'modified' }) as const)]
    // A changed .gitignore in any folder counts, also a deleted one. Its rules can keep a new file
    // out of the tree, and the comparison of trees alone would then miss it.
    const hasNewRules = changed.some(({ path }) => basename(path) === '.gitignore')
    const hidesNew = (await ignoreHidden(repoPath)).length > 0
    const hidden = hasNewRules || hidesNew ? await hiddenSince(checkpoint, now.ignored) : []
    // The next turn may change them, too.
    if (hidesNew) showHidden(repoPath, hidden)
    // What is reported as hidden needs no second mention as uncovered. Uncovered paths are
    // absolute, so these are made absolute as well before they are compared.
    const told = new Set([...hidden, ...collectPreExistingDirs(hidden)].map((path) => resolve(repoPath, path)))
    const appeared = newUncoveredPaths(bundle, checkpoint, now).filter((path) => !told.has(path))
    if (appeared.length > 0) {
      warnings.push(`New uncovered paths appeared in repository "${repo}" (${listed(appeared)}).`)
    }
    // Moved history is told beside the file changes and never as one of them.
    const moved = historyChange(checkpoint, now)
    if (moved) {
      historyChanges.push(moved)
      warnings.push(`Git history or refs changed in repository "${repo}" since checkpoint creation.`)
    }
    // Hidden files count as added, for the comparison of trees has not shown them.
    tell(checkpoint, [...changed, ...hidden.map((path) => ({ repo, path, status: 'added' }) as const)], now.databases)
  }
  // An incomplete capture of loose files is not compared at all.
  if (bundle.loose?.complete) {
    const loose = await diffLooseFiles(bundle.loose)
    tell(bundle.loose, loose.changes, [])
    warnings.push(...loose.warnings)
  }
  if (written.length > 0) {
    warnings.push(`Undo leaves databases as they are. These have changed meanwhile: ${listed(dedupeStrings(written))}.`)
  }
  const changes = sortChanges(found)
  const comparedAt = Date.now()
  // All checkpoints get the same time, on copies. The manifest is written from the bundle and so
  // does not have it.
  const checkpoints = bundle.checkpoints.map((checkpoint) => ({ ...checkpoint, comparedAt }))
  keepInManifest({ ...bundle, changes, historyChanges, warnings })
  if (messageId !== undefined) setChatTurnChanges(messageId, changes, checkpoints)
  releaseDatabases(dirname(bundle.manifestPath))
  return { changes, changesTruncated: changes.length > SHOWN_CHANGES, historyChanges, warnings, checkpoints }
}

function newUncoveredPaths(
  { projectPath, coverage }: CheckpointBundle,
  before: GitCheckpoint,
  now: { readonly uncoveredPaths: readonly string[]; readonly symlinkCandidates: readonly string[] },
): readonly string[] {
  // Paths uncovered at the checkpoint and now are taken together, so that a link is judged against
  // both.
  const around = {
    projectRoot: projectPath,
    coveredRepos: coverage.repos,
    looseFilesCovered: coverage.looseSnapshot,
    uncoveredPaths: [...coverage.uncoveredPaths, ...now.uncoveredPaths],
  }
  const links = now.symlinkCandidates.filter((link) => shouldIncludeSymlinkInGuardUncovered(link, around))
  // It comes with the first task that an agent starts.
  const known = new Set([...before.uncoveredPaths, join(before.repoPath, OWN_FOLDER)])
  // A path can be uncovered and a link at once, hence the deduplication. What was uncovered before
  // is no news.
  return dedupeStrings([...now.uncoveredPaths, ...links]).filter((path) => !known.has(path) && !isTrace(path))
}

/** Claude Code leaves an empty folder wherever it has written under a guard. It may stand there alone. */
function isTrace(path: string): boolean {
  const folder = join('.claude', '.cc-writes')
  if (path.endsWith(`${sep}${folder}`)) return true
  // Only a real folder is looked into; a path that has vanished meanwhile is no trace.
  if (basename(path) !== dirname(folder) || !entryAt(path)?.isDirectory()) return false
  // An empty .claude passes too, as every() is true of an empty list. With settings.json beside
  // .cc-writes it does not pass, and the folder is reported.
  return readdirSync(path).every((name) => name === basename(folder))
}

async function diffTrees(checkpoint: GitCheckpoint, tree: string): Promise<readonly ChangeRecord[]> {
  const { repo, repoPath } = checkpoint
  // Equal tree ids mean equal content, which spares git the comparison.
  if (checkpoint.tree === tree) return []
  // Without renames, a moved file comes as one deleted and one added, which are the states known
  // below. With -z, git leaves unusual characters in paths unquoted.
  const args = ['-c', 'diff.renames=false', 'diff-tree', '-r', '--no-renames', '--raw', '-z', checkpoint.tree, tree]
  const changes = readRawChanges(await readGit(repoPath, args)).flatMap(({ path, state }) => {
    const status = STATUS[state]
    return status === undefined ? [] : [{ repo, path, status }]
  })
  // The names in the former tree matter only for judging additions, so they are not read without
  // any.
  if (!changes.some(({ status }) => status === 'added')) return changes
  const names = splitNul(await readGit(repoPath, ['ls-tree', '-r', '-z', '--name-only', checkpoint.tree]))
  const isUncovered = uncoveredIn(checkpoint, new Set(names))
  const added = changes.filter(({ path, status }) => status === 'added' && !isUncovered(path))
  const others = changes.filter(({ status }) => status !== 'added')
  return [...added, ...others, ...respelled(repoPath, added, others, names)]
}

/**
 * The former names of files that were only spelled anew, on a disk that takes both spellings for one name. Git finds such a
 * file at its old name too; and to undo nothing but the new name would delete it.
 */
function respelled(
  root: string,
  added: readonly ChangeRecord[],
  others: readonly ChangeRecord[],
  names: readonly string[],
): readonly ChangeRecord[] {
  const spelled = otherSpelling(root, names)
  return added.flatMap(({ repo, path }) => {
    // If the tree had Readme.md and README.md was added, Readme.md is reported as deleted, unless
    // the other changes name it already.
    const former = spelled(path)
    const isTold = former === undefined || others.some((change) => change.path === former)
    return isTold ? [] : [{ repo, path: former, status: 'deleted' } as const]
  })
}

/**
 * Tells what the checkpoint has left out, though it was there: a file that was ignored then is not new now. A link can be
 * barred to the agent and captured all the same.
 */
export function uncoveredIn(
  { repoPath, uncoveredPaths }: GitCheckpoint,
  captured: { readonly has: (path: string) => boolean },
): (path: string) => boolean {
  // Cuts the repository's path and one separator: /p/app/dist in /p/app is looked up as dist.
  // Paths that were captured after all are dropped, so changes to them still count.
  const leftOut = new Set(uncoveredPaths.filter((path) => !captured.has(path.slice(repoPath.length + 1))))
  return (path) => isBelowAny(join(repoPath, path), leftOut)
}

/**
 * A change of type, such as from a file to a link, counts as modified. Any other state has no
 * entry and is left out.
 */
const STATUS: Readonly<Record<string, ChangeRecord['status']>> = {
  A: 'added',
  D: 'deleted',
  M: 'modified',
  T: 'modified',
}

function sortChanges(changes: readonly ChangeRecord[]): readonly ChangeRecord[] {
  // Compares by code units and not by locale, so the order is the same on every machine.
  const compare = (a: string, b: string): number => (a < b ? -1 : Number(a > b))
  return changes.toSorted((a, b) => compare(a.repo, b.repo) || compare(a.path, b.path) || compare(a.status, b.status))
}

/** For whoever looks into the folder. */
function keepInManifest(bundle: CheckpointBundle): void {
  // The folder of a turn that has been removed is not created anew for a note.
  if (!existsSync(dirname(bundle.manifestPath))) return
  try {
    writePrivateJson(bundle.manifestPath, bundle)
  } catch (error) {
    // The changes are already known, so a failed note must not cost the caller the result.
    console.warn('Could not note the changes of a turn beside its checkpoint', error)
  }
}
