/*
 * Writes the messages that send unfinished work back to a worker: a reviewer's points for the same
 * worker, a handover to a more capable one, or checks that did not pass. Each prompt is built from
 * its arguments alone, with no state. Both review prompts end with the same closing rules, while
 * the one for checks has its own instructions for each status. The small note functions return
 * phrases, not sentences, to be set into a longer text.
 */
import type { Tier } from '../../../shared/types.ts'
import { cut } from '../../../shared/texts.ts'
import type { FindingsLedgerEntry } from '../routing.ts'
import type { ReviewVerdict, VerifyResult } from '../types.ts'
import type { ReviewFile } from '../../review/types.ts'
import { attachmentsBlock, bullets, numbered, type PromptFiles, UPDATED_FILES } from './blocks.ts'
import { WORKER_ASK, WORKER_SCOPE } from './rules.ts'
import { named } from '../verification/doubts.ts'

/**
 * Of 120 changed files, 50 are listed and a line says "…and 70 more".
 */
const MAX_LISTED_FILES = 50
const MAX_REPORT = 4000

const CLOSING = [
  'Address every point, and reply with concise evidence of the changes and their verification.',
  WORKER_SCOPE,
  WORKER_ASK,
].join('\n')

/** A file with its line counts, as far as they are known. */
export type ChangedFile = Pick<ReviewFile, 'path'> & Partial<Pick<ReviewFile, 'insertions' | 'deletions' | 'binary'>>

/** What a more capable worker must know of the attempts before it. */
export interface EscalationPacket {
  readonly fromLabel: string
  readonly fromTier: Tier
  readonly toTier: Tier
  /** Completed before the escalation. */
  readonly fixRounds: number
  readonly changedFiles: readonly ChangedFile[]
  /** The reports of the worker before. */
  readonly verification: string
  /**
   * Has to include the points of the last review: the escalation prompt prints that review's
   * summary but not its comments.
   */
  readonly ledger: readonly FindingsLedgerEntry[]
  /** Findings of the last round that are settled. */
  readonly resolved: readonly string[]
}

/** The reviewer's points for the worker that did the work. */
export function fixPrompt(review: ReviewVerdict, files: PromptFiles = {}): string {
  return [
    'Reviewer requested changes:',
    '',
    review.summary,
    '',
    numbered(review.comments) + attachmentsBlock(files, UPDATED_FILES),
    '',
    CLOSING,
  ].join('\n')
}

/** The reviewer's points for a more capable worker that takes over. They reach it through the ledger. */
export function escalationFixPrompt(review: ReviewVerdict, packet: EscalationPacket, files: PromptFiles = {}): string {
  const { fromTier, fromLabel, toTier, fixRounds, changedFiles, resolved } = packet
  // Trimmed before it is measured, so surrounding whitespace neither counts towards the limit nor
  // hides that the report is empty.
  const report = packet.verification.trim()
  return [
    `This task was escalated from ${fromTier} (${fromLabel}) to ${toTier} after ${fixRounds} fix round(s) still drew requested changes. The worktree already holds the earlier attempts; inspect \`git diff\` and the worktree's files before you edit.`,
    '',
    'Current diff summary:',
    bullets(changedFiles.slice(0, MAX_LISTED_FILES).map(fileLine)) || '(none)',
    ...(changedFiles.length > MAX_LISTED_FILES ? [`…and ${changedFiles.length - MAX_LISTED_FILES} more`] : []),
    '',
    'Previous worker verification output:',
    report.length > MAX_REPORT ? `${cut(report, MAX_REPORT)}\n…[truncated]` : report || '(none)',
    '',
    'Findings ledger:',
    ...packet.ledger.map(ledgerLine),
    ...(resolved.length > 0 ? ['', 'Resolved earlier:', bullets(resolved)] : []),
    '',
    'Reviewer summary:',
    review.summary + attachmentsBlock(files, UPDATED_FILES),
    '',
    CLOSING,
  ].join('\n')
}

function fileLine({ path, insertions, deletions, binary }: ChangedFile): string {
  // Goes before the counts, which are left out for a binary file even if they are set.
  if (binary) return `${path} binary`
  // One known count is enough to show both: 3 insertions with unknown deletions read "+3 -0". With
  // neither known, the path stands alone rather than claiming that nothing changed.
  return insertions === undefined && deletions === undefined ? path : `${path} +${insertions ?? 0} -${deletions ?? 0}`
}

