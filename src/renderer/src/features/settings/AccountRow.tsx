/*
 * Draws one subscription account as a row: a radio to choose it, its login status, and buttons to
 * log in, rename, and remove or sign out. AccountRow itself keeps only which in-place form is
 * open; the account and the work come from the parent. Renaming and removing go through run under
 * a key that holds the account's id, and the same key, coming back as doing, marks the busy
 * button. While doing is not null, the buttons that start work are disabled.
 */
import { useState } from 'react'
import type { LoginStatus, SubscriptionAccount } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Input } from '../../kit/Input.tsx'
import { Radio } from '../../kit/Radio.tsx'
import type { Tone } from '../../kit/tone.ts'
import { cn } from '../../lib/cn.ts'
import { InPlaceConfirm } from './InPlaceConfirm.tsx'
import { box, Code } from './parts.tsx'
import type { Action } from './useAction.ts'
import { useBorrowedFocus } from './useBorrowedFocus.ts'

/**
 * The Record type makes the compiler ask for an entry when LoginStatus grows. A title is passed to
 * the chip only where one is given here.
 */
const STATUS: Readonly<Record<LoginStatus, { readonly text: string; readonly tone: Tone; readonly title?: string }>> = {
  ok: { text: 'Logged in', tone: 'running' },
  'logged-out': { text: 'Logged out', tone: 'muted' },
  expired: { text: 'Login expired', tone: 'waiting' },
  unknown: {
    text: 'Unknown',
    tone: 'muted',
    title: 'Could not read the credentials. The keychain may be locked.',
  },
}

interface AccountRowProps {
  readonly account: SubscriptionAccount
  /** The tool's command. */
  readonly command: string
  /**
   * Null when nothing is under way, otherwise the key of the running action. For an account with
   * the id a1, `rename a1` makes Save busy and `remove a1` the confirming button; a key of another
   * account disables this row's buttons without marking one as busy.
   */
  readonly doing: Action['doing']
  readonly run: Action['run']
  readonly onActivate: () => void
  /**
   * Called directly and not through run, so Log in looks busy only if the parent does this work
   * under the key `log in ` plus the id.
   */
  readonly onLogIn: () => void
  /**
   * The promise has to settle: the form closes at its end, after a failure as well as after a
   * success.
   */
  readonly onRename: (label: string) => Promise<void>
  readonly onRemove: () => Promise<void>
}

/**
 * The default account is shared with the command line tool, so it has no Rename and can be signed
 * out but not removed; once logged out it offers no sign-out either. Log in is offered for each
 * status except ok, which includes unknown.
 */
