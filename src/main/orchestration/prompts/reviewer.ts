/*
 * Builds the prompts that ask for a verdict on a worker's changes. reviewerPrompt gives the full
 * picture: task, plan, criteria, patch, check results and the worker's report. reviewerFixPrompt
 * goes on from there with the open findings and the new changes. Both pass the check results
 * through verificationResults, which turns statuses into lines and into rules on what they mean
 * for the verdict. The helper blocks here return an empty string or bring their own line breaks,
 * so callers can concatenate them without asking.
 */
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import { cut } from '../../../shared/texts.ts'
import type { ReviewRange } from '../../git/review.ts'
import { span } from '../../review/reviewContext.ts'
import type { PromptMode, RepoContext, RepoDescription, VerifyResult, WorkPlan } from '../types.ts'
import {
  attachmentsBlock,
  contextGuidance,
  criteriaBlock,
  descriptionBlock,
  fileAnchorsBlock,
  type FollowUp,
  followUpBlock,
  numbered,
  type PromptTask,
  repoBlock,
  taskBlock,
} from './blocks.ts'
import { agedNote, leftOutNote, named } from '../verification/doubts.ts'
import { type ChangedFile, chanceNote, mayNeedNote, missingNote } from './fixes.ts'

/**
 * Counted in string length after trimming; a plan of exactly 4000 goes in whole.
 */
const REVIEW_PLAN_LIMIT = 4000

/**
 * Closes both prompts, so a fix round is answered in the same form as the first review.
 */
const ANSWER = 'Return JSON {verdict, summary, comments}.'

interface ReviewerPromptInput extends Pick<WorkPlan, 'acceptanceCriteria' | 'targetFiles' | 'referenceFiles'> {
  /** The patch, unless `mode.review` says how to get it. */
  readonly diff: string
  readonly workerReport: string
  readonly followUp: FollowUp
  /** The task's earlier result is on main already. */
  readonly applied: boolean
  /** What has to be known of work that has landed. */
  readonly landedNote?: string
  readonly repoCtx?: RepoContext | undefined
  readonly repoDesc?: RepoDescription | undefined
  readonly mode: PromptMode
  readonly planInstructions?: string | undefined
  /** The project's checks after this turn. */
  readonly checks: readonly VerifyResult[]
  /**
   * Printed after the check results. The heading differs for the workspace, where the list comes
   * from the worker.
   */
  readonly changedFiles: readonly ChangedFile[]
}

/** Asks for a verdict on everything that the task's branch holds. */
export function reviewerPrompt(task: PromptTask, input: ReviewerPromptInput): string {
  const { diff, workerReport, followUp, applied, repoCtx, repoDesc, mode } = input
  const workspace = repoCtx?.repo === WORKSPACE_TARGET
  // Blank instructions become an empty string, which drops both the plan block and the demand to
  // compare with it.
  const plan = input.planInstructions?.trim() ?? ''
  // A review text in mode takes the place of the patch, even an empty one. The check results are
  // appended to the closing tag because they start with their own line break; as an item of their
  // own they would leave a blank line.
  return [
    `Role: read-only senior code reviewer. ${
      workspace
        ? 'Inspect the workspace files directly against the task, the plan and the acceptance criteria; no git diff or worktree exists.'
        : 'Read worktree files as needed for context.'
    }`,
    repoBlock(repoCtx),
    taskBlock(task, followUp.text) +
      descriptionBlock(repoDesc, mode) +
      followUpBlock(followUp) +
      contextGuidance(mode) +
      (applied ? '\n\nOriginal task is already on main; review only the follow-up changes.\n' : '') +
      onOwnLines(input.landedNote ?? '') +
      reviewedPlan(plan, mode.tools) +
      onOwnLines(fileAnchorsBlock(input)) +
      onOwnLines(criteriaBlock(input.acceptanceCriteria, 'AC')),
    '<diff>',
    mode.review ?? diff,
    '</diff>' + verificationResults(input.checks, input.changedFiles, workspace),
    reportBlock(workerReport),
    '',
    closingInstructions(plan, input),
  ].join('\n')
}

function reviewedPlan(plan: string, tools: boolean): string {
  if (plan === '') return ''
  const marker = tools ? '[truncated; full plan via task_details(sections:["plan"])]' : '[truncated]'
  // A plan of 4500 is cut to 4000, and the marker on the next line tells the reviewer that the
  // rest is missing; with tools it also names the call that fetches it.
  const text = plan.length > REVIEW_PLAN_LIMIT ? `${cut(plan, REVIEW_PLAN_LIMIT)}\n${marker}` : plan
  return `\n<plan from="orchestrator">\n${text}\n</plan>\n`
}

