import { useStore } from '../../../store/useStore.ts'
import { TaskLink } from '../ChatLink.tsx'
import { Disclosure } from '../Disclosure.tsx'

const TASK_ID_RE = /\b([a-z0-9]{10})\b/

interface TriggerTextProps {
  readonly text: string
  readonly onOpenTask: (taskId: string) => void
}

/** What set off a turn, in kIVO's words to its agent: the first sentence tells the user enough. */
export function TriggerText({ text, onOpenTask }: TriggerTextProps) {
  const [, first = text, rest] = /^(.+?[.!?])\s+(\S[\s\S]*)$/.exec(text) ?? []
  return (
    <>
      <p className="wrap-anywhere whitespace-pre-wrap select-text">
        {first.split(TASK_ID_RE).map((part, at) => (
          <TaskName key={at} word={part} onOpenTask={onOpenTask} />
        ))}
      </p>
      {rest !== undefined && (
        <Disclosure title="Instructions" className="mt-1">
          <p className="mt-0.5 text-sm wrap-anywhere whitespace-pre-wrap text-muted select-text">{rest}</p>
        </Disclosure>
      )}
    </>
  )
}

/** Nobody knows a task by its id. */
function TaskName({ word, onOpenTask }: { readonly word: string; readonly onOpenTask: (taskId: string) => void }) {
  const isTask = useStore((state) => state.tasks[word] !== undefined)
  return isTask ? <TaskLink taskId={word} missing={word} onOpenTask={onOpenTask} /> : word
}
