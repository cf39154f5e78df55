import { useEffect, useId, useImperativeHandle, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react'
import { findMentionAt, type Mention } from '../../../shared/fileSearch.ts'
import { useFileSearch } from './useFileSearch.ts'
import { MentionList } from './MentionList.tsx'
import { Textarea, type TextareaProps } from '../kit/Textarea.tsx'

interface FileMentionTextareaProps extends Omit<TextareaProps, 'value' | 'onChange' | 'defaultValue'> {
  readonly value: string
  readonly onValueChange: (value: string) => void
  /** Whose files can be mentioned; without it no list opens. */
  readonly projectId?: string | undefined
}

interface OpenMention extends Mention {
  /** The user has closed its list. */
  readonly dismissed: boolean
  readonly serial: number
}

let serials = 0

/** The field in which users write to agents: an at sign offers the project's files. */
export function FileMentionTextarea({
  value,
  onValueChange,
  projectId,
  ref,
  onKeyDown,
  onFocus,
  onBlur,
  onSelect,
  ...rest
}: FileMentionTextareaProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  useImperativeHandle(ref, () => field.current!)
  const listId = useId()
  const [mention, setMention] = useState<OpenMention | null>(null)
  const { paths, loading } = useFileSearch(projectId, mention)
  const [chosen, setChosen] = useState({ paths, index: 0 })
  // New results begin at the top.
  const active = chosen.paths === paths ? chosen.index : 0
  const open =
    mention !== null &&
    projectId !== undefined &&
    !mention.dismissed &&
    (paths.length > 0 || (mention.query !== '' && !loading))

  const detect = (): void => {
    const { current } = field
    if (current) setMention((before) => mentionIn(current, before))
  }
  // The text can also change from outside, as when a composer empties it.
  useLayoutEffect(detect, [value])

  const pick = (path: string): void => {
    if (!mention || !field.current) return
    field.current.setSelectionRange(mention.start, mention.start + 1 + mention.query.length)
    // The one way to write into a field that the undo key can take back. Leaves the caret behind the text.
    document.execCommand('insertText', false, insertText(path))
  }

  /** Picked before its files were there: the first of them is meant, not that of an earlier query. */
  const awaited = useRef<OpenMention | null>(null)
  useEffect(() => {
    if (loading || awaited.current === null) return
    const isStillMeant = awaited.current === mention
    awaited.current = null
    if (isStillMeant && paths[0] !== undefined) pick(paths[0])
  })

  const onListKey = (event: KeyboardEvent): boolean => {
    if (!open || event.metaKey || event.ctrlKey || event.nativeEvent.isComposing) return false
    if (event.key === 'Escape') {
      setMention({ ...mention, dismissed: true })
      return true
    }
    const path = paths[active]
    if (path === undefined) return false
    switch (event.key) {
      case 'ArrowDown':
        setChosen({ paths, index: (active + 1) % paths.length })
        return true
      case 'ArrowUp':
        setChosen({ paths, index: (active + paths.length - 1) % paths.length })
        return true
      case 'Enter':
      case 'Tab':
        if (loading && active === 0) awaited.current = mention
        else pick(path)
        return true
      default:
        return false
    }
  }

  return (
    <>
      <Textarea
        ref={field}
        value={value}
        role="combobox"
        aria-autocomplete="list"
        aria-expanded={open}
        aria-controls={open ? listId : undefined}
        aria-activedescendant={open && paths.length > 0 ? `${listId}-${active}` : undefined}
        onChange={(event) => onValueChange(event.target.value)}
        onKeyDown={(event) => {
          if (onListKey(event)) {
            event.preventDefault()
            // A dialog around the field must not close on this Escape.
            event.stopPropagation()
          } else {
            onKeyDown?.(event)
          }
        }}
        onFocus={(event) => {
          detect()
          onFocus?.(event)
        }}
        onBlur={(event) => {
          setMention(null)
          onBlur?.(event)
        }}
        onSelect={(event) => {
          detect()
          onSelect?.(event)
        }}
        {...rest}
      />
      {open && (
        <MentionList
          id={listId}
          paths={paths}
          query={mention.query}
          active={active}
          field={field}
          start={mention.start}
          onActive={(index) => setChosen({ paths, index })}
          onPick={pick}
        />
      )}
    </>
  )
}

/** The mention at the caret. It stays the same one while its at sign does. */
function mentionIn(field: HTMLTextAreaElement, before: OpenMention | null): OpenMention | null {
  const { selectionStart, selectionEnd, value } = field
  if (document.activeElement !== field || selectionStart !== selectionEnd) return null
  const found = findMentionAt(value, selectionStart)
  if (!found) return null
  if (before?.start !== found.start) return { ...found, dismissed: false, serial: ++serials }
  return before.query === found.query ? before : { ...before, ...found }
}

function insertText(path: string): string {
  return /\s/.test(path) ? `@"${path}" ` : `@${path} `
}
