import { existsSync } from 'node:fs'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { canonicalPath, inside } from '../../../base/paths.ts'
import { readGit, runGit, splitNul } from '../../run.ts'
import { copyComposerPackages } from './composerPackages.ts'
import { lendEnvironment } from '../../../toolchain/python.ts'
import { borrowDependencies, linksIn, type ReturnDependencies } from './dependencies.ts'
import { copyLinksOutside, lendFolders } from './folders.ts'
import { lendLocalFiles } from './localFiles.ts'

/** The descriptions of all packages of the repository. */
export async function packageFiles(worktree: string): Promise<readonly string[]> {
  const patterns = ['package.json', 'composer.json'].map((name) => `:(glob)**/${name}`)
  return splitNul(await readGit(worktree, ['ls-files', '-z', '--', ...patterns]).catch(() => ''))
}

/**
 * Lends a worktree what is installed and set up in the main checkout, and from `another` worktree what is missing there. Of what
 * git ignores, those `made` are as in the main checkout, and no other folders come along.
 */
export async function borrowAllDependencies(
  worktree: string,
  repoPath: string,
  forMs: number,
  another?: string,
  files = packageFiles(worktree),
  made: readonly string[] = [],
): Promise<ReturnDependencies> {
  const [givePackagesBack, removeSettings] = await Promise.all([
    lendPackages(worktree, repoPath, forMs, files, another),
    lendSettings(worktree, repoPath, forMs, made, another),
  ])
  // Last: packages that are not there yet would be taken for such folders.
  const { giveBack } = await lendFolders(worktree, repoPath, made, forMs)
  if (another !== undefined) await copyLinksOutside(worktree, another)
  return async () => {
    giveBack()
    removeSettings()
    await givePackagesBack()
  }
}

/**
 * A task's own go first: they never land, so a failure that comes of them is nobody's fault. Not so with those `made` of what the task
 * has changed.
 */
async function lendSettings(
  worktree: string,
  repoPath: string,
  forMs: number,
  made: readonly string[],
  another: string | undefined,
): Promise<() => void> {
  const removals = [] as (() => void)[]
  if (another !== undefined) {
    removals.push(lendEnvironment(worktree, repoPath, another))
    removals.push(await lendLocalFiles(worktree, another, forMs, true, made))
  }
  removals.push(await lendLocalFiles(worktree, repoPath, forMs, false))
  return () => {
    for (const remove of removals) remove()
  }
}

/** For each package of the repository: in a workspace some, or with pnpm all, have a "node_modules" of their own. */
async function lendPackages(
  worktree: string,
  repoPath: string,
  forMs: number,
  descriptions: Promise<readonly string[]>,
  another = repoPath,
): Promise<ReturnDependencies> {
  const files = await descriptions
  const installed = async (description: string, packages: string): Promise<readonly Installed[]> => {
    const folders = files
      .filter((file) => basename(file) === description)
      .map(dirname)
      .filter((folder) => existsSync(join(worktree, folder)))
    const found = folders.flatMap((folder) => {
      const source = [repoPath, another].find((place) => existsSync(join(place, folder, packages)))
      return source === undefined ? [] : [{ folder, source: join(source, folder) }]
    })
    return withIgnored(worktree, found, packages)
  }
  for (const { folder, source } of await installed('composer.json', 'vendor')) {
    await copyComposerPackages(join(worktree, folder), source)
  }
  const present = await installed('package.json', 'node_modules')
  const own = present.map(({ folder, source }) => ({ folder: join(worktree, folder), source }))
  const beside = present.flatMap(({ source }) => neighboursOf(source, repoPath, worktree))
  const lend = ({ folder, source }: Installed): Promise<ReturnDependencies | undefined> =>
    borrowDependencies(folder, source, forMs, () => true)
  const loans = await Promise.all([...own, ...beside].map(lend))
  return async () => {
    await Promise.all(loans.filter((loan) => loan !== undefined).map((giveBack) => giveBack()))
  }
}

/** A package's folder, and the one in which the same has what it needs. */
interface Installed {
  readonly folder: string
  readonly source: string
}

/** Packages that lie beside the main checkout. They have packages of their own, which the copies beside the worktree lack. */
function neighboursOf(source: string, repoPath: string, worktree: string): readonly Installed[] {
  const checkout = canonicalPath(repoPath)
  return linksIn(join(source, 'node_modules')).flatMap((neighbour) => {
    const copy = resolve(worktree, relative(checkout, neighbour))
    return inside(checkout, neighbour) || !existsSync(copy) ? [] : [{ folder: copy, source: neighbour }]
  })
}

/** Asks git once for all of them: a large workspace has hundreds. */
async function withIgnored(
  worktree: string,
  found: readonly Installed[],
  packages: string,
): Promise<readonly Installed[]> {
  if (found.length === 0) return []
  const packagesOf = ({ folder }: Installed): string => `${join(folder, packages)}/`
  const input = found.map(packagesOf).join('\0')
  const ignored = splitNul((await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input })).stdout)
  return found.filter((one) => ignored.includes(packagesOf(one)))
}
