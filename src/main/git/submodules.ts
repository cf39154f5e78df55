import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { BroughtPath } from './mainCheckout.ts'
import { readGit, splitNul } from './run.ts'

// Work in a repository inside the worktree: the task's own commits hold no more of it than a commit's id.

/** Submodules checked out in the worktree that hold changes or commits found nowhere else. They go with the worktree. */
export async function unsavedSubmodules(worktree: string): Promise<readonly string[]> {
  if (!existsSync(join(worktree, '.gitmodules'))) return []
  const unsaved = `$(git status --porcelain)$(git log -1 --format=%h HEAD --branches --not --remotes --tags $(git rev-parse -q --verify FETCH_HEAD))`
  const command = `test -z "${unsaved}" || echo "$displaypath"`
  return (await readGit(worktree, ['submodule', '--quiet', 'foreach', '--recursive', command]))
    .split('\n')
    .filter(Boolean)
}

/** Commits that the task's branch links to as if they were submodules, without naming a place to get them from. */
export async function linksToNowhere(worktree: string, brought: readonly BroughtPath[]): Promise<readonly string[]> {
  const links = brought.filter((entry) => entry.isLink).map((entry) => entry.path)
  if (links.length === 0) return []
  const args = ['config', '-z', '-f', '.gitmodules', '--get-regexp', '\\.path$']
  const modules = splitNul(await readGit(worktree, args).catch(() => ''))
  const registered = modules.map((entry) => entry.slice(entry.indexOf('\n') + 1))
  return links.filter((path) => !registered.includes(path))
}
