import { startTransition, useEffect, useMemo, useState } from 'react'
import { Markdown } from '../kit/Markdown.tsx'
import { cn } from '../lib/cn.ts'
import { markdownBlocks } from './timeline/markdownBlocks.ts'

const PIECE_LENGTH = 4000
const PIECES_AT_ONCE = 10

interface LongMarkdownProps {
  readonly text: string
  /** As of `Markdown`. Elsewhere a few lines are in sight at first. */
  readonly document?: boolean
  readonly className?: string
}

/** A text of any length: its beginning shows at once, and keys and clicks get in while the rest is drawn. */
export function LongMarkdown({ text, document = false, className }: LongMarkdownProps) {
  const pieces = useMemo(() => inPieces(markdownBlocks(text)), [text])
  const [shown, setShown] = useState(document ? PIECES_AT_ONCE : 1)
  const complete = shown >= pieces.length
  useEffect(() => {
    if (!complete) startTransition(() => setShown(shown + PIECES_AT_ONCE))
  }, [shown, complete])
  return (
    <div className={className}>
      {pieces.slice(0, shown).map((piece, at) => (
        <Markdown
          // A piece has no other name than its place.
          key={at}
          document={document}
          className={cn(
            // The others go on with the next line.
            /\n\s*$/.test(pieces[at - 1] ?? '') && (document ? 'mt-3' : 'mt-1.5'),
            pieces.length > 1 && '[contain-intrinsic-size:auto_1000px] [content-visibility:auto]',
          )}
        >
          {piece}
        </Markdown>
      ))}
    </div>
  )
}

/** Neighbouring blocks together, up to a length that is drawn in a moment. */
function inPieces(blocks: readonly string[]): readonly string[] {
  const pieces: string[] = []
  let piece: string[] = []
  let length = 0
  for (const block of blocks) {
    piece.push(block)
    length += block.length
    if (length < PIECE_LENGTH) continue
    pieces.push(piece.join('\n'))
    piece = []
    length = 0
  }
  return piece.length > 0 || pieces.length === 0 ? [...pieces, piece.join('\n')] : pieces
}
