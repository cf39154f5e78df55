/*
 * Turns the run's context into the plain text that tells an agent how the project is laid out. It
 * works from the given context alone and does not look at the disk. The clipping of descriptions
 * is exported so that other tools can shorten them at the same length.
 */
import { cut } from '../../../shared/texts.ts'
import { WORKSPACE_RULE } from '../../launch/projectRules.ts'
import type { ProjectToolsContext, ProjectToolsRepo } from './context.ts'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'

const MAX_DESCRIPTION = 4000

/** The layout of the project, and where in it the run works. */
export function projectOverview(context: ProjectToolsContext): string {
  const { projectName, projectPath, isGitRepo, repos, hiddenRepos, cwd } = context
  return [
    `Project: ${projectName}`,
    `Project folder: ${projectPath}`,
    isGitRepo
      ? 'Layout: the project folder is a single git repository.'
      : `Layout: the project folder is a workspace (not a git repository) containing ${repos.length} visible ${repos.length === 1 ? 'repository' : 'repositories'}.`,
    ...(isGitRepo ? [] : ['', WORKSPACE_RULE]),
    '',
    'Repositories:',
    ...(repos.length > 0 ? repos.map((repo) => describeRepo(repo, context.currentRepo)) : ['(none)']),
    ...(hiddenRepos.length > 0
      ? ['', `Hidden repositories (do not change, not readable): ${hiddenRepos.join(', ')}`]
      : []),
    '',
    `This run works in: ${workplace(context.currentRepo)}`,
    `Working directory: ${cwd}`,
  ].join('\n')
}

function workplace(repo: string | null): string {
  // This comes first because the target is a marker and not a path; the last line would show it as
  // if it were a repository.
  if (repo === WORKSPACE_TARGET) return 'workspace files directly in the project folder (no repository)'
  if (repo === '.') return 'the project repository'
  return repo ?? 'not chosen yet (the project folder)'
}

function describeRepo(
  { path, branch, origin, isNew, manifests, description }: ProjectToolsRepo,
  current: string | null,
): string {
  const facts = [
    `branch ${branch ?? 'unknown'}`,
    origin === null ? 'no origin' : `origin ${origin}`,
    ...(isNew ? ['no commits yet'] : []),
    ...(manifests.length > 0 ? [`manifests: ${manifests.join(', ')}`] : []),
  ]
  const line = `- ${path}${path === current ? ' (current)' : ''} — ${facts.join(', ')}`
  const words = clipDescription(description)
  // Later lines are indented to stay under their list item: "Core\nparts" gives "Core" and, below
  // it, "  parts".
  return words ? `${line}\n  Description (written by the user): ${words.replaceAll('\n', '\n  ')}` : line
}

export function clipDescription(description: string): string {
  const words = description.trim()
  // The length is taken after trimming, so exactly 4000 characters pass uncut. The ellipsis is
  // added on top of what cut returns.
  return words.length > MAX_DESCRIPTION ? `${cut(words, MAX_DESCRIPTION)}…` : words
}