/**
 * Each optional demand hangs on the same value as the block it refers to, so the reviewer is not
 * asked about criteria or a plan that it was not given. "ACn:" matches the AC prefix handed to
 * criteriaBlock.
 */
function closingInstructions(
  plan: string,
  { acceptanceCriteria, targetFiles }: Pick<WorkPlan, 'acceptanceCriteria' | 'targetFiles'>,
): string {
  return [
    'Treat the worker report as unverified claims, never as evidence; check every claim against the diff and the files.',
    'Inspect semantic changes and the project instructions.',
    ...(acceptanceCriteria.length > 0
      ? [
          'Verify each acceptance criterion against the diff. Any unmet or unverifiable criterion means verdict "changes", with a comment starting "ACn:" that names file, problem and fix, and a summary that lists each criterion\'s status briefly.',
        ]
      : []),
    ...(plan !== '' ? ["Check that the plan's architectural decisions were followed."] : []),
    ...(targetFiles.length > 0
      ? [
          'Planned target files are anchors, not hard requirements; flag a deviation only when a required change is missing or an unplanned file was changed inappropriately.',
        ]
      : []),
    'Report only actual actionable defects (file, problem, fix), missing requirements or broken behaviour; no style preferences.',
    'Generated files and lockfiles remain accessible for focused inspection.',
    'Incomplete retrieval must fail visibly; never approve after it.',
    ANSWER,
  ].join(' ')
}

interface FixReviewInput {
  readonly fixRange: ReviewRange
  readonly cumulativeRange: ReviewRange
  readonly workerReport: string
  readonly acceptanceCriteria: readonly string[]
  readonly checks: readonly VerifyResult[]
  /** What this reviewer asked for last time. */
  readonly outstandingFindings: readonly string[]
  readonly documents: readonly string[]
  /** The changes since then, or how to get them. */
  readonly delivery: string
}

/** For a reviewer that goes on in its session: only what has changed since its own review. */
export function reviewerFixPrompt(input: FixReviewInput): string {
  // No changed files are passed on in this prompt, so the results block holds the checks alone;
  // with none, it says that nothing was checked.
  const { fixRange, cumulativeRange, outstandingFindings, documents, delivery } = input
  const criteria = criteriaBlock(input.acceptanceCriteria, 'AC')
  return [
    `Fix round review (${span(fixRange)}; complete cumulative range ${span(cumulativeRange)} remains accessible).${attachmentsBlock({ documents })}`,
    '',
    '<outstanding_findings>',
    numbered(outstandingFindings) || '(none)',
    '</outstanding_findings>',
    '',
    ...(criteria === '' ? [] : [criteria, '']),
    '<changes>',
    delivery,
    `</changes>${verificationResults(input.checks)}`,
    '',
    reportBlock(input.workerReport),
    '',
    [
      'Treat the worker report as unverified claims.',
      'Verify every finding and inspect semantic changes; check the cumulative context when anything depends on earlier hunks.',
      'Report only actual actionable defects. Incomplete retrieval must fail visibly.',
      ANSWER,
    ].join(' '),
  ].join('\n')
}

/** What kIVO itself found out by running the project's checks. */
export function harnessVerification(checks: readonly VerifyResult[]): string {
  // Keeps the heading from standing above an empty list. verificationResults relies on this for a
  // workspace without checks.
  if (checks.length === 0) return ''
  return [
    'Commands executed by kIVO (harness-verified, trusted):',
    ...checks.map((check) => checkLine(check) + leftOutNote(check) + chanceNote(check)),
    checkRule(checks),
  ].join('\n')
}

/**
 * Timeouts and failures that were there before leave early, without an exit code. The rest starts
 * like `- npm test → exit 1 (failed, 2s)`.
 */
function checkLine(check: VerifyResult): string {
  const { command, status, exitCode, durationMs, summary, before, mayNeed, missing, lent } = check
  // Rounded to whole seconds: 1600 ms gives 2s, 400 ms gives 0s.
  const seconds = `${Math.round(durationMs / 1000)}s`
  if (status === 'timeout') return `- ${command} → not verified: ran out of time after ${seconds}`
  if (status === 'failed_before') return `- ${command} → fails without this task, too · ${summary}`
  if (status === 'not_reached') return `- ${command} → not reached yet: it fails as before · ${summary}`
  const line = `- ${command} → exit ${exitCode ?? 'unavailable'} (${status}, ${seconds})`
  const aged = agedNote(check, 'the user has')
  // A pass gets no summary. A note from agedNote replaces exit code and time, and checkRule then
  // adds the rule that limits what such a pass shows.
  if (status === 'passed') return aged ? `- ${command} → passed ${aged}` : line
  // What is left, such as failed or skipped, gets its summary and then whichever optional reasons
  // are set, in this order.
  return [
    line,
    summary,
    ...(before === undefined ? [] : [`besides what fails without this task, too: ${before}`]),
    ...(mayNeed === undefined ? [] : [mayNeedNote(mayNeed)]),
    ...(missing === undefined ? [] : [missingNote(missing)]),
    ...(lent === undefined
      ? []
      : [`it ran with ${named(lent)} as the user has it, which can be older than this change`]),
  ].join(' · ')
}

