import { computeNextRun, isPast, validateScheduleSpec } from '../../../shared/scheduleSpec.ts'
import type { ChatMode, ChatSchedule, ScheduleSpec } from '../../../shared/types.ts'
import {
  createChatSchedule,
  getChatSchedule,
  listChatSchedules,
  openChatSchedules,
  removeChatSchedule,
  type SchedulePatch,
  updateChatSchedule,
} from '../../db/chatSchedules.ts'
import { getProject } from '../../db/projects.ts'
import type { TurnOrigin } from '../turns/activeTurns.ts'

export interface ScheduleContent {
  readonly title: string
  readonly prompt: string
  readonly spec: ScheduleSpec
  readonly mode: ChatMode
}

type ScheduleInput = Omit<ScheduleContent, 'mode'> & {
  /** Absent: as the project's chat works. */
  readonly mode?: ChatMode | undefined
  readonly conversationId?: string
  /** The reply whose agent proposes the schedule. */
  readonly parentMessageId?: string
}

interface ApprovalInvalidation {
  /** Withdraws the request to activate the schedule, for it is about another schedule then. */
  readonly invalidateApproval?: (approvalId: string) => void
}

const MAX_SCHEDULES = 20
/** So late a single run is made up for. */
const DAY = 24 * 3_600_000

/** Oldest first. */
export function listSchedules(projectId: string): readonly ChatSchedule[] {
  return listChatSchedules(getProject(projectId).id)
}

/** A schedule of the user runs at once; that of an agent waits until the user agrees to it. */
export function createSchedule(
  projectId: string,
  input: ScheduleInput,
  author: 'user' | 'agent' = 'user',
): ChatSchedule {
  const { settings } = getProject(projectId)
  const { mode = settings.chatMode ?? 'consult', parentMessageId, conversationId } = input
  const now = Date.now()
  const content = checkContent({ ...input, mode })
  checkPublicSpec(content.spec, now)
  const unfinished = openChatSchedules(projectId).filter(({ purpose }) => purpose === 'recurring')
  if (unfinished.length >= MAX_SCHEDULES) {
    throw new Error(`At most ${MAX_SCHEDULES} unfinished schedules are allowed per project`)
  }
  return createChatSchedule({
    ...content,
    projectId,
    conversationId,
    parentMessageId,
    status: author === 'agent' ? 'pending_approval' : 'active',
    createdBy: author,
    nextRunAt: computeNextRun(content.spec, now),
  })
}

/** Changes what a recurring schedule does. One that an agent has made then needs the user's consent anew. */
export function updateSchedule(
  projectId: string,
  id: string,
  patch: Partial<ScheduleContent>,
  options: ApprovalInvalidation = {},
): ChatSchedule {
  const schedule = requireSchedule(projectId, id)
  if (schedule.purpose !== 'recurring' || schedule.status === 'finished') throw new Error('Schedule cannot be edited')
  const { title, prompt, spec, mode } = checkContent({ ...schedule, ...patch })
  const now = Date.now()
  if (patch.spec !== undefined) checkPublicSpec(spec, now)
  const isSame =
    title === schedule.title &&
    prompt === schedule.prompt &&
    mode === schedule.mode &&
    JSON.stringify(spec) === JSON.stringify(schedule.spec)
  if (isSame) return schedule
  withdrawApproval(schedule, options)
  return change(id, {
    title,
    prompt,
    spec,
    mode,
    ...(patch.spec === undefined ? {} : { nextRunAt: computeNextRun(spec, now) }),
    ...(schedule.createdBy === 'agent' ? { status: 'pending_approval', approvalId: null } : {}),
  })
}

