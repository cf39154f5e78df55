/*
 * Lets the agent plan work for later and ask for the user's consent. Project and message come from
 * the session, not from the input, and the ids of new schedules and approvals go into
 * `call.subjects` for the turn's log. A schedule made by `create_schedule` is tied to an approval,
 * and both calls that request one turn failures into errors the agent can read through `refusal`.
 */
import { errorText } from '../../../shared/texts.ts'
import { ServiceError } from '../../base/errors.ts'
import { getChatSchedule } from '../../db/chatSchedules.ts'
import { listApprovals, requestApproval, requestScheduleApproval } from '../approvals/approvals.ts'
import { enqueueFollowUp } from '../schedules/followUps.ts'
import { createSchedule, listSchedules, pauseSchedule, removeSchedule } from '../schedules/schedules.ts'
import { AssistantToolError } from '../turns/assistantTools.ts'
import { followUpDepth, type Tools } from './toolCall.ts'

const SHOWN_APPROVALS = 50

type LaterTool =
  'list_schedules' | 'create_schedule' | 'pause_schedule' | 'schedule_follow_up' | 'request_approval' | 'list_approvals'

/** What happens at a later time, or once the user agrees. */
export const laterTools: Tools<LaterTool> = {
  list_schedules: (_input, { session }) => ({ schedules: listSchedules(session.projectId) }),

  /** The schedule rests until the user agrees to it. */
  async create_schedule(input, call) {
    const { session, subjects } = call
    const { projectId, messageId } = session
    const { id: scheduleId, title } = createSchedule(projectId, { ...input, parentMessageId: messageId }, 'agent')
    // Noted before the wait, so the log can name the schedule while its approval is still being
    // requested.
    subjects.scheduleId = scheduleId
    try {
      const approval = await requestScheduleApproval(projectId, messageId, {
        title,
        reason: 'Activate the proposed schedule.',
        action: { kind: 'schedule_activate', scheduleId },
        // A turn that only hears of it would cost money for nothing.
        continueAfter: false,
      })
      subjects.approvalId = approval.id
      return { scheduleId, status: 'pending_approval', approvalId: approval.id }
    } catch (error) {
      // Nobody could ever agree to it.
      const left = getChatSchedule(scheduleId)
      // Removes the schedule only while it is still pending and no approval is linked to it. If
      // the request failed after the link was made, the schedule stays, as the user can still
      // decide on it.
      if (left?.projectId === projectId && left.status === 'pending_approval' && left.approvalId === null) {
        removeSchedule(projectId, scheduleId)
        // The log must not name a schedule that is gone.
        delete subjects.scheduleId
      }
      throw refusal(error)
    }
  },

  pause_schedule({ scheduleId }, call) {
    const { status } = pauseSchedule(call.session.projectId, scheduleId)
    return { scheduleId, status }
  },

  schedule_follow_up({ inMinutes, prompt }, call) {
    const { session, subjects } = call
    // Throws at the depth limit before anything is queued: a turn at depth 4 makes a follow-up of
    // depth 5, a turn at depth 5 makes none.
    const depth = followUpDepth(session)
    const runAt = Date.now() + inMinutes * 60_000
    const { projectId, messageId: parentMessageId } = session
    const { id } = enqueueFollowUp(projectId, prompt, { depth, at: runAt, parentMessageId })
    subjects.scheduleId = id
    return { scheduleId: id, runAt }
  },

  async request_approval(input, call) {
    const { projectId, messageId } = call.session
    const request = requestApproval(projectId, messageId, input)
    const { id, status, preview } = await request.catch((error: unknown) => Promise.reject(refusal(error)))
    call.subjects.approvalId = id
    return { approvalId: id, status, preview }
  },

  list_approvals({ status }, call) {
    const approvals = listApprovals(call.session.projectId)
    const wanted = status === undefined ? approvals : approvals.filter((approval) => approval.status === status)
    // Cuts after filtering, so other statuses take up no room: of 70 matches, the last 50 in the
    // list remain.
    return { approvals: wanted.slice(-SHOWN_APPROVALS) }
  },
}

/** A request that is refused has changed nothing, and the agent can ask for something better once it knows why. */
function refusal(error: unknown): Error {
  // Errors of these two classes keep their own code. Others become `conflict`, which
  // `bridgeFailure` passes on with its text, whereas an unknown code would be reduced to a general
  // message.
  const isTold = error instanceof AssistantToolError || error instanceof ServiceError
  return isTold ? error : new AssistantToolError('conflict', errorText(error))
}
