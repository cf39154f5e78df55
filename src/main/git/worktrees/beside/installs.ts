import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { readIfExists } from '../../../base/files.ts'
import { isFolder } from '../../../base/paths.ts'
import { type LocalInstall, localInstalls, pythonBases } from '../../../toolchain/python.ts'
import { TASK_PLACES } from '../../run.ts'
import { IN_TASK_PLACE, namesPlace } from '../validate.ts'

// "pip install -e ." leads an environment to wherever it was run, and the user's own serves all worktrees: once the task is gone,
// nobody can import the project any more.

/** The texts of all that the projects which are installed in place have in the user's environments, by path. */
export type Installs = Readonly<Record<string, string>>

/** How they were before any task had installed its own, by repository. */
const known = new Map<string, Installs>()

async function installsOf(repo: string): Promise<readonly LocalInstall[]> {
  return localInstalls(repo, process.env, await pythonBases(repo))
}

export async function rememberInstalls(repo: string): Promise<Installs> {
  const files = (await installsOf(repo)).flatMap((install) => (install.inPlace ? install.files : []))
  const texts = files.flatMap((file) => [[file, readIfExists(file)] as const]).filter(([, text]) => text !== null)
  const before = texts.some(([, text]) => text!.includes(`/${TASK_PLACES}/`)) ? known.get(repo) : undefined
  // Where a task had been there before we first looked, it can only be guessed.
  const now = before ?? Object.fromEntries(texts.map(([file, text]) => [file, text!.replaceAll(IN_TASK_PLACE, '')]))
  known.set(repo, now)
  return now
}

/** Removes what was installed from the worktree, as pip would, and brings back what it had replaced. */
export async function returnInstalls(repo: string, worktree: string, before: Installs): Promise<void> {
  const turned = (await installsOf(repo)).filter(({ source }) => namesPlace(worktree, readIfExists(source) ?? ''))
  if (turned.length === 0) return
  const isReplaced = Object.keys(before).some((file) => !existsSync(file))
  for (const { source, files, inPlace } of turned) {
    // A copy of the task's code works for as long as nobody installs another.
    if (!inPlace && !isReplaced) continue
    // "setup.py develop" notes all projects in one file, and the user may have installed another.
    const lines = source.endsWith('.pth') ? (readIfExists(source) ?? '').split('\n') : []
    const others = lines.filter((line) => line !== '' && !namesPlace(worktree, line))
    for (const file of [...files, source]) if (!isFolder(file)) rmSync(file, { force: true })
    if (source.endsWith('.json')) rmSync(dirname(source), { recursive: true, force: true })
    const added = others.filter((line) => !before[source]?.split('\n').includes(line))
    if (added.length > 0) writeFileSync(source, `${before[source] ?? ''}${added.join('\n')}\n`)
  }
  for (const [file, text] of Object.entries(before)) {
    if (existsSync(file)) continue
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text, { mode: text.startsWith('#!') ? 0o755 : 0o644 })
  }
}
