/*
 * Draws the panel of a project's schedules: recurring ones and follow-ups in two groups, with a
 * single form above them for a new or changed schedule. Lists, locks and the error come in as
 * props, and changes go out through callbacks that take the project's id; what this component
 * keeps itself is mainly which form is open. Each card gets handlers bound to its own schedule. A
 * failed action on a card ends in a toast, while the error passed in stands at the top of the
 * panel.
 */
import { CalendarClock, Plus, X } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import type { ChatMode, ChatSchedule } from '../../../../../shared/types.ts'
import { Button } from '../../../kit/Button.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { errorToast, toast } from '../../../kit/toast.tsx'
import { rememberFocus } from '../../../lib/rememberFocus.ts'
import { useLostFocus } from '../../../lib/useLostFocus.ts'
import type { ById, ChatStore, ScheduleLock } from '../../../store/chat/state.ts'
import { FollowUpCard } from './FollowUpCard.tsx'
import { ScheduleCard } from './ScheduleCard.tsx'
import { ScheduleEditor } from './ScheduleEditor.tsx'
import { emptyForm, formFromSchedule, type ScheduleForm } from './scheduleForm.ts'
import { localTimeZoneLabel } from './scheduleSummary.ts'

interface ChatSchedulesProps {
  readonly projectId: string
  readonly projectChatMode: ChatMode
  readonly schedules: readonly ChatSchedule[]
  /**
   * Changes only the text of an empty group; cards that are already there stay visible.
   */
  readonly loading: boolean
  /**
   * Null when there is nothing to report. The lists are drawn below it all the same.
   */
  readonly error: string | null
  /** A schedule is being created. */
  readonly creating: boolean
  /** What is being done to which schedule. */
  readonly pendingIds: ById<ScheduleLock>
  /** The assistant is at work: nothing can be run now. */
  readonly chatBusy: boolean
  readonly onCreate: ChatStore['createSchedule']
  readonly onUpdate: ChatStore['updateSchedule']
  readonly onRemove: ChatStore['removeSchedule']
  readonly onRunNow: ChatStore['runScheduleNow']
  readonly onOpenApproval: (approvalId: string) => void
  readonly onOpenTask: (taskId: string) => void
  /**
   * Without it there is no close button, and a manual run leaves the panel open.
   */
  readonly onClose?: () => void
}

interface Editor {
  readonly form: ScheduleForm
  /** Each opening has its own. */
  readonly serial: number
}

