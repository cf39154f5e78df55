import { LongMarkdown } from '../../components/LongMarkdown.tsx'
import { Button } from '../../kit/Button.tsx'
import { Notice } from '../../kit/Notice.tsx'
import type { TaskTexts } from './useTaskTexts.ts'

interface OvertakenNoticeProps {
  readonly texts: TaskTexts
  /** The description that somebody else has written meanwhile. */
  readonly stored: string
}

/** Two have changed a description at once: the user reads the other one before theirs takes its place. */
export function OvertakenNotice({ texts, stored }: OvertakenNoticeProps) {
  return (
    <Notice tone="waiting" title="The description has changed meanwhile. Yours is not saved." className="mt-2">
      {/* Above the text, which may be long: in a low window the choice stays in sight. */}
      <div className="mt-1.5 mb-2 flex flex-wrap gap-1.5">
        <Button size="sm" onClick={texts.writeOver}>
          Save mine
        </Button>
        <Button size="sm" onClick={() => texts.setDescription(stored)}>
          Take the new one
        </Button>
      </div>
      {stored.trim() === '' ? (
        <p>It is empty now.</p>
      ) : (
        <LongMarkdown text={stored} className="max-h-28 overflow-y-auto select-text" />
      )}
    </Notice>
  )
}
