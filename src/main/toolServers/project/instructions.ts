/*
 * Collects the text of the AGENTS.md and CLAUDE.md files that apply to a run and hands it out in
 * pages. The current repository comes first, then the project folder around it, unless the two are
 * one folder. What is found becomes titled sections and what is missing becomes notes, which stand
 * after all sections. A file is read only once its real path has passed the refusal check against
 * the run's roots.
 */
import { join, resolve } from 'node:path'
import { page } from '../pages.ts'
import { WORKSPACE_RULE } from '../../launch/projectRules.ts'
import { realPath } from '../../base/realPath.ts'
import type { ProjectToolsContext } from './context.ts'
import { readIfExists } from '../../base/files.ts'
import { currentRepo, refusal, type Roots, roots } from './paths.ts'
import type { ToolResult } from './results.ts'

const INSTRUCTION_FILES = ['AGENTS.md', 'CLAUDE.md']

/** The instruction files of the run's repository and of the folder around it, word for word. */
export function projectInstructionsTool(context: ProjectToolsContext, scope: unknown, cursor: unknown): ToolResult {
  // Any other value, a misspelt one included, asks for both parts and is not an error.
  const wanted = scope === 'repo' || scope === 'workspace' ? scope : 'all'
  const served = roots(context)
  const repo = currentRepo(context)
  const repoFolders = repositoryFolders(context)
  const sections: string[] = []
  const notes: string[] = []
  const add = (title: string, folders: readonly string[], prefix: string, missing: string): void => {
    const files = INSTRUCTION_FILES.flatMap((name) => {
      // Each name is searched for by itself, so AGENTS.md may come from the worktree while
      // CLAUDE.md comes from the main checkout.
      const text = firstText(folders, name, served)
      return text === undefined ? [] : [`<project_file path="${prefix}${name}">\n${text}\n</project_file>`]
    })
    if (files.length > 0) sections.push(title, ...files)
    else notes.push(missing)
  }

  if (wanted !== 'workspace' && repoFolders.length > 0) {
    const prefix = repo === undefined || repo === '.' ? '' : `${repo}/`
    const missing = 'The repository root has no AGENTS.md or CLAUDE.md.'
    add('Instructions from the repository root:', repoFolders, prefix, missing)
  } else if (wanted !== 'workspace') {
    notes.push(
      "This run has no current repository; use repository_info or read_file for a specific repository's AGENTS.md / CLAUDE.md.",
    )
  }

  // The main checkout is the last entry of repositoryFolders. If it is the project folder itself,
  // the part below is left out, or the same files could be told twice.
  const mainCheckout = repoFolders.at(-1)
  const projectIsRepo = mainCheckout !== undefined && resolve(mainCheckout) === resolve(context.projectPath)
  if (wanted !== 'repo' && !projectIsRepo) {
    if (!context.isGitRepo) sections.push(`Workspace rule: ${WORKSPACE_RULE}`)
    add(
      'Instructions from the project folder (it contains the repositories and describes how they fit together):',
      [context.projectPath],
      '',
      'The project folder has no AGENTS.md or CLAUDE.md.',
    )
  }
  const body = [...sections, ...notes].join('\n\n') || 'No project instruction files found.'
  return page(`project_instructions:${wanted}`, body, cursor)
}

/** Where the current repository's files are looked for: the worktree first, since a task may have changed them. */
function repositoryFolders(context: ProjectToolsContext): readonly string[] {
  const { cwd, projectPath, isGitRepo } = context
  const repo = currentRepo(context) ?? (isGitRepo ? '.' : undefined)
  return repo === undefined ? [] : [cwd, join(projectPath, repo)]
}

function firstText(folders: readonly string[], name: string, served: Roots): string | undefined {
  for (const folder of folders) {
    const path = realPath(join(folder, name))
    const text = path === undefined || refusal(path, served) ? null : readIfExists(path)
    // A blank file counts as missing, so the next folder gets its turn.
    if (text?.trim()) return text
  }
  return undefined
}
