import { existsSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { canonicalPath, inside } from '../../base/paths.ts'
import { readGit, runGit, splitNul } from '../../git/run.ts'
import { copyComposerPackages } from './composerPackages.ts'
import { lendEnvironment } from '../../toolchain/python.ts'
import { borrowDependencies, linksIn, type ReturnDependencies } from './dependencies.ts'
import { lendLocalFiles } from './localFiles.ts'

/**
 * Lends a worktree what is installed and set up in the main checkout, and from `another` worktree what is missing there. For each
 * package of the repository: in a workspace some, or with pnpm all, have a "node_modules" of their own.
 */
export async function borrowAllDependencies(
  worktree: string,
  repoPath: string,
  forMs: number,
  another?: string,
): Promise<ReturnDependencies> {
  const sources = [repoPath, ...(another === undefined ? [] : [another])]
  const patterns = ['package.json', 'composer.json'].map((name) => `:(glob)**/${name}`)
  const files = splitNul(await readGit(worktree, ['ls-files', '-z', '--', ...patterns]).catch(() => ''))
  const installed = async (description: string, packages: string): Promise<readonly (readonly [string, string])[]> => {
    const folders = files
      .filter((file) => basename(file) === description && existsSync(join(worktree, dirname(file))))
      .flatMap((file) => {
        const source = sources.find((place) => existsSync(join(place, dirname(file), packages)))
        return source === undefined ? [] : [[dirname(file), join(source, dirname(file))] as const]
      })
    const ignored = await ignoredIn(
      worktree,
      folders.map(([folder]) => `${join(folder, packages)}/`),
    )
    return folders.filter(([folder]) => ignored.includes(`${join(folder, packages)}/`))
  }
  for (const [folder, source] of await installed('composer.json', 'vendor')) {
    await copyComposerPackages(join(worktree, folder), source)
  }
  const packages = await installed('package.json', 'node_modules')
  const loans = await Promise.all(
    [
      ...packages.map(([folder, source]) => [join(worktree, folder), source] as const),
      ...packages.flatMap(([, source]) => neighboursOf(source, repoPath, worktree)),
    ].map(([folder, source]) => borrowDependencies(folder, source, forMs, () => true)),
  )
  const removals = another === undefined ? [] : [lendEnvironment(worktree, repoPath, another)]
  // What the first has is not taken from the next.
  for (const source of sources) removals.push(await lendLocalFiles(worktree, source, source === another))
  return async () => {
    for (const remove of removals) remove()
    await Promise.all(loans.filter((loan) => loan !== undefined).map((giveBack) => giveBack()))
  }
}

/** Packages that lie beside the main checkout. They have packages of their own, which the copies beside the worktree lack. */
function neighboursOf(source: string, repoPath: string, worktree: string): readonly (readonly [string, string])[] {
  const checkout = canonicalPath(repoPath)
  return linksIn(join(source, 'node_modules')).flatMap((neighbour) => {
    const copy = resolve(worktree, relative(checkout, neighbour))
    return inside(checkout, neighbour) || !existsSync(copy) ? [] : [[copy, neighbour] as const]
  })
}

/** Asks git once for all of them: a large workspace has hundreds. */
async function ignoredIn(worktree: string, folders: readonly string[]): Promise<readonly string[]> {
  if (folders.length === 0) return []
  return splitNul((await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input: folders.join('\0') })).stdout)
}
