import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { Conflict } from '../../git/openConflicts.ts'
import { DECISIONS_TAG } from '../replies.ts'
import type { OrchestratorPlan, PromptMode, RepoContext, RepoDescription, SteeringMessage } from '../types.ts'
import {
  appliedPlace,
  attachmentsBlock,
  bullets,
  contextGuidance,
  descriptionBlock,
  type FollowUp,
  followUpBlock,
  FOLLOWUP_FILES,
  hasUrl,
  inCode,
  numbered,
  partitionAttachmentPaths,
  planBlock,
  type PromptFiles,
  type PromptTask,
  repoBlock,
  taskBlock,
} from './blocks.ts'
import {
  URL_GUIDANCE,
  WORKER_ASK,
  WORKER_CREATE_TASKS,
  WORKER_PROCESSES,
  WORKER_RESULTS,
  WORKER_SCOPE,
  WORKER_SERVERS,
} from './rules.ts'

interface WorkerPromptInput {
  /** Absent: the worker was chosen by hand and plans for itself. */
  readonly plan?: OrchestratorPlan | undefined
  readonly followUp: FollowUp
  /** What has to be known of work that has landed. */
  readonly landedNote?: string
  readonly repoCtx?: RepoContext | undefined
  readonly repoDesc?: RepoDescription | undefined
  readonly mode: PromptMode
  /** The project's own, which kIVO runs after the turn. */
  readonly checks: readonly string[]
  /** The user's own, for a worker in a worktree. */
  readonly checkout: string
}

const WORKSPACE_ROLE =
  'Role: workspace coding agent. Edit files in place without git; the changes are reviewed directly.'

const targetedChecks = (checks: readonly string[]): string =>
  [
    'Implement, and verify with targeted checks only (a few related tests, a typecheck when types changed); never run the whole test suite.',
    'In JS/TS or Ruby projects run only specific test files or examples, such as "npx vitest run test/foo.test.ts", "npx jest path/to/file", "bundle exec rspec spec/foo_spec.rb:42" or "bin/rails test test/foo_test.rb".',
    'Update the snapshots, also pictures, of what the task changes on purpose.',
    `kIVO runs the project checks after your turn, before review, and returns failures: ${inCode(checks)}. Only if none of these runs the tests, run all tests yourself.`,
  ].join(' ')

const OWN_CHECKS = 'Implement and verify: kIVO runs no checks here, so build and test it yourself.'

/** What holds for every turn that does the task's own work. */
function workRules(repoCtx: RepoContext | undefined): readonly string[] {
  const inWorktree = repoCtx?.repo !== WORKSPACE_TARGET
  return [
    WORKER_SCOPE,
    WORKER_PROCESSES,
    WORKER_ASK,
    WORKER_CREATE_TASKS,
    ...(inWorktree ? [WORKER_SERVERS, WORKER_RESULTS] : []),
  ]
}

const FOLLOW_UP_CLOSING = 'Apply the follow-up and reply with concise evidence of the changes and their verification.'

/** The first turn of a worker, with everything there is to know. */
export function workerPrompt(task: PromptTask, input: WorkerPromptInput): string {
  const { plan, followUp, landedNote = '', repoCtx, repoDesc, mode, checkout } = input
  const checks = input.checks.length > 0 ? [...input.checks, ...(plan?.verificationCommands ?? [])] : []
  return [
    repoCtx?.repo === WORKSPACE_TARGET ? WORKSPACE_ROLE : worktreeRole(checks, checkout),
    repoBlock(repoCtx),
    taskBlock(task, followUp.text) +
      descriptionBlock(repoDesc, mode) +
      followUpBlock(followUp) +
      (landedNote && `\n\nNote: ${landedNote}`) +
      planBlock(plan, true) +
      contextGuidance(mode),
    '',
    ...workRules(repoCtx),
    'Reply with concise evidence of the changes and of their verification.',
  ].join('\n')
}

function worktreeRole(checks: readonly string[], checkout: string): string {
  return [
    `Role: coding agent in a dedicated git worktree. ${checks.length > 0 ? targetedChecks(checks) : OWN_CHECKS}`,
    'Never commit, tag, stash, switch branches, push or create .git: kIVO commits and reviews.',
    `What git ignores, such as data, is not in your folder: read it in the user's checkout, ${checkout}, and change nothing there, nor in what its settings lead to elsewhere, such as a database or the results of earlier runs.`,
    'What the tests need of it to run, such as settings or a build, make anew in your folder, and once more after you have changed what it is made of.',
  ].join(' ')
}

interface HumanFeedbackInput extends PromptFiles {
  /** The earlier work is on main, and the worktree is new. */
  readonly applied: boolean
  /** The branch from which that comes, where it may lack the earlier work. */
  readonly beganWithout?: string | undefined
  /** What has to be known of work that has landed. */
  readonly landedNote?: string
  /** The worker goes on in its earlier session. */
  readonly resumed: boolean
  /** Earlier follow-ups and answers of the user, for a worker that doesn't remember them. */
  readonly saidBefore?: string
  readonly repoCtx?: RepoContext | undefined
  readonly repoDesc?: RepoDescription | undefined
  /** Only when the follow-up was planned anew. */
  readonly plan?: OrchestratorPlan | undefined
  readonly mode: PromptMode
}

