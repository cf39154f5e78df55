import { createHash } from 'node:crypto'
import { existsSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Env } from '../base/env.ts'
import { namesIn, readIfExists } from '../base/files.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { probe } from '../base/processes.ts'
import { cacheFolder } from './buildCaches.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

const ENVIRONMENTS = ['.venv', 'venv']
/** Tells where an installed project came from. */
const SOURCE = 'direct_url.json'
/** What every new environment has is there to install others. */
const INSTALLED = /\/(?!pip-|setuptools-|wheel-)[^/]*\.dist-info$/
const IMPORT_RULE = /\.(?:pth|egg-link)$|\/__editable__[^/]*\.py$/
const PROJECT_FILES = ['pyproject.toml', 'setup.py', 'setup.cfg']
const PYTHON_LIMIT_MS = 10_000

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
      .flatMap((place) => localInstalls(place, env))
      .flatMap(({ source }) => placeOf(readIfExists(source) ?? ''))
      .filter((project) => inside(checkout, project))
      // A task's own environment leads to its worktree, and can serve in another place.
      .map((project) => join(worktree.path, relative(taskWorktreeOf(project)?.path ?? checkout, project)))
      .map((project) => (existsSync(join(project, 'src')) ? join(project, 'src') : project)),
  ].filter((path) => existsSync(path))
  if (sources.length === 0) return env
  const chosen = env['PYTHONPATH'] ? [env['PYTHONPATH']] : []
  return { ...env, PYTHONPATH: [...new Set(sources), ...chosen].join(':') }
}

/** Poetry keeps an environment for each folder in the user's cache. A task's lies in its worktree, and goes with it. */
export function withEnvironmentInWorktree(folder: string, env: Env): Env {
  if (!taskWorktreeOf(folder)) return env
  return { ...env, POETRY_VIRTUALENVS_IN_PROJECT: 'true' }
}

/** Git ignores the project's environment, so a task's worktree has none until somebody sets it up there. */
export function withProjectPython(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  const found = [worktree?.path, worktree?.checkout]
    .flatMap((place) => (place === undefined ? [] : ownEnvironments(place)))
    .filter((path) => existsSync(join(path, 'bin/python3')))
  // "poetry run" makes an empty one where it finds none.
  const environment = found.find((path) => packagesIn(path).some((name) => INSTALLED.test(name))) ?? found[0]
  return environment === undefined ? env : { ...env, PATH: `${join(environment, 'bin')}:${env['PATH'] ?? ''}` }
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
  return [...ownEnvironments(checkout), ...active]
}

/** Poetry names one in the user's cache after the project and a digest of its folder. */
function ownEnvironments(place: string): readonly string[] {
  const kept = join(cacheFolder(), 'pypoetry/virtualenvs')
  const digest = createHash('sha256').update(canonicalPath(place)).digest('base64url').slice(0, 8)
  return [
    ...ENVIRONMENTS.map((name) => join(place, name)),
    ...namesIn(kept)
      .filter((name) => name.includes(`-${digest}-py`))
      .map((name) => join(kept, name)),
  ]
}

const bases = new Map<string, Promise<readonly string[]>>()

/** Where "pip install" writes when the project has no environment of its own: only Python can tell. */
export function pythonBases(checkout: string): Promise<readonly string[]> {
  if (!PROJECT_FILES.some((file) => existsSync(join(checkout, file)))) return Promise.resolve([])
  const question = ['-I', '-c', 'import site, sys; print(sys.prefix, site.getuserbase(), sep="\\n")']
  const answer =
    bases.get(checkout) ??
    probe('python3', question, { cwd: checkout, timeoutMs: PYTHON_LIMIT_MS }).then(({ stdout }) =>
      stdout.split('\n').filter(Boolean),
    )
  bases.set(checkout, answer)
  return answer
}

/** What an installation from a folder has written. */
export interface LocalInstall {
  /** The file that names the folder. */
  readonly source: string
  readonly files: readonly string[]
  /** The project is used where it lies, and not a copy of it. */
  readonly inPlace: boolean
}

/** What was installed from folders in the user's environments. */
export function localInstalls(
  checkout: string,
  env: Env = process.env,
  others: readonly string[] = [],
): readonly LocalInstall[] {
  return [...new Set([...environmentsOf(checkout, env), ...others])].flatMap(packagesIn).flatMap((path) => {
    if (IMPORT_RULE.test(path)) return [{ source: path, files: [path], inPlace: true }]
    const source = join(path, SOURCE)
    const text = path.endsWith('.dist-info') ? readIfExists(source) : null
    return text === null ? [] : [{ source, files: recordedIn(path), inPlace: placeOf(text).length > 0 }]
  })
}

function packagesIn(environment: string): readonly string[] {
  const libraries = join(environment, 'lib')
  return namesIn(libraries)
    .map((version) => join(libraries, version, 'site-packages'))
    .flatMap((packages) => namesIn(packages).map((name) => join(packages, name)))
}

/** Each line is a path, its digest and its size. Poetry writes whole paths. */
function recordedIn(notes: string): readonly string[] {
  const paths = (readIfExists(join(notes, 'RECORD')) ?? '').match(/^[^,\n]+/gm) ?? []
  return paths.filter((path) => !path.endsWith('.pyc')).map((path) => resolve(dirname(notes), path))
}

function placeOf(source: string): readonly string[] {
  try {
    const { url, dir_info: folder } = JSON.parse(source) as { url: string; dir_info?: { editable?: boolean } }
    return folder?.editable ? [canonicalPath(fileURLToPath(url))] : []
  } catch {
    return []
  }
}
