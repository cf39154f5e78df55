import { createHash } from 'node:crypto'
import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { setImmediate as nextLoop } from 'node:timers/promises'
import { asRecord, parseJson } from '../../shared/json.ts'
import { repoScanDepth, WORKSPACE_TARGET } from '../../shared/settings.ts'
import { cut } from '../../shared/texts.ts'
import type { RepoFile, RepoStatus } from '../../shared/types.ts'
import { isCheckout } from '../base/gitFolders.ts'
import { assertReadableFolder, canonicalPath, composedName, projectPath } from '../base/paths.ts'
import { inEach } from './inEach.ts'
import { gitRefusal } from './plantedSettings.ts'
import { readStatus, type StatusAnswer } from './readStatuses.ts'
import {
  checkedOutBranch,
  commonGitDir,
  GitError,
  hasCommits,
  isMerging,
  isRepositoryRoot,
  READ_ONLY_ENV,
  readGit,
  runGit,
  splitNul,
} from './run.ts'

// Repositories of a project, each named by its path relative to the project folder; "." is the folder itself.

/** Folders that hold other people's repositories or none; every folder with a leading dot is skipped as well. */
export const SKIP_DIRS: ReadonlySet<string> = new Set([
  'node_modules',
  '.kivo',
  '.git',
  'dist',
  'build',
  'out',
  'vendor',
  'Pods',
  '.venv',
])

const MANIFESTS = [
  'package.json',
  'go.mod',
  'Cargo.toml',
  'pyproject.toml',
  'Gemfile',
  'pubspec.yaml',
  'build.gradle',
  'build.gradle.kts',
  'Package.swift',
  'Dockerfile',
  'config/deploy.yml',
]

const MAX_DESCRIPTION = 200

/** Folders looked into in one go, before other work gets its turn. */
const BATCH = 100

/** Repositories down to the depth, also those inside other repositories. */
export async function scanRepos(root: string, depth?: number): Promise<readonly string[]> {
  const maxDepth = repoScanDepth({ repoScanDepth: depth })
  const found: string[] = []
  // Grows while it is walked through.
  const places = [{ path: '', level: 0 }]
  for (const [position, { path, level }] of places.entries()) {
    if (position % BATCH === BATCH - 1) await nextLoop()
    const folder = join(root, path)
    if (isCheckout(folder)) found.push(path || '.')
    if (level === maxDepth) continue
    for (const entry of entriesOf(folder)) {
      // A link counts as no folder.
      if (!entry.isDirectory() || entry.name.startsWith('.') || SKIP_DIRS.has(entry.name)) continue
      const name = composedName(entry.name)
      places.push({ path: path ? `${path}/${name}` : name, level: level + 1 })
    }
  }
  return found.sort((a, b) => Number(b === '.') - Number(a === '.') || a.localeCompare(b))
}

/** To wait for each folder takes ten times as long as to read it. */
function entriesOf(folder: string): readonly Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** Those that lie in no other one. */
function outermost(repos: readonly string[]): readonly string[] {
  return repos.filter((path) => !repos.some((other) => path.startsWith(`${other}/`)))
}

/** Levels of folders above which nearly all repositories lie. */
export const USUAL_DEPTH = 3

/** How deep a scan must go for all repositories: a course may have those of its students in a folder for each year. */
export async function depthOfRepos(root: string): Promise<number> {
  const found = await scanRepos(root, USUAL_DEPTH)
  return found.includes('.') ? 1 : Math.max(1, ...outermost(found).map((path) => path.split('/').length))
}

/** Repositories inside a checkout whose files it doesn't hold: projects of their own. */
export async function innerRepos(checkout: string, depth?: number): Promise<readonly string[]> {
  return withoutTracked(
    checkout,
    (await scanRepos(checkout, depth)).filter((path) => path !== '.'),
  )
}