/** A user's follow-up for the worker. One that remembers the task is told only what is new. */
export function humanFeedbackPrompt(task: PromptTask, comment: string, input: HumanFeedbackInput): string {
  const {
    applied,
    beganWithout,
    landedNote = '',
    resumed,
    saidBefore = '',
    images,
    documents = [],
    repoCtx,
    repoDesc,
    plan,
    mode,
  } = input
  const notes = [
    applied
      ? `Note: the earlier changes were already applied${appliedPlace(beganWithout, ' to main. This worktree is a fresh branch from main that contains them')}; make only the follow-up changes.`
      : '',
    landedNote === '' ? '' : `Note: ${landedNote}`,
    resumed
      ? ''
      : 'Note: you start fresh, without the earlier conversation. Inspect the existing code and commits first.',
  ].filter((note) => note !== '')

  if (mode.continuation) {
    const files = { images: mode.images ?? images, documents: [...documents, ...(mode.documents ?? [])] }
    return [
      ['User follow-up:', ...notes].join('\n'),
      '',
      comment + (hasUrl(comment) ? `\n\n${URL_GUIDANCE}` : '') + attachmentsBlock(files, FOLLOWUP_FILES),
      planBlock(plan),
      ...workRules(repoCtx),
      FOLLOW_UP_CLOSING,
    ].join('\n')
  }
  return [
    'User follow-up on the task below:',
    '',
    taskBlock(task, comment) + descriptionBlock(repoDesc, mode),
    repoBlock(repoCtx),
    ...(notes.length > 0 ? [...notes, ''] : []),
    ...(saidBefore === ''
      ? []
      : [`Said earlier and already dealt with, for your information:\n<earlier>\n${saidBefore}\n</earlier>`, '']),
    comment + attachmentsBlock({ images, documents }, FOLLOWUP_FILES) + planBlock(plan) + contextGuidance(mode),
    '',
    ...workRules(repoCtx),
    FOLLOW_UP_CLOSING,
  ].join('\n')
}

/** What the user has said while the agents worked. Files given here stand in for, or join, those of the messages. */
export function steeringPrompt(messages: readonly SteeringMessage[], files: PromptFiles = {}): string {
  const sent = partitionAttachmentPaths(messages.flatMap(({ images }) => images))
  const texts = messages.map(({ text }) => text.trim() || '(see attached file(s))')
  const documents = [...sent.documents, ...messages.flatMap((message) => message.documents), ...(files.documents ?? [])]
  return [
    'User steering in order:',
    '',
    '<user_steering>',
    numbered(texts) || '(none)',
    `</user_steering>${attachmentsBlock({ images: files.images ?? sent.images, documents }, FOLLOWUP_FILES)}`,
    '',
    'Continue from the existing work and incorporate this guidance.',
    WORKER_ASK,
  ].join('\n')
}

/** What main and the task's branch contradict each other in. */
export function conflictPrompt(conflicts: readonly Conflict[]): string {
  const whole = conflicts.filter(({ marked }) => !marked)
  return [
    'Main was merged into this worktree with conflicts in:',
    bullets(conflicts.map(({ path }) => path)),
    '',
    'Resolve all conflicts, keeping both sides where appropriate, and remove the conflict markers ("<<<<<<<", "=======" and ">>>>>>>"; where there is a "|||||||", that line too, with the old text below it). What a command generates, such as code or a lockfile, merge by running that command again once its sources are merged. Do not run git commands: kIVO commits automatically. Reply briefly.',
    ...(whole.length === 0 ? [] : ['', WITHOUT_MARKERS, bullets(whole.map(bothSides)), '', HOW_TO_DECIDE]),
  ].join('\n')
}

const WITHOUT_MARKERS =
  "These of them have no markers, because git can't write both sides into one file. What lies there now is one side alone, and to leave it so may throw away what a colleague has done on main:"

const HOW_TO_DECIDE = [
  'Look at both sides before you decide: `git show ":3:PATH"` prints main\'s version and `git show ":2:PATH"` the task\'s; these commands are allowed.',
  `End your reply with <${DECISIONS_TAG}>{"PATH": "main"}</${DECISIONS_TAG}>, a JSON object with an entry for each of these paths: with "main" or "task" kIVO takes that side as it is, a deletion too; "edited" keeps what you have made of the file.`,
  'Leave out what only the user can decide. kIVO asks them.',
].join(' ')

/** For whoever has to decide between them. */
export function bothSides({ path, versions: { base, task, main } }: Conflict): string {
  const deed = (version: string | undefined): string => {
    if (version === undefined) return base === undefined ? 'has no such file' : 'deleted it'
    const submodule = version.startsWith('160000 ') ? ` to the submodule's commit ${version.slice(7, 17)}` : ''
    return (base === undefined ? 'added it' : 'changed it') + submodule
  }
  return `${path}: the task ${deed(task)}, main ${deed(main)}`
}

/** Why the task's last run failed, for a worker that may be able to remove the cause. */
export function lastFailureNote(reason: string): string {
  return `The last run of this task failed with the message below. If something in your working folder causes it, remove that cause first; otherwise ignore it.\n<last_failure>\n${reason}\n</last_failure>`
}
