import { mkdtempSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pendingChanges } from '../../conflicts.ts'
import { dataLinksAmong } from '../../dataLinks.ts'
import { copyIndex } from '../../indexCopy.ts'
import { OWN_FILES } from '../../ownFiles.ts'
import { git, gitWithoutHooks, headCommit, NO_HOOKS, readGit, resolveGitDir, splitNul } from '../../run.ts'
import { stageAll } from '../../sparse.ts'
import { restoreSubmodules, unsavedSubmodules } from '../../submodules.ts'

/** The files of a worktree before checks have built, formatted and committed there. Ignored ones are left alone. */
export interface FilesBefore {
  readonly commit?: string
  /** What was not committed. */
  readonly edits?: Edits | undefined
  readonly unsaved?: readonly string[]
  readonly folders?: readonly string[]
}

export async function rememberFiles(worktree: string): Promise<FilesBefore> {
  const { paths } = await pendingChanges(worktree)
  return {
    commit: await headCommit(worktree),
    unsaved: await unsavedSubmodules(worktree),
    folders: await looseFolders(worktree),
    edits: paths.length > 0 ? await saveEdits(worktree) : undefined,
  }
}

/** Undoes all that has changed since. The worktree is on its branch: what a check commits would land without a review. */
export async function returnFiles(
  worktree: string,
  { commit, edits, unsaved = [], folders = [] }: FilesBefore,
): Promise<void> {
  const current = await headCommit(worktree).catch(() => undefined)
  if (commit !== undefined && commit !== current) await gitWithoutHooks(worktree, ['update-ref', 'HEAD', commit])
  if (!edits) await git(worktree, [...NO_HOOKS, 'reset', '-q'])
  const hadMore = await (edits ? restoreEdits(worktree, edits) : restoreFiles(worktree))
  await restoreSubmodules(worktree, unsaved)
  if (!hadMore) return
  for (const folder of await looseFolders(worktree)) {
    if (!folders.includes(folder)) removeEmpty(join(worktree, folder))
  }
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

async function restoreEdits(worktree: string, { folder, index, files }: Edits): Promise<boolean> {
  let hadMore: boolean
  try {
    hadMore = await restoreFiles(worktree, { GIT_INDEX_FILE: files })
    replaceIndex(worktree, index)
  } catch (error) {
    const reason = (error as Error).message
    throw new Error(
      `Changes made before the checks could not be brought back. They are kept in ${folder}: run \`GIT_INDEX_FILE=${files} git checkout-index -f -a\` in the worktree. ${reason}`,
      { cause: error },
    )
  }
  rmSync(folder, { recursive: true, force: true })
  return hadMore
}

/**
 * Gives the worktree the files of an index, and no others but those that are ignored. Tells whether there was anything else, if only an
 * empty folder.
 */
async function restoreFiles(worktree: string, env: Readonly<Record<string, string>> = {}): Promise<boolean> {
  await git(worktree, ['checkout-index', '-q', '-f', '-a'], { env })
  if ((await git(worktree, [...OTHERS, '--directory'], { env })) === '') return false
  for (let hidesFiles = true; hidesFiles;) {
    const unknown = splitNul(await git(worktree, OTHERS, { env }))
    const links = await dataLinksAmong(worktree, unknown)
    const created = unknown.filter((path) => !links.has(path))
    for (const path of created) rmSync(join(worktree, path), { recursive: true, force: true })
    // A check may have written ignore rules for what it has written.
    hidesFiles = created.some((path) => basename(path) === '.gitignore')
  }
  return true
}

const OTHERS = ['ls-files', '-o', '-z', '--exclude-standard']

/** The folders without any file that git knows: the outermost, each with a slash at its end. */
async function looseFolders(worktree: string): Promise<readonly string[]> {
  const entries = splitNul(await readGit(worktree, [...OTHERS, '--directory']))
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
