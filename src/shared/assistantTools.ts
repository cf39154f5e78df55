/** Names the private file that tells the server of the agent's tools whom it may ask, and for what. */
export const ASSISTANT_TOOLS_CONTEXT_ENV = 'KIVO_ASSISTANT_TOOLS_CONTEXT'

/** In the order in which an agent sees them. */
export const ASSISTANT_TOOL_NAMES = [
  'list_tasks',
  'get_task',
  'get_task_diff',
  'create_task',
  'update_task',
  'start_task',
  'steer_task',
  'list_schedules',
  'create_schedule',
  'pause_schedule',
  'schedule_follow_up',
  'request_approval',
  'list_approvals',
  'list_mcp_servers',
  'notify_user',
] as const

export type AssistantToolName = (typeof ASSISTANT_TOOL_NAMES)[number]

/** How often one chat turn may use each tool that changes something. */
export const ASSISTANT_TOOL_LIMITS = {
  create_task: 20,
  update_task: 20,
  start_task: 5,
  steer_task: 10,
  create_schedule: 3,
  pause_schedule: 10,
  schedule_follow_up: 3,
  request_approval: 5,
  notify_user: 3,
} as const satisfies Partial<Readonly<Record<AssistantToolName, number>>>

export type MutatingTool = keyof typeof ASSISTANT_TOOL_LIMITS

export function isMutatingTool(name: AssistantToolName): name is MutatingTool {
  return Object.hasOwn(ASSISTANT_TOOL_LIMITS, name)
}

export function isAssistantToolName(name: string): name is AssistantToolName {
  return (ASSISTANT_TOOL_NAMES as readonly string[]).includes(name)
}