/** What the assistant does by itself, and when. Fills its place beside the conversation. */
export function ChatSchedules(props: ChatSchedulesProps) {
  const { projectId, schedules, pendingIds, onClose, onOpenApproval, onOpenTask } = props
  // Worked out once per mount, so the form and all cards show the same label.
  const [timeZone] = useState(() => localTimeZoneLabel())
  // Null while no form is open, and only then does the header offer "New schedule".
  const [editor, setEditor] = useState<Editor | null>(null)
  const panel = useRef<HTMLElement>(null)
  useEffect(() => {
    // Read now, because React may already have emptied the ref when the cleanup runs.
    const element = panel.current
    // Has to come before the panel takes the focus, or the place to return to would be lost. The
    // empty dependency list keeps all this to mounting and unmounting, so a redraw does not pull
    // the focus out of a field.
    const giveFocusBack = rememberFocus()
    element?.focus({ preventScroll: true })
    return () => giveFocusBack(element ?? undefined)
  }, [])
  // The panel is an aside, which can take the focus only because of its tabIndex of -1.
  useLostFocus(panel, () => panel.current?.focus({ preventScroll: true }))
  const recurring = schedules.filter(({ purpose }) => purpose === 'recurring')
  // Finished follow-ups drop out of the list and its count, while finished recurring schedules
  // stay, with Delete as their only action.
  const followUps = schedules.filter(({ purpose, status }) => purpose === 'follow_up' && status !== 'finished')

  // The serial is the key of the form. Picking another schedule while the first form is open goes
  // from 1 to 2, so React mounts a new form instead of keeping the state of the old one. After a
  // close the count starts at 1 again, which is harmless because the old form is gone by then.
  const edit = (form: ScheduleForm): void => setEditor((last) => ({ form, serial: (last?.serial ?? 0) + 1 }))
  // Another form may have taken its place meanwhile.
  const closeEditor = (): void => setEditor((open) => (open === editor ? null : open))
  // Any status but active is sent as active. The card offers the button only for active and paused
  // schedules, so a pending or finished one does not get here.
  const toggle = ({ id, status }: ChatSchedule): void => {
    props
      .onUpdate(projectId, id, { status: status === 'active' ? 'paused' : 'active' })
      .catch(errorToast('Could not update schedule'))
  }
  // Serves both groups. The form closes only after the removal has succeeded, and only if it shows
  // that schedule at that moment; a form for a new schedule has a null id and stays open.
  const remove = ({ id }: ChatSchedule): void => {
    props
      .onRemove(projectId, id)
      .then(() => setEditor((open) => (open?.form.id === id ? null : open)))
      .catch(errorToast('Could not remove schedule'))
  }
  // The toast and the closing wait for the promise, so a refused run leaves the panel open.
  const runNow = ({ id, title }: ChatSchedule): void => {
    props
      .onRunNow(projectId, id)
      .then(() => {
        toast.success(`Started “${title}”`, {
          description: 'Manual run started without changing the saved schedule.',
        })
        onClose?.()
      })
      .catch(errorToast('Could not run schedule now'))
  }

  return (
    <aside
      ref={panel}
      tabIndex={-1}
      aria-label="Schedules & follow-ups"
      className="flex h-full min-h-0 flex-col outline-none"
    >
      <header className="flex h-[52px] flex-none items-center gap-1.5 pr-[5px] pl-3">
        <CalendarClock size={16} aria-hidden className="mt-[11px] mr-[3px] flex-none self-start text-muted" />
        <div className="min-w-0 flex-1">
          <h2 className="font-title">Schedules & follow-ups</h2>
          <p className="truncate text-cap/[15px] text-faint">Runs only while kIVO is open and awake.</p>
        </div>
        {editor === null && (
          <Button variant="primary" size="sm" icon={<Plus />} onClick={() => edit(emptyForm(props.projectChatMode))}>
            New schedule
          </Button>
        )}
        {onClose && <Button variant="ghost" size="icon" title="Close schedules" icon={<X />} onClick={onClose} />}
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-3 pb-3">
        {props.error !== null && (
          <div role="alert">
            <Notice tone="failed" className="mb-2" title={props.error} />
          </div>
        )}
        {editor && (
          <ScheduleEditor
            key={editor.serial}
            projectId={projectId}
            projectChatMode={props.projectChatMode}
            timeZone={timeZone}
            initial={editor.form}
            creating={props.creating}
            onCreate={props.onCreate}
            onUpdate={props.onUpdate}
            onClose={closeEditor}
          />
        )}
        <Group
          title={`Recurring schedules (${recurring.length})`}
          hint="Run now keeps saved cadence"
          empty={
            props.loading
              ? 'Loading schedules…'
              : 'No scheduled runs yet. Create one to run prompts on a cadence while kIVO is open and awake.'
          }
        >
          {recurring.map((schedule) => (
            <ScheduleCard
              key={schedule.id}
              schedule={schedule}
              timeZone={timeZone}
              projectChatMode={props.projectChatMode}
              lock={pendingIds[schedule.id]}
              chatBusy={props.chatBusy}
              onRunNow={() => runNow(schedule)}
              onToggle={() => toggle(schedule)}
              onEdit={() => edit(formFromSchedule(schedule))}
              onRemove={() => remove(schedule)}
              onOpenApproval={onOpenApproval}
            />
          ))}
        </Group>
        <hr className="-mx-3 mt-3 mb-1 border-line" />
        <Group
          title={`Upcoming follow-ups (${followUps.length})`}
          empty={props.loading ? 'Loading follow-ups…' : 'No upcoming follow-ups queued.'}
        >
          {followUps.map((schedule) => (
            <FollowUpCard
              key={schedule.id}
              schedule={schedule}
              timeZone={timeZone}
              locked={pendingIds[schedule.id] !== undefined}
              onRemove={() => remove(schedule)}
              onOpenApproval={onOpenApproval}
              onOpenTask={onOpenTask}
            />
          ))}
        </Group>
      </div>
    </aside>
  )
}

interface GroupProps {
  readonly title: string
  readonly hint?: string
  /** Stands in place of the cards. */
  readonly empty: string
  /**
   * Has to be an array: its length decides between the cards and the text for an empty group.
   */
  readonly children: readonly ReactNode[]
}

function Group({ title, hint, empty, children }: GroupProps) {
  return (
    <section aria-label={title}>
      <header className="flex h-8 items-center justify-between text-cap text-faint">
        <h3 className="text-sm font-title text-soft">{title}</h3>
        {hint}
      </header>
      {children.length === 0 ? (
        <p className="text-sm text-faint">{empty}</p>
      ) : (
        <ul className="grid grid-cols-[minmax(0,1fr)] gap-2">{children}</ul>
      )}
    </section>
  )
}
