/*
 * Turns a folder inside a project into a git repository on "main" with one empty commit, and can
 * record it in the project's settings. The path is checked first, then the rest runs under a lock
 * for that folder: the place is examined, git is initialised if needed, and the first commit is
 * made if there is none. Each step looks at what is already there, so a call that was interrupted
 * can be repeated. Refusals the user can act on have their own error class, and other failures
 * stay plain errors.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { repoScanDepth } from '../../../shared/settings.ts'
import { errorText } from '../../../shared/texts.ts'
import type { Project } from '../../../shared/types.ts'
import { getProject, updateProject } from '../../db/projects.ts'
import { contentsOf } from '../../base/files.ts'
import { entryAt, projectPath } from '../../base/paths.ts'
import { scanRepos } from '../../git/repos.ts'
import { git, GitError, hasCommits, isRepositoryRoot, NO_HOOKS, readGit, UNSIGNED } from '../../git/run.ts'
import { commitArgs } from '../../git/settings.ts'
import { withRepositoryLock } from '../../base/locks.ts'
import { NEW_REPO_PATH } from '../replies.ts'

/** A folder that can't become a repository. The message goes to the user, who has to choose again. */
export class RepositoryPreparationError extends Error {
  override readonly name = 'RepositoryPreparationError'
}

/** Makes the repository and lists it in the project's settings. */
export async function createRepository(project: Project, path: string): Promise<void> {
  // Comes before the scan, which can only list the repository once it exists on disk.
  await prepareRepository(project.path, path)
  const repos = await scanRepos(project.path, repoScanDepth(project.settings))
  // Read and written without a wait, or settings that were saved during the scan would be lost.
  updateProject(project.id, { settings: { ...getProject(project.id).settings, repos } })
}

/** Makes a folder of the project into a repository with one empty commit. Does nothing to one that has commits. */
export async function prepareRepository(projectFolder: string, path: string): Promise<string> {
  const locate = (): string => {
    try {
      return projectPath(projectFolder, path)
    } catch (error) {
      throw new RepositoryPreparationError(errorText(error))
    }
  }
  const target = locate()
  // The project folder itself must be ruled out here: requireFreePlace starts at the target's
  // parent and climbs until it meets the project folder, which it would then never do.
  if (target === resolve(projectFolder) || !NEW_REPO_PATH.test(path)) {
    throw new RepositoryPreparationError(
      `Prepare repository failed in ${target}: choose a new folder inside the project.`,
    )
  }
  return withRepositoryLock(target, async () => {
    try {
      // Resolved once more because the wait for the lock leaves time for the folders on the way to
      // change. Only the check matters here, so the result is dropped.
      locate()
      await requireFreePlace(resolve(projectFolder), target)
      if (!existsSync(join(target, '.git'))) await initRepository(target)
      // Also completes a repository that was initialised earlier but never got its commit.
      if (!(await hasCommits(target))) await commitFirst(target)
      return target
    } catch (error) {
      const message = `Prepare repository failed in ${target}: ${errorText(error)}`
      // The message gains the place, but the class is kept, since it tells callers whether the
      // user has to choose again.
      throw error instanceof RepositoryPreparationError ? new RepositoryPreparationError(message) : new Error(message)
    }
  })
}

async function requireFreePlace(projectFolder: string, target: string): Promise<void> {
  // Looks at the parents only, because the target may itself be a repository. For "outer/inner" it
  // tests "outer" and then the project folder, which is included because the loop ends after the
  // test.
  for (let folder = dirname(target); ; folder = dirname(folder)) {
    if (await isRepositoryRoot(folder)) {
      throw new RepositoryPreparationError(
        `Parent ${folder} is already a repository; choose an existing repository or another folder outside that repository.`,
      )
    }
    if (folder === projectFolder) break
  }
  const found = entryAt(target)
  // Nothing there yet is the plain case: initRepository makes the folder along with missing
  // parents.
  if (!found) return
  if (!found.isDirectory()) {
    throw new RepositoryPreparationError('Target path is not a directory; choose another name.')
  }
  if (!existsSync(join(target, '.git'))) {
    if (contentsOf(target).length === 0) return
    throw new RepositoryPreparationError(
      'Target folder contains files; choose another name or an existing repository from Repos in a follow-up.',
    )
  }
  // A ".git" entry alone proves little: it may be broken, as a file with the text "nothing" is.
  if (!(await isRepositoryRoot(target))) {
    throw new RepositoryPreparationError(
      'Target has invalid Git metadata or belongs to a different repository; restore it or choose another repository in a follow-up.',
    )
  }
}

async function initRepository(target: string): Promise<void> {
  mkdirSync(target, { recursive: true })
  try {
    await git(target, ['init', '-b', 'main'])
  } catch (error) {
    // Git before 2.28 knows no "-b".
    if (!(error instanceof GitError) || !/unknown (?:option|switch)[^]*b|usage: git init/i.test(error.message))
      throw error
    await git(target, ['init'])
    await git(target, ['symbolic-ref', 'HEAD', 'refs/heads/main'])
  }
}

async function commitFirst(target: string): Promise<void> {
  const files = contentsOf(target).filter((name) => name !== '.git')
  // The index is read as well as the folder, since a file can be staged and then deleted from
  // disk. An empty commit on top of either would hide that the user has unfinished work there.
  if (files.length > 0 || (await readGit(target, ['ls-files', '--stage'])) !== '') {
    throw new RepositoryPreparationError(
      'Repository has no commits but contains files or staged changes. Commit them manually before retrying, or choose another repository in a follow-up; contents were kept.',
    )
  }
  // A repository that was initialised elsewhere may point at another branch that has no commits
  // yet. Moving HEAD is harmless to history here, because there is none.
  await git(target, ['symbolic-ref', 'HEAD', 'refs/heads/main'])
  const commit = ['commit', '--no-verify', '--allow-empty', '-m', 'Initial commit']
  await git(target, [...NO_HOOKS, ...UNSIGNED, ...(await commitArgs(target)), ...commit])
}

/** Whether the repository holds nothing but the commit that it was made with. */
export async function isFreshRepo(repository: string): Promise<boolean> {
  // The three reads fail when HEAD has no commit or the folder is no repository, and both count as
  // not fresh.
  try {
    const [count, subject, files] = await Promise.all([
      readGit(repository, ['rev-list', '--count', 'HEAD', '--']),
      readGit(repository, ['log', '-1', '--format=%s']),
      readGit(repository, ['ls-tree', '-r', '--name-only', 'HEAD']),
    ])
    // All three must hold: a second commit, another subject or one file in the commit's tree makes
    // the repository count as used.
    return count.trim() === '1' && subject.trim() === 'Initial commit' && files === ''
  } catch {
    return false
  }
}
