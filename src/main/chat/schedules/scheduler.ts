import { computeNextRun } from '../../../shared/scheduleSpec.ts'
import type { ChatSchedule, Project } from '../../../shared/types.ts'
import { operationsStopping } from '../../base/operationContext.ts'
import { type BudgetLimitKind, exhaustedBudget, getChatAutonomousBudget } from '../../db/autonomousTurns.ts'
import { chatApprovalsIn } from '../../db/chatApprovals.ts'
import { getChatSchedule, openChatSchedules, updateChatSchedule } from '../../db/chatSchedules.ts'
import { getProject, listProjects } from '../../db/projects.ts'
import { expireApprovals } from '../approvals/approvals.ts'
import { taskFollowUpReady } from '../taskTransitions.ts'
import { agentModeAvailability } from '../turns/availability.ts'
import { configureChatRuntime } from '../turns/runtime.ts'
import { chatBusy, startChatTurn } from '../turns/service.ts'
import { runWatch } from '../watch.ts'
import { dueByClock, followTimeZone, hasClockChanged } from './clockChanges.ts'
import { readChatState, writeChatState } from './state.ts'

const SCHEDULER_TICK_MS = 30_000
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** The user hears why nothing happens, but not with every tick. */
interface SchedulerNotices {
  readonly budgetReached: (projectId: string) => void
  readonly agentUnavailable: (projectId: string, reason: string) => void
}

/** Has the chat act by itself: at its times, after tasks have settled, when tasks fail. Gives back what ends that. */
export function startChatScheduler(notices: SchedulerNotices): () => void {
  let stopped = false
  let ticking = false
  let wantsAnother = false
  const isStopped = (): boolean => stopped || operationsStopping()
  const tick = (): void => {
    wantsAnother = ticking
    if (ticking || isStopped()) return
    ticking = true
    runDueTurns(notices, isStopped)
      .catch(report)
      .finally(() => {
        ticking = false
        if (wantsAnother) tick()
      })
  }
  const timer = setInterval(tick, SCHEDULER_TICK_MS).unref()
  // Beside a lively chat the timer would hardly ever find a free moment.
  configureChatRuntime({ freed: tick })
  tick()
  return () => {
    stopped = true
    clearInterval(timer)
  }
}

/** One look at everything that could be due: follow-ups first, then schedules, then failed tasks. */
export async function runDueTurns(notices: SchedulerNotices, isStopped: () => boolean = () => false): Promise<void> {
  followTimeZone()
  const now = Date.now()
  const canAct = (project: Project): Promise<boolean> => isAgentAvailable(project, notices, isStopped)
  const budgetLimited = (projectId: string, kind: BudgetLimitKind): void => {
    const pause = kind === 'watchHour' ? HOUR : DAY
    if (isFirstWithin(`budgetNotice:${projectId}:${kind}`, pause)) notices.budgetReached(projectId)
  }
  const runtime = { canAct, budgetLimited }
  expireApprovals(now)
  if (hasClockChanged(now)) {
    for (const schedule of listProjects().flatMap(({ id }) => openChatSchedules(id))) keepToClock(schedule, now)
  }
  for (const purpose of ['follow_up', 'recurring'] as const) {
    for (const { id } of listProjects().flatMap((project) => inOrder(project.id, purpose))) {
      if (isStopped()) return
      await runPlan(id, now, runtime).catch(report)
    }
  }
  for (const { id } of listProjects()) {
    if (isStopped()) return
    await runWatch(id, now, runtime).catch(report)
  }
}

function keepToClock(schedule: ChatSchedule, now: number): void {
  const { id, status, nextRunAt } = schedule
  if (status !== 'active' || nextRunAt === null || now - nextRunAt > DAY) return
  try {
    const due = dueByClock(schedule, now)
    if (due !== nextRunAt) updateChatSchedule(id, { nextRunAt: due })
  } catch (error) {
    report(error)
  }
}

function inOrder(projectId: string, purpose: ChatSchedule['purpose']): readonly ChatSchedule[] {
  return openChatSchedules(projectId)
    .filter((schedule) => schedule.purpose === purpose && schedule.nextRunAt !== null)
    .sort((one, other) => one.nextRunAt! - other.nextRunAt!)
}

