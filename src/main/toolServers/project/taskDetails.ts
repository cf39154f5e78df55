/*
 * Turns the task of a run into text for the agent, one page at a time. The text opens with the
 * task's identity and what can be asked for, and the requested sections follow. Each section is
 * rendered as lines plus notes of what was left out; the lines are joined into one text, while the
 * notes go to the pager beside it. Arguments are checked during rendering, and a bad one throws,
 * which callTool in tools.ts turns into a failed answer. No state is kept between calls.
 */
import type { JsonRecord } from '../../../shared/json.ts'
import { page } from '../pages.ts'
import type { ProjectToolsContext, ProjectToolsTask } from './context.ts'
import type { TaskHistoryEntry } from './history.ts'
import type { ToolResult } from './results.ts'

/** In the order in which they are shown. */
export const TASK_SECTIONS = ['summary', 'description', 'attachments', 'parent', 'plan', 'history'] as const
/**
 * Derived from the list, so a name added there also needs a case in describeSection.
 */
type TaskSection = (typeof TASK_SECTIONS)[number]

/**
 * Given as an ordinary page, not as a failure. The other arguments are not checked in that case.
 */
const NO_TASK =
  'This run has no task (for example project chat or a run outside the task pipeline). Use project_overview and project_instructions for project context.'

const DEFAULT_HISTORY = 3
/**
 * Bounds historyLimit and is quoted in the texts; it does not shorten the history itself. The
 * input schema in tools.ts repeats the number, so change both together.
 */
const MAX_HISTORY = 10

/**
 * What one section, or the whole task, contributes: the text itself and the notes on what that
 * text leaves out.
 */
interface Details {
  readonly lines: readonly string[]
  readonly omissions: readonly string[]
}

export function taskDetails({ task }: ProjectToolsContext, args: JsonRecord): ToolResult {
  const { sections = [], historyOffset = null, historyLimit = null, cursor } = args
  // The key names the selection and leaves the cursor out, so a follow-up call with the same
  // arguments yields the same key. With no task and no arguments it is
  // task_details:[null,[],null,null]. Sections enter as given, so another order makes another key
  // even though the text is the same.
  const resource = `task_details:${JSON.stringify([task?.id ?? null, sections, historyOffset, historyLimit])}`
  const { lines, omissions } = task ? describeTask(task, args) : { lines: [NO_TASK], omissions: [] }
  return page(resource, lines.join('\n'), cursor, { omissions })
}

function describeTask(task: ProjectToolsTask, args: JsonRecord): Details {
  // Comes first because it throws on unknown names, before anything is rendered.
  const wanted = requestedSections(args['sections'])
  const omitted = TASK_SECTIONS.filter((section) => !wanted.includes(section)).join(', ')
  const details = wanted.map((section) => describeSection(section, task, args))
  return {
    lines: [
      `Task ${task.id}: ${task.title}`,
      `Available sections: ${available(task).join(', ')}`,
      `Omitted sections: ${omitted || 'none'}`,
      ...details.flatMap(({ lines }) => ['', ...lines]),
    ],
    omissions: [...(omitted ? [`omitted sections: ${omitted}`] : []), ...details.flatMap(({ omissions }) => omissions)],
  }
}

/**
 * Without the argument no section is chosen and the agent sees just the header lines. Null is not
 * an array and is refused like an unknown name.
 */
function requestedSections(sections: unknown): readonly TaskSection[] {
  if (sections === undefined) return []
  // Widened to unknown so that includes accepts whatever the agent sent.
  const names: readonly unknown[] = TASK_SECTIONS
  if (!Array.isArray(sections) || !sections.every((name) => names.includes(name))) {
    throw new Error(`Invalid sections: allowed values are ${TASK_SECTIONS.join(', ')}.`)
  }
  // Filtering the fixed list gives display order and drops duplicates: history, plan, plan becomes
  // plan, history.
  return TASK_SECTIONS.filter((name) => sections.includes(name))
}

/**
 * Sizes and presence let the agent decide what to request. With 10 entries kept out of 14 runs,
 * the last item reads "history (10 retained of 14 completed runs, cap 10)".
 */
function available(task: ProjectToolsTask): readonly string[] {
  const { description, attachments, parentTitle, parentDescription, planInstructions, history } = task
  const total = hasMoreRuns(task) ? ` of ${task.totalHistoryCount} completed runs` : ''
  return [
    'summary',
    `description (${description.length} chars)`,
    `attachments (${attachments.length})`,
    `parent (${parentTitle || parentDescription ? 'present' : 'none'})`,
    `plan (${planInstructions ? 'present' : 'none'})`,
    `history (${history.length} retained${total}, cap ${MAX_HISTORY})`,
  ]
}

