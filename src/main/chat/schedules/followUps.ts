import { validateScheduleSpec } from '../../../shared/scheduleSpec.ts'
import type { ChatSchedule, ScheduleSpec, TaskStartResult } from '../../../shared/types.ts'
import { authorizeOperation } from '../../base/operationContext.ts'
import { createChatSchedule, followUpsTo, openChatSchedules, updateChatSchedule } from '../../db/chatSchedules.ts'
import { getProject } from '../../db/projects.ts'
import { getTask } from '../../db/tasks.ts'
import { requirePrompt, requireWords } from './schedules.ts'

interface FollowUpOptions {
  /** How many follow-ups lead to the turn that it starts. */
  readonly depth: number
  readonly approvalId?: string
  readonly conversationId?: string
  /** The reply that goes on with it. */
  readonly parentMessageId?: string
}

/** Has the chat go on by itself, once: at a time, or when a run of a task has settled. */
export function enqueueFollowUp(
  projectId: string,
  prompt: string,
  options: FollowUpOptions & { readonly at?: number },
): ChatSchedule {
  const { at = Date.now(), ...common } = options
  return enqueue(projectId, prompt, { kind: 'once', at }, common)
}

/** The start of the task tells which of its runs is meant, however much later the follow-up is stored. */
export function enqueueTaskFollowUp(
  projectId: string,
  prompt: string,
  { taskId, startedAt }: TaskStartResult,
  options: FollowUpOptions,
): ChatSchedule {
  return enqueue(projectId, prompt, { kind: 'onTaskSettled', taskId, startedAt }, options)
}

function enqueue(projectId: string, text: string, spec: ScheduleSpec, options: FollowUpOptions): ChatSchedule {
  authorizeOperation()
  const { settings } = getProject(projectId)
  const prompt = requirePrompt(text)
  const { depth, approvalId, conversationId, parentMessageId } = options
  if (!Number.isInteger(depth) || depth < 0 || depth > 5) {
    throw new Error('Follow-up depth must be an integer from 0 to 5')
  }
  if (approvalId !== undefined) requireWords(approvalId, 'Approval ID', 200)
  validateScheduleSpec(spec)
  if (spec.kind === 'onTaskSettled' && getTask(spec.taskId).projectId !== projectId) {
    throw new Error('Task belongs to another project')
  }
  const subject = spec.kind === 'onTaskSettled' ? spec.taskId : approvalId
  const earlier = subject === undefined ? [] : followUpsTo(projectId, subject)
  const known = earlier.find((schedule) => isSameOccasion(schedule, spec, approvalId))
  if (known) return known
  return createChatSchedule({
    projectId,
    purpose: 'follow_up',
    title: spec.kind === 'onTaskSettled' ? 'Review task outcome' : 'Follow-up',
    prompt,
    spec,
    createdBy: 'system',
    mode: 'agent',
    depth,
    approvalId,
    conversationId,
    parentMessageId,
    status: settings.chatMode === 'agent' ? 'active' : 'paused',
    nextRunAt: spec.kind === 'once' ? spec.at : null,
  })
}

function isSameOccasion(known: ChatSchedule, spec: ScheduleSpec, approvalId: string | undefined): boolean {
  if (spec.kind !== 'onTaskSettled') {
    return approvalId !== undefined && known.approvalId === approvalId && known.spec.kind === 'once'
  }
  const { kind } = known.spec
  return kind === 'onTaskSettled' && known.spec.taskId === spec.taskId && known.spec.startedAt === spec.startedAt
}

/** Ends the follow-ups that wait for a removed task to settle, because it never will. */
export function finishTaskFollowUps(projectId: string, taskId: string): void {
  for (const { id } of openTaskFollowUps(projectId, taskId)) {
    updateChatSchedule(id, { status: 'finished', nextRunAt: null })
  }
}

/** Those that wait for a run of the task. */
export function openTaskFollowUps(projectId: string, taskId: string): readonly ChatSchedule[] {
  return openChatSchedules(projectId).filter(({ spec }) => spec.kind === 'onTaskSettled' && spec.taskId === taskId)
}

/** Follow-ups that may act need a project in agent mode; recurring schedules stay as they are. */
export function pauseAgentFollowUps(projectId: string): void {
  for (const { id, purpose, mode, status } of openChatSchedules(projectId)) {
    if (purpose === 'follow_up' && mode === 'agent' && status === 'active') {
      updateChatSchedule(id, { status: 'paused' })
    }
  }
}