/** Those of them in which these files would lie. */
export function innerReposAround(checkout: string, files: readonly string[]): Promise<readonly string[]> {
  const folders = new Set<string>()
  for (const file of files) {
    for (let folder = dirname(file); folder !== '.' && !folders.has(folder); folder = dirname(folder))
      folders.add(folder)
  }
  return withoutTracked(
    checkout,
    [...folders].filter((folder) => isCheckout(join(checkout, folder))),
  )
}

/** Submodules belong to the checkout, and so do folders that only somebody's "git init" has made look like another. */
async function withoutTracked(checkout: string, repos: readonly string[]): Promise<readonly string[]> {
  if (repos.length === 0) return []
  const tracked = splitNul(await readGit(checkout, ['--literal-pathspecs', 'ls-files', '-z', '--', ...repos]))
  return repos.filter((repo) => !tracked.some((path) => isNested(path, [repo])))
}

/** The repository further up that has files of the folder, such as that of a package. */
export async function repositoryAround(folder: string): Promise<string | undefined> {
  const path = canonicalPath(folder)
  let top = dirname(path)
  while (!isCheckout(top)) {
    if (top === dirname(top)) return undefined
    top = dirname(top)
  }
  // Many keep the settings of their home folder in a repository, and other projects below it.
  const held = await readGit(top, ['ls-tree', '-z', 'HEAD', '--', relative(top, path)]).catch(() => '')
  return held === '' ? undefined : top
}

/** The folder of the repository that a task is bound to. */
export function repoRoot(projectFolder: string, binding: string | null): string {
  if (binding === WORKSPACE_TARGET) throw new GitError('Workspace files have no git repository or worktree.')
  const repo = binding || '.'
  if (repo === '.' && !isCheckout(projectFolder)) {
    throw new GitError(
      `Resolve task repository failed in ${projectFolder}: the project folder is not a git repository. Restore the original repository path or reattach the task to its repository and worktree; files and history were kept.`,
    )
  }
  return projectPath(projectFolder, repo)
}

export type TaskTargets =
  { readonly kind: 'single'; readonly repo: '.' } | { readonly kind: 'multi'; readonly repos: readonly string[] }

/** Where new tasks may work. A repository inside another one belongs to that one. */
export async function taskTargets(
  projectFolder: string,
  { hidden = [], depth }: { readonly hidden?: readonly string[]; readonly depth?: number } = {},
): Promise<TaskTargets> {
  await assertReadableFolder(projectFolder)
  if (await isRepositoryRoot(projectFolder)) return { kind: 'single', repo: '.' }
  const found = (await scanRepos(projectFolder, depth)).filter((path) => path !== '.')
  return { kind: 'multi', repos: outermost(found).filter((path) => !hidden.includes(path)) }
}

export interface RepoOverview {
  readonly path: string
  readonly branch: string | null
  /** The URL of the remote "origin". */
  readonly origin: string | null
  readonly hasCommits: boolean
  readonly manifests: readonly string[]
  readonly description: string | null
}

export async function describeRepos(projectFolder: string, paths: readonly string[]): Promise<readonly RepoOverview[]> {
  await learnOrigins(paths.map((path) => repoRoot(projectFolder, path)))
  return Promise.all(
    paths.map(async (path): Promise<RepoOverview> => {
      const folder = repoRoot(projectFolder, path)
      const [committed, branch, origin, manifests, description] = await Promise.all([
        hasCommits(folder),
        checkedOutBranch(folder).catch(() => null),
        originUrl(folder).catch(() => null),
        findManifests(folder),
        describeRepo(folder),
      ])
      return { path, branch, origin, hasCommits: committed, manifests, description }
    }),
  )
}

/** Git's exit code for it. */
const NO_SUCH_REMOTE = 2

const origins = new Map<string, { readonly state: string; readonly url: Promise<string | null> }>()

/** Every agent is told, and a process takes much longer than a look at whether the repository's settings have changed. */
function settingsState(folder: string): string {
  const { size, mtimeMs } = statSync(join(commonGitDir(folder), 'config'))
  return `${size} ${mtimeMs}`
}

const ASKED_AT_ONCE = 8

