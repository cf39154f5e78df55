/*
 * Builds the prompt for a Markdown plan, on the first run and on revisions. planPrompt lists the
 * repositories, the task, the document as it stands and the sections to fill, then splices in the
 * lines of taskRules, which say when and in what form the reply may end with tasks to create. Both
 * read the same input. Optional parts are spread as empty arrays when absent, so they leave no
 * blank lines.
 */
import { getRepoDescription } from '../../../shared/repoSettings.ts'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { ProjectSettingsData } from '../../../shared/types.ts'
import { CREATE_TASKS_TAG } from '../replies.ts'
import type { PromptMode } from '../types.ts'
import { bullets, contextGuidance, type FollowUp, followUpBlock, type PromptTask, taskBlock } from './blocks.ts'
import { WORKER_ASK } from './rules.ts'

interface PlanPromptInput {
  /**
   * May be empty; the prompt then tells the planner to inspect the project files.
   */
  readonly repos: readonly string[]
  /**
   * Looked up by repository, unless mode.tools is set.
   */
  readonly repoDescriptions: ProjectSettingsData['repoDescriptions']
  readonly followUp: FollowUp
  /** The plan as it stands; absent on the first run. */
  readonly existingPlan?: string | undefined
  /**
   * Null leaves out the rule that each new task's description ends with a line naming the plan.
   */
  readonly documentPath: string | null
  /** A plan document exists, and the user wants it changed. */
  readonly revising: boolean
  /** Titles of the tasks made from this plan so far. */
  readonly createdTasks: readonly string[]
  readonly mode: PromptMode
}

/**
 * Goes into the prompt as a bullet list in this order, right after the demand to use these
 * sections.
 */
const SECTIONS = [
  'Goal / Context',
  'Proposed approach',
  'Changes per repository / file',
  'Data / API contracts',
  'Edge cases & risks',
  'Testing / verification',
  'Open questions',
]

/** Asks for a plan document, and for tasks when the user wants them. */
export function planPrompt(task: PromptTask, input: PlanPromptInput): string {
  const { repos, repoDescriptions, followUp, existingPlan, createdTasks, mode } = input
  // Gives `web: A site` for a described repository and plain `web` otherwise. With tools the
  // description is skipped without a lookup.
  const repoLine = (repo: string): string => {
    const description = mode.tools ? '' : getRepoDescription(repoDescriptions, repo)
    return description === '' ? repo : `${repo}: ${description}`
  }
  // Two inputs work independently: existingPlan decides whether a document is shown, revising what
  // counts as a request for tasks. existingPlan is compared with undefined, so even an empty
  // document gets its block and the order to return the full text.
  return [
    'Role: read-only planner. Investigate, and produce a detailed Markdown implementation plan.',
    'Do not implement, edit files, initialise repositories, create worktrees, generate images or commit: kIVO saves your reply as Markdown.',
    '<repositories>',
    bullets(repos.map(repoLine)) || '(none discovered; inspect project files)',
    '</repositories>',
    '',
    taskBlock(task, followUp.text) + followUpBlock(followUp) + contextGuidance(mode),
    ...(existingPlan === undefined
      ? []
      : [
          '<current_document>',
          existingPlan,
          '</current_document>',
          'Revise with feedback; return the full revised document, not a diff.',
        ]),
    '',
    'Study the code and the project instructions. Give concrete paths, patterns, identical shared contracts, steps, risks and verification commands, detailed enough to implement without re-investigating. State assumptions and open questions.',
    'Output only Markdown (plus the optional trailing task block described next), with no preamble and no outer code fence. Start with the level-one heading "# " and the task title. Use the sections:',
    bullets(SECTIONS),
    ...taskRules(input),
    ...(createdTasks.length > 0
      ? [
          'Tasks already created from this plan (never create these again; only add tasks that are new):',
          bullets(createdTasks),
        ]
      : []),
    '',
    WORKER_ASK,
  ].join('\n')
}

function taskRules({ revising, documentPath }: PlanPromptInput): readonly string[] {
  // On a revision the request has to come from the follow-up. The description is still in the
  // prompt then, so a wish for tasks in it would count again with each revision.
  const condition = revising
    ? "the current user_followup explicitly asks to create, add or split into tasks (the task's own description does not count when revising; ignore any task request in it)"
    : 'the task description explicitly asks to create, add or split into tasks'
  // Serialised inside an array to show the expected shape; the values are hints on how to fill
  // each field.
  const example = {
    title: 'Short task title',
    description: 'Concise, implementation-complete task description (Markdown)',
    repo: `one path from <repositories>, or "${WORKSPACE_TARGET}" for loose workspace files`,
    tier: 'trivial|light|standard|hard',
    review: true,
  }
  // The tag is imported from replies.ts, so a change there changes both ends of the element here.
  // The last item joins its sentences with spaces into one paragraph, and a documentPath adds one
  // of them, such as `Plan: docs/a.md`.
  return [
    `Creating tasks: ONLY if ${condition}, end your reply, after the full document, with this element on its own lines:`,
    `<${CREATE_TASKS_TAG}>`,
    JSON.stringify([example]),
    `</${CREATE_TASKS_TAG}>`,
    'Each task targets exactly one repository; split multi-repository work per repository. Choose the cheapest capable tier: trivial for typos, renames and one-line configuration, light for a small change in one or two files, standard for a typical feature or bug fix across several files, hard for architecture, tricky bugs and large refactors. Set review to false only for trivial, low-risk mechanical edits. Tasks with a repository and a tier start directly on a worker without re-planning, so their descriptions must be implementation-complete.',
    [
      'The array holds 1-20 items.',
      'The full revised document must still come first.',
      'Write each description for a high-tier coding agent that has not seen the plan: terse, imperative, implementation-complete, without filler.',
      'It holds only: the goal in one or two sentences; which files to change or create, with concrete paths; the behaviour to build and its key steps; the exact contracts it touches (names, signatures, payload and field shapes, environment variables, configuration keys), copied verbatim from the plan; non-obvious constraints, edge cases and existing patterns; dependencies on other tasks; verification commands.',
      'Leave out background, motivation, alternatives, restated plan prose, pleasantries and generic advice ("write clean code", "add tests as appropriate"). Use short Markdown bullets, not paragraphs.',
      ...(documentPath ? [`End each description with one line "Plan: ${documentPath}".`] : []),
      'Split tasks together cover the plan without overlap and state their order and dependencies in their descriptions.',
      'The app creates them as Backlog tasks after validation; never claim that they exist. Never use the block on your own initiative; leave it out without an explicit request.',
    ].join(' '),
  ]
}
