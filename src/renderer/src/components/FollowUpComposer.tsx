import { Reply } from 'lucide-react'
import { useEffect, useRef, type KeyboardEvent } from 'react'
import type { Task } from '../../../shared/types.ts'
import { takesText } from '../lib/takesText.ts'
import { useOneAtATime } from '../kit/useOneAtATime.ts'
import { AttachButton } from './AttachButton.tsx'
import { useAttachmentDropHandlers } from './attachmentDrop.ts'
import { Button } from '../kit/Button.tsx'
import { Composer } from '../kit/Composer.tsx'
import { FileMentionTextarea } from './FileMentionTextarea.tsx'
import { useMessageDraft } from './messageDraft.ts'
import { ThumbStrip } from './ThumbStrip.tsx'

const ATTACH_TITLE = 'Attach images or documents (or paste images / drop files)'

interface FollowUpComposerProps {
  readonly task: Task
  readonly placeholder: string
  /** The core has taken the message. */
  readonly onSent?: (() => void) | undefined
  readonly autoFocus?: boolean
  /** One line beside other actions, or the place to answer a question. */
  readonly variant?: 'compact' | 'answer'
}

/** Writes to the agents of a task: steers them while they work, else asks them for changes. */
export function FollowUpComposer({ onSent, ...props }: FollowUpComposerProps) {
  const { id } = props.task
  const shown = useRef(id)
  useEffect(() => {
    shown.current = id
  }, [id])
  // A message belongs to its task: another task starts with an empty field.
  return <TaskComposer key={id} {...props} onSent={() => shown.current === id && onSent?.()} />
}

function TaskComposer({ task, placeholder, onSent, autoFocus = false, variant = 'compact' }: FollowUpComposerProps) {
  const { text, setText, files } = useMessageDraft(task.id)
  const input = useRef<HTMLTextAreaElement>(null)
  const [sending, run] = useOneAtATime()
  const { onPaste, ...dropZone } = useAttachmentDropHandlers(files.add)
  const hasContent = text.trim() !== '' || files.items.length > 0

  useEffect(() => {
    // A question can come up at any time, also while the user writes elsewhere.
    const field = input.current
    if (!autoFocus || !field || takesText(document.activeElement)) return
    field.focus()
    field.setSelectionRange(field.value.length, field.value.length)
  }, [autoFocus])

  const send = (): void => {
    if (!hasContent) return
    // The button is of no use until something more is written.
    input.current?.focus()
    run('Could not send the message', async () => {
      const request = task.runState === 'running' ? kivo.tasks.steer : kivo.tasks.requestChanges
      await request(task.id, text.trim(), await files.toUploads())
      // What was added meanwhile belongs to the next message.
      setText((now) => (now.startsWith(text) ? now.slice(text.length).trimStart() : now))
      for (const { id } of files.items) files.remove(id)
      onSent?.()
    })
  }

  const field = {
    value: text,
    onValueChange: setText,
    projectId: task.projectId,
    placeholder,
    'aria-label': placeholder,
    ref: input,
    'data-autofocus': autoFocus || undefined,
    onPaste,
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
      event.preventDefault()
      send()
    },
  }
  const strip = <ThumbStrip items={files.items} onRemove={files.remove} className="mb-2" />

  if (variant === 'answer') {
    return (
      <div {...dropZone}>
        {strip}
        <FileMentionTextarea {...field} rows={3} className="field-sizing-content max-h-60 min-h-[73px]" />
        <div className="mt-2 flex items-center justify-between">
          <AttachButton
            title={ATTACH_TITLE}
            disabled={sending}
            onFiles={files.add}
            field={input}
            className="-ml-[7px]"
          />
          <Button
            variant="primary"
            title="Send answer (⌘↵)"
            icon={<Reply />}
            busy={sending}
            disabled={!hasContent}
            onClick={send}
          >
            Send answer
          </Button>
        </div>
      </div>
    )
  }
  return (
    <div {...dropZone}>
      {strip}
      <Composer
        actions={
          <>
            <AttachButton size="icon-sm" title={ATTACH_TITLE} disabled={sending} onFiles={files.add} field={input} />
            <Button
              variant="ghost"
              size="icon-sm"
              title={SEND_TITLES[task.runState] ?? 'Send to the agent (⌘↵)'}
              icon={<Reply />}
              busy={sending}
              disabled={!hasContent}
              onClick={send}
            />
          </>
        }
      >
        <FileMentionTextarea
          {...field}
          bare
          rows={1}
          // A hint that is too long for the field fades out before the buttons.
          className="field-sizing-content max-h-[min(160px,16vh)] overflow-x-hidden placeholder-shown:mask-r-from-[calc(100%-24px)] placeholder:whitespace-nowrap"
        />
      </Composer>
    </div>
  )
}

const SEND_TITLES: Partial<Record<Task['runState'], string>> = {
  running: 'Send to the running agent (⌘↵)',
  needs_input: 'Send answer (⌘↵)',
}
