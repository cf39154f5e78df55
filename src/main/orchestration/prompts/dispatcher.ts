/*
 * Writes the texts by which one task is spread over several repositories. dispatchPrompt shows an
 * agent the repositories, the workers and the planning rules, and asks for assignments;
 * repoTaskDescription then turns one such assignment into the description of a child task. The
 * code keeps no state and puts its texts together from the shared prompt blocks.
 */
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import { getRepoDescription } from '../../../shared/repoSettings.ts'
import type { AgentConfig, ProjectSettingsData } from '../../../shared/types.ts'
import type { RepoOverview } from '../../git/repos.ts'
import { safeOrigin } from '../../toolServers/project/context.ts'
import { parseFileAnchors, parseImageRequests, parseReferenceFiles, parseVerificationCommands } from '../replies.ts'
import type { DispatchAssignment, PromptMode } from '../types.ts'
import {
  anchorText,
  clipDescription,
  contextGuidance,
  type FollowUp,
  followUpBlock,
  formatRoster,
  formatTiers,
  listSection,
  type PromptTask,
  taskBlock,
} from './blocks.ts'
import {
  ANCHOR_PLANNING,
  COST_PLANNING,
  CRITERIA_PLANNING,
  IMAGE_PLANNING,
  ORCHESTRATOR_ASK,
  REVIEW_DISABLED,
  SCOPE_PLANNING,
  verificationPlanning,
} from './rules.ts'

type RepoDescriptions = ProjectSettingsData['repoDescriptions']

interface DispatchPromptInput {
  readonly repos: readonly RepoOverview[]
  /**
   * The roster numbers these by position, so whoever resolves the worker indexes in the answer
   * must use the same list in the same order.
   */
  readonly workers: readonly AgentConfig[]
  readonly followUp: FollowUp
  readonly repoDescriptions: RepoDescriptions
  readonly mode: PromptMode
}

/** Asks which repositories of the project a task changes, and for the plan of each. */
export function dispatchPrompt(task: PromptTask, input: DispatchPromptInput): string {
  const { repos, workers, followUp, repoDescriptions, mode } = input
  // With project tools the agent can look up the details itself, so a repository gets just its
  // path and a mark if it has no commits. Without them the line has to carry everything known.
  const line = mode.tools ? shortLine : (repo: RepoOverview) => overviewLine(repo, repoDescriptions)
  const sources = mode.tools
    ? 'project_overview, project_instructions and selective repository_info'
    : 'repository descriptions, project instructions, README, manifests and code'
  // The parts are joined by single line breaks, so an empty string makes a blank line on purpose,
  // while an optional rule is spread from an array to leave no gap. The follow-up text goes to
  // taskBlock only so that a link in it brings the URL guidance; followUpBlock is what prints it.
  return [
    'Role: read-only multi-repo orchestrator in a non-git project workspace. Choose only the targets that require changes.',
    '<repositories>',
    repos.map(line).join('\n') || '(none)',
    '</repositories>',
    'Hidden repositories are omitted and must not be changed. No task can begin in one without commits: leave it out, or ask the user to make a first commit if the task is about it.',
    `Workspace: the repository "${WORKSPACE_TARGET}" with newRepo false stands for loose workspace files outside all repositories, edited in place without git. It may be combined with repository assignments.`,
    `Inspect candidates read-only via ${sources}.`,
    '',
    taskBlock(task, followUp.text) + followUpBlock(followUp) + contextGuidance(mode),
    '',
    'Each assignment becomes an independent task and worktree, whose workers never share conversations.',
    COST_PLANNING,
    ...(task.skipReview ? [REVIEW_DISABLED] : []),
    'Tiers:',
    formatTiers(),
    'Workers:',
    formatRoster(workers),
    '',
    'The instructions of each assignment must be independently executable (files, decisions, edge cases, verification commands) and must repeat identical shared contracts (endpoints, schemas, types, events, environment variables) in every dependent assignment.',
    SCOPE_PLANNING,
    `${CRITERIA_PLANNING} Per assignment.`,
    `${verificationPlanning("the settings' commands, else a typecheck and the test script where there are such")} Per assignment. A repository without defaults, such as one with nothing but a Makefile, is built and tested by its worker alone: say how.`,
    `${ANCHOR_PLANNING} Paths relative to that repo.`,
    `${IMAGE_PLANNING} List images per assignment using that worktree's paths.`,
    'New repo: only when clearly requested, with newRepo true and a short kebab-case folder directly under the project. kIVO creates an initial commit on main with no remote; the instructions include the scaffolding. Ask through "question" when unclear.',
    ORCHESTRATOR_ASK,
  ].join('\n')
}

