import { fillSubmodules } from '../../git/submodules.ts'
import { guardPackages } from '../../git/worktrees/lent/dependencies.ts'
import { lendNeighbours } from '../../git/worktrees/lent/neighbours.ts'
import { borrowAllDependencies, packageFiles } from '../../git/worktrees/lent/repositoryPackages.ts'
import { renewAutoloaders } from './phpClasses.ts'
import { LONGEST_GATE_MS } from './verification.ts'

// A state of a repository is built wherever a worker or the checks work. Each such place gets what the user's checkout has around
// its tracked files, so that the same state ends in the same way.

/** A task can do without; other tasks' worktrees may be removed meanwhile. */
const warn = (error: unknown): void => console.warn('What lies around a worktree could not be brought there', error)

/** Puts around a worktree what lasts as long as itself. Gives the places of the neighbours. */
export async function surround(
  repoPath: string,
  place: string,
  guarded: boolean,
  another?: string,
): Promise<readonly string[]> {
  await fillSubmodules(repoPath, place).catch(warn)
  await guardPackages(place, repoPath, another).catch(warn)
  return (await lendNeighbours(repoPath, place, guarded ? repoPath : place).catch(warn)) ?? []
}

/**
 * Prepares a worktree for the project's checks. What the main checkout lacks comes from `another`: the worktree of the task whose
 * checks are compared, unless that is guarded. Of what git ignores, those `made` are as in the main checkout. Gives what takes back that
 * which only checks may use.
 */
export async function prepareForChecks(
  repoPath: string,
  place: string,
  guarded: boolean,
  another?: string,
  made?: readonly string[],
): Promise<() => Promise<void>> {
  const source = guarded ? undefined : another
  await surround(repoPath, place, guarded, source)
  if (source !== undefined) await fillSubmodules(source, place).catch(warn)
  const files = packageFiles(place)
  const giveBack = await borrowAllDependencies(place, repoPath, LONGEST_GATE_MS, source, files, made)
  // Composer starts what a project brings along.
  if (!guarded) await renewAutoloaders(place, await files).catch(warn)
  return giveBack
}
