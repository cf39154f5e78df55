/*
 * Validates untyped requests about conversations, schedules and approvals, then calls the chat
 * modules that do the work. Ids, texts and timings pass through the helpers of chatInput, and bad
 * input ends in a ServiceError before a module is called. Calls on an existing schedule first load
 * it by its id and take the project from the stored record, so a caller cannot pair a schedule
 * with another project. Updating is the longest path: check the patch, refuse conflicts with the
 * stored state, save the content, then switch the status.
 */
import type { AttachmentUpload, ChatSchedule, ScheduleSpec } from '../../shared/types.ts'
import { approve, invalidateScheduleApproval, listApprovals, reject } from '../chat/approvals/approvals.ts'
import { runScheduleNow } from '../chat/schedules/scheduledTurns.ts'
import {
  createSchedule,
  listSchedules,
  pauseSchedule,
  removeSchedule,
  resumeSchedule,
  type ScheduleContent,
  updateSchedule,
} from '../chat/schedules/schedules.ts'
import { agentModeAvailability } from '../chat/turns/availability.ts'
import {
  chatAttachmentData,
  chatHistory,
  clearChat,
  createConversation,
  deleteConversation,
  listConversations,
} from '../chat/conversations.ts'
import { cancelChat, sendChat, undoChatTurn, whyNotUndone } from '../chat/turns/service.ts'
import { getChatSchedule } from '../db/chatSchedules.ts'
import { getProject } from '../db/projects.ts'
import {
  assertAllowedKeys,
  optionalId,
  requireId,
  requireMode,
  requirePlainObject,
  requirePublicSpec,
  requireText,
} from './chatInput.ts'
import { ServiceError } from '../base/errors.ts'

/** An agent's schedule that changes or goes before the user has agreed to it takes its approval with it. */
const invalidation = { invalidateApproval: invalidateScheduleApproval }

/** The conversations with the assistant: checks what comes in from the window or a phone and hands it on. */
export const chat = {
  conversations: (projectId: unknown) => listConversations(requireId(projectId, 'projectId')),

  // A missing title is passed on as missing, whereas a blank one is stored as an empty string.
  createConversation: (projectId: unknown, title?: unknown) => {
    const project = requireId(projectId, 'projectId')
    if (title === undefined) return createConversation(project)
    // The limit applies to the trimmed title, the same text that is passed on below.
    if (typeof title !== 'string' || title.includes('\0') || title.trim().length > 120) {
      throw new ServiceError('invalid_request', 'Title must contain at most 120 characters.')
    }
    return createConversation(project, title.trim())
  },

  deleteConversation: (projectId: unknown, conversationId: unknown) =>
    deleteConversation(requireId(projectId, 'projectId'), requireId(conversationId, 'conversationId')),

  history: (projectId: unknown, conversationId?: unknown) =>
    chatHistory(requireId(projectId, 'projectId'), optionalId(conversationId, 'conversationId')),

  // Being async turns a refused id into a rejected promise, so callers have one way to handle
  // failure instead of a throw as well.
  send: async (projectId: unknown, content: string, images?: readonly AttachmentUpload[], conversationId?: unknown) =>
    sendChat(requireId(projectId, 'projectId'), content, images, optionalId(conversationId, 'conversationId')),

  attachmentData: chatAttachmentData,
  cancel: cancelChat,

  clear: (projectId: unknown, conversationId?: unknown) =>
    clearChat(requireId(projectId, 'projectId'), optionalId(conversationId, 'conversationId')),

  agentAvailability: async (projectId: unknown) => agentModeAvailability(getProject(requireId(projectId, 'projectId'))),

  undoTurn: async (messageId: unknown) => undoChatTurn(requireId(messageId, 'message id')),
  whyNotUndone: async (messageId: unknown) => whyNotUndone(requireId(messageId, 'message id')),

  // What the assistant plans and asks for

  schedules: (projectId: unknown) => listSchedules(requireId(projectId, 'projectId')),

  // A status or creator cannot be sent along: unknown keys are refused, and the creator is fixed
  // to 'user' here.
  createSchedule: (input: unknown) => {
    const fields = requirePlainObject(input, 'schedule input')
    assertAllowedKeys(fields, 'schedule', ['projectId', 'title', 'prompt', 'spec', 'mode'])
    const projectId = requireId(fields['projectId'], 'projectId')
    const content: ScheduleContent = {
      title: requireText(fields['title'], 'Title', 120),
      prompt: requireText(fields['prompt'], 'Prompt', 8000),
      spec: requirePublicSpec(fields['spec'], Date.now()),
      mode: requireMode(fields['mode']),
    }
    return createSchedule(projectId, content, 'user')
  },

  // Content and status may come in one patch but are saved in two steps. Everything that can be
  // refused here is therefore refused before the first of them, or a rejected status would leave
  // the new content behind.
  updateSchedule: (id: unknown, patch: unknown) => {
    const schedule = requireSchedule(id)
    const fields = requirePlainObject(patch, 'schedule patch')
    assertAllowedKeys(fields, 'schedule', ['title', 'prompt', 'spec', 'mode', 'status'])
    const status = fields['status']
    if (status !== undefined && status !== 'active' && status !== 'paused') {
      throw new ServiceError('invalid_request', 'Invalid schedule status.')
    }
    // Fields that were not sent are left out rather than set to undefined, because the number of
    // keys decides below whether this is an edit. A patch of { status: 'paused' } gives no keys
    // and skips the content update. A null is not missing and is refused by its check.
    const content: Partial<ScheduleContent> = {
      ...(fields['title'] === undefined ? {} : { title: requireText(fields['title'], 'Title', 120) }),
      ...(fields['prompt'] === undefined ? {} : { prompt: requireText(fields['prompt'], 'Prompt', 8000) }),
      ...(fields['spec'] === undefined ? {} : { spec: requirePublicSpec(fields['spec'], Date.now()) }),
      ...(fields['mode'] === undefined ? {} : { mode: requireMode(fields['mode']) }),
    }
    const edited = Object.keys(content).length > 0
    refuseConflict(schedule, content, edited, status)

    // From here on the saved schedule counts, not the one loaded first, since an edit can change
    // the status: a new title puts an agent's active schedule into 'pending_approval'.
    const current = edited ? updateSchedule(schedule.projectId, schedule.id, content, invalidation) : schedule
    if (status === 'paused') return pauseSchedule(current.projectId, current.id)
    // Asking for 'active' on a schedule that is active already returns it as it is, without
    // resuming it again.
    if (status === 'active' && current.status !== 'active') {
      return resumeSchedule(current.projectId, current.id)
    }
    return current
  },

  removeSchedule: (id: unknown) => {
    const schedule = requireSchedule(id)
    removeSchedule(schedule.projectId, schedule.id, invalidation)
  },

  runScheduleNow: (id: unknown, conversationId?: unknown) => {
    const schedule = requireSchedule(id)
    return runScheduleNow(schedule.projectId, schedule.id, optionalId(conversationId, 'conversationId'))
  },

  approvals: (projectId: unknown) => listApprovals(requireId(projectId, 'projectId')),

  // Hands on three different cases: no input at all, an input without a secret as {}, and an input
  // with one. Keep them apart, since approve receives different arguments for each.
  approve: (id: unknown, input?: unknown) => {
    const approval = requireId(id, 'approval id')
    if (input === undefined) return approve(approval)
    const fields = requirePlainObject(input, 'approval input')
    assertAllowedKeys(fields, 'approval input', ['secret'])
    const secret = fields['secret']
    if (secret === undefined) return approve(approval, {})
    // A secret must fit on one line and is passed on untrimmed, as blanks may belong to it. The
    // error does not repeat the value.
    if (typeof secret !== 'string' || secret.length > 8192 || /[\r\n\0]/.test(secret)) {
      throw new ServiceError('invalid_request', 'Invalid approval secret.')
    }
    return approve(approval, { secret })
  },

  // Unlike a secret, a note may span lines; it may have up to 4000 characters.
  reject: (id: unknown, note?: unknown) => {
    const approval = requireId(id, 'approval id')
    if (note === undefined) return reject(approval)
    if (typeof note !== 'string' || note.length > 4000 || note.includes('\0')) {
      throw new ServiceError('invalid_request', 'Invalid rejection note.')
    }
    return reject(approval, note)
  },
}

