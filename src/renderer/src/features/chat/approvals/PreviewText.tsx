import { LISTED, QUOTED } from '../../../../../shared/previewMarks.ts'
import { cn } from '../../../lib/cn.ts'

interface PreviewTextProps {
  readonly text: string
  /** All of it shows, and only its lists scroll. */
  readonly whole: boolean
}

/**
 * A long line goes on below, where a stranger's words could pass for a line of ours: a bar runs along all of a
 * command or text, and whatever else goes on stands further in.
 */
export function PreviewText({ text, whole }: PreviewTextProps) {
  return parts(text).map(({ isList, lines }, position) => (
    <div key={position} className={cn(isList && whole && 'max-h-[6.5lh] overflow-y-auto')}>
      {lines.map((line, at) =>
        line.startsWith(QUOTED) ? (
          <span key={at} className="block min-h-lh border-l border-soft pl-[1ch] text-fg">
            {inOrder(line.slice(QUOTED.length).replace(/^ /, ''))}
          </span>
        ) : (
          <span key={at} className="block min-h-lh pl-[4ch] -indent-[4ch]">
            {inOrder(line)}
          </span>
        ),
      )}
    </div>
  ))
}

interface Part {
  readonly isList: boolean
  readonly lines: string[]
}

function parts(text: string): readonly Part[] {
  const found: Part[] = []
  for (const line of text.trimEnd().split('\n')) {
    const isList = line.startsWith(LISTED)
    const last = found.at(-1)
    if (last?.isList === isList) last.lines.push(line)
    else found.push({ isList, lines: [line] })
  }
  return found
}

/** Words of the scripts that run from right to left. */
const RIGHT_TO_LEFT_RE = /([\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]+(?: [\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]+)*)/

/** Between two such words a sign would turn around as well, and "a > b" would read "b < a". */
function inOrder(line: string) {
  return line.split(RIGHT_TO_LEFT_RE).map((part, at) => (at % 2 === 1 ? <bdi key={at}>{part}</bdi> : part))
}
