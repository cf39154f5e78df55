import { useEffect, useState } from 'react'
import type { Task } from '../../../../shared/types.ts'
import { useLatest } from '../../lib/useLatest.ts'

export interface TaskTexts {
  readonly title: string
  readonly description: string
  readonly setTitle: (title: string) => void
  readonly setDescription: (description: string) => void
  readonly save: () => void
}

/** The title and the description while they are edited. What is unsaved when the drawer goes is saved then. */
export function useTaskTexts(task: Task): TaskTexts {
  const [title, setTitle] = useEditedText(task.title)
  const [description, setDescription] = useEditedText(task.description)

  const save = (): void => {
    const name = title.trim()
    if (name === '' || (name === task.title && description === task.description)) return
    // The field keeps the text, and leaving it again saves again.
    kivo.tasks.update(task.id, { title: name, description }).catch(() => undefined)
  }
  const latest = useLatest(save)
  // A key or a notice can take the drawer away while the caret is still in a field, which then never loses focus.
  useEffect(() => () => latest.current(), [latest])

  return { title, description, setTitle, setDescription, save }
}

/** Follows the stored text until the user changes it. */
function useEditedText(stored: string): readonly [string, (text: string) => void] {
  const [{ text, synced }, setState] = useState({ text: stored, synced: stored })
  if (stored !== synced) setState({ text: text === synced ? stored : text, synced: stored })
  return [text, (next) => setState({ text: next, synced: stored })]
}