function shortLine({ path, hasCommits }: RepoOverview): string {
  return `- ${path}${hasCommits ? '' : ' (no commits yet)'}`
}

/**
 * A repository "api" on main with neither origin nor commits gives "- api — branch main, no
 * origin, no commits yet".
 */
export function overviewLine(repo: RepoOverview, repoDescriptions: RepoDescriptions): string {
  // The prompt shows what safeOrigin returns, not the raw value; an empty result reads as "no
  // origin".
  const origin = safeOrigin(repo.origin)
  const facts = [
    `branch ${repo.branch ?? 'unknown'}`,
    origin ? `origin ${origin}` : 'no origin',
    ...(repo.hasCommits ? [] : ['no commits yet']),
    ...(repo.manifests.length > 0 ? [`manifests: ${repo.manifests.join(', ')}`] : []),
  ]
  const own = repo.description ? ` — "${repo.description}"` : ''
  // This description comes from the project's settings, unlike the quoted one above, which comes
  // with the overview. Clipping also trims it, so one of mere whitespace adds nothing.
  const said = clipDescription(getRepoDescription(repoDescriptions, repo.path))
  // Further lines are indented by four spaces, so that a description with its own bullets is not
  // mistaken for more repositories.
  const description = said === '' ? '' : `\n    Description: ${said.replaceAll('\n', '\n    ')}`
  return `- ${repo.path} — ${facts.join(', ')}${own}${description}`
}

/** The whole description of a child task: its agents see nothing of the dispatcher or of its siblings. */
export function repoTaskDescription(
  parent: Pick<PromptTask, 'title' | 'description'>,
  assignment: DispatchAssignment,
  others: readonly string[],
): string {
  const { repo, newRepo, instructions, acceptanceCriteria } = assignment
  // Parsed ahead of the list because parseReferenceFiles needs the targets too.
  const targets = parseFileAnchors(assignment.targetFiles)
  const images = parseImageRequests(assignment.images).map(({ path, prompt }) => `${path}: ${prompt}`)
  // For the workspace newRepo is ignored. A new repository "api" reads "repository: api, new".
  const place = repo === WORKSPACE_TARGET ? 'workspace files, no git' : `repository: ${repo}${newRepo ? ', new' : ''}`
  // The names are printed as they come, so the caller has to leave this assignment's own target
  // out of them.
  const siblings = others.length > 0 ? ` Other targets (${others.join(', ')}) are changed in separate tasks.` : ''
  // An empty list gives an empty section, which the filter drops, so no heading stands without
  // items. The last two sections are never empty: they tell the worker which part is its own and
  // what the user asked for, with the parent's title standing in for a blank description.
  return [
    instructions.trim(),
    listSection('Acceptance criteria:', acceptanceCriteria),
    listSection('Verification commands:', parseVerificationCommands(assignment.verificationCommands)),
    listSection('Target files:', targets.map(anchorText)),
    listSection('Reference files:', parseReferenceFiles(assignment.referenceFiles, undefined, targets)),
    listSection('Images to generate:', images),
    `---\nPart of "${parent.title}" (${place}).${siblings}`,
    `Original request:\n${parent.description.trim() || parent.title}`,
  ]
    .filter((section) => section !== '')
    .join('\n\n')
}
