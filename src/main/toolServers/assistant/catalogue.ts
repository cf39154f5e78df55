/*
 * Builds the list of tools that an agent is shown. For each allowed name it joins a text from the
 * table here, a JSON Schema made from the zod schema of the same name, and hints derived from
 * whether the tool changes anything. Nothing is executed or checked here.
 */
import * as z from 'zod'
import { ASSISTANT_TOOL_NAMES, type AssistantToolName, isMutatingTool } from '../../../shared/assistantTools.ts'
import { inputSchemas } from './inputs.ts'

/**
 * The Record type demands a text for each tool name, so a new tool does not compile without one.
 * Limits quoted in the texts are not derived from the schemas: the 1–1440 minutes of
 * schedule_follow_up also stand in inputs.ts and have to be changed in both.
 */
const DESCRIPTIONS: Readonly<Record<AssistantToolName, string>> = {
  list_tasks: 'List tasks in this project.',
  get_task: 'Read a task, its last five runs, and bounded error output from failed runs.',
  get_task_diff: 'Read task diff and summary (at most 60000 characters).',
  create_task: 'Create a guarded task. Set followUp: true only when you explicitly need to continue after it settles.',
  update_task: 'Update task title or description.',
  start_task:
    'Start a guarded task or answer its question. Set followUp: true only when you explicitly need to continue after it settles.',
  steer_task: 'Guide a guarded task; an active unguarded task must first be stopped.',
  list_schedules: 'List project schedules.',
  create_schedule: 'Propose a schedule for human approval.',
  pause_schedule: 'Pause an active project schedule.',
  schedule_follow_up: 'Schedule a durable continuation in 1–1440 minutes.',
  request_approval:
    'Request a typed human approval. kIVO executes the approved action; do not execute or retry it yourself. Set continueAfter to false when nothing is left for you to do after it, as after a last commit or push: going on starts another turn. Request a push or a deployment only once the commits and landings before it are done. For task_apply and task_copy_to_main set stash to true: files that the user saves before approving are then set aside and brought back, and do not keep the task from landing. For mcp_add, never include tokens or secrets: kIVO asks the user for bearer/header tokens and runs OAuth login itself. MCP servers are snapshotted per run, so a newly added or enabled server is usable only from the next turn; keep continueAfter true or use schedule_follow_up.',
  list_approvals: 'List the last fifty project approvals.',
  list_mcp_servers:
    'List MCP servers configured in kIVO (no secrets): transport, endpoint, auth kind/status, whether enabled for this project and allowed in Agent mode.',
  notify_user: 'Notify the user (at most once a minute per project).',
}

/** A tool as the protocol describes it. */
interface AssistantToolDescriptor {
  readonly name: AssistantToolName
  readonly description: string
  /**
   * Says less than the zod schema behind it. Refinements, such as the one that refuses blank text,
   * have no counterpart in JSON Schema, so arguments can fit this and still be refused.
   */
  readonly inputSchema: object
  readonly annotations: {
    readonly readOnlyHint: boolean
    readonly idempotentHint: boolean
    readonly openWorldHint: false
  }
}

/**
 * The order is that of ASSISTANT_TOOL_NAMES, whatever the order of the allowed names. Unknown
 * names are passed over and repeated ones count once; an empty list gives no tools.
 */
export function listTools(allowed: readonly string[]): readonly AssistantToolDescriptor[] {
  return ASSISTANT_TOOL_NAMES.filter((name) => allowed.includes(name)).map((name) => {
    // One answer sets both hints, so a tool that changes something is never announced as harmless
    // to repeat.
    const readOnly = !isMutatingTool(name)
    return {
      name,
      description: DESCRIPTIONS[name],
      // As a caller sends them: what has a default may be left out.
      inputSchema: z.toJSONSchema(inputSchemas[name], { io: 'input' }),
      annotations: { readOnlyHint: readOnly, idempotentHint: readOnly, openWorldHint: false },
    }
  })
}
