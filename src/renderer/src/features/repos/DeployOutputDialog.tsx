/*
 * Shows the status and output of one repository's deployment while it runs and after it ends. The
 * state comes from outside and is only displayed here; the one thing kept locally is whether the
 * output pane follows its end. New output arrives as pieces, which are drawn one by one for
 * display and joined into one text for copying.
 */
import { Check, X } from 'lucide-react'
import { memo, useLayoutEffect, useRef } from 'react'
import { Button } from '../../kit/Button.tsx'
import { Dialog } from '../../kit/Dialog.tsx'
import { DialogFoot } from '../../kit/DialogFoot.tsx'
import { OutputBlock } from '../../kit/OutputBlock.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { errorToast, toast } from '../../kit/toast.tsx'
import { wholeText, type Piece, type PrintedText } from './printedText.ts'
import type { DeployState } from './useDeployments.ts'

/**
 * How far from the end still counts as being at the end, so that a small offset does not stop the
 * following.
 */
const NEAR_END_PX = 24

interface DeployOutputDialogProps {
  /** The repository's; null while the dialog is closed. */
  readonly name: string | null
  /**
   * Undefined keeps the dialog closed even when a name is given.
   */
  readonly state: DeployState | undefined
  readonly onClose: () => void
}

/**
 * Name and state are both needed to open. The output is keyed by the name, so switching to another
 * repository starts a fresh pane that follows its end again, whatever the user had scrolled to
 * before.
 */
export function DeployOutputDialog({ name, state, onClose }: DeployOutputDialogProps) {
  return (
    <Dialog
      open={name !== null && state !== undefined}
      onClose={onClose}
      title={`Deploy · ${name}`}
      className="min-w-[min(760px,calc(100vw-32px))]"
      foot={
        state && (
          <DialogFoot>
            <Button disabled={state.output.length === 0} onClick={() => copy(wholeText(state.output))}>
              Copy
            </Button>
            <Button data-autofocus onClick={onClose}>
              Close
            </Button>
          </DialogFoot>
        )
      }
    >
      {state && (
        <>
          <StatusLine status={state.status} />
          <Output key={name} output={state.output} />
        </>
      )}
    </Dialog>
  )
}

/**
 * Each case keeps the status role, so that assistive technology can announce the change from
 * running to the result.
 */
function StatusLine({ status }: Pick<DeployState, 'status'>) {
  const line = 'mb-2 flex items-center gap-1.5 text-sm'
  switch (status) {
    case 'running':
      return (
        <p role="status" className={`${line} text-running`}>
          <Spinner /> Running…
        </p>
      )
    case 'ok':
      return (
        <p role="status" className={`${line} text-success`}>
          <Check aria-hidden /> Succeeded
        </p>
      )
    case 'failed':
      return (
        <p role="status" className={`${line} text-failed`}>
          <X aria-hidden /> Failed
        </p>
      )
  }
}

/** Follows the end of the output until the user scrolls away from it. */
function Output({ output }: { readonly output: PrintedText }) {
  const pane = useRef<HTMLPreElement>(null)
  // A ref and not state, because scrolling must not cause a render. It starts true so that output
  // which is already there opens at its end.
  const pinned = useRef(true)
  // Runs after the new text is laid out but before it is painted, so the pane does not flash at
  // its old position. It depends on `output` being a new object whenever text is added.
  useLayoutEffect(() => {
    if (pane.current && pinned.current) pane.current.scrollTop = pane.current.scrollHeight
  }, [output])
  return (
    <OutputBlock
      ref={pane}
      tabIndex={0}
      aria-label="Output"
      className="max-h-[min(60vh,calc(80vh-170px))] min-h-30"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a height of 1000, a view of 300 and a scroll position of 680, 20 pixels remain and
        // the pane keeps following; at 670 there are 30 and it stops. Scrolling back down to the
        // end turns it on again.
        pinned.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX
      }}
    >
      {output.length === 0 ? (
        <span className="text-faint">Waiting for output…</span>
      ) : (
        output.pieces.map((piece) => <PieceOfOutput key={piece.id} piece={piece} />)
      )}
    </OutputBlock>
  )
}

/**
 * Memoized so that a growing output redraws only pieces whose object has changed, and not the
 * whole text each time.
 */
const PieceOfOutput = memo(function PieceOfOutput({ piece }: { readonly piece: Piece }) {
  return <div>{piece.text}</div>
})

/**
 * Writing to the clipboard is asynchronous and can be refused, so success is reported only once it
 * is done, and a refusal gets its own toast.
 */
function copy(text: string): void {
  navigator.clipboard.writeText(text).then(() => toast.success('Copied'), errorToast('Could not copy'))
}
