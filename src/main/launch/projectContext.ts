import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { present } from '../../shared/json.ts'
import { PROGRAMS } from '../../shared/programs/index.ts'
import type { AgentProgram } from '../../shared/programs/program.ts'
import { repoScanDepth } from '../../shared/settings.ts'
import type { AgentConfig, AgentProvider, Project, ProjectContext } from '../../shared/types.ts'
import { repositoryAround, scanRepos } from '../git/repos.ts'
import { isRepositoryRoot } from '../git/run.ts'
import { PROJECT_CONTEXT_CONTRACT, WORKSPACE_RULE } from './projectRules.ts'

export const WORKSPACE_GIT_WARNING =
  'Warning: an agent created .git in the workspace root. Remove it manually if this folder should remain a workspace. kIVO has kept it and all files intact.'

type InstructionFile = 'CLAUDE.md' | 'AGENTS.md'

const READS_NOTHING: Pick<AgentProgram, 'instructionFile' | 'readsFoldersAbove'> = {}

/** A folder's instruction files and git state. */
export async function loadProjectContext(
  folder: string,
  { withRepos = false, scanDepth }: { readonly withRepos?: boolean; readonly scanDepth?: number } = {},
): Promise<ProjectContext> {
  const [claudeMd, agentsMd, isGitRepo, repos] = await Promise.all([
    readText(join(folder, 'CLAUDE.md')),
    readText(join(folder, 'AGENTS.md')),
    isRepositoryRoot(folder),
    withRepos ? scanRepos(folder, scanDepth) : undefined,
  ])
  const partOf = withRepos && !isGitRepo ? await repositoryAround(folder) : undefined
  return { claudeMd, agentsMd, isGitRepo, ...present({ repos, partOf }) }
}

/** The project's repositories, also those inside others, but for the hidden ones. */
export async function visibleRepos({ path, settings }: Project): Promise<readonly string[]> {
  const found = await scanRepos(path, repoScanDepth(settings))
  return found.filter((repo) => !settings.hiddenRepos?.includes(repo))
}

/** The instruction files that an agent would not load by itself. */
export function projectInstructions(
  provider: AgentProvider,
  repository: ProjectContext,
  cwd: string,
  projectFolder?: ProjectContext,
): string {
  const { instructionFile, readsFoldersAbove = false } = provider === 'openrouter' ? READS_NOTHING : PROGRAMS[provider]
  const own = instructionFile ?? 'AGENTS.md'
  const other = own === 'CLAUDE.md' ? 'AGENTS.md' : 'CLAUDE.md'
  const workspace = !(projectFolder ?? repository).isGitRepo
  return paragraphs([
    workspace ? WORKSPACE_RULE : '',
    section(
      'Project instructions from the repository root:',
      repository,
      // A file that git does not track is missing from a task's worktree.
      instructionFile === undefined || !existsSync(join(cwd, own)) ? [own, other] : [other],
    ),
    projectFolder
      ? section(
          'Instructions from the project folder that contains this repository and its sibling repositories:',
          projectFolder,
          readsFoldersAbove ? [other] : [own, other],
        )
      : '',
  ])
}

/** The system instructions of a run that reads the project through its tools. */
export function toolsInstructions(projectIsGitRepo: boolean, includeContract = true): string {
  return paragraphs([projectIsGitRepo ? '' : WORKSPACE_RULE, includeContract ? PROJECT_CONTEXT_CONTRACT : ''])
}

/** The system instructions of an agent that looks at the project folder as a whole. */
export function folderInstructions(
  context: ProjectContext,
  folder: string,
): (agent: Pick<AgentConfig, 'provider'>, mode: { readonly tools: boolean }) => string {
  return ({ provider }, { tools }) =>
    tools ? toolsInstructions(context.isGitRepo, false) : projectInstructions(provider, context, folder)
}

/** Gives a check that tells whether `.git` has appeared in the folder since. */
export function watchWorkspaceGit(folder: string): () => string | undefined {
  const entry = join(folder, '.git')
  const before = existsSync(entry)
  return () => (!before && existsSync(entry) ? WORKSPACE_GIT_WARNING : undefined)
}

function section(title: string, context: ProjectContext, files: readonly InstructionFile[]): string {
  const blocks = files.flatMap((name) => {
    const text = (name === 'CLAUDE.md' ? context.claudeMd : context.agentsMd)?.trim()
    return text ? [`<project_file name="${name}">\n${text}\n</project_file>`] : []
  })
  return blocks.length > 0 ? paragraphs([title, ...blocks]) : ''
}

function paragraphs(parts: readonly string[]): string {
  return parts.filter((part) => part !== '').join('\n\n')
}

function readText(path: string): Promise<string | null> {
  return readFile(path, 'utf8').catch(() => null)
}
