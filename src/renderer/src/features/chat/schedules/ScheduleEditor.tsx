/*
 * Holds the form that creates or edits a schedule. Typed fields live in a draft, and every input
 * merges its change into it. Submitting checks the whole form first, then creates or updates
 * depending on whether the form has an id. Success resets the draft and closes the form; failure
 * leaves it open with the message above the buttons. The cadence chosen decides which timing
 * fields are drawn, while the values of the others stay in the draft.
 */
import { X } from 'lucide-react'
import { useId, useRef, useState, type ReactNode } from 'react'
import { INTERVAL_MINUTES } from '../../../../../shared/scheduleSpec.ts'
import { errorText } from '../../../../../shared/texts.ts'
import type { ChatMode } from '../../../../../shared/types.ts'
import { FileMentionTextarea } from '../../../components/FileMentionTextarea.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Input } from '../../../kit/Input.tsx'
import { Label } from '../../../kit/Label.tsx'
import { Select } from '../../../kit/Select.tsx'
import { toast } from '../../../kit/toast.tsx'
import { cn } from '../../../lib/cn.ts'
import type { ChatStore } from '../../../store/chat/state.ts'
import { useDraft } from '../../../store/drafts.ts'
import { buildSpec, prepareScheduleUpdate, type ScheduleForm } from './scheduleForm.ts'

/**
 * The numbers are those of the form, where Sunday is 0, but the row is shown from Monday on.
 */
const WEEKDAYS = [
  ['Mon', 1],
  ['Tue', 2],
  ['Wed', 3],
  ['Thu', 4],
  ['Fri', 5],
  ['Sat', 6],
  ['Sun', 0],
] as const

interface ScheduleEditorProps {
  readonly projectId: string
  readonly projectChatMode: ChatMode
  readonly timeZone: string
  readonly initial: ScheduleForm
  /** A schedule is being created. */
  readonly creating: boolean
  readonly onCreate: ChatStore['createSchedule']
  readonly onUpdate: ChatStore['updateSchedule']
  readonly onClose: () => void
}

