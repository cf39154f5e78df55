import { fileURLToPath } from 'node:url'
import { present } from '../../../shared/json.ts'
import { getRepoDescription } from '../../../shared/repoSettings.ts'
import type { AgentRole, Project, Task } from '../../../shared/types.ts'
import { isProgram } from '../../agentGuard/script.ts'
import { findTask } from '../../db/tasks.ts'
import { describeRepos, type RepoOverview, taskTargets } from '../../git/repos.ts'
import { isRepositoryRoot } from '../../git/run.ts'
import type { ReviewContext } from '../../review/types.ts'
import { makePrivateFile, type PrivateFile } from '../../base/privateTemp.ts'
import { type RunHistory, runHistorySummary, type TaskHistoryEntry } from './history.ts'

/**
 * All that the project tools server knows besides the project's files, as it was when the run began. It goes to the
 * server as a private file, so it holds no settings, accounts or credentials.
 */
export interface ProjectToolsContext {
  /** Absent in chats. */
  readonly role?: AgentRole
  /** Only for reviewers. */
  readonly review?: ReviewContext
  readonly projectName: string
  readonly projectPath: string
  readonly isGitRepo: boolean
  /** "single" when the project folder is itself a repository. */
  readonly kind: 'single' | 'multi'
  /** Without the hidden ones. */
  readonly repos: readonly ProjectToolsRepo[]
  readonly hiddenRepos: readonly string[]
  /** Relative to the project folder, "@workspace" for loose files, null while none is chosen. */
  readonly currentRepo: string | null
  readonly cwd: string
  readonly task?: ProjectToolsTask
}

export interface ProjectToolsRepo {
  readonly path: string
  readonly branch: string | null
  readonly origin: string | null
  readonly manifests: readonly string[]
  /** The user's own words, or "". */
  readonly description: string
  /** Present while there is no commit. */
  readonly isNew?: true
  readonly hidden: false
}

export interface ProjectToolsTask {
  readonly id: string
  readonly title: string
  readonly description: string
  /** Absolute paths. */
  readonly attachments: readonly string[]
  readonly parentTitle?: string
  readonly parentDescription?: string
  readonly planInstructions?: string
  readonly acceptanceCriteria?: readonly string[]
  /** The latest finished runs, the oldest first. */
  readonly history: readonly TaskHistoryEntry[]
  /** Counts every finished run. */
  readonly totalHistoryCount?: number
}

interface ProjectToolsOptions {
  readonly cwd: string
  readonly currentRepo: string | null
  readonly task?: Task
  readonly role?: AgentRole
  readonly review?: ReviewContext
  readonly planInstructions?: string
  readonly acceptanceCriteria?: readonly string[]
}

/** Gathers what can be read. What can't be is left out, since an agent works better with half of this than with none. */
export async function buildProjectToolsContext(
  project: Project,
  options: ProjectToolsOptions,
): Promise<ProjectToolsContext> {
  const { cwd, currentRepo, task, role, review } = options
  const { hiddenRepos = [], repoDescriptions } = project.settings
  const isGitRepo = await isRepositoryRoot(project.path)
  const repos = await describeRepos(project.path, isGitRepo ? ['.'] : await visibleRepos(project)).catch(() => [])
  return {
    ...present({ role, review: role === 'reviewer' ? review : undefined }),
    projectName: project.name,
    projectPath: project.path,
    isGitRepo,
    kind: isGitRepo ? 'single' : 'multi',
    repos: repos.map((repo) => describeForAgents(repo, repoDescriptions)),
    hiddenRepos: [...hiddenRepos],
    currentRepo,
    cwd,
    ...(task ? { task: describeTask(task, options) } : {}),
  }
}

async function visibleRepos({ path, settings }: Project): Promise<readonly string[]> {
  const targets = await taskTargets(path, {
    ...present({ hidden: settings.hiddenRepos, depth: settings.repoScanDepth }),
  }).catch(() => undefined)
  return targets?.kind === 'multi' ? targets.repos : []
}

function describeForAgents(
  { path, branch, origin, manifests, hasCommits }: RepoOverview,
  descriptions: Readonly<Record<string, string>> | undefined,
): ProjectToolsRepo {
  return {
    path,
    branch,
    origin: safeOrigin(origin),
    manifests,
    description: getRepoDescription(descriptions, path),
    ...(hasCommits ? {} : { isNew: true }),
    hidden: false,
  }
}

/** The URL without a user name, password or token. */
export function safeOrigin(origin: string | null): string | null {
  // A password may hold an "@" of its own, so the last one before the path counts.
  return origin ? origin.replace(/^([a-z][a-z\d+.-]*:\/\/)[^/]*@/i, '$1') : null
}

function describeTask(task: Task, { planInstructions, acceptanceCriteria }: ProjectToolsOptions): ProjectToolsTask {
  const parent = task.parentId === null ? undefined : findTask(task.parentId)
  const { entries, totalCompleted } = readHistory(task.id)
  return {
    id: task.id,
    title: task.title,
    description: task.description,
    attachments: task.attachments.map(({ path }) => path),
    ...(parent ? { parentTitle: parent.title, parentDescription: parent.description } : {}),
    ...(planInstructions?.trim() ? { planInstructions } : {}),
    ...(acceptanceCriteria?.length ? { acceptanceCriteria } : {}),
    history: entries,
    ...(totalCompleted > 0 ? { totalHistoryCount: totalCompleted } : {}),
  }
}

function readHistory(taskId: string): RunHistory {
  try {
    return runHistorySummary(taskId)
  } catch (error) {
    console.warn('The history of a task could not be read for its agent:', error)
    return { entries: [], totalCompleted: 0 }
  }
}

export function writeProjectToolsContext(context: ProjectToolsContext): PrivateFile {
  return makePrivateFile('ptools', 'context.json', JSON.stringify(context))
}

/** The server's program. The build puts it beside the core; there is none when the core runs from its sources. */
export function projectToolsScript(): string | null {
  const path = fileURLToPath(new URL('toolServers/project.js', import.meta.url))
  return isProgram(path) ? path : null
}

export function projectToolsEnabled(project: Project): boolean {
  return project.settings.projectTools !== false && projectToolsScript() !== null
}
