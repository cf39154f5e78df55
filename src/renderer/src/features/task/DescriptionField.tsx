import { useRef, useState, type MouseEvent } from 'react'
import type { AttachmentDropHandlers } from '../../components/attachmentDrop.ts'
import { FileMentionTextarea } from '../../components/FileMentionTextarea.tsx'
import { LongMarkdown } from '../../components/LongMarkdown.tsx'
import { afterPress } from '../../lib/afterPress.ts'
import { cn } from '../../lib/cn.ts'
import type { TaskTexts } from './useTaskTexts.ts'

interface DescriptionFieldProps {
  readonly texts: TaskTexts
  readonly projectId: string
  readonly expanded: boolean
  /** Leaves the room to a question below. */
  readonly short: boolean
  readonly dropHandlers: AttachmentDropHandlers
}

/** Reads as a text and turns into a field when it is pressed. */
export function DescriptionField({ texts, projectId, expanded, short, dropHandlers }: DescriptionFieldProps) {
  const [editing, setEditing] = useState(false)
  const { description } = texts
  const leftByKey = useRef(false)
  if (!editing && description.trim() !== '') {
    return (
      // It holds links, so it can't be a button.
      <div
        ref={(text) => {
          if (leftByKey.current) text?.focus({ preventScroll: true })
          leftByKey.current = false
        }}
        title="Click to edit"
        tabIndex={0}
        onClick={(event) => {
          if (isPlainPress(event)) setEditing(true)
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.target !== event.currentTarget) return
          // Else the key would also write into the field that appears.
          event.preventDefault()
          setEditing(true)
        }}
        {...dropHandlers}
        className={cn(
          'mt-1 cursor-text overflow-y-auto rounded-xs',
          short ? 'max-h-24' : expanded ? 'max-h-80' : 'max-h-48',
        )}
      >
        <LongMarkdown text={description} />
      </div>
    )
  }
  return (
    <FileMentionTextarea
      aria-label="Description"
      placeholder="Add a description…"
      projectId={projectId}
      value={description}
      autoFocus={editing}
      onValueChange={texts.setDescription}
      onFocus={({ currentTarget: field }) => {
        setEditing(true)
        // A field that is focused by itself has its caret before the text.
        if (field.selectionEnd === 0) field.setSelectionRange(field.value.length, field.value.length)
      }}
      onBlur={() => {
        texts.save()
        // The field is taller than the text, and the press may be on a button below.
        afterPress(() => setEditing(false))
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        leftByKey.current = true
        event.currentTarget.blur()
      }}
      {...dropHandlers}
      className={cn(
        // The text stands where it is read, in a frame of its own only while it is written.
        '-mx-[9px] -mt-px field-sizing-content w-[calc(100%+18px)] px-2 py-1',
        'not-hover:not-focus:border-transparent not-focus:bg-transparent',
        editing && 'min-h-12',
        expanded ? 'max-h-[238px]' : 'max-h-[124px]',
      )}
    />
  )
}

/** Neither on a link nor the end of a selection. */
function isPlainPress({ target }: MouseEvent): boolean {
  return !(target instanceof Element && target.closest('a')) && (getSelection()?.isCollapsed ?? true)
}
