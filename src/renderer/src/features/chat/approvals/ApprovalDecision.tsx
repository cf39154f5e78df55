/*
 * Lets the user decide a pending approval and hands the decision to the parent, which carries it
 * out and reports back through the pending action. Approving takes one press, after a token has
 * been entered where the action needs one; rejecting takes two, as the first opens a field for an
 * optional note. Both paths share one latch against double presses and one set of conditions that
 * disables them. After a decision whose fate is uncertain, they stay disabled until the parent,
 * asked to reload, no longer reports it so.
 */
import { Check, RefreshCw, TriangleAlert, X } from 'lucide-react'
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react'
import { Button } from '../../../kit/Button.tsx'
import { Input } from '../../../kit/Input.tsx'
import { Notice } from '../../../kit/Notice.tsx'
import { dateAndTime } from '../../../lib/format.ts'
import { useInPlace } from '../../../lib/useInPlace.ts'
import { useDraft } from '../../../store/drafts.ts'
import { opensToolsToAgents, tokenRequest } from './approvalActions.ts'
import type { ChatApprovalCardProps } from './ChatApprovalCard.tsx'

/** Approve or reject, and all that the user has to know and add before. */
export function ApprovalDecision({
  approval,
  pendingAction,
  reloading = false,
  onApprove,
  onReject,
  onReload,
}: ChatApprovalCardProps) {
  const { id, action, status, revision } = approval
  // The note is a draft kept under the approval's id, so every approval has its own. The token
  // below is plain component state and is gone when the card goes.
  const [note, setNote] = useDraft<string>(`rejection ${id}`, '')
  // A note left over from before opens the field at once, so that a stored text is not sent
  // unseen.
  const [noteOpen, setNoteOpen] = useState(note !== '')
  const [token, setToken] = useState('')
  const tokenField = useId()

  const submitting = pendingAction?.submitting ?? false
  // Holds back both decisions. An uncertain one counts as well: it may have got through, and a
  // second could execute the action twice.
  const disabled = submitting || reloading || (pendingAction?.uncertain ?? false)
  const wanted = tokenRequest(action)
  const inPlace = useInPlace(approval.createdAt)
  // Stricter than the check for rejecting, which needs neither a token nor the card in place. If a
  // token is wanted, "   " trims to nothing and Approve stays disabled.
  const cannotApprove = disabled || !inPlace || (wanted !== null && token.trim() === '')

  // A second press can come before the first has been drawn.
  const decided = useRef(false)
  // Opens the latch again when a request has ended or the approval has changed. While submitting
  // is true it stays shut.
  useEffect(() => {
    if (!submitting) decided.current = false
  }, [submitting, status, revision])

  const approve = (): void => {
    // The disabled button is not enough of a check, since Enter in the token field calls this too,
    // even when the field is empty.
    if (cannotApprove || decided.current) return
    decided.current = true
    if (wanted === null) {
      onApprove(id)
      return
    }
    // Clears the field as soon as the token is handed over. The constant of this render still
    // holds the text, so the next line can read it.
    setToken('')
    onApprove(id, { secret: token.trim() })
  }
  const closeNote = (): void => {
    setNoteOpen(false)
    setNote('')
  }
  const reject = (): void => {
    if (disabled || decided.current) return
    decided.current = true
    // A note of blanks only becomes undefined, so the parent gets no note rather than an empty
    // one.
    onReject(id, note.trim() || undefined)
    closeNote()
  }
  // Set only while submitting, so that just the pressed button turns busy and an uncertain
  // decision does not look as if it were still under way.
  const kind = submitting ? pendingAction?.kind : undefined

  return (
    <div onKeyDownCapture={ignoreHeldKeys}>
      {pendingAction?.error != null && (
        <div role="alert">
          <Notice
            tone="failed"
            className="mt-2.5"
            title={`Could not confirm decision: ${pendingAction.error}`}
            action={
              <Button size="sm" icon={<RefreshCw />} busy={reloading} onClick={() => onReload(id)}>
                {reloading ? 'Reloading…' : 'Reload status'}
              </Button>
            }
          >
            To avoid executing this action twice, Approve and Reject stay disabled until you reload the card's current
            status.
          </Notice>
        </div>
      )}
      {opensToolsToAgents(action) && (
        <p className="mt-2.5 flex gap-2 text-sm text-waiting">
          <TriangleAlert size={12} aria-hidden className="mt-[2.5px] flex-none" />
          MCP tools can read and write external services without kIVO approval. Only enable Agent mode access for
          servers you trust.
        </p>
      )}
      {wanted && (
        <div className="mt-2.5">
          {/* No caption: names keep their letters. */}
          <label htmlFor={tokenField} className="mb-1.5 block text-sm text-muted">
            Token for {wanted.server}
            {wanted.header !== undefined && ` (${wanted.header})`}
          </label>
          <Input
            id={tokenField}
            type="password"
            autoComplete="new-password"
            aria-label={`Token for ${wanted.server}`}
            placeholder="Paste token (stored encrypted; never shown to the agent)"
            maxLength={8192}
            disabled={disabled}
            value={token}
            onChange={(event) => setToken(event.target.value)}
            onKeyDown={(event) => onEnter(event, approve)}
          />
        </div>
      )}
      {noteOpen && !disabled && (
        <div className="mt-2.5 flex items-center gap-2">
          <Input
            autoFocus
            aria-label="Rejection note"
            placeholder="Optional note for rejecting…"
            maxLength={4000}
            value={note}
            onChange={(event) => setNote(event.target.value)}
            onKeyDown={(event) => onEnter(event, reject)}
          />
          <Button variant="danger" onClick={reject}>
            Confirm reject
          </Button>
          <Button onClick={closeNote}>Cancel</Button>
        </div>
      )}
      <footer className="mt-2.5 flex items-center gap-2 text-cap text-faint">
        <span className="min-w-0 flex-1">
          Expires {dateAndTime(approval.expiresAt)}
          {approval.continueAfter && ' · Agent continues after execution'}
        </span>
        <Button
          size="sm"
          icon={<X />}
          disabled={disabled}
          busy={kind === 'reject'}
          onClick={noteOpen ? reject : () => setNoteOpen(true)}
        >
          {kind === 'reject' ? 'Rejecting…' : 'Reject'}
        </Button>
        <Button
          variant="primary"
          size="sm"
          icon={<Check />}
          disabled={cannotApprove}
          busy={kind === 'approve'}
          onClick={approve}
        >
          {kind === 'approve' ? 'Approving…' : 'Approve'}
        </Button>
      </footer>
    </div>
  )
}

function onEnter(event: KeyboardEvent, act: () => void): void {
  // The Enter that confirms a word in an input method must not send the decision.
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  act()
}

/** The Enter that opened the note would send it, too, if it is held down. */
function ignoreHeldKeys(event: KeyboardEvent): void {
  if (!event.repeat || event.key !== 'Enter') return
  // Both calls are needed: the first stops a focused button from being pressed by the key, the
  // second, in the capture phase, keeps the key from the fields' own handlers.
  event.preventDefault()
  event.stopPropagation()
}
