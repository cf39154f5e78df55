import { useSyncExternalStore } from 'react'
import { createListeners } from '../../../shared/listeners.ts'
import { Button } from './Button.tsx'
import { Dialog } from './Dialog.tsx'
import { DialogFoot } from './DialogFoot.tsx'

interface Question {
  readonly title: string
  readonly description?: string
  /** The button that goes on: what will happen, as a verb. */
  readonly confirm: string
  readonly cancel?: string
  /** It deletes, stops or discards something. */
  readonly danger?: boolean
}

interface Asked extends Question {
  readonly answer: (yes: boolean) => void
}

let asked: readonly Asked[] = []
const listeners = createListeners(reportError)

function change(next: readonly Asked[]): void {
  asked = next
  listeners.notify()
}

/** Asks for a yes or no before a loss. Closing the question is a no. */
export function ask(question: Question): Promise<boolean> {
  return new Promise((resolve) => {
    const entry: Asked = {
      ...question,
      answer: (yes) => {
        change(asked.filter((other) => other !== entry))
        resolve(yes)
      },
    }
    change([...asked, entry])
  })
}

/** Asks before a text that is written nowhere else goes. `description` says what would be lost. */
export function askToDiscard(description: string): Promise<boolean> {
  return ask({
    title: 'Close without saving?',
    description,
    confirm: 'Discard changes',
    cancel: 'Keep editing',
    danger: true,
  })
}

/** Shows the questions of `ask`, one after the other. Stands once in the window. */
export function AskHost() {
  const question = useSyncExternalStore(listeners.subscribe, () => asked[0])
  return (
    <Dialog
      open={question !== undefined}
      onClose={() => question?.answer(false)}
      title={question?.title}
      description={question?.description}
      layer="ask"
      foot={
        question && (
          <DialogFoot>
            <Button onClick={() => question.answer(false)}>{question.cancel ?? 'Cancel'}</Button>
            <Button variant={question.danger ? 'danger' : 'primary'} onClick={() => question.answer(true)}>
              {question.confirm}
            </Button>
          </DialogFoot>
        )
      }
    />
  )
}