function ledgerLine({ text, status, firstSeenRound }: FindingsLedgerEntry, index: number): string {
  // Any status but "new" counts as repeated, so the second entry, first seen in round 1, begins
  // "2. [repeated since round 1]".
  const state = status === 'new' ? 'new' : `repeated since round ${firstSeenRound}`
  return `${index + 1}. [${state}] ${text}`
}

/**
 * Lacks its subject and its period; failureText puts "It" in front and goes on after it.
 */
export function mayNeedNote(repositories: string): string {
  return `may need this task's part in ${repositories}, which has not landed yet and may have to be installed then`
}

export function missingNote(missing: string): string {
  return `no server answers here (${missing})`
}

export function chanceNote({ chance }: VerifyResult): string {
  // Begins with its own separator and is empty without a chance, so it can be appended to a line
  // unconditionally.
  return chance === undefined ? '' : ` · failed at first, and not again: ${chance}`
}

/** What the task has broken or not reached yet, for the worker whose turn it followed. Others fail without the task, too. */
export function verificationFailurePrompt(checks: readonly VerifyResult[], files: PromptFiles = {}): string {
  // Keeps the order of the checks within a status.
  const withStatus = (wanted: VerifyResult['status']): readonly VerifyResult[] =>
    checks.filter(({ status }) => status === wanted)
  const [failed, unreached] = [withStatus('failed'), withStatus('not_reached')]
  // What the worker has to mend comes first, then what it still has to reach, then what it should
  // leave alone. Checks of any other status are not mentioned. If none of the three occurs, only
  // the attachments and the closing rule remain, so the caller decides whether there is a reason
  // to send this.
  return [
    ...(failed.length > 0 ? [FAILED_CHECKS, '', ...listed('verification_failures', failed)] : []),
    ...(unreached.length > 0 ? [NOT_REACHED, '', ...listed('not_reached_yet', unreached)] : []),
    ...withStatus('failed_before').map(
      ({ command, summary, isPartial }) =>
        `Leave alone: ${command} fails without this task, too (${summary}).${isPartial ? RUN_THE_OTHERS : ''}`,
    ),
    attachmentsBlock(files),
    WORKER_ASK,
  ].join('\n')
}

/**
 * Expects at least one check, since an empty list would still print the element; the caller tests
 * the length first.
 */
function listed(element: string, checks: readonly VerifyResult[]): readonly string[] {
  return [`<${element}>`, checks.map(failureText).join('\n\n'), `</${element}>`]
}

/**
 * This constant and the two below are defined after the function that uses them, which works
 * because it reads them when called, not while the module loads.
 */
const FAILED_CHECKS =
  'kIVO ran these checks in the worktree and they failed. Fix the root cause in the code; do not weaken, skip or delete tests or checks unless the task requires it. Rerun only the failing tests or command to confirm the fix, since kIVO reruns all checks afterwards. Then reply briefly; kIVO commits automatically.'

const NOT_REACHED =
  'Not reached yet: these checks are what the task is to make pass, and they fail as they did before it. Go on until they pass, or say in your reply what keeps them from it.'

/**
 * The leading space is needed because this follows the period of the sentence on the failure.
 */
const RUN_THE_OTHERS = ' Run the other tests yourself, and mend what this task has broken there.'

function failureText(check: VerifyResult): string {
  const { command, exitCode, summary, output, before, mayNeed, missing, lent, outdated } = check
  // Each note depends on its own field, so several can apply to one check, always in this order.
  // The tests are for undefined, not for emptiness: an empty string would still produce its note.
  const notes = [
    ...(before === undefined
      ? []
      : [
          `This is only what the task has added. Leave the rest alone: the check fails without this task, too (${before}).`,
        ]),
    ...(mayNeed === undefined
      ? []
      : [`It ${mayNeedNote(mayNeed)}. If that is the cause, do nothing of that part here, and say so in your reply.`]),
    ...(missing === undefined
      ? []
      : [`All that fails does so because ${missingNote(missing)}. Unless the task broke that, say so in your reply.`]),
    ...(lent === undefined
      ? []
      : [
          `It ran with the user's copy of ${named(lent)}, which git ignores. Where that doesn't fit your change, make it anew in your own folder.`,
        ]),
    ...(outdated === undefined
      ? []
      : [`${named(outdated)}, which git ignores, lacks your last change. If that is the cause, build it anew.`]),
  ]
  // An exit code of 0 is printed as it is; only null or undefined becomes "unavailable". The notes
  // come last, after the output they qualify.
  return [`Command: ${command} (exit ${exitCode ?? 'unavailable'})`, summary, output, ...notes].join('\n')
}