/**
 * A missing total counts as 0, so the answer is then no and the texts claim nothing about further
 * runs.
 */
function hasMoreRuns({ history, totalHistoryCount = 0 }: ProjectToolsTask): boolean {
  return totalHistoryCount > history.length
}

function describeSection(section: TaskSection, task: ProjectToolsTask, args: JsonRecord): Details {
  const { title, description, attachments, parentTitle, parentDescription, planInstructions } = task
  const whole = (...lines: readonly string[]): Details => ({ lines, omissions: [] })
  switch (section) {
    case 'summary':
      return whole(`Title: ${title}`)
    case 'description':
      return whole('Description:', description || '(empty)')
    case 'attachments':
      return whole('Attached files:', ...orNone(attachments.map((path) => `- ${path}`)))
    case 'parent':
      // Either part may be missing; orNone then drops empty ones and writes (none) if nothing is
      // left.
      return whole('Parent request:', ...orNone([parentTitle, parentDescription].filter((text) => text !== undefined)))
    case 'plan':
      // Acceptance criteria are shown here even when there is no plan.
      return whole('Orchestrator plan:', planInstructions || '(none)', ...criteria(task))
    case 'history':
      return describeHistory(task, args)
  }
}

function orNone(lines: readonly string[]): readonly string[] {
  const told = lines.filter((line) => line !== '')
  return told.length > 0 ? told : ['(none)']
}

/**
 * Brings its own blank line and heading, so an empty list leaves no trace in the plan section.
 */
function criteria({ acceptanceCriteria = [] }: ProjectToolsTask): readonly string[] {
  if (acceptanceCriteria.length === 0) return []
  return ['', 'Acceptance criteria:', ...acceptanceCriteria.map((criterion, index) => `AC${index + 1}. ${criterion}`)]
}

/**
 * Shows a window of the retained entries, oldest first, and tells how to reach the rest. With 10
 * retained and no arguments the limit is 3, the offset 7 and the range 7..10, leaving 0..7 as an
 * earlier omission.
 */
function describeHistory(task: ProjectToolsTask, args: JsonRecord): Details {
  const { history, totalHistoryCount } = task
  const retained = history.length
  const limit = args['historyLimit'] ?? DEFAULT_HISTORY
  // Has to precede the default offset, which subtracts the limit and needs it to be a number.
  if (!isWithin(limit, 1, MAX_HISTORY)) {
    throw new Error(`historyLimit must be an integer between 1 and ${MAX_HISTORY}.`)
  }
  // By default the window ends at the latest entry. With 2 retained and a limit of 3 the
  // difference is -1, which is raised to 0.
  const offset = args['historyOffset'] ?? Math.max(0, retained - limit)
  // An offset equal to the count is allowed and selects nothing; otherwise an empty history would
  // fail on its own default of 0.
  if (!isWithin(offset, 0, retained)) {
    throw new Error(`historyOffset must be an integer between 0 and ${retained}.`)
  }
  // Exclusive end, as slice expects, cut to what is there: offset 8 and limit 5 of 10 give 8..10.
  const end = Math.min(offset + limit, retained)
  const extent = hasMoreRuns(task)
    ? `Retained window holds the latest ${retained} of ${totalHistoryCount} completed runs (max ${MAX_HISTORY}; not complete task history).`
    : `Snapshot history retains at most ${MAX_HISTORY} completed runs (not guaranteed to be complete task history).`
  const lines = [`Retained history (${offset}..${end} of ${retained}, chronological): ${extent}`]
  const omissions: string[] = []
  if (offset > 0) {
    lines.push(`Earlier retained entries available via historyOffset=0, historyLimit=${offset}.`)
    omissions.push(`earlier retained history entries 0..${offset} (use historyOffset=0)`)
  }
  if (end < retained) {
    lines.push(`Later retained entries available via historyOffset=${end}, historyLimit=${retained - end}.`)
    omissions.push(`later retained history entries ${end}..${retained} (use historyOffset=${end})`)
  }
  const entries = history.slice(offset, end).flatMap(describeEntry)
  return { lines: [...lines, ...(entries.length > 0 ? entries : ['(no entries in selected range)'])], omissions }
}

/**
 * Both bounds are included. Nothing is converted, so the string "3" and 2.5 are refused.
 */
function isWithin(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max
}

function describeEntry({ role, verdict, summary, comments = [] }: TaskHistoryEntry): readonly string[] {
  const line = `- ${role}${verdict ? ` (${verdict})` : ''}: ${summary}`
  return [line, ...comments.map((comment) => `    • ${comment}`)]
}
