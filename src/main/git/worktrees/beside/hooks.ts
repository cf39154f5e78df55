import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { sha256 } from '../../../base/digest.ts'
import { readIfExists } from '../../../base/files.ts'
import { OWN_FILES } from '../../ownFiles.ts'
import { commonGitDir, git, TASK_PLACES } from '../../run.ts'
import { IN_TASK_PLACE, namesPlace } from '../validate.ts'
import { settingValues } from '../../settings.ts'
import { hooksFolder } from '../../hooks/folder.ts'

// The user's hooks serve all worktrees. Whoever sets the project up in a task's own turns them towards that, and they fail the
// user, who may never land the task.

/** Their texts before anybody has turned them, by repository and path. */
const known = new Map<string, Map<string, string>>()

/** By path. The setting that names the folder of the hooks is among them; without it nothing is known. */
export type SharedHooks = Readonly<Record<string, string>>

const HOOKS_SETTING = 'core.hooksPath'

/** Told to the user: what a change of theirs or of the task has cost them, and where it is kept. */
type Tell = (text: string) => void

export async function rememberHooks(repo: string): Promise<SharedHooks> {
  try {
    const texts: Record<string, string> = { [HOOKS_SETTING]: await hooksSetting(repo) }
    const first = known.get(repo)
    const own = first ?? new Map<string, string>()
    known.set(repo, own)
    for (const file of await hooksOf(repo)) {
      const text = readIfExists(file)
      if (text === null) continue
      const isTurned = text.includes(`/${TASK_PLACES}/`)
      // One that led to a worktree before we first looked can only be guessed. Later ones were made by tasks.
      if (!isTurned || !first) own.set(file, text.replaceAll(IN_TASK_PLACE, ''))
      const before = own.get(file)
      if (before !== undefined) texts[file] = before
    }
    return texts
  } catch (error) {
    console.warn('Hooks could not be read', error)
    return {}
  }
}

/**
 * Brings back what leads to the worktree now, or to something that only the worktree has, and what the work has named. The user may
 * have written it all the same, or removed what is gone: that is kept, and told.
 */
export async function returnHooks(
  repo: string,
  worktree: string,
  before: SharedHooks,
  commands: readonly string[],
  tell: Tell,
): Promise<void> {
  const setting = before[HOOKS_SETTING]
  if (setting === undefined) return
  try {
    await returnHooksSetting(repo, worktree, setting)
    const current = await hooksSetting(repo)
    if (setting !== '' && current !== setting) {
      tell(`Git's setting ${HOOKS_SETTING} was "${setting}" before and is ${current ? `"${current}"` : 'gone'} now.`)
    }
    const files = await hooksOf(repo)
    // Tools keep the hook that they replace under another name, and refuse to do it twice.
    const movedTo = (text: string | undefined): string | undefined =>
      files.find((file) => before[file] === undefined && readIfExists(file) === text)
    for (const file of files) {
      const [now, text] = [readIfExists(file), before[file]]
      if (now === null || now === text) continue
      if (!leadsTo(worktree, now, repo) && !commands.some((command) => installs(command, basename(file)))) continue
      if (!namesPlace(worktree, now)) {
        const kept = keepText(repo, file, now)
        tell(`This task had set up the hook ${basename(file)}. It was taken out and is kept in ${kept}.`)
      }
      const moved = movedTo(text)
      if (text === undefined) rmSync(file)
      else if (moved) renameSync(moved, file)
      else writeFileSync(file, text)
    }
    const hooks = await hooksFolder(repo)
    for (const [file, text] of Object.entries(before)) {
      const [now, moved] = [readIfExists(file), movedTo(text)]
      if (dirname(file) !== hooks || now === text || (now !== null && !moved)) continue
      const kept = moved ?? keepText(repo, file, text)
      tell(`The hook ${basename(file)} was ${now === null ? 'removed' : 'replaced'}. What it held is kept in ${kept}.`)
    }
  } catch (error) {
    console.warn('A hook of the user may still lead to a worktree', error)
  }
}

/** Gives the path of a copy that nothing replaces. */
function keepText(repo: string, file: string, text: string): string {
  const kept = join(commonGitDir(repo), OWN_FILES.keptHooks, `${basename(file)}-${sha256(text).slice(0, 8)}`)
  mkdirSync(dirname(kept), { recursive: true })
  writeFileSync(kept, text, { mode: 0o755 })
  return kept
}

/** As "pre-commit install" does, or whoever writes the file. */
function installs(command: string, hook: string): boolean {
  return command.includes(`hooks/${hook}`) || (/\binstall\b/.test(command) && command.includes(hook))
}

/** A hook may also call a tool whose settings are part of the task, and fails without them. */
function leadsTo(worktree: string, text: string, repo: string): boolean {
  const names = text.match(/[\w-]*[./][\w./-]*/g) ?? []
  const isOnlyThere = (name: string): boolean =>
    existsSync(join(worktree, name)) && !existsSync(join(repo, name)) && !(isAbsolute(name) && existsSync(name))
  return namesPlace(worktree, text) || names.some(isOnlyThere)
}

/** Such a folder may be only in the worktree, or whole only there: git-lfs writes its hooks to wherever the setting leads. */
async function returnHooksSetting(repo: string, worktree: string, before: string): Promise<void> {
  if (before === (await hooksSetting(repo))) return
  const folder = await hooksFolder(repo)
  const missing = namesIn(join(worktree, relative(repo, folder))).filter((name) => !existsSync(join(folder, name)))
  if (existsSync(folder) && missing.length === 0 && !namesPlace(worktree, folder)) return
  await git(repo, ['config', '--unset-all', HOOKS_SETTING])
  // Elsewhere it may stand in the settings for all of the user's repositories.
  if ((await hooksSetting(repo)) !== before) await git(repo, ['config', HOOKS_SETTING, before])
}

async function hooksSetting(repo: string): Promise<string> {
  return (await settingValues(repo, HOOKS_SETTING)).at(-1) ?? ''
}

async function hooksOf(repo: string): Promise<readonly string[]> {
  const hooks = await hooksFolder(repo)
  return namesIn(hooks).map((name) => join(hooks, name))
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => !name.endsWith('.sample'))
  } catch {
    return []
  }
}
