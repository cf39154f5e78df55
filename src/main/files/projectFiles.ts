/*
 * Lists a project's files as sorted paths relative to its folder, with "/" between the parts.
 * Registered repositories are asked through git first; the folder is walked directly only if its
 * root is no repository. All steps fill one set, which removes duplicates and carries the size
 * limit. A cache in front serves repeated calls from the last result or from a listing still under
 * way.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isGitFolder } from '../base/gitFolders.ts'
import { assertReadableFolder, composedName } from '../base/paths.ts'
import { git, isRepositoryRoot } from '../git/run.ts'
import { isNested, nestedRepos, SKIP_DIRS } from '../git/repos.ts'
import { ignoreHidden } from '../git/settings.ts'

const MAX_FILES = 50_000
const MAX_DEPTH = 8
const REUSE_MS = 12_000

/**
 * `listedAt` comes from `performance.now()`, so changes to the system clock don't affect its age.
 */
interface Listing {
  readonly listedAt: number
  readonly files: readonly string[]
}

const listings = new Map<string, Listing>()
const pending = new Map<string, Promise<readonly string[]>>()

/** The project's files, listed at most once in a while however fast the user types. */
export function listProjectFilesCached(
  projectId: string,
  projectPath: string,
  repos: readonly string[],
): Promise<readonly string[]> {
  const known = listings.get(projectId)
  if (known && performance.now() - known.listedAt < REUSE_MS) return Promise.resolve(known.files)
  const running = pending.get(projectId)
  if (running) return running
  // A failed listing is not stored: all callers waiting on it get the error, and the next call
  // starts afresh. The age counts from the end of the listing, so a slow one is also reused for
  // the full 12 seconds.
  const listing = listProjectFiles(projectPath, repos)
    .then((files) => {
      listings.set(projectId, { listedAt: performance.now(), files })
      return files
    })
    .finally(() => pending.delete(projectId))
  pending.set(projectId, listing)
  return listing
}

/** Everything git knows or would add in the registered repositories, else the loose files of the folder. Sorted. */
export async function listProjectFiles(projectPath: string, repos: readonly string[]): Promise<readonly string[]> {
  await assertReadableFolder(projectPath)
  const files = new Set<string>()
  for (const repo of repos) {
    if (files.size >= MAX_FILES) break
    await addRepositoryFiles(files, projectPath, repo, nestedRepos(repo, repos))
  }
  // A failed check counts as no repository, so the loose files are still listed.
  if (!repos.includes('.') && !(await isRepositoryRoot(projectPath).catch(() => false))) {
    await addLooseFiles(files, projectPath, '', 0, new Set(repos))
  }
  // The limit applies before sorting: a cut list isn't the alphabetically first 50,000.
  return [...files].sort()
}

async function addRepositoryFiles(
  files: Set<string>,
  projectPath: string,
  repo: string,
  nested: readonly string[],
): Promise<void> {
  const args = ['--no-optional-locks', 'ls-files', '-z', '--cached', '--others', '--exclude-standard']
  const folder = join(projectPath, repo)
  // A repository where git fails adds nothing, and the others are still listed.
  const output = await git(folder, [...(await ignoreHidden(folder)), ...args]).catch(() => null)
  if (output === null) return
  const prefix = repo === '.' ? '' : `${repo}/`
  // The repository folder is an entry too, such as `app/`, even when it holds no files.
  if (prefix) files.add(prefix)
  for (const path of output.split('\0')) {
    if (files.size >= MAX_FILES) return
    // With `-z` the output ends in a NUL, so the split leaves an empty last part.
    if (path === '' || path.startsWith('.kivo/') || isNested(path, nested)) continue
    files.add(prefix + path)
  }
}

async function addLooseFiles(
  files: Set<string>,
  root: string,
  folder: string,
  depth: number,
  repos: ReadonlySet<string>,
): Promise<void> {
  const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])
  for (const entry of entries) {
    if (files.size >= MAX_FILES) return
    const name = composedName(entry.name)
    const path = folder ? `${folder}/${name}` : name
    // Links are listed but not followed, so a link to a parent folder can't cause a loop.
    if (entry.isFile() || entry.isSymbolicLink()) files.add(path)
    else if (entry.isDirectory() && depth < MAX_DEPTH && !isSkipped(entry.name) && !repos.has(path)) {
      if (!isGitFolder(join(root, path))) await addLooseFiles(files, root, path, depth + 1, repos)
    }
  }
}

/**
 * Asked for folders only: a file such as `.gitignore` is still listed.
 */
function isSkipped(name: string): boolean {
  return name.startsWith('.') || SKIP_DIRS.has(name)
}
