import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import { inside, targetAt } from '../../base/paths.ts'
import { realPath } from '../../base/realPath.ts'
import type { ProjectToolsContext } from './context.ts'

// Agents are served files of the project and of their working folder, and nothing that the user or a task keeps apart.

/** The real folders of a run. */
export interface Roots {
  readonly project: string
  readonly working: string
  readonly hidden: readonly string[]
}

export function roots({ projectPath, cwd, hiddenRepos }: ProjectToolsContext): Roots {
  const real = (path: string): string => realPath(path) ?? resolve(path)
  return {
    project: real(projectPath),
    working: real(cwd),
    hidden: hiddenRepos.map((repo) => real(join(projectPath, repo))),
  }
}

/** The repository that the run works in, "." for the project folder's own. */
export function currentRepo(context: ProjectToolsContext): string | undefined {
  return context.currentRepo === WORKSPACE_TARGET ? undefined : (context.currentRepo ?? undefined)
}

/** The current repository when it is a folder below the project's: its name then stands before the paths in it. */
function repoFolder(context: ProjectToolsContext): string | undefined {
  const repo = currentRepo(context)
  return repo === '.' ? undefined : repo
}

function worksElsewhere({ cwd, projectPath }: ProjectToolsContext): boolean {
  return resolve(cwd) !== resolve(projectPath)
}

/** Where a path that an agent names may lie: in its own worktree rather than in the main checkout. */
function candidates(context: ProjectToolsContext, input: string): readonly string[] {
  const path = input.trim().replaceAll('\\', '/').replace(/^@/, '')
  if (isAbsolute(path)) return [path]
  const clean = path.replace(/^(\.\/+)+/, '')
  const { cwd, projectPath } = context
  if (!worksElsewhere(context)) return [join(projectPath, clean)]
  const repo = repoFolder(context)
  const inRepo = repo !== undefined && (clean === repo || clean.startsWith(`${repo}/`))
  return [...(inRepo ? [join(cwd, clean.slice(repo.length))] : []), join(cwd, clean), join(projectPath, clean)]
}

/** Why a real path is not served, or nothing. */
export function refusal(path: string, { project, working, hidden }: Roots): string | undefined {
  const inWorking = working !== project && inside(working, path)
  if (!inWorking && !inside(project, path)) return 'is outside the project folder'
  const pieces = relative(inWorking ? working : project, path).split(/[/\\]/)
  if (pieces.some((piece) => piece.toLowerCase() === '.git')) return 'is inside .git metadata'
  // The run's own worktree lies in such a folder too, but above the pieces that are looked at.
  if (pieces.includes('.kivo')) return 'is inside kIVO task data'
  if (hidden.some((root) => inside(root, path) && !inside(root, working))) return 'is inside a hidden repository'
  return undefined
}

type SafePath = { readonly path: string } | { readonly error: string }

/** The real path of what an agent names, unless it must not see it. */
export function resolveSafe(context: ProjectToolsContext, input: string, kind: 'file' | 'dir'): SafePath {
  if (input.trim() === '') return { error: 'Path is empty.' }
  if (input.includes('\0')) return { error: 'Path contains invalid characters.' }
  const served = roots(context)
  let error: string | undefined
  for (const candidate of candidates(context, input)) {
    const path = realPath(candidate)
    const found = path === undefined ? undefined : targetAt(path)
    if (path === undefined || found === undefined) continue
    const reason = refusal(path, served)
    if (reason === undefined && (kind === 'file' ? found.isFile() : found.isDirectory())) return { path }
    error ??=
      reason === undefined
        ? `"${input}" is not a ${kind === 'file' ? 'file' : 'folder'}.`
        : `Refused: "${input}" ${reason}.`
  }
  const where = worksElsewhere(context) ? ' or your working directory' : ''
  return { error: error ?? `"${input}" was not found in the project folder${where}.` }
}

/** A real path as the tools show it: the same for a file of the main checkout and its copy in the worktree. */
export function label(context: ProjectToolsContext, path: string): string {
  const { project, working } = roots(context)
  if (working !== project && inside(working, path)) {
    const own = relative(working, path).split(sep).join('/')
    const repo = repoFolder(context)
    return repo === undefined ? own || '.' : `${repo}/${own}`
  }
  if (!inside(project, path)) return path
  return relative(project, path).split(sep).join('/') || '.'
}
