import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readGit, splitNul } from '../../git/run.ts'
import { borrowDependencies, type ReturnDependencies } from './dependencies.ts'

/**
 * Lends a worktree what is installed in the main checkout, for each package of the repository: in a workspace some, or with
 * pnpm all, have a "node_modules" of their own.
 */
export async function borrowAllDependencies(
  worktree: string,
  repoPath: string,
  forMs: number,
): Promise<ReturnDependencies> {
  const folders = (await packageFolders(worktree)).filter((folder) =>
    existsSync(join(repoPath, folder, 'node_modules')),
  )
  const loans = await Promise.all(
    folders.map((folder) => borrowDependencies(join(worktree, folder), join(repoPath, folder), forMs, worktree)),
  )
  return async () => {
    await Promise.all(loans.filter((loan) => loan !== undefined).map((giveBack) => giveBack()))
  }
}

async function packageFolders(worktree: string): Promise<readonly string[]> {
  const files = await readGit(worktree, ['ls-files', '-z', '--', ':(glob)**/package.json']).catch(() => '')
  return splitNul(files)
    .map(dirname)
    .filter((folder) => existsSync(join(worktree, folder)))
}
