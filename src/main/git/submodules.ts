import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { inside } from '../base/paths.ts'
import { taskWorktreeOf } from '../toolchain/taskWorktree.ts'
import { mayHold } from './indexFile.ts'
import type { RawChange } from './rawChanges.ts'
import {
  commonGitDir,
  git,
  type GitOptions,
  linkedGitDir,
  NOT_IN_SUBMODULES,
  pathOf,
  readGit,
  NO_HOOKS,
  resolveGitDir,
  runGit,
  splitNul,
} from './run.ts'
import { unlessMissing } from './worktrees/validate.ts'

// Work in a repository inside the worktree: the task's own commits hold no more of it than a commit's id.
// Its settings can name programs that git runs as soon as it looks for changes in there, and an agent may have written
// them: a guarded one could leave its sandbox that way.

const LINK_MODE = '160000'

/** Repositories inside a checkout that its index links to: submodules, or what an agent has put in their place. */
export async function linkedRepositories(checkout: string, options: GitOptions): Promise<readonly string[]> {
  return (await linksIn(checkout, options)).filter((path) => existsSync(join(checkout, path, '.git')))
}

/** The places of all links in the index. Where nothing is now, an agent can have made a repository a moment later. */
export async function linksIn(checkout: string, { env }: GitOptions): Promise<readonly string[]> {
  if (!mayHold(env?.['GIT_INDEX_FILE'] ?? join(resolveGitDir(checkout), 'index'), LINK_MODE)) return []
  const entries = splitNul(await git(checkout, ['ls-files', '--stage', '-z'], env ? { env } : {}))
  const links = entries.filter((entry) => entry.startsWith(LINK_MODE)).map(pathOf)
  return [...new Set(links)]
}

/**
 * Fills the submodules of a worktree that the user has filled in the main checkout, from there and without any network. One whose
 * recorded commit the user lacks stays empty: with another one in its place, the next commit would link to that.
 */
export async function fillSubmodules(checkout: string, worktree: string): Promise<void> {
  for (const path of await linksIn(worktree, {})) {
    const [source, target] = [join(checkout, path), join(worktree, path)]
    if (!existsSync(join(source, '.git'))) continue
    if (!existsSync(join(target, '.git')) && !(await fill(worktree, path, source))) continue
    await fillSubmodules(source, target)
  }
}

async function fill(worktree: string, path: string, source: string): Promise<boolean> {
  const name = await submoduleName(worktree, path)
  const recorded = (await runGit(worktree, ['rev-parse', '--verify', '--quiet', `:${path}`])).stdout.trim()
  if (name === undefined || !(await runGit(source, ['cat-file', '-e', `${recorded}^{commit}`])).ok) return false
  const lead = [...NO_HOOKS, '-c', 'protocol.file.allow=always', '-c', `submodule.${name}.url=${source}`]
  try {
    await git(worktree, [...lead, 'submodule', '--quiet', 'update', '--checkout', '--no-fetch', '--', path])
    const target = join(worktree, path)
    const address = (await runGit(source, ['config', 'remote.origin.url'])).stdout.trim()
    if (address !== '') await git(target, ['config', 'remote.origin.url', address])
    // As git notes what it has fetched for a submodule.
    writeFileSync(join(linkedGitDir(target), 'FETCH_HEAD'), `${recorded}\t\t'${recorded}' of ${address}\n`)
    return true
  } catch (error) {
    console.warn('A submodule could not be filled from the main checkout', error)
    empty(worktree, path, join(resolveGitDir(worktree), 'modules', name))
    return false
  }
}

async function submoduleName(worktree: string, path: string): Promise<string | undefined> {
  const modules = await registeredModules(worktree)
  return modules.find((entry) => entry.path === path)?.name
}

/**
 * Empties the submodules that hold nothing of their own, before the worktree comes to another commit: git leaves them as they
 * are, and the next commit would link back to what they hold.
 */
export async function emptySubmodules(worktree: string): Promise<void> {
  const filled = await linkedRepositories(worktree, {})
  const unsaved = filled.length === 0 ? [] : await unsavedSubmodules(worktree)
  for (const path of filled) {
    const gitDir = linkedGitDir(join(worktree, path))
    // Whatever an agent has put there may lead to the user's own.
    const isOwn = inside(join(resolveGitDir(worktree), 'modules'), gitDir)
    if (isOwn && !unsaved.some((other) => inside(path, other))) empty(worktree, path, gitDir)
  }
}