export function AccountRow({ account, command, doing, run, onActivate, onLogIn, onRename, onRemove }: AccountRowProps) {
  const { id, label, status, active, isDefault } = account
  // One value for both forms, so they cannot be open together. Renaming takes the place of the
  // label, removing that of the button row.
  const [open, setOpen] = useState<'rename' | 'remove' | null>(null)
  const close = (): void => setOpen(null)
  const chip = STATUS[status]
  // Names both the button that opens the question and the one that confirms it, so the two cannot
  // differ.
  const loss = isDefault ? 'Sign out' : 'Remove'
  return (
    <article
      aria-label={label}
      className={cn('py-2 pr-2.5 pb-2.5 pl-3', box, active && 'shadow-none inset-ring inset-ring-accent/38')}
    >
      <div className="flex h-5 items-center gap-2">
        <Radio
          name={`account-${account.provider}`}
          label={`Use ${label} for new runs`}
          title="Use this account for new agent runs"
          checked={active}
          // The chosen one keeps the focus while the core takes it over.
          disabled={doing !== null && !active}
          onSelect={onActivate}
          className="min-w-0"
        >
          {open !== 'rename' && <b className="truncate font-title">{label}</b>}
        </Radio>
        {open === 'rename' && (
          <RenameForm
            label={label}
            busy={doing === `rename ${id}`}
            disabled={doing !== null}
            onSave={(next) => run(`rename ${id}`, () => onRename(next).finally(close))}
            onCancel={close}
          />
        )}
        {active && <Chip tone="accent">Active</Chip>}
        <Chip tone={chip.tone} className="ml-auto" {...(chip.title && { title: chip.title })}>
          {chip.text}
        </Chip>
      </div>
      <p title={account.email} className="truncate pl-[22px] text-sm/[18px] text-muted">
        {account.email && `${account.email} · `}
        {account.plan && `${capitalized(account.plan)} · `}
        {isDefault ? (
          <>
            Shared with the <Code>{command}</Code> CLI in your terminal
          </>
        ) : (
          <span title={account.configDir ?? undefined}>Isolated config dir in kIVO</span>
        )}
      </p>
      <div hidden={open === 'remove'}>
        <div className="mt-1.5 ml-[22px] flex gap-1.5 *:h-6">
          {status !== 'ok' && (
            <Button
              size="sm"
              variant={active ? 'primary' : 'secondary'}
              busy={doing === `log in ${id}`}
              disabled={doing !== null}
              onClick={onLogIn}
            >
              Log in
            </Button>
          )}
          {!isDefault && (
            <Button
              size="sm"
              variant="ghost"
              disabled={doing !== null}
              // Its neighbour does not move under the pointer.
              className={cn('first:-ml-[9px]', open === 'rename' && 'invisible')}
              onClick={() => setOpen('rename')}
            >
              Rename
            </Button>
          )}
          {!(isDefault && status === 'logged-out') && (
            <Button size="sm" variant="danger" disabled={doing !== null} onClick={() => setOpen('remove')}>
              {loss}
            </Button>
          )}
        </div>
      </div>
      {open === 'remove' && (
        <InPlaceConfirm
          label="Confirm"
          confirm={loss}
          busy={doing === `remove ${id}`}
          disabled={doing !== null}
          onConfirm={() => run(`remove ${id}`, () => onRemove().finally(close))}
          onCancel={close}
          className="mt-1.5 ml-[22px]"
        >
          {isDefault ? (
            <>
              Sign out of the system login? This also signs out the <Code>{command}</Code> CLI in your terminal. The
              account stays listed so you can log in again.
            </>
          ) : (
            <>
              Remove <b className="font-title text-fg">{label}</b>? It is logged out and its config dir, including its
              CLI sessions, is deleted.{active && ' New runs switch to the default login.'} Runs in progress are not
              affected.
            </>
          )}
        </InPlaceConfirm>
      )}
    </article>
  )
}

interface RenameFormProps {
  readonly label: string
  readonly busy: boolean
  readonly disabled: boolean
  readonly onSave: (label: string) => void
  readonly onCancel: () => void
}

function RenameForm({ label, busy, disabled, onSave, onCancel }: RenameFormProps) {
  // Takes the label once, when the form opens. A label that changes meanwhile does not overwrite
  // what is being typed.
  const [text, setText] = useState(label)
  const field = useBorrowedFocus<HTMLInputElement>()
  return (
    <form
      className="flex items-center gap-1.5 *:h-[22px]"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        // Passed on as typed, untrimmed and possibly empty; the placeholder promises the email as
        // the name in that case.
        onSave(text)
      }}
    >
      <Input
        ref={field}
        aria-label="Account name"
        maxLength={60}
        placeholder="Name (empty = email)"
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        className="w-56 px-2"
      />
      <Button type="submit" size="sm" busy={busy} disabled={disabled}>
        Save
      </Button>
      <Button variant="ghost" size="sm" onClick={onCancel}>
        Cancel
      </Button>
    </form>
  )
}

function capitalized(words: string): string {
  // A match may include the space before the letter, which upper case leaves as it is. The other
  // letters are kept: 'team plan' becomes 'Team Plan', while 'pro-plus' becomes 'Pro-plus', since
  // a hyphen starts no new word.
  return words.replace(/(^|\s)\S/g, (start) => start.toUpperCase())
}
