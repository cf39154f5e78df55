import type { ChatApproval, ChatSchedule, Task, TaskStartResult } from '../../../shared/types.ts'
import type { AgentToolInput, RequestedAction } from '../../toolServers/agent/inputs.ts'

interface FollowUp {
  /** How many follow-ups lead to the turn that it starts. */
  readonly depth: number
  readonly parentMessageId: string
}

/** What owns the rules of schedules and approvals. Refusals are errors whose text the agent may read. */
export interface ActionPlans {
  readonly createSchedule: (
    projectId: string,
    input: AgentToolInput<'create_schedule'> & { readonly parentMessageId: string },
    author: 'agent',
  ) => ChatSchedule
  readonly pauseSchedule: (projectId: string, scheduleId: string) => ChatSchedule
  readonly removeSchedule: (projectId: string, scheduleId: string) => void
  readonly enqueueFollowUp: (
    projectId: string,
    prompt: string,
    options: FollowUp & { readonly at: number },
  ) => ChatSchedule
  readonly enqueueTaskFollowUp: (
    projectId: string,
    prompt: string,
    start: TaskStartResult,
    options: FollowUp,
  ) => ChatSchedule
  readonly requestApproval: (
    projectId: string,
    messageId: string,
    input: AgentToolInput<'request_approval'>,
  ) => Promise<ChatApproval>
  /** Links the approval to the schedule that it activates. */
  readonly requestScheduleApproval: (
    projectId: string,
    messageId: string,
    input: {
      readonly title: string
      readonly reason: string
      readonly action: { readonly kind: 'schedule_activate'; readonly scheduleId: string }
    },
  ) => Promise<ChatApproval>
  readonly listApprovals: (projectId: string) => readonly ChatApproval[]
  readonly validateMcpAction: (
    projectId: string,
    action: Extract<RequestedAction, { readonly kind: `mcp_${string}` }>,
  ) => void
  /** Lets a turn that no user has started repair one failure of a task only once. */
  readonly reserveTaskRepair: (task: Task, messageId: string) => void
}