/** Only for what the user has approved: the schedule as it was at this revision. */
export function activateSchedule(projectId: string, id: string, expectedRevision: number): ChatSchedule {
  const { status, revision, spec, nextRunAt } = requireSchedule(projectId, id)
  if (status !== 'pending_approval' || revision !== expectedRevision) throw new Error('Schedule approval is stale')
  const now = Date.now()
  if (isPast(spec, now - DAY)) throw new Error('Schedule must be in the future')
  // While the question was open no run was missed.
  const next = repeats(spec) && nextRunAt! <= now ? { nextRunAt: computeNextRun(spec, now) } : {}
  return change(id, { status: 'active', ...next })
}

export function pauseSchedule(projectId: string, id: string): ChatSchedule {
  const schedule = requireSchedule(projectId, id)
  if (schedule.status === 'paused') return schedule
  if (schedule.status !== 'active') throw new Error('Only active schedules can be paused')
  return change(id, { status: 'paused' })
}

/** What was missed meanwhile is not made up for, but for a single run: that is due at once. */
export function resumeSchedule(projectId: string, id: string): ChatSchedule {
  const { status, purpose, mode, spec } = requireSchedule(projectId, id)
  if (status !== 'paused') throw new Error('Only paused schedules can be resumed')
  if (purpose === 'follow_up' && mode === 'agent' && getProject(projectId).settings.chatMode !== 'agent') {
    throw new Error('Agent follow-ups require Agent mode')
  }
  return change(id, { status: 'active', ...(repeats(spec) ? { nextRunAt: computeNextRun(spec, Date.now()) } : {}) })
}

export function removeSchedule(projectId: string, id: string, options: ApprovalInvalidation = {}): void {
  withdrawApproval(requireSchedule(projectId, id), options)
  removeChatSchedule(id)
}

/** The turn that runs a schedule now, by the user's hand. */
export function prepareRunNow(
  projectId: string,
  id: string,
): { readonly content: string; readonly origin: TurnOrigin } {
  const { status, prompt, mode, conversationId } = requireSchedule(projectId, id)
  if (status === 'pending_approval' || status === 'finished') throw new Error('Schedule is not approved for running')
  const conversation = conversationId === null ? {} : { conversationId }
  return { content: prompt, origin: { source: 'user', mode, scheduleId: id, depth: 0, ...conversation } }
}

/** A text of the user or of an agent, trimmed. */
export function requireWords(value: unknown, name: string, max: number): string {
  const text = typeof value === 'string' ? value.trim() : ''
  if (text === '' || text.length > max) throw new Error(`${name} must contain 1 to ${max} characters`)
  return text
}

export function requirePrompt(prompt: unknown): string {
  return requireWords(prompt, 'Prompt', 8000)
}

function checkContent({ title, prompt, spec, mode }: ScheduleContent): ScheduleContent {
  if (!['consult', 'agent'].includes(mode)) throw new Error('Invalid schedule mode')
  return { title: requireWords(title, 'Title', 120), prompt: requirePrompt(prompt), spec, mode }
}

function checkPublicSpec(spec: ScheduleSpec, now: number): void {
  validateScheduleSpec(spec)
  if (spec.kind === 'onTaskSettled') throw new Error('Task settlement is an internal schedule')
  if (isPast(spec, now)) throw new Error('Schedule must be in the future')
}

function withdrawApproval({ status, approvalId }: ChatSchedule, { invalidateApproval }: ApprovalInvalidation): void {
  if (status !== 'pending_approval' || approvalId === null) return
  if (!invalidateApproval) throw new Error('The caller must invalidate the original schedule approval')
  invalidateApproval(approvalId)
}

function repeats({ kind }: ScheduleSpec): boolean {
  return kind === 'interval' || kind === 'daily'
}

function requireSchedule(projectId: string, id: string): ChatSchedule {
  const schedule = getChatSchedule(id)
  if (schedule?.projectId !== projectId) throw new Error('Schedule not found')
  return schedule
}

function change(id: string, patch: SchedulePatch): ChatSchedule {
  const schedule = updateChatSchedule(id, patch)
  if (!schedule) throw new Error('Schedule not found')
  return schedule
}
