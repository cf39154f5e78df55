import { isImageAttachment, isImageMimeType, normalizeAttachmentMimeType } from '../../../shared/attachmentTypes.ts'
import { TIERS, WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { AgentConfig, Task } from '../../../shared/types.ts'
import { cut } from '../../../shared/texts.ts'
import type {
  FileAnchor,
  ImageRequest,
  OrchestratorPlan,
  PromptMode,
  RepoContext,
  RepoDescription,
  WorkPlan,
} from '../types.ts'
import { PROJECT_CONTEXT_CONTRACT } from '../../launch/projectRules.ts'
import { TOOL_EFFICIENCY, URL_GUIDANCE } from './rules.ts'

// Prompts are put together from these blocks. A block with nothing to say is empty; any other begins with its own line
// break, so that no prompt shows an empty element.

export interface PromptFiles {
  readonly images?: readonly string[] | undefined
  readonly documents?: readonly string[] | undefined
}

/** What the user adds to a task that was worked on before. */
export interface FollowUp extends PromptFiles {
  readonly text?: string | undefined
  /** What the user said earlier and runs have dealt with. */
  readonly answered?: string | undefined
}

export type PromptTask = Pick<Task, 'title' | 'description' | 'skipReview' | 'attachments'>

const MAX_REPO_DESCRIPTION = 4000

// Attachments

interface FileLabels {
  readonly images: string
  readonly documents: string
}

const TASK_FILES: FileLabels = {
  images: 'Attached images (inspect before starting):',
  documents: 'Attached documents (Markdown/text/PDF — read with file tools):',
}

export const FOLLOWUP_FILES: FileLabels = {
  images: 'Follow-up attached images (inspect):',
  documents: 'Follow-up attached documents (Markdown/text/PDF — read with file tools):',
}

export const UPDATED_FILES: FileLabels = {
  images: 'Updated or newly attached images (inspect):',
  documents: 'Updated or newly attached documents (Markdown/text/PDF — read with file tools):',
}

/** Goes by the names alone; a file of no known type counts as an image. */
export function partitionAttachmentPaths(paths: readonly string[]): {
  readonly images: readonly string[]
  readonly documents: readonly string[]
} {
  const isDocument = (path: string): boolean => {
    const type = normalizeAttachmentMimeType(path, '')
    return type !== null && !isImageMimeType(type)
  }
  return { images: paths.filter((path) => !isDocument(path)), documents: paths.filter(isDocument) }
}

/** Names the files for the agent. Documents among the images join the documents; each is listed once. */
export function attachmentsBlock({ images = [], documents = [] }: PromptFiles, labels = TASK_FILES): string {
  const sorted = partitionAttachmentPaths(images)
  const sections = [
    listSection(labels.images, sorted.images),
    listSection(labels.documents, [...new Set([...sorted.documents, ...documents])]),
  ].filter((section) => section !== '')
  return sections.length > 0 ? `\n\n<attachments>\n${sections.join('\n')}\n</attachments>` : ''
}

export function listSection(title: string, items: readonly string[]): string {
  return items.length > 0 ? `${title}\n${bullets(items)}` : ''
}

// Task

/** The task itself. `said` is what the user has added, which may hold links as well. */
export function taskBlock(task: PromptTask, said = ''): string {
  const mentionsFiles = task.description.includes('@')
  const images = task.attachments.filter(isImageAttachment)
  return [
    `<task>\nTitle: ${task.title}\n\n${task.description || '(no description)'}`,
    mentionsFiles
      ? '\n\n(@path is relative to the project folder; inside a repo worktree drop the leading `<repo>/`.)'
      : '',
    hasUrl(task.description) || hasUrl(said) ? `\n\n${URL_GUIDANCE}` : '',
    '\n</task>',
    attachmentsBlock({
      images: images.map(({ path }) => path),
      documents: task.attachments.filter((file) => !images.includes(file)).map(({ path }) => path),
    }),
  ].join('')
}

export function hasUrl(text: string): boolean {
  return /https?:\/\/\S/i.test(text)
}

export function followUpBlock({ text = '', answered = '', ...files }: FollowUp): string {
  const earlier =
    answered.trim() === ''
      ? ''
      : `\n\n<answered_followups>\n${answered}\n</answered_followups>\nEarlier runs have dealt with these. Keep the result true to them, and do nothing of them a second time.`
  const said = text.trim() === '' ? '' : `\n\n<user_followup>\n${text}\n</user_followup>`
  return earlier + said + attachmentsBlock(files, FOLLOWUP_FILES)
}

export interface EarlierWork {
  readonly place: 'in place' | 'on main'
  /** The branch from which the worktree comes, where that may lack it. */
  readonly beganWithout?: string | undefined
  /** The user has thrown away what was done after that. */
  readonly discarded: boolean
}

export const DISCARDED_NOTE = 'The user discarded everything that was done after that; it is in no branch.'

/** What agents have to know of work that has landed. Nobody judges for them what the user has made of it since. */
export function landedNote(commit: string | null, again: boolean): string {
  if (commit === null) return ''
  const landed = `The earlier result landed as commit ${commit}. The user may have changed, moved or reverted it since: what the files hold counts.`
  return again ? landed : `${landed} Do nothing of it again unless asked.`
}

/** Where changes were applied, and whether a new worktree has them. `onMain` says it for one that comes from there. */
export function appliedPlace(beganWithout: string | undefined, onMain: string): string {
  return beganWithout === undefined
    ? onMain
    : `, but this worktree is a fresh branch from ${beganWithout} and may lack them`
}

/** For a planner: which part of the task is still to be done. */
export function followUpParagraph({ place, beganWithout, discarded }: EarlierWork): string {
  const earlier =
    place === 'in place'
      ? 'The earlier work is committed on this branch; inspect it with the read-only commands `git log` and `git diff main...HEAD`.'
      : (beganWithout === undefined
          ? 'The earlier work is already merged into main, and this worktree is a fresh branch from main.'
          : `The earlier changes were already applied${appliedPlace(beganWithout, '')}.`) +
        (discarded ? ` ${DISCARDED_NOTE}` : '')
  return `Follow-up on an existing task: plan only <user_followup>. ${earlier} Write standalone worker instructions.`
}

// Repository

/** There is no commit to read the changes from. */
export const LOOSE_FILES_REPORT =
  'End a report of completed work with <changed_files>["path"]</changed_files>, a JSON array of workspace-relative paths of files that exist, images generated for you included; leave deleted files out. It serves direct review and is no proof that every change was found.'

export function repoBlock(context: RepoContext | undefined): string {
  if (!context || context.repo === '.' || context.repo === '') return ''
  if (context.repo === WORKSPACE_TARGET) {
    const lines = [
      'Edit loose workspace files directly in place: there is no git worktree, commit or merge. Never create .git, and never follow symbolic links into repositories or out of the workspace.',
      `Forbidden repository folders (including hidden): ${context.others.join(', ') || '(none)'}.`,
      LOOSE_FILES_REPORT,
    ]
    return `\n<workspace>\n${lines.join('\n')}\n</workspace>\n`
  }
  const others = context.others.filter((repo) => repo !== context.repo)
  const lines = [
    `Work only in the repository \`${context.repo}\` on the task branch \`${context.branch ?? 'unknown'}\`. Stay in this worktree and never create .git. Other targets (${others.join(', ') || 'none'}) are separate.`,
    ...(context.isNew ? ['New repository just created (initial commit, no remote): scaffold the project.'] : []),
  ]
  return `\n<repository>\n${lines.join('\n')}\n</repository>\n`
}

/** The user's description of the repository; with project tools the agent reads it through them. */
export function descriptionBlock(description: RepoDescription | undefined, mode: PromptMode): string {
  if (mode.tools || !description || description.text.trim() === '') return ''
  const { repo, text } = description
  return `\n\n<repository_description repo="${repo}">\n${clipDescription(text)}\n</repository_description>`
}

export function clipDescription(text: string): string {
  const description = text.trim()
  return description.length > MAX_REPO_DESCRIPTION ? `${cut(description, MAX_REPO_DESCRIPTION)}…` : description
}

export function contextGuidance(mode: PromptMode): string {
  return `\n\n${mode.tools ? PROJECT_CONTEXT_CONTRACT : TOOL_EFFICIENCY}`
}

// Agents to choose from

/** The numbers are the indexes that a plan's `workerIndex` refers to. */
export function formatRoster(workers: readonly AgentConfig[]): string {
  return workers
    .map(({ provider, model, label, tier = 'standard' }, index) => {
      const name = label && label !== model ? ` (${label})` : ''
      const paid =
        provider === 'openrouter'
          ? ' (OpenRouter: paid fallback, used automatically only when subscriptions are exhausted; do not pick)'
          : ''
      return `  ${index}: ${provider}/${model}${name} [${tier}]${paid}`
    })
    .join('\n')
}

export function formatTiers(): string {
  return TIERS.map(({ id, hint }) => `  - ${id}: ${hint}`).join('\n')
}

// Plan

/** With `requireText`, a plan that says nothing of its own is left out: its task's description already says it all. */
export function planBlock(plan: OrchestratorPlan | undefined, requireText = false): string {
  if (!plan) return ''
  const anchors = fileAnchorsBlock(plan)
  if (requireText && plan.instructions.trim() === '' && anchors === '') return ''
  const criteria = criteriaBlock(plan.acceptanceCriteria)
  return [`\n<plan from="orchestrator">\n${plan.instructions}\n</plan>`, anchors, criteria]
    .filter((part) => part !== '')
    .map((part) => `${part}\n`)
    .join('')
}

export function fileAnchorsBlock({
  targetFiles,
  referenceFiles,
}: Pick<WorkPlan, 'targetFiles' | 'referenceFiles'>): string {
  const targets = targetFiles.map(anchorText)
  return [
    targets.length > 0 ? `<target_files>\n${bullets(targets)}\n</target_files>` : '',
    referenceFiles.length > 0
      ? `Existing patterns to follow:\n<reference_files>\n${bullets(referenceFiles)}\n</reference_files>`
      : '',
  ]
    .filter((part) => part !== '')
    .join('\n')
}

export function anchorText({ path, change }: FileAnchor): string {
  return change === '' ? path : `${path}: ${change}`
}

/** With the prefix "AC", review comments can name a criterion. */
export function criteriaBlock(criteria: readonly string[], prefix: '' | 'AC' = ''): string {
  return criteria.length > 0 ? `<acceptance_criteria>\n${numbered(criteria, prefix)}\n</acceptance_criteria>` : ''
}

/** Tells the worker which bitmaps are there. */
export function generatedImagesBlock(requested: readonly ImageRequest[], saved: readonly string[]): string {
  if (requested.length === 0) return ''
  const missing = requested.map(({ path }) => path).filter((path) => !saved.includes(path))
  return [
    '\n\n<generated_images>',
    'Use these existing bitmap assets; do not regenerate them:',
    bullets(saved) || '(none)',
    'Missing requested images (report these in your summary, and respect the repository/workspace path restrictions):',
    bullets(missing) || '(none)',
    '</generated_images>',
  ].join('\n')
}

// Lists

export function bullets(items: readonly string[]): string {
  return items.map((item) => `- ${item}`).join('\n')
}

export function numbered(items: readonly string[], prefix = ''): string {
  return items.map((item, index) => `${prefix}${index + 1}. ${item}`).join('\n')
}

/** Commands in a sentence. */
export function inCode(commands: readonly string[]): string {
  return commands.map((command) => `\`${command}\``).join(', ')
}