/** Asks for those not known yet, of many repositories a group at a time. */
async function learnOrigins(folders: readonly string[]): Promise<void> {
  const unknown = folders.flatMap((folder) => {
    try {
      const state = settingsState(folder)
      return origins.get(folder)?.state === state ? [] : [{ folder, state }]
    } catch {
      return []
    }
  })
  const together = Math.ceil(unknown.length / ASKED_AT_ONCE)
  const groups = Array.from({ length: ASKED_AT_ONCE }, (_, at) => unknown.slice(at * together, (at + 1) * together))
  await Promise.all(
    groups.map(async (group) => {
      const asked = group.map(({ folder }) => folder)
      const answers = await inEach(asked, 'git remote get-url origin')
      for (const [at, { folder, state }] of group.entries()) {
        const { code, output = '' } = answers[at] ?? {}
        if (code !== 0 && code !== NO_SUCH_REMOTE) continue
        origins.set(folder, { state, url: Promise.resolve(output.trim() || null) })
      }
    }),
  )
}

async function originUrl(folder: string): Promise<string | null> {
  const state = settingsState(folder)
  const known = origins.get(folder)
  if (known?.state === state) return known.url
  const url = askOrigin(folder)
  origins.set(folder, { state, url })
  try {
    return await url
  } catch (error) {
    // Git may be able to tell the next time.
    if (origins.get(folder)?.url === url) origins.delete(folder)
    throw error
  }
}

async function askOrigin(folder: string): Promise<string | null> {
  const { ok, code, stdout, stderr, failure } = await runGit(folder, ['remote', 'get-url', 'origin'], {
    env: READ_ONLY_ENV,
  })
  if (ok) return stdout.trim() || null
  if (code === NO_SUCH_REMOTE) return null
  throw new GitError(`The origin of ${folder} could not be read: ${stderr.trim() || failure}`)
}

async function findManifests(folder: string): Promise<readonly string[]> {
  const names = await readdir(folder).catch(() => [])
  const projects = names.filter((name) => name.endsWith('.xcodeproj')).sort()
  return [...MANIFESTS.filter((name) => existsSync(join(folder, name))), ...projects]
}

/** What the package manifest says of the repository, or else the first sentence of its README. */
export async function describeRepo(folder: string): Promise<string | null> {
  const manifest = packageText(await readFile(join(folder, 'package.json'), 'utf8').catch(() => ''))
  if (manifest) return clip(manifest)
  const readme = await readFile(join(folder, 'README.md'), 'utf8').catch(() => '')
  const lines = readme.split('\n').map((line) => line.trim())
  const line = lines.find((text) => text !== '' && !text.startsWith('#'))
  return line === undefined ? null : clip(line)
}

function packageText(json: string): string | undefined {
  const { description, name } = asRecord(parseJson(json))
  const texts = [description, name].filter((text) => typeof text === 'string')
  return texts.map((text) => text.trim().replace(/\s+/g, ' ')).find((text) => text !== '')
}

function clip(text: string): string {
  return text.length <= MAX_DESCRIPTION ? text : `${cut(text, MAX_DESCRIPTION - 1)}…`
}

/** Registered repositories inside another one, relative to it. */
export function nestedRepos(repo: string, all: readonly string[]): readonly string[] {
  const prefix = repo === '.' ? '' : `${repo}/`
  return all
    .filter((path) => path !== repo && path !== '.' && path.startsWith(prefix))
    .map((path) => path.slice(prefix.length))
}

export function isNested(path: string, nested: readonly string[]): boolean {
  return nested.some((repo) => path === repo || path.startsWith(`${repo}/`))
}

