import { Check } from 'lucide-react'
import { Button } from '../../kit/Button.tsx'
import { Textarea } from '../../kit/Textarea.tsx'
import { useDraft } from '../../store/drafts.ts'

interface CommitFormProps {
  readonly projectId: string
  /** The repository's. */
  readonly path: string
  /** How many files would go into the commit. */
  readonly staged: number
  /** A merge is open and has no conflicts left: it can be committed without any file. */
  readonly concludesMerge: boolean
  readonly committing: boolean
  readonly disabled: boolean
  readonly onCommit: (message: string, onDone: () => void) => void
}

export function CommitForm(props: CommitFormProps) {
  const { projectId, path, staged, concludesMerge, committing, disabled, onCommit } = props
  const [message, setMessage] = useDraft<string>(`commit ${projectId} ${path}`, '')
  const hasContent = staged > 0 || concludesMerge
  const canCommit = hasContent && message.trim() !== '' && !disabled
  const commit = (): void => {
    if (canCommit) onCommit(message, () => setMessage((now) => (now === message ? '' : now)))
  }
  return (
    // In a low window the message has one line, and the files have the rest.
    <div data-message-field className="flex min-h-[93px] shrink-1000 flex-col gap-2 border-t border-line p-2.5">
      <Textarea
        className="min-h-8"
        rows={3}
        aria-label="Commit message"
        placeholder={hasContent ? 'Commit message' : 'Stage files to commit'}
        value={message}
        onChange={(event) => setMessage(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) commit()
        }}
      />
      <Button variant="gradient" icon={<Check />} busy={committing} disabled={!canCommit} onClick={commit}>
        Commit{staged > 0 && ` ${staged} ${staged === 1 ? 'file' : 'files'}`}
      </Button>
    </div>
  )
}