/** Cleans the submodules that hold something of their own now and did not before: a build may leave files there that nobody ignores. */
export async function restoreSubmodules(worktree: string, unsavedBefore: readonly string[]): Promise<void> {
  for (const path of await unsavedSubmodules(worktree)) {
    if (unsavedBefore.includes(path)) continue
    const lead = [...NO_HOOKS, '-c', 'core.fsmonitor=false']
    await git(join(worktree, path), [...lead, 'reset', '--quiet', '--hard'])
    await git(join(worktree, path), [...lead, 'clean', '--quiet', '-ffd'])
  }
}

function empty(worktree: string, path: string, gitDir: string): void {
  for (const folder of [join(worktree, path), gitDir]) rmSync(folder, { recursive: true, force: true })
  mkdirSync(join(worktree, path), { recursive: true })
}

/** A pathspec that leaves out what lies there. */
export function exclude(path: string): string {
  return `:(exclude,literal)${path}`
}

/**
 * Submodules checked out in the worktree that hold changes or commits found nowhere else. They go with the worktree. One
 * whose settings don't lie in the repository's own git folder is not looked into, and counts as changed.
 */
export async function unsavedSubmodules(worktree: string): Promise<readonly string[]> {
  return existsSync(join(worktree, '.gitmodules')) ? unsavedBelow(worktree, commonGitDir(worktree)) : []
}

async function unsavedBelow(checkout: string, common: string): Promise<readonly string[]> {
  const unsaved: string[] = []
  for (const path of await linkedRepositories(checkout, {})) {
    const submodule = join(checkout, path)
    // "git checkout" can leave a link there to a folder in which it has made no repository: nothing is kept in one.
    const gitDir = unlessMissing(() => linkedGitDir(submodule))
    if (gitDir === undefined || !existsSync(join(gitDir, 'HEAD'))) continue
    if (!inside(common, gitDir) || (await holdsMore(submodule))) unsaved.push(path)
    else unsaved.push(...(await unsavedBelow(submodule, common)).map((below) => `${path}/${below}`))
  }
  return unsaved
}

async function holdsMore(submodule: string): Promise<boolean> {
  const look = (...args: readonly string[]): Promise<string> =>
    readGit(submodule, ['-c', 'core.fsmonitor=false', ...args])
  const changes = splitNul(await look('status', '--porcelain', '-z', '--no-renames', NOT_IN_SUBMODULES))
  if (!changes.every((entry) => entry.startsWith('?? ') && isBuiltByUser(submodule, entry.slice(3)))) return true
  // What was fetched for it without a branch, as "submodule update" does.
  const fetched = (await look('rev-parse', '-q', '--verify', 'FETCH_HEAD').catch(() => '')).trim()
  const known = ['--not', '--remotes', '--tags', ...(fetched === '' ? [] : [fetched])]
  return (await look('log', '-1', '--format=%h', 'HEAD', '--branches', ...known).catch(() => '')) !== ''
}

/** What git doesn't know here, and what lies in the user's own copy of the submodule too, is made by building it. */
function isBuiltByUser(submodule: string, path: string): boolean {
  const task = taskWorktreeOf(submodule)
  return task !== undefined && existsSync(join(task.checkout, relative(task.path, submodule), path))
}

/** Commits that a landing would link to as if they were submodules, without naming a place to get them from. */
export async function linksToNowhere(worktree: string, brought: readonly RawChange[]): Promise<readonly string[]> {
  const links = brought.filter((entry) => entry.isLink).map((entry) => entry.path)
  if (links.length === 0) return []
  const registered = (await registeredModules(worktree)).map(({ path }) => path)
  return links.filter((path) => !registered.includes(path))
}

/** The names of those that the user has left empty, for want of access or of room. */
export async function unfilledSubmodules(checkout: string): Promise<readonly string[]> {
  const modules = await registeredModules(checkout)
  return modules.filter(({ path }) => !existsSync(join(checkout, path, '.git'))).map(({ name }) => name)
}

async function registeredModules(
  worktree: string,
): Promise<readonly { readonly name: string; readonly path: string }[]> {
  const args = ['config', '-z', '-f', '.gitmodules', '--get-regexp', '\\.path$']
  return splitNul(await readGit(worktree, args).catch(() => '')).map((entry) => {
    const [key = '', path = ''] = entry.split('\n')
    return { name: key.replace(/^submodule\.|\.path$/g, ''), path }
  })
}
