import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { gitWithoutHooks as git, NOT_IN_SUBMODULES, readGit, runGit, splitNul } from '../run.ts'
import { linksIn } from '../submodules.ts'
import { interruptedLanding } from './note.ts'

interface MovedSubmodule {
  readonly path: string
  /** The commits that were linked to before and after. */
  readonly from: string
  readonly to: string
}

/**
 * Checks out the commits to which a landing has moved submodules. Git leaves the old ones there, and the next commit of
 * everything would link back to them. Gives those in which the user has something of their own, or whose commit is not here.
 */
export async function followSubmodules(repo: string, worktree: string): Promise<readonly string[]> {
  const behind: string[] = []
  for (const submodule of await movedSubmodules(repo)) {
    const { path, from } = submodule
    const folder = join(repo, path)
    if (!existsSync(join(folder, '.git')) || (await checkedOut(folder)) !== from) continue
    if (!(await isUntouched(folder)) || !(await follow(repo, worktree, submodule))) behind.push(path)
  }
  return behind
}

async function movedSubmodules(repo: string): Promise<readonly MovedSubmodule[]> {
  const head = interruptedLanding(repo)?.head
  if (head === undefined || (await linksIn(repo, {})).length === 0) return []
  const diff = ['diff', '--cached', '--raw', '--no-renames', '--no-abbrev', '-z', head, '--']
  const pieces = splitNul(await readGit(repo, diff))
  return pieces.flatMap((piece, at) => {
    const [, from, to] = /^:160000 160000 (\w+) (\w+) /.exec(piece) ?? []
    return from && to ? [{ path: pieces[at + 1]!, from, to }] : []
  })
}

async function checkedOut(submodule: string): Promise<string> {
  return (await readGit(submodule, ['rev-parse', 'HEAD']).catch(() => '')).trim()
}

/** Whoever works on a branch there has checked it out themselves. */
async function isUntouched(submodule: string): Promise<boolean> {
  if ((await runGit(submodule, ['symbolic-ref', '--quiet', 'HEAD'])).ok) return false
  return (await readGit(submodule, ['status', '--porcelain', NOT_IN_SUBMODULES]).catch(() => '?')) === ''
}

/** The task's own copy of the submodule has the commit, so that nothing need be fetched from elsewhere. */
async function follow(repo: string, worktree: string, { path, to }: MovedSubmodule): Promise<boolean> {
  const folder = join(repo, path)
  const hasCommit = async (): Promise<boolean> => (await runGit(folder, ['cat-file', '-e', `${to}^{commit}`])).ok
  try {
    const fetch = ['fetch', '--quiet', '--no-tags', '--no-recurse-submodules', join(worktree, path), to]
    if (!(await hasCommit())) await git(folder, fetch)
    await git(repo, ['submodule', '--quiet', 'update', '--recursive', '--no-fetch', '--', path])
    return (await checkedOut(folder)) === to
  } catch (error) {
    console.warn('A submodule could not follow a landing', error)
    return false
  }
}

/** Whether one of the submodules has a commit checked out that is older than the one the repository links to. */
export async function isBehind(repo: string, submodules: readonly string[]): Promise<boolean> {
  for (const path of submodules) {
    const linked = (await readGit(repo, ['rev-parse', `:${path}`])).trim()
    const { code } = await runGit(join(repo, path), ['merge-base', '--is-ancestor', 'HEAD', linked])
    // Git knows nothing at all of a commit that was never fetched.
    if (code !== 1) return true
  }
  return false
}
