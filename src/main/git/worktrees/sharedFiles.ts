import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readIfExists } from '../../base/files.ts'
import { installedInPlace } from '../../toolchain/python.ts'
import { TASK_PLACES } from '../run.ts'
import { hooksFolder } from './worktrees.ts'

// The user's hooks, and the environment that their Python project is installed in, serve all worktrees. An agent that sets the
// project up in its own turns them towards that, and they fail the user as soon as it is gone.

/** Their texts before an agent has turned them. */
const known = new Map<string, string>()

/** By path. */
export type SharedFiles = Readonly<Record<string, string>>

/** To be called before an agent works in a worktree of the repository. */
export async function rememberSharedFiles(repo: string): Promise<SharedFiles> {
  const texts: Record<string, string> = {}
  for (const file of await sharedFiles(repo)) {
    const text = readIfExists(file)
    if (text === null) continue
    const isTurned = text.includes(`/${TASK_PLACES}/`)
    // One that led to a worktree before we first saw it can only be guessed.
    if (!isTurned || !known.has(file)) known.set(file, text.replaceAll(/\/\.kivo\/worktrees\/[^/\s"']+/g, ''))
    texts[file] = known.get(file)!
  }
  return texts
}

/** Brings back those that lead to the worktree now. */
export async function returnSharedFiles(repo: string, worktree: string, before: SharedFiles): Promise<void> {
  for (const file of await sharedFiles(repo)) {
    if (!readIfExists(file)?.includes(`/${TASK_PLACES}/${basename(worktree)}`)) continue
    const text = before[file] ?? known.get(file)
    if (text === undefined) rmSync(file)
    else writeFileSync(file, text)
  }
}

async function sharedFiles(repo: string): Promise<readonly string[]> {
  const hooks = await hooksFolder(repo)
  return [...namesIn(hooks).map((name) => join(hooks, name)), ...installedInPlace(repo)]
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => !name.endsWith('.sample'))
  } catch {
    return []
  }
}
