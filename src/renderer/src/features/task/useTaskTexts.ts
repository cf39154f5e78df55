import { useEffect, useRef, useState } from 'react'
import type { Task, TaskPatch } from '../../../../shared/types.ts'
import { errorToast } from '../../kit/toast.tsx'
import { useLatest } from '../../lib/useLatest.ts'
import { readDraft, writeDraft } from '../../store/drafts.ts'

export interface TaskTexts {
  readonly title: string
  readonly description: string
  /** Somebody else has changed the description that the user is changing: nothing is written over before they decide. */
  readonly isOvertaken: boolean
  readonly setTitle: (title: string) => void
  readonly setDescription: (description: string) => void
  readonly save: () => void
  /** Puts the user's description in place of the other one. */
  readonly writeOver: () => void
}

interface Edited {
  readonly text: string
  /** The stored text that it builds on. */
  readonly basis: string
  /** What was saved last, and comes back as the stored text. */
  readonly sent?: string
}

/** What could not be saved. The fields show it again, and try once more. */
interface Unsaved {
  readonly title?: Edited
  readonly description?: Edited
}

/** The title and the description while they are edited. What is unsaved when the drawer goes is saved then. */
export function useTaskTexts(task: Task): TaskTexts {
  const { id } = task
  const place = `texts ${id}`
  const [unsaved] = useState(() => readDraft<Unsaved>(place))
  const [title, setTitle] = useEditedText(task.title, unsaved?.title)
  const [description, setDescription] = useEditedText(task.description, unsaved?.description)
  const isOvertaken = description.text !== task.description && description.basis !== task.description
  const isTyped = useRef(false)
  const keep = (left: Unsaved | undefined): void => {
    if (left || readDraft(place)) writeDraft(place, left)
  }

  const write = (mayWriteOver: boolean): void => {
    isTyped.current = false
    const left = isOvertaken && !mayWriteOver ? { description } : undefined
    const name = title.text.trim()
    const patch: TaskPatch = {
      // A task without a title keeps the last one.
      ...(name !== '' && name !== task.title && { title: name }),
      ...(!left && description.text !== task.description && { description: description.text }),
    }
    keep(left)
    if (Object.keys(patch).length === 0) return
    if (!left) setDescription({ ...description, sent: description.text })
    kivo.tasks.update(id, patch).catch((error: unknown) => {
      keep({ ...(patch.title !== undefined && { title }), description })
      errorToast('Could not save the task')(error)
    })
  }
  const save = (): void => write(false)
  const latest = useLatest(save)
  useEffect(() => {
    if (unsaved) latest.current()
    const leave = (): void => {
      if (isTyped.current) latest.current()
    }
    // A window that closes or loads anew doesn't take its views down, and later than this it reaches nobody.
    addEventListener('beforeunload', leave)
    return () => {
      removeEventListener('beforeunload', leave)
      // A key or a notice can take the drawer away while the caret is still in a field, which then never loses focus.
      leave()
    }
  }, [unsaved, latest])

  const typing =
    (edited: Edited, set: (edited: Edited) => void) =>
    (text: string): void => {
      isTyped.current = true
      set({ ...edited, text })
    }
  return {
    title: title.text,
    description: description.text,
    isOvertaken,
    setTitle: typing(title, setTitle),
    setDescription: typing(description, setDescription),
    save,
    writeOver: () => write(true),
  }
}

/** Follows the stored text until the user changes it. */
function useEditedText(
  stored: string,
  unsaved: Edited = { text: stored, basis: stored },
): readonly [Edited, (edited: Edited) => void] {
  const [edited, setEdited] = useState(unsaved)
  const { text, basis, sent } = edited
  if (stored !== basis) {
    if (text === basis) setEdited({ text: stored, basis: stored })
    else if (text === stored || sent === stored) setEdited({ text, basis: stored })
  }
  return [edited, setEdited]
}
