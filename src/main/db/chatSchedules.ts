import type { AgentConfig, ChatMessage, ChatSchedule } from '../../shared/types.ts'
import { emit } from '../events.ts'
import { AutonomousReservationError } from './autonomousTurns.ts'
import { inheritChatFailureContext } from './chatFailures.ts'
import { getChatMessage } from './chatMessages.ts'
import { type ChatTurnMeta, recordChatTurn } from './chatTurns.ts'
import { newId } from './ids.ts'
import { sql, transaction } from './open.ts'
import { type Patch, Table } from './table.ts'

export type SchedulePatch = Patch<Omit<ChatSchedule, 'id' | 'projectId' | 'createdAt' | 'updatedAt' | 'revision'>>

type NewChatSchedule = SchedulePatch &
  Pick<ChatSchedule, 'projectId' | 'title' | 'prompt' | 'spec'> & {
    /** The message that the schedule comes from: it goes on in its conversation unless another one is given. */
    readonly parentMessageId?: string | undefined
  }

/** Moves a schedule on, if nobody has changed it since it had this revision. */
export interface ScheduleReservation {
  readonly revision: number
  readonly patch: SchedulePatch
}

const table = new Table<ChatSchedule>('chat_schedules', {
  id: 'plain',
  projectId: 'plain',
  conversationId: 'plain',
  purpose: 'plain',
  title: 'plain',
  prompt: 'plain',
  spec: 'json',
  mode: 'plain',
  status: 'plain',
  createdBy: 'plain',
  depth: 'plain',
  approvalId: 'plain',
  nextRunAt: 'plain',
  lastRunAt: 'plain',
  lastMessageId: 'plain',
  lastStatus: 'plain',
  createdAt: 'plain',
  updatedAt: 'plain',
  revision: 'plain',
})

// Follow-ups that are over stay on record, and after some months there are thousands of them: no question that is asked
// often may go through them all.

export function listChatSchedules(projectId: string): readonly ChatSchedule[] {
  return table.list('project_id = ? ORDER BY created_at, rowid', projectId)
}

/** Those that can still run. */
export function openChatSchedules(projectId: string): readonly ChatSchedule[] {
  // The plus has SQLite look for the status, not for the project with all that it has ever had.
  const condition = "status IN ('active', 'paused', 'pending_approval') AND +project_id = ?"
  return table.list(`${condition} ORDER BY created_at, rowid`, projectId)
}

/** The follow-ups to an approval or a task, also those that are over. */
export function followUpsTo(projectId: string, subjectId: string): readonly ChatSchedule[] {
  const condition = "project_id = ? AND purpose = 'follow_up' AND ? IN (approval_id, json_extract(spec, '$.taskId'))"
  return table.list(`${condition} ORDER BY created_at, rowid`, projectId, subjectId)
}

/** The last turns of schedules that have ended otherwise than their schedules know, by message. */
export function unnoticedTurnEnds(): readonly string[] {
  return sql(
    `SELECT message.id FROM chat_schedules schedule
     JOIN chat_messages message
       ON message.id = schedule.last_message_id AND message.project_id = schedule.project_id
     WHERE message.status <> 'running' AND schedule.last_status IS NOT message.status`,
  )
    .pluck()
    .all() as string[]
}

export function getChatSchedule(id: string): ChatSchedule | undefined {
  return table.get(id)
}

export function createChatSchedule(input: NewChatSchedule): ChatSchedule {
  const { parentMessageId } = input
  const now = Date.now()
  const schedule = transaction(() => {
    const parent = parentMessageId === undefined ? undefined : getChatMessage(parentMessageId)
    const created: ChatSchedule = {
      id: newId(16),
      projectId: input.projectId,
      conversationId: input.conversationId === undefined ? (parent?.conversationId ?? null) : input.conversationId,
      purpose: input.purpose ?? 'recurring',
      title: input.title,
      prompt: input.prompt,
      spec: input.spec,
      mode: input.mode ?? 'consult',
      status: input.status ?? 'active',
      createdBy: input.createdBy ?? 'user',
      depth: input.depth ?? 0,
      approvalId: input.approvalId ?? null,
      nextRunAt: input.nextRunAt ?? null,
      lastRunAt: input.lastRunAt ?? null,
      lastMessageId: input.lastMessageId ?? null,
      lastStatus: input.lastStatus ?? null,
      createdAt: now,
      updatedAt: now,
      revision: 0,
    }
    table.insert(created)
    if (parentMessageId !== undefined) inheritChatFailureContext(parentMessageId, created.id)
    return created
  })
  emit.chatScheduleChanged(schedule)
  return schedule
}

export function updateChatSchedule(id: string, patch: SchedulePatch): ChatSchedule | undefined {
  if (!table.update(id, { ...patch, updatedAt: Date.now() })) return undefined
  return published(id)
}

export function removeChatSchedule(id: string): void {
  const projectId = sql('DELETE FROM chat_schedules WHERE id = ? RETURNING project_id').pluck().get(id) as
    string | undefined
  if (projectId !== undefined) emit.chatScheduleRemoved(id, projectId)
}

/**
 * Starts a turn of the chat's own accord, together with the schedule's step to its next run.
 * Undefined when the schedule has changed, the occasion has had its turn, or the budget is spent: then nothing is stored.
 */
export function reserveAutonomousChatTurn(
  projectId: string,
  content: string,
  agent: AgentConfig,
  meta: ChatTurnMeta,
  schedule?: ScheduleReservation,
): readonly [ChatMessage, ChatMessage] | undefined {
  try {
    return transaction(() => {
      const scheduleId = schedule && advance(projectId, meta.scheduleId, schedule)
      const messages = recordChatTurn(projectId, content, agent, meta)
      if (scheduleId !== undefined) {
        sql("UPDATE chat_schedules SET last_message_id = ?, last_status = 'running' WHERE id = ?").run(
          messages[1].id,
          scheduleId,
        )
        published(scheduleId)
      }
      return messages
    }, 'immediate')
  } catch (error) {
    if (error instanceof AutonomousReservationError) return undefined
    throw error
  }
}

function advance(projectId: string, scheduleId: string | undefined, { revision, patch }: ScheduleReservation): string {
  if (scheduleId === undefined) throw new Error('Schedule reservation requires scheduleId')
  const changes = { ...patch, updatedAt: Date.now() }
  if (table.update(scheduleId, changes, 'project_id = ? AND revision = ?', projectId, revision)) return scheduleId
  throw new AutonomousReservationError('schedule conflict')
}

function published(id: string): ChatSchedule | undefined {
  const schedule = table.get(id)
  if (schedule) emit.chatScheduleChanged(schedule)
  return schedule
}
