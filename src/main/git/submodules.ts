import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { inside } from '../base/paths.ts'
import type { RawChange } from './rawChanges.ts'
import {
  commonGitDir,
  git,
  type GitOptions,
  linkedGitDir,
  NOT_IN_SUBMODULES,
  readGit,
  resolveGitDir,
  splitNul,
} from './run.ts'
import { unlessMissing } from './worktrees/validate.ts'

// Work in a repository inside the worktree: the task's own commits hold no more of it than a commit's id.
// Its settings can name programs that git runs as soon as it looks for changes in there, and an agent may have written
// them: a guarded one could leave its sandbox that way.

const LINK_MODE = '160000'

/** How an index writes this mode. Reading all of it takes long in a large repository, and most have no such entry. */
const LINK_MODE_BYTES = Buffer.from([0, 0, 0xe0, 0])

/** Repositories inside a checkout that its index links to: submodules, or what an agent has put in their place. */
export async function linkedRepositories(checkout: string, options: GitOptions): Promise<readonly string[]> {
  return (await linksIn(checkout, options)).filter((path) => existsSync(join(checkout, path, '.git')))
}

/** The places of all links in the index. Where nothing is now, an agent can have made a repository a moment later. */
export async function linksIn(checkout: string, { env }: GitOptions): Promise<readonly string[]> {
  const file = env?.['GIT_INDEX_FILE'] ?? join(resolveGitDir(checkout), 'index')
  if (!existsSync(file)) return []
  const index = readFileSync(file)
  // Behind "link" stands the name of another index, which holds most entries.
  if (!index.includes(LINK_MODE_BYTES) && !index.includes('link')) return []
  const entries = splitNul(await git(checkout, ['ls-files', '--stage', '-z'], env ? { env } : {}))
  const links = entries
    .filter((entry) => entry.startsWith(LINK_MODE))
    .map((entry) => entry.slice(entry.indexOf('\t') + 1))
  return [...new Set(links)]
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
  if ((await look('status', '--porcelain', NOT_IN_SUBMODULES)) !== '') return true
  // What was fetched for it without a branch, as "submodule update" does.
  const fetched = (await look('rev-parse', '-q', '--verify', 'FETCH_HEAD').catch(() => '')).trim()
  const known = ['--not', '--remotes', '--tags', ...(fetched === '' ? [] : [fetched])]
  return (await look('log', '-1', '--format=%h', 'HEAD', '--branches', ...known).catch(() => '')) !== ''
}

/** Commits that a landing would link to as if they were submodules, without naming a place to get them from. */
export async function linksToNowhere(worktree: string, brought: readonly RawChange[]): Promise<readonly string[]> {
  const links = brought.filter((entry) => entry.isLink).map((entry) => entry.path)
  if (links.length === 0) return []
  const args = ['config', '-z', '-f', '.gitmodules', '--get-regexp', '\\.path$']
  const modules = splitNul(await readGit(worktree, args).catch(() => ''))
  const registered = modules.map((entry) => entry.slice(entry.indexOf('\n') + 1))
  return links.filter((path) => !registered.includes(path))
}
