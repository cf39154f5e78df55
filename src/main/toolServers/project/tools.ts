/*
 * Describes the project tools to agents and routes each call to the code that answers it. The
 * descriptors are plain data: listTools hands them out, and the call path uses them just to
 * recognise names. The review tool stands apart because its listing depends on the run's context.
 * A call goes from callTool to answer, and whatever is thrown on the way comes back as a failed
 * result. A new tool needs both a descriptor in TOOLS and a case in answer.
 */
import { asRecord } from '../../../shared/json.ts'
import { errorText } from '../../../shared/texts.ts'
import { page } from '../pages.ts'
import type { ProjectToolsContext } from './context.ts'
import { projectInstructionsTool } from './instructions.ts'
import { projectOverview } from './overview.ts'
import { listDocs, MAX_DOCS, readFileTool } from './projectFiles.ts'
import { repositoryInfo } from './repositoryInfo.ts'
import { fail, type ToolResult } from './results.ts'
import { authorizedReview, reviewChanges } from './reviewChanges.ts'
import { TASK_SECTIONS, taskDetails } from './taskDetails.ts'

// The core measures the list of tools and the server serves it: nothing here may reach the store, the bus or the settings.

/** A tool as the protocol describes it. The order of the members is part of what agents are shown. */
interface ToolDescriptor {
  /**
   * Must equal the case label in answer, since calls are matched by this string.
   */
  readonly name: string
  readonly title: string
  readonly description: string
  /**
   * JSON Schema for the arguments. It informs the caller; answer does not test arguments against
   * it, so taskDetails, for one, checks its own.
   */
  readonly inputSchema: {
    readonly type: 'object'
    readonly properties: object
    readonly required?: readonly string[]
    readonly additionalProperties: false
  }
  readonly annotations: object
}

/**
 * Hints of the Model Context Protocol for clients. They describe behaviour and enforce nothing, so
 * a tool that writes must not share them.
 */
const READ_ONLY = { readOnlyHint: true, destructiveHint: false, idempotentHint: true, openWorldHint: false }
const CURSOR = { type: 'string', description: 'Validated continuation cursor for this resource.' }
const LINE_LIMIT = { type: 'integer', minimum: 1, maximum: 5000 }
/**
 * For offsets that count from one, unlike historyOffset, which starts at 0.
 */
const FROM_ONE = { type: 'integer', minimum: 1 }

/**
 * Builds a descriptor with the parts these tools share. The cursor is added after the tool's own
 * properties, so it comes last and would replace one of the same name. Without required names the
 * key is left out altogether instead of being present as undefined.
 */
function describe(
  name: string,
  title: string,
  description: string,
  properties: object,
  required?: readonly string[],
): ToolDescriptor {
  return {
    name,
    title,
    description,
    inputSchema: {
      type: 'object',
      properties: { ...properties, cursor: CURSOR },
      ...(required ? { required } : {}),
      additionalProperties: false,
    },
    annotations: { ...READ_ONLY, title },
  }
}

/**
 * Listed to every run, in this order, with or without a context. The section names come from
 * TASK_SECTIONS, the same list taskDetails checks against, while the history limit of 10 is
 * written out and has to follow MAX_HISTORY there.
 */