/** Reads a repository for the user. What fails is told in the record itself. `known` is what git has just answered. */
export async function repoStatus(
  folder: string,
  path = '.',
  exclude: readonly string[] = [],
  known?: StatusAnswer,
): Promise<RepoStatus> {
  const unread: RepoStatus = {
    path,
    absPath: folder,
    name: basename(path === '.' ? folder : path),
    branch: null,
    detached: false,
    upstream: null,
    ahead: 0,
    behind: 0,
    hasCommits: false,
    hasOrigin: false,
    files: [],
  }
  if (!(await isRepositoryRoot(folder))) {
    return { ...unread, error: gitRefusal(canonicalPath(folder)) ?? 'Not a git repository (anymore).' }
  }
  try {
    const { status, remotes } = known ?? (await readStatus(folder))
    const hasOrigin = remotes.split('\n').includes('origin')
    const read = parseStatus(status, exclude)
    const contents = await fingerprint(folder, status, read.files)
    return { ...unread, ...read, contents, hasOrigin, ...(isMerging(folder) ? { merging: true } : {}) }
  } catch (error) {
    return { ...unread, error: (error as Error).message }
  }
}

/** Git's answer names what is staged, but not what stands in files that have changed since. */
async function fingerprint(folder: string, status: string, files: readonly RepoFile[]): Promise<string> {
  const states = files.map(async ({ path }) => {
    const state = await lstat(join(folder, path)).catch(() => undefined)
    return state && `${state.size} ${state.mtimeMs} ${state.ctimeMs}`
  })
  return createHash('sha256')
    .update(JSON.stringify([status, await Promise.all(states)]))
    .digest('base64url')
}

type StatusFields = Pick<RepoStatus, 'branch' | 'detached' | 'upstream' | 'ahead' | 'behind' | 'hasCommits' | 'files'>

/** Fields before the path, by the kind of entry. */
const FIELDS_BEFORE_PATH: Readonly<Record<string, number>> = { '1': 8, '2': 9, u: 10 }

export function parseStatus(output: string, exclude: readonly string[]): StatusFields {
  const headers = new Map<string, string>()
  const files: RepoFile[] = []
  const pieces = output.split('\0').values()
  for (const piece of pieces) {
    const kind = piece.slice(0, piece.indexOf(' '))
    const fieldCount = FIELDS_BEFORE_PATH[kind]
    if (kind === '#') {
      const [, name = '', ...value] = piece.split(' ')
      headers.set(name, value.join(' '))
    } else if (kind === '?') {
      const path = piece.slice(2)
      if (!path.startsWith('.kivo/') && !isNested(path, exclude)) files.push(untrackedFile(path))
    } else if (fieldCount !== undefined) {
      const fields = piece.split(' ')
      const path = fields.slice(fieldCount).join(' ')
      // The source of a rename or copy is a piece of its own.
      const source = kind === '2' ? pieces.next().value : undefined
      const origPath = fields[8]?.startsWith('R') ? source : undefined
      if (!path.startsWith('.kivo/')) files.push(changedFile(path, fields[1] ?? '..', kind === 'u', origPath))
    }
  }
  const branch = headers.get('branch.head')
  const hasCommits = headers.get('branch.oid') !== '(initial)'
  const [, ahead = '0', behind = '0'] = /^\+(\d+) -(\d+)$/.exec(headers.get('branch.ab') ?? '') ?? []
  return {
    branch: branch === undefined || branch === '(detached)' ? null : branch,
    detached: branch === '(detached)',
    // Git also names one that is not there: yet, as in the clone of an empty repository, or any more.
    upstream: (headers.has('branch.ab') && headers.get('branch.upstream')) || null,
    ahead: hasCommits ? Number(ahead) : 0,
    behind: Number(behind),
    hasCommits,
    files,
  }
}

function untrackedFile(path: string): RepoFile {
  return { path, index: '.', worktree: '?', staged: false, unstaged: true, untracked: true, conflicted: false }
}

function changedFile(path: string, letters: string, conflicted: boolean, origPath: string | undefined): RepoFile {
  const index = letters.slice(0, 1)
  const worktree = letters.slice(1)
  return {
    path,
    ...(origPath === undefined ? {} : { origPath }),
    index,
    worktree,
    staged: !conflicted && index !== '.',
    unstaged: conflicted || worktree !== '.',
    untracked: false,
    conflicted,
  }
}
