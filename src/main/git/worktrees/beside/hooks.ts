import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { sha256 } from '../../../base/digest.ts'
import { readIfExists } from '../../../base/files.ts'
import { OWN_FILES } from '../../ownFiles.ts'
import { commonGitDir, git, runGit, TASK_PLACES } from '../../run.ts'
import { IN_TASK_PLACE, namesPlace } from '../validate.ts'
import { settingValues } from '../../settings.ts'
import { hooksFolder } from '../../hooks/folder.ts'
import { stepsOf } from './said.ts'

// The user's hooks serve all worktrees. Whoever sets the project up in a task's own turns them towards that, and they fail the
// user, who may never land the task.

/** What they held before anybody has turned them, by repository and path. */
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
    for (const file of hooksOf(repo)) {
      const text = hookAt(file)
      if (text === undefined) continue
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
 * Brings back what leads to the worktree now, and what the work has written or removed. All else may be the user's: that stays, and is
 * told.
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
    const files = hooksOf(repo)
    // Tools keep the hook that they replace under another name, and refuse to do it twice.
    const movedTo = (text: string): string | undefined =>
      files.find((file) => before[file] === undefined && hookAt(file) === text)
    const known = Object.keys(before).filter((file) => file !== HOOKS_SETTING)
    for (const file of new Set([...known, ...files])) {
      const [name, now, text] = [basename(file), hookAt(file), before[file]]
      if (now === text) continue
      const moved = text === undefined ? undefined : movedTo(text)
      if (isTasks(repo, worktree, name, now ?? text ?? '', commands)) {
        if (now === undefined) tell(`This task had removed the hook ${name}. It is there again.`)
        else if (!namesPlace(worktree, now)) {
          const kept = keepHook(repo, name, now)
          tell(`This task had set up the hook ${name}. It was taken out and is kept in ${kept}.`)
        }
        if (text === undefined) rmSync(file)
        else if (moved) renameSync(moved, file)
        else writeHook(file, text)
      } else if (text !== undefined || !name.includes('.')) {
        const done = now === undefined ? 'removed' : text === undefined ? 'set up' : 'replaced'
        const kept = text === undefined ? '' : ` What it held is kept in ${moved ?? keepHook(repo, name, text)}.`
        tell(`The hook ${name} was ${done} while this task was at work, and it may have done that.${kept}`)
      }
    }
  } catch (error) {
    console.warn('A hook of the user may still lead to a worktree', error)
  }
}

const LINK = 'link to '

/** Its text, or where it leads. */
function hookAt(file: string): string | undefined {
  const isLink = lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()
  return isLink ? LINK + resolve(dirname(file), readlinkSync(file)) : (readIfExists(file) ?? undefined)
}

function writeHook(file: string, text: string): void {
  if ([text, hookAt(file)].some((each) => each?.startsWith(LINK))) rmSync(file, { force: true })
  if (text.startsWith(LINK)) symlinkSync(relative(dirname(file), text.slice(LINK.length)), file)
  else writeFileSync(file, text, { mode: 0o755 })
}

/** Gives the path of a copy that nothing replaces. */
function keepHook(repo: string, name: string, text: string): string {
  const kept = join(commonGitDir(repo), OWN_FILES.keptHooks, `${name}-${sha256(text).slice(0, 8)}`)
  mkdirSync(dirname(kept), { recursive: true })
  writeHook(kept, text)
  return kept
}

function isTasks(repo: string, worktree: string, name: string, text: string, commands: readonly string[]): boolean {
  if (namesPlace(worktree, text)) return true
  const steps = commands.flatMap(stepsOf)
  const written = steps.flatMap(writtenBy)
  return (
    steps.some((step) =>
      step.some((word, at) => INSTALLS.test(`${basename(word)} ${step[at + 1]}`) && text.includes(basename(word))),
    ) ||
    written.some((path) => GIT_FOLDER.test(path) && HOOK.exec(path)?.[1] === name) ||
    // After "cd" it may be any file of that name.
    (written.includes(name) && needsTask(repo, worktree, text))
  )
}

const INSTALLS = /^(?:pre-commit|lefthook|overcommit|husky|lfs) (?:un|--)?install$/

/** "$(git rev-parse --git-common-dir)/hooks/pre-commit" */
const GIT_FOLDER = /[$`)]|\.git\//
const HOOK = /\bhooks[)`]*\/+([^/)`,]+)[)`,]*$/

const COPIES = /^(?:cp|ln|install) /
const CHANGES = /^(?:tee|mv|rm|chmod|edit|sed -i)\b/

/** The files that a command writes, moves or removes. Most commands only look at those that they name. */
function writtenBy(step: readonly string[]): readonly string[] {
  const end = step.findIndex((word) => word.startsWith('>'))
  const files = end === -1 ? step : step.slice(0, end)
  const [from = '', to = ''] = files.slice(-2)
  // Perhaps a folder: "cp hooks/pre-commit .git/hooks"
  const target = [to, join(to, basename(from))]
  const run = files.join(' ')
  const changed = COPIES.test(run) ? target : CHANGES.test(run) ? [...files, ...target] : []
  return [...changed, ...step.filter((_, at) => step[at - 1]?.startsWith('>'))]
}

/** A hook may call a tool whose settings are part of the task, and fails without them. */
function needsTask(repo: string, worktree: string, text: string): boolean {
  const names = text.match(/[\w-]*[./][\w./-]*/g) ?? []
  return names.some(
    (name) =>
      existsSync(join(worktree, name)) && !existsSync(join(repo, name)) && !(isAbsolute(name) && existsSync(name)),
  )
}

/** "npx husky" may lead it to a folder that only the worktree has. In the user's checkout, git-lfs then writes its own hooks there. */
async function returnHooksSetting(repo: string, worktree: string, before: string): Promise<void> {
  if (before === (await hooksSetting(repo))) return
  const folder = await hooksFolder(repo)
  const isEmpty = namesIn(folder).every((name) => readIfExists(join(folder, name))?.includes('git lfs'))
  const isOnlyThere = isEmpty && namesIn(join(worktree, relative(repo, folder))).length > 0
  if (!isOnlyThere && !namesPlace(worktree, folder)) return
  await runGit(repo, ['config', '--unset-all', HOOKS_SETTING])
  // Elsewhere it may stand in the settings for all of the user's repositories.
  if (before !== '' && (await hooksSetting(repo)) !== before) await git(repo, ['config', HOOKS_SETTING, before])
}

async function hooksSetting(repo: string): Promise<string> {
  return (await settingValues(repo, HOOKS_SETTING)).at(-1) ?? ''
}

/** Others lie among the project's files, of which each worktree has its own, or serve all of the user's repositories. */
function hooksOf(repo: string): readonly string[] {
  const hooks = join(commonGitDir(repo), 'hooks')
  return namesIn(hooks).map((name) => join(hooks, name))
}

function namesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => !name.endsWith('.sample'))
  } catch {
    return []
  }
}
