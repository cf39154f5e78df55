import { useEffect, useRef, useState } from 'react'
import type { Task, TaskPatch } from '../../../../shared/types.ts'
import { errorToast } from '../../kit/toast.tsx'
import { useLatest } from '../../lib/useLatest.ts'

export interface TaskTexts {
  readonly title: string
  readonly description: string
  readonly setTitle: (title: string) => void
  readonly setDescription: (description: string) => void
  readonly save: () => void
}

/** What could not be saved, by task. The fields show it again, and try once more. */
const refused = new Map<string, TaskPatch>()

/** The title and the description while they are edited. What is unsaved when the drawer goes is saved then. */
export function useTaskTexts(task: Task): TaskTexts {
  const { id } = task
  const [title, setTitle] = useEditedText(task.title, refused.get(id)?.title)
  const [description, setDescription] = useEditedText(task.description, refused.get(id)?.description)
  const isTyped = useRef(false)
  const typing =
    (set: (text: string) => void) =>
    (text: string): void => {
      isTyped.current = true
      set(text)
    }

  const save = (): void => {
    isTyped.current = false
    const name = title.trim()
    const patch: TaskPatch = {
      // A task without a title keeps the last one.
      ...(name !== '' && name !== task.title && { title: name }),
      ...(description !== task.description && { description }),
    }
    if (Object.keys(patch).length === 0) return
    kivo.tasks.update(id, patch).then(
      () => refused.delete(id),
      (error: unknown) => {
        refused.set(id, patch)
        errorToast('Could not save the task')(error)
      },
    )
  }
  const latest = useLatest(save)
  useEffect(() => {
    if (refused.has(id)) latest.current()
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
  }, [id, latest])

  return { title, description, setTitle: typing(setTitle), setDescription: typing(setDescription), save }
}

/** Follows the stored text until the user changes it. */
function useEditedText(stored: string, edited = stored): readonly [string, (text: string) => void] {
  const [{ text, synced }, setState] = useState({ text: edited, synced: stored })
  if (stored !== synced) setState({ text: text === synced ? stored : text, synced: stored })
  return [text, (next) => setState({ text: next, synced: stored })]
}
