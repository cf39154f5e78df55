import { existsSync, rmSync, symlinkSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Env } from '../base/env.ts'
import { namesIn, readIfExists } from '../base/files.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

const ENVIRONMENTS = ['.venv', 'venv']
/** Tells where an installed project came from. */
const SOURCE = 'direct_url.json'
const IMPORT_RULE = /\.pth$|\/__editable__[^/]*\.py$/
const PROJECT_FILES = ['pyproject.toml', 'setup.py', 'setup.cfg']

/**
 * An environment into which a project was installed in place ("pip install -e .") leads to the main checkout, wherever Python
 * starts: a task would be tried out with code that isn't its own. What the worktree has of it comes first here.
 */
export function withOwnPythonSources(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  if (!worktree) return env
  const checkout = canonicalPath(worktree.checkout)
  const isProject = PROJECT_FILES.some((file) => existsSync(join(worktree.path, file)))
  const sources = [
    ...(isProject ? [join(worktree.path, 'src')] : []),
    ...[worktree.path, worktree.checkout]
      .flatMap((place) => installedInPlace(place, env))
      .filter((file) => basename(file) === SOURCE)
      .flatMap((file) => placeOf(readIfExists(file) ?? ''))
      .filter((project) => inside(checkout, project))
      // A task's own environment leads to its worktree, and can serve in another place.
      .map((project) => join(worktree.path, relative(taskWorktreeOf(project)?.path ?? checkout, project)))
      .map((project) => (existsSync(join(project, 'src')) ? join(project, 'src') : project)),
  ].filter((path) => existsSync(path))
  if (sources.length === 0) return env
  const chosen = env['PYTHONPATH'] ? [env['PYTHONPATH']] : []
  return { ...env, PYTHONPATH: [...new Set(sources), ...chosen].join(':') }
}

/** Git ignores the project's environment, so a task's worktree has none until somebody sets it up there. */
export function withProjectPython(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  const programs = [worktree?.path, worktree?.checkout]
    .flatMap((place) => (place === undefined ? [] : ENVIRONMENTS.map((name) => join(place, name, 'bin'))))
    .find((path) => existsSync(join(path, 'python3')))
  return programs === undefined ? env : { ...env, PATH: `${programs}:${env['PATH'] ?? ''}` }
}

/** Lends a worktree the environment that was set up in `another` one, where the main checkout has none. Gives what removes it. */
export function lendEnvironment(worktree: string, checkout: string, another: string): () => void {
  const name = ENVIRONMENTS.find((name) => existsSync(join(another, name, 'bin/python3')))
  const hasOwn = [worktree, checkout].some((place) => ENVIRONMENTS.some((own) => existsSync(join(place, own))))
  if (name === undefined || hasOwn) return () => undefined
  const link = join(worktree, name)
  symlinkSync(join(another, name), link)
  return () => rmSync(link, { force: true })
}

function environmentsOf(checkout: string, env: Env): readonly string[] {
  const active = [env['VIRTUAL_ENV'], env['CONDA_PREFIX']].filter((path) => path !== undefined)
  return [...ENVIRONMENTS.map((name) => join(checkout, name)), ...active]
}

/** The files by which the user's environments find projects where they lie. */
export function installedInPlace(checkout: string, env: Env = process.env): readonly string[] {
  return environmentsOf(checkout, env)
    .map((environment) => join(environment, 'lib'))
    .flatMap((libraries) => namesIn(libraries).map((version) => join(libraries, version, 'site-packages')))
    .flatMap((packages) => namesIn(packages).map((name) => join(packages, name)))
    .flatMap((path) => (path.endsWith('.dist-info') ? [join(path, SOURCE)] : IMPORT_RULE.test(path) ? [path] : []))
}

function placeOf(source: string): readonly string[] {
  try {
    const { url, dir_info: folder } = JSON.parse(source) as { url: string; dir_info?: { editable?: boolean } }
    return folder?.editable ? [canonicalPath(fileURLToPath(url))] : []
  } catch {
    return []
  }
}