const TOOLS: readonly ToolDescriptor[] = [
  describe(
    'project_overview',
    'Project overview',
    'Project layout, visible repositories, hidden repo names and current target.',
    {},
  ),
  describe(
    'project_instructions',
    'Project instructions',
    'Verbatim AGENTS.md / CLAUDE.md at repo and/or workspace roots. Read before planning or editing.',
    { scope: { type: 'string', enum: ['repo', 'workspace', 'all'] } },
  ),
  describe(
    'repository_info',
    'Repository info',
    'Metadata for one visible repository. README is omitted by default; request includeReadme with optional paging.',
    {
      repo: { type: 'string' },
      includeReadme: { type: 'boolean' },
      readmeOffset: FROM_ONE,
      readmeLimit: LINE_LIMIT,
    },
    ['repo'],
  ),
  describe(
    'list_docs',
    'List docs',
    `List documentation files (up to ${MAX_DOCS}) under the project or an optional relative folder.`,
    { path: { type: 'string' } },
  ),
  describe(
    'read_file',
    'Read file',
    'Read a project or worktree text file (default 120 lines). Continue exact remainder with offset or cursor.',
    { path: { type: 'string' }, offset: FROM_ONE, limit: LINE_LIMIT },
    ['path'],
  ),
  describe(
    'task_details',
    'Task details',
    'Task identity and available sections by default. Request specific sections; retained history is capped at 10 runs.',
    {
      sections: { type: 'array', items: { type: 'string', enum: TASK_SECTIONS } },
      historyOffset: { type: 'integer', minimum: 0 },
      historyLimit: { type: 'integer', minimum: 1, maximum: 10 },
    },
  ),
]

/**
 * Written out in full because it differs from what describe builds: its cursor has no description
 * and its annotations carry no title.
 */
const REVIEW_TOOL: ToolDescriptor = {
  name: 'review_changes',
  title: 'Review changes',
  description:
    'Retrieve captured review manifest or per-file patch pages by captured fileId (cumulative or fix range). Continue with cursor until complete.',
  inputSchema: {
    type: 'object',
    properties: {
      kind: { type: 'string', enum: ['manifest', 'patch'] },
      range: { type: 'string', enum: ['cumulative', 'fix'] },
      fileId: { type: 'string' },
      cursor: { type: 'string' },
    },
    required: ['kind'],
    additionalProperties: false,
  },
  annotations: READ_ONLY,
}

/** The tools that a run may call. */
export function listTools(context?: ProjectToolsContext): readonly ToolDescriptor[] {
  // Builds a new array when the review tool is added, so the shared list stays unchanged.
  return authorizedReview(context) ? [...TOOLS, REVIEW_TOOL] : TOOLS
}

/** Always answers: what goes wrong is told to the agent. */
export async function callTool(name: string, args: unknown, context?: ProjectToolsContext): Promise<ToolResult> {
  try {
    // The await matters: returning the bare promise would let a rejection pass by the catch below.
    return await answer(name, args, context)
  } catch (error) {
    return fail(`${name} failed: ${errorText(error)}`)
  }
}

/**
 * The order of the checks decides which message the agent gets. A misspelt name is reported as
 * unknown even when the context is missing as well.
 */
async function answer(name: string, given: unknown, context?: ProjectToolsContext): Promise<ToolResult> {
  const args = asRecord(given)
  const { cursor } = args
  // Handled before the context check, so reviewChanges may receive undefined. It is also called
  // whether or not the tool was listed for this run.
  if (name === REVIEW_TOOL.name) return reviewChanges(context, args)
  if (!TOOLS.some((tool) => tool.name === name)) {
    // Taken from listTools, so the review tool is suggested just to runs that are shown it.
    const names = listTools(context).map((tool) => tool.name)
    return fail(`Unknown tool "${name}". Available tools: ${names.join(', ')}.`)
  }
  // From here on the context is defined, which the calls below rely on.
  if (!context) {
    return fail('Project context is unavailable for this run. Use your file tools to read the project instead.')
  }
  switch (name) {
    case 'project_overview':
      return page('project_overview', projectOverview(context), cursor)
    case 'project_instructions':
      return projectInstructionsTool(context, args['scope'], cursor)
    case 'repository_info':
      return repositoryInfo(context, args)
    case 'list_docs':
      return listDocs(context, args['path'], cursor)
    case 'read_file':
      return readFileTool(context, args)
    // The name is known to be in TOOLS, so task_details is what remains. A new descriptor without
    // its own case would end up here and be answered with task details.
    default:
      return taskDetails(context, args)
  }
}