/**
 * Several rules can apply at once. An excuse covers just its own check: if one failure has mayNeed
 * and another has neither mayNeed nor missing, the prompt excuses the first and still demands
 * "changes" for the second.
 */
function checkRule(checks: readonly VerifyResult[]): string {
  const some = (wanted: VerifyResult['status']): boolean => checks.some(({ status }) => status === wanted)
  const rules = [
    ...(checks.some(({ mayNeed }) => mayNeed !== undefined)
      ? ['A failure that another part of this task will mend once it has landed is no reason for "changes".']
      : []),
    ...(checks.some(({ missing }) => missing !== undefined)
      ? [
          'A test that fails because no server answers shows nothing of this change, unless that is what broke the server.',
        ]
      : []),
    ...(checks.some((check) => check.status === 'passed' && agedNote(check))
      ? [
          'What passed with folders that are outdated, or as the user has them, was not verified where this change alters what they are made of.',
        ]
      : []),
    ...(checks.some(({ status, mayNeed, missing }) => status === 'failed' && (mayNeed ?? missing) === undefined)
      ? [
          'Harness checks still fail after worker retries; verdict must be "changes" unless the failure is clearly unrelated to this change (explain).',
        ]
      : []),
    ...(some('not_reached')
      ? [
          'What is not reached yet is what this task is to make pass; verdict "changes" unless something outside of the repository keeps it from that (explain).',
        ]
      : []),
    ...(some('failed_before')
      ? [
          'What fails without this task, too, is no reason for "changes", unless the task is to mend it; nor does it show that this change breaks nothing there.',
        ]
      : []),
    ...(some('timeout')
      ? ['What ran out of time was not verified; look whether this change could keep it from ending.']
      : []),
    ...(some('skipped') ? ['Skipped checks were not verified.'] : []),
  ]
  // Reached when no rule applied, as after a single plain pass; one timeout or skipped check
  // already rules this sentence out.
  return rules.join(' ') || 'Harness results are ground truth; do not spend effort re-running these commands.'
}

/**
 * Stands in for the results outside the workspace, so that an empty list of checks is not taken
 * for success.
 */
const UNCHECKED =
  'Nothing was checked: kIVO had no checks to run. Unless the worker report tells how the change was built and tested, look for whatever keeps it from building.'

function verificationResults(
  checks: readonly VerifyResult[],
  changedFiles: readonly ChangedFile[] = [],
  workspace = false,
): string {
  // A workspace has no git diff, so its list rests on the worker's word, and the heading says so.
  const heading = workspace
    ? 'Changed files reported by worker (validated paths; not proof of complete change discovery):'
    : 'Changed files (from git):'
  const files = changedFiles.length > 0 ? [heading, ...changedFiles.map(fileLine)].join('\n') : ''
  // A workspace without checks gets no text here, where another target gets UNCHECKED. The whole
  // block therefore vanishes just for a workspace with neither checks nor files.
  const checked = workspace || checks.length > 0 ? harnessVerification(checks) : UNCHECKED
  // Empty parts go before the join, or a lone part would come with a stray blank line.
  const parts = [checked, files].filter((part) => part !== '')
  return parts.length > 0 ? `\n<verification_results>\n${parts.join('\n\n')}\n</verification_results>` : ''
}

function fileLine({ path, insertions, deletions, binary }: ChangedFile): string {
  // Tested first, so any line counts of a binary file are ignored.
  if (binary) return `- ${path} (binary)`
  // One known count is enough: 3 deletions alone give (+0/-3). With neither known the bare path is
  // printed, because (+0/-0) would claim that nothing changed.
  const counted = insertions !== undefined || deletions !== undefined
  return counted ? `- ${path} (+${insertions ?? 0}/-${deletions ?? 0})` : `- ${path}`
}

function reportBlock(report: string): string {
  // A blank report prints as (none), so the reviewer can tell that there was none.
  return `<worker_report trust="unverified">\n${report.trim() || '(none)'}\n</worker_report>`
}

function onOwnLines(block: string): string {
  // Two neighbouring blocks end up with a blank line between them, since one ends and the next
  // begins with a line break. An empty block stays empty and adds no gap.
  return block === '' ? '' : `\n${block}\n`
}
