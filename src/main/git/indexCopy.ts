import { randomUUID } from 'node:crypto'
import { constants, copyFileSync, existsSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { OWN_FILES } from './ownFiles.ts'
import { gitWithoutHooks, NO_HOOKS, readGit, resolveGitDir, runGit } from './run.ts'

/**
 * Gives `fn` the environment in which git reads and writes a copy of the checkout's index. The copy starts with what
 * git knows about unchanged files; an empty index would make it read them all.
 */
export async function withIndexCopy<T>(
  checkout: string,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
  original = join(resolveGitDir(checkout), 'index'),
): Promise<T> {
  const folder = makePrivateTemp('index')
  try {
    const index = join(folder, 'index')
    if (existsSync(original)) copyIndex(original, index)
    return await fn({ GIT_INDEX_FILE: index })
  } finally {
    removePrivateTemp(folder)
  }
}

/** The tree, but with these paths as another one has them. */
export async function withFilesOf(
  repo: string,
  tree: string,
  other: string,
  paths: readonly string[],
): Promise<string> {
  const input = await readGit(repo, ['--literal-pathspecs', 'ls-tree', '-z', other, '--', ...paths])
  return withIndexCopy(repo, async (env) => {
    await gitWithoutHooks(repo, ['read-tree', tree], { env })
    await gitWithoutHooks(repo, ['update-index', '--force-remove', '-z', '--stdin'], { env, input: paths.join('\0') })
    await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { env, input })
    return (await gitWithoutHooks(repo, ['write-tree'], { env })).trim()
  })
}

/**
 * The index of a linked worktree as git would have it a moment later. Git doubts each file that was written in the same
 * second as the index, which is most of a new worktree, and reads them all again; what it learns stands in this copy.
 * It lies beside the index, so that it goes with the worktree, and a changed index gets a new one.
 */
export async function refreshedIndex(worktree: string): Promise<string> {
  const gitDir = resolveGitDir(worktree)
  const index = join(gitDir, 'index')
  const { mtimeMs, size } = statSync(index, { throwIfNoEntry: false }) ?? { mtimeMs: Infinity, size: 0 }
  const linked = existsSync(join(gitDir, 'commondir'))
  if (!linked || Date.now() < mtimeMs + 1000) return index
  const refreshed = join(gitDir, `${OWN_FILES.refreshedIndex}${mtimeMs}-${size}`)
  if (existsSync(refreshed)) return refreshed
  for (const name of readdirSync(gitDir))
    if (name.startsWith(OWN_FILES.refreshedIndex)) rmSync(join(gitDir, name), { force: true })
  const making = `${refreshed}-${randomUUID()}`
  copyIndex(index, making)
  const { ok } = await runGit(worktree, [...NO_HOOKS, 'update-index', '-q', '--refresh'], {
    env: { GIT_INDEX_FILE: making },
  })
  if (ok) renameSync(making, refreshed)
  else rmSync(making, { force: true })
  return ok ? refreshed : index
}

/**
 * Copies an index with its time; the target must not exist. Git takes a file of the same size for unchanged, unless the
 * index is no newer than the file: a copy with a time of its own would hide edits made in the second of the last commit.
 */
export function copyIndex(index: string, target: string): void {
  const seconds = Math.floor(statSync(index).mtimeMs) / 1000
  copyFileSync(index, target, constants.COPYFILE_EXCL)
  utimesSync(target, seconds, seconds)
}