interface PlanRuntime {
  readonly budgetLimited: (projectId: string, kind: BudgetLimitKind) => void
  readonly canAct: (project: Project) => Promise<boolean>
}

async function runPlan(id: string, now: number, { budgetLimited, canAct }: PlanRuntime): Promise<void> {
  let due = dueSchedule(id, now)
  if (!due) return
  const { projectId } = due
  if (isForgone(due, now)) {
    const nextRunAt = computeNextRun(due.spec, now)
    const ended = nextRunAt === null ? ({ status: 'finished' } as const) : {}
    updateChatSchedule(id, { nextRunAt, ...ended, lastStatus: 'interrupted' })
    return
  }
  const project = getProject(projectId)
  if ((due.mode === 'agent' && project.settings.chatMode !== 'agent') || chatBusy(projectId)) return
  // What the user has agreed to comes first. A turn that only waited for its end would keep the user from the chat.
  if (chatApprovalsIn('approved', projectId).length > 0) return
  if (due.mode === 'agent' && chatApprovalsIn('running', projectId).length > 0) return
  const limit = exhaustedBudget(getChatAutonomousBudget(projectId, now), 'schedule', [])
  if (limit) return budgetLimited(projectId, limit)
  if (due.mode === 'agent') {
    if (!(await canAct(project))) return
    // It may have been paused or edited meanwhile.
    due = dueSchedule(id, now)
    if (!due) return
  }
  startPlannedTurn(due, now)
}

/** Of all times that were missed the latest counts. A day later nobody waits for it any more. */
function isForgone({ spec, nextRunAt }: DueSchedule, now: number): boolean {
  if (now - nextRunAt <= DAY) return false
  if (spec.kind === 'interval') return (now - nextRunAt) % (spec.everyMinutes * MINUTE) > DAY
  return (computeNextRun(spec, now - DAY) ?? Infinity) > now
}

type DueSchedule = ChatSchedule & { readonly nextRunAt: number }

function dueSchedule(id: string, now: number): DueSchedule | undefined {
  const schedule = getChatSchedule(id)
  if (schedule?.status !== 'active' || schedule.nextRunAt === null || schedule.nextRunAt > now) return undefined
  return taskFollowUpReady(schedule) ? (schedule as DueSchedule) : undefined
}

/** The turn and the schedule's step to its next time are stored together, so that no crash repeats or loses a run. */
function startPlannedTurn(schedule: DueSchedule, now: number): void {
  const { id, projectId, prompt, purpose, mode, depth, conversationId, approvalId, spec, revision } = schedule
  const nextRunAt = computeNextRun(spec, now)
  startChatTurn(
    projectId,
    prompt,
    {
      source: purpose === 'follow_up' ? 'follow_up' : 'schedule',
      mode,
      depth,
      conversationId,
      scheduleId: id,
      ...(approvalId === null ? {} : { approvalId }),
      triggerKey: `schedule:${id}:${schedule.nextRunAt}`,
      triggerTaskIds: spec.kind === 'onTaskSettled' ? [spec.taskId] : [],
    },
    { revision, patch: { nextRunAt, lastRunAt: now, status: nextRunAt === null ? 'finished' : 'active' } },
  )
}

async function isAgentAvailable(
  project: Project,
  { agentUnavailable }: SchedulerNotices,
  isStopped: () => boolean,
): Promise<boolean> {
  const answer = await agentModeAvailability(project)
  if (isStopped()) return false
  if (answer.available) return true
  if (isFirstWithin(`agentUnavailableNotice:${project.id}`, DAY)) agentUnavailable(project.id, answer.reason)
  return false
}

/** Whether nothing of the kind has happened for so long; if so, it has now. */
function isFirstWithin(key: string, pause: number): boolean {
  const now = Date.now()
  // A time from ahead was noted while the clock was wrong.
  if (Math.abs(now - (readChatState<number>(key) ?? -Infinity)) < pause) return false
  writeChatState(key, now)
  return true
}

/** Somebody else was faster: the next tick sees to it. */
const EXPECTED: readonly unknown[] = ['busy', 'conflict', 'forbidden']

function report(error: unknown): void {
  const code = error instanceof Error && 'code' in error ? error.code : undefined
  if (!EXPECTED.includes(code)) console.error('Chat scheduler failed', error)
}
