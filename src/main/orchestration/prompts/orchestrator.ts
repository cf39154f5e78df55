/*
 * Builds the prompt that asks for a plan without editing anything. The task, its follow-up and
 * notes on earlier work come first, then the tiers and workers to choose from, then the planning
 * rules. The blocks around the task are concatenated and bring their own line breaks, so an empty
 * one leaves no gap; the rest are items joined by newlines.
 */
import type { AgentConfig } from '../../../shared/types.ts'
import type { PromptMode, RepoDescription } from '../types.ts'
import {
  contextGuidance,
  descriptionBlock,
  type EarlierWork,
  type FollowUp,
  followUpBlock,
  followUpParagraph,
  formatRoster,
  formatTiers,
  inCode,
  type PromptTask,
  taskBlock,
} from './blocks.ts'
import {
  ANCHOR_PLANNING,
  COST_PLANNING,
  CRITERIA_PLANNING,
  IMAGE_PLANNING,
  ORCHESTRATOR_ASK,
  OWN_CHECKS_PLANNING,
  REVIEW_DISABLED,
  SCOPE_PLANNING,
  verificationPlanning,
} from './rules.ts'

interface OrchestratorPromptInput {
  /**
   * Order matters: the roster numbers workers from 0 by their position here.
   */
  readonly workers: readonly AgentConfig[]
  readonly followUp: FollowUp
  /** Only for a task that was worked on before. */
  readonly earlierWork?: EarlierWork | undefined
  /** What has to be known of work that has landed. */
  readonly landedNote?: string
  readonly repoDesc?: RepoDescription | undefined
  readonly mode: PromptMode
  /** The project's own, which kIVO runs after each worker turn. */
  readonly checks: readonly string[]
}

/** Asks for the plan of a task in one repository. */
export function orchestratorPrompt(task: PromptTask, input: OrchestratorPromptInput): string {
  // The default keeps `landedNote && …` a string; undefined would be concatenated as the word
  // "undefined".
  const { workers, followUp, earlierWork, landedNote = '', repoDesc, mode, checks } = input
  // Empty when the follow-up has nothing to say, which also keeps out the paragraph on earlier
  // work: `{}` drops it, one attached image brings it in.
  const request = followUpBlock(followUp)
  return [
    'Role: read-only orchestrator. Investigate, write independently executable instructions, and pick the cheapest capable worker.',
    '',
    taskBlock(task, followUp.text) +
      descriptionBlock(repoDesc, mode) +
      request +
      (earlierWork && request !== '' ? `\n\n${followUpParagraph(earlierWork)}` : '') +
      (landedNote && `\n\n${landedNote}`) +
      contextGuidance(mode),
    '',
    'Tiers:',
    formatTiers(),
    'Workers (original indexes, priority order):',
    formatRoster(workers),
    COST_PLANNING,
    ...(task.skipReview ? [REVIEW_DISABLED] : []),
    'Instructions: give decisions, shared contracts, edge cases, risks and verification commands; do not restate the request.',
    SCOPE_PLANNING,
    CRITERIA_PLANNING,
    checks.length > 0 ? verificationPlanning(inCode(checks)) : OWN_CHECKS_PLANNING,
    ANCHOR_PLANNING,
    IMAGE_PLANNING,
    ORCHESTRATOR_ASK,
  ].join('\n')
}
