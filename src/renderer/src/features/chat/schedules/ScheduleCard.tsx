/*
 * Draws a recurring schedule as a card, on a frame that follow-up cards use too. The frame shows
 * title, status, timing and prompt, and the card passes it a mode badge, the run times and the
 * buttons as children. Status decides which buttons exist, and the lock decides whether they can
 * be pressed and which one looks busy. Nothing is changed here: each press goes to a handler from
 * the props.
 */
import { Pause, Pencil, Play, ShieldAlert, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { visibleText } from '../../../../../shared/texts.ts'
import type { ChatMode, ChatSchedule } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { Chip } from '../../../kit/Chip.tsx'
import type { Tone } from '../../../kit/tone.ts'
import { cn } from '../../../lib/cn.ts'
import { dateAndTime } from '../../../lib/format.ts'
import type { ScheduleLock } from '../../../store/chat/state.ts'
import { formatScheduleSummary } from './scheduleSummary.ts'

/**
 * Keyed by the full status type, so a new status does not compile until it has a badge here. Tone
 * and class are optional, and a status without them takes the default look of the chip.
 */
const STATUS_BADGE: Readonly<
  Record<ChatSchedule['status'], { readonly label: string; readonly tone?: Tone; readonly className?: string }>
> = {
  active: { label: 'Active', tone: 'success' },
  pending_approval: { label: 'Pending approval', tone: 'waiting' },
  paused: { label: 'Paused' },
  finished: { label: 'Finished', className: 'text-faint' },
}

interface ScheduleFrameProps {
  readonly schedule: ChatSchedule
  readonly icon?: ReactNode
  /**
   * The finished sentence about the timing; each kind of card builds its own.
   */
  readonly when: string
  /** Beside the status. */
  readonly badge?: ReactNode
  readonly children: ReactNode
}

/** What recurring schedules and follow-ups have in common. */
export function ScheduleFrame({ schedule, icon, when, badge, children }: ScheduleFrameProps) {
  const { status } = schedule
  const title = visibleText(schedule.title)
  const prompt = visibleText(schedule.prompt)
  // The label is split off because the rest is spread onto the chip as its props.
  const { label, ...look } = STATUS_BADGE[status]
  return (
    <li
      className={cn(
        'rounded-md bg-card px-3 pt-[9px] pb-1.5 inset-ring',
        status === 'pending_approval' ? 'inset-ring-waiting/22' : 'inset-ring-line',
      )}
    >
      <header className="flex h-5 items-center gap-[5px]">
        {icon}
        <h4 title={title} className="min-w-0 flex-1 truncate font-[540]">
          {title}
        </h4>
        <Chip {...look}>{label}</Chip>
        {badge}
      </header>
      <p className="mt-px mb-[3px] text-sm wrap-anywhere text-soft tabular-nums">{when}</p>
      <p title={prompt} className="line-clamp-2 text-sm wrap-anywhere whitespace-pre-line text-muted">
        {prompt}
      </p>
      {children}
    </li>
  )
}

interface ScheduleCardProps {
  readonly schedule: ChatSchedule
  readonly timeZone: string
  readonly projectChatMode: ChatMode
  /**
   * Undefined while nothing is being done to this schedule.
   */
  readonly lock: ScheduleLock | undefined
  readonly chatBusy: boolean
  readonly onRunNow: () => void
  readonly onToggle: () => void
  readonly onEdit: () => void
  readonly onRemove: () => void
  readonly onOpenApproval: (approvalId: string) => void
}

/** A schedule that comes again and again. */
export function ScheduleCard(props: ScheduleCardProps) {
  const { schedule, timeZone, lock, onOpenApproval } = props
  const { title, status, mode, spec, approvalId } = schedule
  // Any lock disables all the footer's buttons, so a schedule cannot be deleted while it is being
  // paused. The value of the lock only picks the button that shows as busy.
  const locked = lock !== undefined
  // Schedules that are pending approval or finished get neither "Run now" nor the pause button.
  const switchable = status === 'active' || status === 'paused'
  // Empty for a paused schedule that has never run, and then the whole line is left out.
  const times = runTimes(schedule)
  return (
    <ScheduleFrame
      schedule={schedule}
      when={formatScheduleSummary(spec, timeZone)}
      badge={mode === 'agent' ? <Chip tone="accent">Agent</Chip> : <Chip>Consult</Chip>}
    >
      {times.length > 0 && (
        // The dot before the first of each line lies outside.
        <p className="mt-1 overflow-hidden text-cap/[15px] text-faint tabular-nums">
          <span className="-ml-2.5 flex flex-wrap">
            {times.map((time) => (
              <span key={time} className="flex before:w-2.5 before:text-center before:content-['·']">
                {time}
              </span>
            ))}
          </span>
        </p>
      )}
      {status === 'pending_approval' && (
        <div className="mt-2 flex items-center gap-2 text-sm text-waiting">
          <ShieldAlert aria-hidden className="mt-[1.5px] flex-none self-start" />
          <p className="flex-1">Proposed by agent — requires approval before running.</p>
          {approvalId !== null && (
            <Button variant="primary" size="sm" onClick={() => onOpenApproval(approvalId)}>
              Review approval
            </Button>
          )}
        </div>
      )}
      <footer className="-mx-[9px] mt-1 flex gap-0.5">
        {switchable && <RunNow {...props} />}
        {switchable && (
          <Button
            variant="ghost"
            size="sm"
            icon={status === 'active' ? <Pause /> : <Play />}
            disabled={locked}
            busy={lock === 'toggle'}
            onClick={props.onToggle}
          >
            {status === 'active' ? 'Pause' : 'Resume'}
          </Button>
        )}
        {status !== 'finished' && (
          <Button variant="ghost" size="sm" icon={<Pencil />} disabled={locked} onClick={props.onEdit}>
            Edit
          </Button>
        )}
        <Button
          variant="ghost-danger"
          size="sm"
          icon={<Trash2 />}
          aria-label={`Delete schedule ${title}`}
          disabled={locked}
          busy={lock === 'delete'}
          onClick={props.onRemove}
          className="ml-auto"
        >
          Delete
        </Button>
      </footer>
    </ScheduleFrame>
  )
}

/**
 * Gives up to two texts, the next run before the last. An active schedule that has run gives
 * "Next: …" and "Last: … (status)"; once paused, it gives only the last, even if a next time is
 * still stored. The brackets are dropped when there is no last status. The differing prefixes also
 * keep the texts distinct, which matters because the card uses them as keys.
 */
function runTimes({ status, nextRunAt, lastRunAt, lastStatus }: ChatSchedule): readonly string[] {
  return [
    ...(status === 'active' && nextRunAt !== null ? [`Next: ${dateAndTime(nextRunAt)}`] : []),
    ...(lastRunAt !== null ? [`Last: ${dateAndTime(lastRunAt)}${lastStatus ? ` (${lastStatus})` : ''}`] : []),
  ]
}

/**
 * Takes the card's props whole, and is drawn only for active and paused schedules.
 */
function RunNow({ schedule, projectChatMode, lock, chatBusy, onRunNow }: ScheduleCardProps) {
  // Only an Agent schedule in a project outside Agent mode is held back; a Consult schedule can
  // run in either mode.
  const needsAgentMode = schedule.mode === 'agent' && projectChatMode !== 'agent'
  // The mode comes first, since waiting for the turn to end would not help while the mode is
  // wrong. A lock has no text of its own here: the button shows it by its busy state.
  const why = needsAgentMode
    ? 'Enable Agent mode to run an Agent schedule'
    : chatBusy
      ? 'Wait for the current chat turn to finish'
      : 'Run once manually now without changing the saved cadence or next scheduled time'
  return (
    // A disabled button shows no tooltip of its own.
    <span title={why}>
      <Button
        variant="ghost"
        size="sm"
        icon={<Play />}
        disabled={chatBusy || needsAgentMode || lock !== undefined}
        busy={lock === 'run'}
        onClick={onRunNow}
      >
        {lock === 'run' ? 'Starting…' : 'Run now'}
      </Button>
    </span>
  )
}
