/*
 * Shows the dialog that collects a title, a description and attachments and creates a task or plan
 * from them. The outer component remounts the form for each opening, while the form keeps its text
 * and files under one key built from the project and the prefilled values. Buttons and keys all
 * end in `create`, which sends the request, then empties the draft, closes the dialog and starts
 * the task if that was ticked. Closing goes through `leave`, which asks before written work is
 * thrown away.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { TaskMode } from '../../../../shared/types.ts'
import { AttachButton } from '../../components/AttachButton.tsx'
import { useAttachmentDropHandlers } from '../../components/attachmentDrop.ts'
import { askToDiscard } from '../../kit/ask.tsx'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Dialog } from '../../kit/Dialog.tsx'
import { FileMentionTextarea } from '../../components/FileMentionTextarea.tsx'
import { Input } from '../../kit/Input.tsx'
import { Kbd } from '../../kit/Kbd.tsx'
import { Label } from '../../kit/Label.tsx'
import { usePendingAttachments } from '../../components/pendingAttachments.ts'
import { ThumbStrip } from '../../components/ThumbStrip.tsx'
import { errorToast } from '../../kit/toast.tsx'
import { mod } from '../../lib/format.ts'
import { inBackground } from '../../lib/inBackground.ts'
import { useIsShown } from '../../lib/useIsShown.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { useDraft } from '../../store/drafts.ts'
import { useActiveProject, useStore } from '../../store/useStore.ts'

/**
 * Its fields are spread into the create request as they are, so a field added here is sent along.
 */
interface Kind {
  readonly mode: TaskMode
  readonly skipReview: boolean
}

/**
 * The three kinds are compared by identity, not by content. Pass these constants on; a copy would
 * match no button.
 */
const TASK: Kind = { mode: 'implement', skipReview: false }
const PLAN: Kind = { mode: 'plan', skipReview: false }
const UNREVIEWED: Kind = { mode: 'implement', skipReview: true }

const CHOICES = [
  { kind: TASK, label: 'Create task' },
  { kind: PLAN, label: 'Create plan' },
  { kind: UNREVIEWED, label: 'Create task without review' },
]

/** Where users say what they want done. */
export function NewTaskDialog() {
  const open = useStore((state) => state.newTaskOpen)
  // Kept outside the form, so the tick survives the remount that each opening brings.
  const [startNow, setStartNow] = useState(false)
  // Every opening begins a new draft; the last one stays until its dialog has faded out.
  const [draft, setDraft] = useState({ open, count: 0 })
  // Setting state while rendering makes React render again at once, and the comparison ends that
  // after one round. The count rises only on opening: closed 0, open 1, closed 1, open 2. Closing
  // therefore keeps the key, and the form with it.
  if (draft.open !== open) setDraft({ open, count: open ? draft.count + 1 : draft.count })
  return <Draft key={draft.count} open={open} startNow={startNow} onStartNow={setStartNow} />
}

interface DraftProps {
  readonly open: boolean
  readonly startNow: boolean
  readonly onStartNow: (startNow: boolean) => void
}

