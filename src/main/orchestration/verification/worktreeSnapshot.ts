import {
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { pendingChanges } from '../../git/conflicts.ts'
import { OWN_FILES } from '../../git/ownFiles.ts'
import { dataLinksAmong } from '../../git/dataLinks.ts'
import { copyIndex } from '../../git/indexCopy.ts'
import {
  checkedOutBranch,
  git,
  gitWithoutHooks,
  headCommit,
  isRepositoryRoot,
  NO_HOOKS,
  readGit,
  resolveGitDir,
  splitNul,
} from '../../git/run.ts'
import { wasMadeOn, watchStashes } from '../../git/worktrees/sharedStashes.ts'
import { stageAll } from '../../git/sparse.ts'
import { keepSubmodules } from '../../git/submodules.ts'
import { dropStash, stashEntries } from '../../git/stash.ts'

/**
 * Remembers the worktree's changes and gives what brings them back, and undoes everything else that has changed since.
 * Ignored files are left alone. Gives nothing where git can't tell what changes.
 */
export async function snapshotWorktree(worktree: string): Promise<(() => Promise<void>) | undefined> {
  if (!(await isRepositoryRoot(worktree))) return undefined
  try {
    const { paths, unmerged } = await pendingChanges(worktree)
    // In the middle of a merge the index has no one content to go back to.
    if (unmerged.length > 0) return undefined
    const restoreLink = keepGitLink(worktree)
    const restoreHistory = await keepHistory(worktree)
    const restoreSubmodules = await keepSubmodules(worktree)
    const folders = new Set(await looseFolders(worktree))
    const edits = paths.length > 0 ? await saveEdits(worktree) : undefined
    return async () => {
      restoreLink()
      await restoreHistory()
      await (edits ? restoreEdits(worktree, edits) : restoreCommit(worktree))
      await restoreSubmodules()
      for (const folder of await looseFolders(worktree)) {
        if (!folders.has(folder)) removeEmpty(join(worktree, folder))
      }
    }
  } catch (error) {
    console.warn('Could not take a snapshot of the worktree before its checks', error)
    return undefined
  }
}

/**
 * Keeps the file that leads to the worktree's git folder. Git runs programs that its settings name: a check that led it to
 * settings of its own would get them run outside its sandbox.
 */
function keepGitLink(worktree: string): () => void {
  const link = join(worktree, '.git')
  if (!lstatSync(link).isFile()) return () => undefined
  const text = readFileSync(link, 'utf8')
  return () => {
    if (lstatSync(link, { throwIfNoEntry: false })?.isFile() && readFileSync(link, 'utf8') === text) return
    rmSync(link, { recursive: true, force: true })
    writeFileSync(link, text)
  }
}

/**
 * Keeps the branch where it is, and the user's list of stashes: what a check commits would land without a review. The list
 * belongs to all worktrees, so only what was stashed on this branch goes.
 */
async function keepHistory(worktree: string): Promise<() => Promise<void>> {
  const [branch, commit, stashes] = await Promise.all([
    checkedOutBranch(worktree),
    headCommit(worktree),
    stashEntries(worktree),
  ])
  const before = new Set(stashes.map((entry) => entry.commit))
  const returnStashes = await watchStashes(worktree)
  return async () => {
    await returnStashes()
    if ((await checkedOutBranch(worktree)) !== branch || (await headCommit(worktree)) !== commit) {
      if (branch !== 'HEAD') await gitWithoutHooks(worktree, ['symbolic-ref', 'HEAD', `refs/heads/${branch}`])
      const detached = branch === 'HEAD' ? ['--no-deref'] : []
      await gitWithoutHooks(worktree, ['update-ref', ...detached, 'HEAD', commit])
    }
    for (const { commit, subject } of await stashEntries(worktree)) {
      if (wasMadeOn(branch, subject) && !before.has(commit)) await dropStash(worktree, commit)
    }
  }
}

/** The worktree was as committed. */
export async function restoreCommit(worktree: string): Promise<void> {
  await git(worktree, [...NO_HOOKS, 'reset', '-q', '--', '.'])
  await restoreFiles(worktree)
}

interface Edits {
  /** Lies in the git folder, where a crash leaves it. */
  readonly folder: string
  /** The index as it was. */
  readonly index: string
  /** Another that holds all files as they were, untracked ones too. */
  readonly files: string
}

async function saveEdits(worktree: string): Promise<Edits> {
  const gitDir = resolveGitDir(worktree)
  const folder = mkdtempSync(join(gitDir, OWN_FILES.editsBeforeChecks))
  const edits = { folder, index: join(folder, 'index'), files: join(folder, 'files') }
  try {
    for (const copy of [edits.index, edits.files]) copyIndex(join(gitDir, 'index'), copy)
    await stageAll(worktree, { env: { GIT_INDEX_FILE: edits.files } })
    return edits
  } catch (error) {
    rmSync(folder, { recursive: true, force: true })
    throw error
  }
}

async function restoreEdits(worktree: string, { folder, index, files }: Edits): Promise<void> {
  try {
    await restoreFiles(worktree, { GIT_INDEX_FILE: files })
    replaceIndex(worktree, index)
  } catch (error) {
    const reason = (error as Error).message
    throw new Error(
      `Changes made before the checks could not be brought back. They are kept in ${folder}: run \`GIT_INDEX_FILE=${files} git checkout-index -f -a\` in the worktree. ${reason}`,
      { cause: error },
    )
  }
  rmSync(folder, { recursive: true, force: true })
}

/** Gives the worktree the files of an index, and no others but those that are ignored. */
async function restoreFiles(worktree: string, env: Readonly<Record<string, string>> = {}): Promise<void> {
  await git(worktree, ['checkout-index', '-q', '-f', '-a'], { env })
  for (let hidesFiles = true; hidesFiles;) {
    const unknown = splitNul(await git(worktree, ['ls-files', '-o', '-z', '--exclude-standard'], { env }))
    const links = await dataLinksAmong(worktree, unknown)
    const created = unknown.filter((path) => !links.has(path))
    for (const path of created) rmSync(join(worktree, path), { recursive: true, force: true })
    // A check may have written ignore rules for what it has written.
    hidesFiles = created.some((path) => basename(path) === '.gitignore')
  }
}

/** The folders without any file that git knows: the outermost, each with a slash at its end. */
async function looseFolders(worktree: string): Promise<readonly string[]> {
  const entries = splitNul(await readGit(worktree, ['ls-files', '-o', '--directory', '-z', '--exclude-standard']))
  return entries.filter((path) => path.endsWith('/'))
}

/** Removes a folder that holds nothing but such folders. */
function removeEmpty(folder: string): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) removeEmpty(join(folder, entry.name))
  }
  if (readdirSync(folder).length === 0) rmdirSync(folder)
}

/** As git does it: whoever can create the lock file writes the next index there. */
function replaceIndex(worktree: string, index: string): void {
  const current = join(resolveGitDir(worktree), 'index')
  copyIndex(index, `${current}.lock`)
  renameSync(`${current}.lock`, current)
}