/** A new schedule, or a change of one. */
export function ScheduleEditor(props: ScheduleEditorProps) {
  const { projectId, timeZone, initial } = props
  // Names the draft. All new schedules of a project share one place, while an existing schedule
  // has its own. Its title and prompt are part of the name, so text typed over an older version is
  // not laid over a schedule whose title or prompt has changed since.
  const place = initial.id === null ? projectId : `${initial.id} ${initial.title} ${initial.prompt}`
  const [form, setForm] = useDraft(`schedule ${place}`, initial)
  const [error, setError] = useState<string | null>(null)
  // Resets the draft before closing, so that cancelled or saved text is not found there at the
  // next opening. The cross, Cancel and a successful save all end here.
  const close = (): void => {
    setForm(initial)
    props.onClose()
  }
  // The spread puts close in place of the parent's onClose, so a save resets the draft as well.
  const [saving, submit] = useSubmit({ ...props, onClose: close }, form, setError)
  // Merges into the current draft, not the one last drawn, so two changes in quick succession both
  // survive. Changing the kind leaves the fields of the other cadences alone: a typed interval is
  // still there after a detour to daily.
  const change = (fields: Partial<ScheduleForm>): void => setForm((current) => ({ ...current, ...fields }))
  const id = useId()
  const editing = form.id !== null
  // The form's own save, or a creation that the parent already reports as under way.
  const busy = saving || props.creating

  // With noValidate the browser does not stop the submit, so limits such as min and max are
  // enforced by the check in save, which answers with the form's own message.
  return (
    <form
      noValidate
      aria-label={editing ? 'Edit schedule' : 'Create schedule'}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault()
        submit()
      }}
      className="-mx-3 grid grid-cols-2 gap-x-2 gap-y-3 border-y border-line bg-sunken px-3 pt-2.5 pb-3.5 *:col-span-2 *:min-w-0"
    >
      <header className="-mr-1.5 flex h-5 items-center justify-between">
        <h3 className="font-title">{editing ? 'Edit schedule' : 'New schedule'}</h3>
        <Button variant="ghost" size="icon-sm" title="Cancel schedule form" icon={<X />} onClick={close} />
      </header>
      {form.createdBy === 'agent' && (
        <Warning>
          Editing an agent-created schedule invalidates its previous approval and returns it to pending approval.
        </Warning>
      )}
      <div>
        <Label htmlFor={`${id}-title`} hint="1–120 chars">
          Title
        </Label>
        <Input
          id={`${id}-title`}
          autoFocus
          aria-label="Schedule title"
          maxLength={120}
          placeholder="e.g. Morning dependency & test check"
          value={form.title}
          onChange={(event) => change({ title: event.target.value })}
        />
      </div>
      <div>
        <Label htmlFor={`${id}-prompt`} hint="Supports @file mentions">
          Prompt
        </Label>
        <FileMentionTextarea
          id={`${id}-prompt`}
          aria-label="Schedule prompt"
          projectId={projectId}
          rows={4}
          maxLength={8000}
          placeholder="What should the chat assistant check or do when this schedule runs?"
          value={form.prompt}
          onValueChange={(prompt) => change({ prompt })}
        />
      </div>
      <div className="col-span-1!">
        <Label htmlFor={`${id}-cadence`}>Cadence</Label>
        <Select
          id={`${id}-cadence`}
          aria-label="Schedule cadence"
          value={form.kind}
          onChange={(kind) => change({ kind: kind as ScheduleForm['kind'] })}
        >
          <option value="daily">Daily</option>
          <option value="interval">Interval (minutes)</option>
          <option value="once">One-time</option>
        </Select>
      </div>
      <div className="col-span-1!">
        <Label htmlFor={`${id}-mode`}>Mode</Label>
        <Select
          id={`${id}-mode`}
          aria-label="Schedule mode"
          value={form.mode}
          onChange={(mode) => change({ mode: mode as ChatMode })}
        >
          <option value="consult">Consult</option>
          <option value="agent">Agent</option>
        </Select>
      </div>
      <CadenceFields id={id} form={form} timeZone={timeZone} onChange={change} />
      {form.mode === 'agent' && props.projectChatMode !== 'agent' && (
        <Warning>
          This project is currently in Consult mode. Agent schedules will not execute automatically until Agent mode is
          enabled.
        </Warning>
      )}
      {error !== null && (
        <p role="alert" className="text-sm wrap-anywhere text-failed">
          {error}
        </p>
      )}
      <footer className="mt-0.5 flex justify-end gap-2">
        <Button onClick={close}>Cancel</Button>
        <Button type="submit" variant="primary" busy={busy}>
          {busy ? 'Saving…' : editing ? 'Save schedule' : 'Create schedule'}
        </Button>
      </footer>
    </form>
  )
}

/**
 * Runs one save at a time and reports whether it is running. The caller owns the error text, which
 * is cleared at each new attempt.
 */