function Draft({ open, startNow, onStartNow }: DraftProps) {
  const set = useStore((state) => state.set)
  const project = useActiveProject()
  // Read once and without subscribing, because the effect below clears it in the store right after
  // the first render.
  const [prefill] = useState(() => useStore.getState().newTaskPrefill)
  const [given] = useState(() => ({ title: prefill?.title ?? '', description: prefill?.description ?? '' }))
  // The text follows the user into another project, but comes back only in the one for which it was begun.
  const [place] = useState(() => `new ${prefill?.mode ?? 'task'} ${project?.id} ${given.title} ${given.description}`)
  const [texts, setTexts] = useDraft(place, given)
  const { title, description } = texts
  // Isn't reset after a run, so it means something only together with `busy`.
  const [creating, setCreating] = useState<Kind | null>(null)
  const files = usePendingAttachments(place)
  const field = useRef<HTMLTextAreaElement>(null)
  const [busy, run] = useOneAtATime()
  const isShown = useIsShown()
  const { onPaste, ...dropZone } = useAttachmentDropHandlers((added) => {
    // Files dropped or pasted during creation are refused, since the task is already being put
    // together.
    if (!busy) files.add(added)
  })
  const main = prefill?.mode === 'plan' ? PLAN : TASK
  // Spaces alone don't count as text, and attachments alone are not enough to create a task.
  const ready = project !== null && (title.trim() !== '' || description.trim() !== '')
  // Also what was asked for while the dialog was open: the next one would begin with it.
  useEffect(() => set({ newTaskPrefill: null }), [set, open])

  const create = (kind: Kind): void => {
    // The keys get here even when the buttons are disabled, so the condition is checked again.
    if (!ready) return
    run('Could not create the task', async () => {
      setCreating(kind)
      // The attachments are read before the request goes out. If either step fails, nothing below
      // runs: text and files stay and the dialog remains open for another try.
      const task = await kivo.tasks.create({
        projectId: project.id,
        title: title.trim(),
        description: description.trim(),
        images: await files.toUploads(),
        ...kind,
      })
      // A notice may have closed the dialog meanwhile, and the user opened the next.
      setTexts((now) => (now.title === title && now.description === description ? given : now))
      for (const { id } of files.items) files.remove(id)
      if (isShown()) set({ newTaskOpen: false })
      // Goes by the tick as it was when creation began; changing it during the request makes no
      // difference to this task.
      if (startNow) start(task.id)
    })
  }

  const edited = title !== given.title || description !== given.description
  // Decides whether closing needs a question. An untouched prefill is no work, and neither is one
  // that was emptied: with 'Fix' given and deleted, `edited` is true but the joined text is blank.
  // A single attached file is enough.
  const hasWork = files.items.length > 0 || (edited && `${title}${description}`.trim() !== '')
  const leave = async (): Promise<void> => {
    // Until the task exists its text has no other home.
    if (busy || (hasWork && !(await askToDiscard('What you have written for this task is lost.')))) return
    // Back to the prefilled values rather than to blank, which is what this draft began with.
    setTexts(given)
    files.clear()
    // Checked only now, because the question above may have stayed open for a while.
    if (isShown()) set({ newTaskOpen: false })
  }

  // Spread on both the fields and the footer, so that dropping files and the shortcut work in
  // either. Pasting is left out and goes to the description alone.
  const body = {
    ...dropZone,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
      event.preventDefault()
      create(main)
    },
  }
  return (
    <Dialog
      open={open}
      onClose={() => inBackground(leave())}
      width={680}
      title={main === PLAN ? 'New plan' : 'New task'}
      description={project && `in ${project.name}`}
      foot={
        <footer {...body} className="mt-4 flex flex-none flex-wrap items-center gap-2">
          <AttachButton
            title="Attach images or documents (or paste images / drop files)"
            className="-ml-[7px]"
            disabled={busy}
            onFiles={files.add}
            field={field}
          />
          <Checkbox checked={startNow} onChange={onStartNow} className="mr-auto">
            Start right away
          </Checkbox>
          {CHOICES.map(({ kind, label }) => (
            <Button
              key={label}
              variant={kind === main ? 'primary' : 'secondary'}
              busy={busy && creating === kind}
              disabled={!ready || busy}
              onClick={() => create(kind)}
            >
              {label}
              {kind === main && <Kbd className="-mr-1 ml-0.5">{mod}↵</Kbd>}
            </Button>
          ))}
        </footer>
      }
    >
      <div {...body}>
        <Label htmlFor="new-task-description" hint="Markdown, context, acceptance criteria">
          {main === PLAN ? 'What should be planned?' : 'What should be done?'}
        </Label>
        <FileMentionTextarea
          ref={field}
          id="new-task-description"
          data-autofocus
          rows={8}
          // What is typed now would no longer be part of the task.
          readOnly={busy}
          value={description}
          onValueChange={(text) => setTexts((now) => ({ ...now, description: text }))}
          projectId={project?.id}
          placeholder="Describe what you want done… e.g. Add a dark mode toggle to the settings page and remember the choice"
          onPaste={onPaste}
        />
        <ThumbStrip items={files.items} onRemove={files.remove} className="mt-2" />
        <Label htmlFor="new-task-title" hint="Optional, generated by AI if empty" className="mt-3.5">
          Title
        </Label>
        <Input
          id="new-task-title"
          readOnly={busy}
          value={title}
          placeholder="Leave empty to generate"
          onChange={(event) => setTexts((now) => ({ ...now, title: event.target.value }))}
          onKeyDown={(event) => {
            // Enter with Ctrl or Cmd is left to the handler around the fields, which the event
            // reaches next; handling it here too would ask for creation twice. An Enter that
            // confirms a composed character, as in Japanese input, must not create anything.
            const plain = event.key === 'Enter' && !event.metaKey && !event.ctrlKey
            if (plain && !event.nativeEvent.isComposing) create(main)
          }}
        />
      </div>
    </Dialog>
  )
}

/**
 * Nobody waits for this: the task exists by now and the dialog may be gone, so a failure shows as
 * a toast.
 */
function start(taskId: string): void {
  kivo.tasks.start(taskId).catch(errorToast('Could not start the task'))
}
