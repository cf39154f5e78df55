import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { canonicalPath, inside, projectPath } from '../../base/paths.ts'
import { commonGitDir, NO_HOOKS } from '../run.ts'
import { readSetting, settingValues } from '../settings.ts'

export async function hooksFolder(repo: string): Promise<string> {
  let named = (await settingValues(repo, 'core.hooksPath')).at(-1) ?? ''
  // Only git knows all that such a beginning may stand for.
  if (/^[~%:]/.test(named)) {
    named = (await readSetting(repo, ['config', '--type=path', 'core.hooksPath'])).replace(/\n$/, '')
  }
  return named === '' ? join(commonGitDir(repo), 'hooks') : resolve(repo, named)
}

/**
 * Arguments that make git run the main checkout's hooks in steps that nobody watches. Hooks that lie among the project's files
 * don't run then, neither the worktree's nor those of the main checkout: an agent may have written them.
 */
export async function unattendedHooks(repo: string): Promise<readonly string[]> {
  const folder = canonicalPath(await hooksFolder(repo))
  const isProjectFile = inside(canonicalPath(repo), folder) && !inside(canonicalPath(commonGitDir(repo)), folder)
  return isProjectFile ? NO_HOOKS : ['-c', `core.hooksPath=${folder}`]
}

/**
 * Tools like husky make a folder of hooks among the project's files, with an ignore file that hides it and itself. In the
 * worktree other programs may write hooks there, as git-lfs does, and they would become part of the task.
 */
export async function hideHooks(repo: string, worktree: string): Promise<void> {
  const place = relative(canonicalPath(repo), canonicalPath(await hooksFolder(repo)))
  const hidden = join(repo, place, '.gitignore')
  if (!inside(repo, hidden) || !existsSync(hidden) || !/^\*$/m.test(readFileSync(hidden, 'utf8'))) return
  const target = projectPath(worktree, join(place, '.gitignore'))
  if (existsSync(target)) return
  mkdirSync(dirname(target), { recursive: true })
  copyFileSync(hidden, target)
}