/**
 * Tells a malformed id ('invalid_request') from a well-formed one that matches nothing
 * ('not_found').
 */
function requireSchedule(id: unknown): ChatSchedule {
  const schedule = getChatSchedule(requireId(id, 'schedule id'))
  if (!schedule) throw new ServiceError('not_found', 'Schedule not found.')
  return schedule
}

/**
 * Compares the request with the stored schedule and throws 'conflict' on the first rule broken. It
 * changes nothing, so it has to run before the update.
 */
function refuseConflict(
  schedule: ChatSchedule,
  content: Partial<ScheduleContent>,
  edited: boolean,
  status: 'active' | 'paused' | undefined,
): void {
  const conflict = (message: string): never => {
    throw new ServiceError('conflict', message)
  }
  // Both states accept both requests, so pausing a paused schedule is no conflict. A finished
  // schedule or one awaiting approval accepts neither.
  const switchable = schedule.status === 'active' || schedule.status === 'paused'
  // Sending a content field counts as an edit here even when its value is the stored one. A
  // follow-up can thus be paused but not rewritten.
  if (edited && (schedule.purpose !== 'recurring' || schedule.status === 'finished')) {
    conflict('Schedule cannot be edited.')
  }
  if (status === 'paused' && !switchable) conflict('Only active schedules can be paused.')
  if (status === 'active' && !switchable) conflict('Only paused schedules can be resumed.')
  // Editing an agent's schedule calls for a new approval, which a status in the same patch would
  // bypass. Only real differences count here, so a form that sends back every field unchanged can
  // still pause.
  if (status !== undefined && schedule.createdBy === 'agent' && differs(schedule, content)) {
    conflict('Edited agent schedules require approval before changing status.')
  }
}

/**
 * Looks only at the fields that were sent. Texts arrive trimmed, so ' T ' equals a stored 'T'.
 */
function differs(schedule: ChatSchedule, content: Partial<ScheduleContent>): boolean {
  return (
    (content.title !== undefined && content.title !== schedule.title) ||
    (content.prompt !== undefined && content.prompt !== schedule.prompt) ||
    (content.mode !== undefined && content.mode !== schedule.mode) ||
    (content.spec !== undefined && !sameSpec(content.spec, schedule.spec))
  )
}

/**
 * Compares by value, because the sent spec is a newly built object and would differ from the
 * stored one by identity.
 */
function sameSpec(a: ScheduleSpec, b: ScheduleSpec): boolean {
  if (a.kind === 'once') return b.kind === 'once' && a.at === b.at
  if (a.kind === 'interval') return b.kind === 'interval' && a.everyMinutes === b.everyMinutes
  if (a.kind !== 'daily' || b.kind !== 'daily') return false
  // No weekdays and an empty list both join to '' and count as the same. The order matters: [1, 2]
  // gives '1,2' and [2, 1] gives '2,1'.
  return a.time === b.time && (a.weekdays ?? []).join() === (b.weekdays ?? []).join()
}
