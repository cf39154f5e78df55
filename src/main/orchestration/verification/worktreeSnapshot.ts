import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { git, isRepositoryRoot, NO_HOOKS, PLAIN_PATCH, readGit, resolveGitDir, splitNul } from '../../git/run.ts'

/** One path that git's status names. */
interface StatusPath {
  readonly path: string
  readonly untracked: boolean
  /** In the middle of a merge: no patch can hold it. */
  readonly unmerged: boolean
}

/** Changes inside a submodule are neither in a patch nor brought back by a checkout. */
const OWN_CHANGES = '--ignore-submodules=dirty'

/** A patch that git takes back whatever the user has set for patches to read. */
const EXACT_PATCH = [...PLAIN_PATCH, OWN_CHANGES, '--binary', '--no-textconv', '--no-renames', '--unified=3']

/**
 * Remembers the worktree's changes and gives what brings them back, and undoes everything else that has changed since.
 * Ignored files are left alone. Gives nothing where git can't tell what changes.
 */
export async function snapshotWorktree(worktree: string): Promise<(() => Promise<void>) | undefined> {
  if (!(await isRepositoryRoot(worktree))) return undefined
  let before: readonly StatusPath[]
  let edits: Edits | undefined
  try {
    before = await readStatus(worktree)
    if (before.some(({ unmerged }) => unmerged)) return undefined
    edits = changedPaths(before).length > 0 ? await saveEdits(worktree) : undefined
  } catch (error) {
    console.warn('Could not take a snapshot of the worktree before its checks', error)
    return undefined
  }
  return () => restoreWorktree(worktree, before, edits)
}

async function restoreWorktree(worktree: string, before: readonly StatusPath[], edits?: Edits): Promise<void> {
  let now = await readStatus(worktree)
  if (edits || changedPaths(now).length > 0) {
    await git(worktree, ['reset', '-q', '--', '.'])
    const unstaged = await readStatus(worktree)
    if (changedPaths(unstaged).length > 0) await git(worktree, [...NO_HOOKS, 'checkout', '-q', '--', '.'])
    if (edits) {
      // New files among the edits are in the way of the patch that creates them.
      const edited = new Set(changedPaths(before))
      const created = untrackedPaths(unstaged).filter((path) => edited.has(path))
      remove(worktree, created)
      await applyEdits(worktree, edits)
    }
    // Only now do the ignore rules hold again that held before the checks.
    now = await readStatus(worktree)
  }
  const untrackedBefore = new Set(untrackedPaths(before))
  const created = untrackedPaths(now).filter((path) => !untrackedBefore.has(path))
  remove(worktree, created)
}

interface Edits {
  readonly folder: string
  /** In the order in which they apply. */
  readonly patches: readonly { readonly file: string; readonly command: readonly string[] }[]
}

/** Git writes the patches itself: their bytes are in the encodings of the files. They lie where a crash leaves them. */
async function saveEdits(worktree: string): Promise<Edits> {
  const folder = mkdtempSync(join(resolveGitDir(worktree), 'kivo-edits-'))
  const staged = join(folder, 'staged.patch')
  const unstaged = join(folder, 'unstaged.patch')
  try {
    await readGit(worktree, ['diff', '--cached', ...EXACT_PATCH, `--output=${staged}`])
    await readGit(worktree, ['diff', ...EXACT_PATCH, `--output=${unstaged}`])
  } catch (error) {
    rmSync(folder, { recursive: true, force: true })
    throw error
  }
  const patches = [
    { file: staged, command: ['apply', '--index'] },
    { file: unstaged, command: ['apply'] },
  ]
  return { folder, patches: patches.filter(({ file }) => statSync(file).size > 0) }
}

async function applyEdits(worktree: string, { folder, patches }: Edits): Promise<void> {
  try {
    for (const { file, command } of patches) {
      await git(worktree, [...command, '--whitespace=nowarn', '--no-ignore-whitespace', file])
    }
  } catch (error) {
    const reason = (error as Error).message
    throw new Error(`Changes made before the checks could not be brought back. They are kept in ${folder}. ${reason}`, {
      cause: error,
    })
  }
  rmSync(folder, { recursive: true, force: true })
}

async function readStatus(worktree: string): Promise<readonly StatusPath[]> {
  return statusPaths(await readGit(worktree, ['status', '--porcelain=v1', '-z', '--untracked-files=all', OWN_CHANGES]))
}

/** With -z a renamed or copied path is followed by a field with the path that it had. */
function statusPaths(status: string): readonly StatusPath[] {
  const paths: StatusPath[] = []
  const fields = splitNul(status)
  for (let index = 0; index < fields.length; index += 1) {
    const field = fields[index]!
    const code = field.slice(0, 2)
    const unmerged = code.includes('U') || code === 'AA' || code === 'DD'
    paths.push({ path: field.slice(3), untracked: code === '??', unmerged })
    if (!/[RC]/.test(code)) continue
    index += 1
    paths.push({ path: fields[index]!, untracked: false, unmerged: false })
  }
  return paths
}

/** The paths that git tracks and that differ from the last commit. */
function changedPaths(entries: readonly StatusPath[]): readonly string[] {
  return entries.filter(({ untracked }) => !untracked).map(({ path }) => path)
}

function untrackedPaths(entries: readonly StatusPath[]): readonly string[] {
  return entries.filter(({ untracked }) => untracked).map(({ path }) => path)
}

function remove(worktree: string, paths: readonly string[]): void {
  for (const path of paths) rmSync(join(worktree, path), { recursive: true, force: true })
}