function useSubmit(
  { projectId, creating, onCreate, onUpdate, onClose }: ScheduleEditorProps,
  form: ScheduleForm,
  setError: (error: string | null) => void,
): readonly [saving: boolean, submit: () => void] {
  // For drawing only; the guard against a second submit is the ref below.
  const [saving, setSaving] = useState(false)
  // A second Enter can come before the first has been drawn.
  const running = useRef(false)

  const save = async (): Promise<void> => {
    // Checks the fields before anything is sent. Because save is async, a thrown message becomes a
    // rejection and reaches the same catch as a failed request.
    const content = prepareScheduleUpdate(form)
    if (form.id !== null) {
      // The content has no spec when the cadence is unchanged, so correcting a title does not move
      // the next run.
      await onUpdate(projectId, form.id, content)
      toast.success('Schedule updated')
    } else {
      // A new form has no original spec to match, so the content brings a checked spec of its own,
      // equal to the one built here. Building it as well satisfies the type, in which the
      // content's spec is optional.
      await onCreate({ projectId, spec: buildSpec(form), ...content })
      toast.success('Schedule created')
    }
    // Reached only on success; a rejection skips it and the typed text stays.
    onClose()
  }
  const submit = (): void => {
    // The ref changes at once, while the state is seen only after the next draw. Two submits in a
    // row would both find saving false.
    if (running.current || creating) return
    running.current = true
    setError(null)
    setSaving(true)
    save()
      .catch((error: unknown) => setError(errorText(error) || 'Invalid schedule specification.'))
      .finally(() => {
        // Released after success and failure alike, or a refused form could not be sent again.
        running.current = false
        setSaving(false)
      })
  }
  return [saving, submit]
}

interface CadenceFieldsProps {
  readonly id: string
  readonly form: ScheduleForm
  readonly timeZone: string
  readonly onChange: (fields: Partial<ScheduleForm>) => void
}

function CadenceFields({ id, form, timeZone, onChange }: CadenceFieldsProps) {
  const { kind, weekdays } = form
  // Contains the kind, so each cadence's label and input get an id of their own.
  const field = `${id}-${kind}`
  if (kind === 'interval') {
    // The same limits feed the hint and the input. The value itself stays text, so an empty or
    // half-typed number can stand in the field until submit.
    const { min, max } = INTERVAL_MINUTES
    return (
      <div>
        <Label htmlFor={field} hint={`${min} to ${max.toLocaleString('en-US')} minutes`}>
          Repeat every (minutes)
        </Label>
        <Input
          id={field}
          type="number"
          min={min}
          max={max}
          step={1}
          aria-label="Interval minutes"
          className="w-[92px]"
          value={form.everyMinutes}
          onChange={(event) => onChange({ everyMinutes: event.target.value })}
        />
      </div>
    )
  }
  if (kind === 'once') {
    return (
      <div>
        <Label htmlFor={field} hint={timeZone}>
          Run at
        </Label>
        <Input
          id={field}
          type="datetime-local"
          aria-label="Run at date and time"
          className="w-[216px]"
          value={form.onceAt}
          onChange={(event) => onChange({ onceAt: event.target.value })}
        />
      </div>
    )
  }
  // What remains is the daily cadence.
  return (
    <>
      <div>
        <Label htmlFor={field} hint={timeZone}>
          Time (local timezone)
        </Label>
        <Input
          id={field}
          type="time"
          aria-label="Daily time"
          className="w-[128px]"
          value={form.dailyTime}
          onChange={(event) => onChange({ dailyTime: event.target.value })}
        />
        <p className="mt-1 text-cap/[15px] text-faint">Runs in your local timezone: {timeZone}.</p>
      </div>
      <div>
        <Label hint="Leave all unchecked for every day">Weekdays</Label>
        <div role="group" aria-label="Weekdays" className="grid grid-cols-7 gap-1">
          {WEEKDAYS.map(([name, day]) => {
            // A press adds or removes the day. With [1, 5], pressing Wed gives [1, 5, 3] and
            // pressing Fri gives [1]; the order does not matter, because buildSpec sorts the days.
            const chosen = weekdays.includes(day)
            return (
              <Button
                key={day}
                size="sm"
                aria-pressed={chosen}
                className={cn('px-0', chosen ? 'bg-accent/16 inset-ring-accent/60' : 'text-muted')}
                onClick={() =>
                  onChange({ weekdays: chosen ? weekdays.filter((other) => other !== day) : [...weekdays, day] })
                }
              >
                {name}
              </Button>
            )
          })}
        </div>
      </div>
    </>
  )
}

function Warning({ children }: { readonly children: ReactNode }) {
  return <p className="text-sm text-waiting">{children}</p>
}
