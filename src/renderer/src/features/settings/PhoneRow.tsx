/*
 * Shows one paired phone with its online dot, an editable name and a removal that asks first. The
 * name draft is local, but whether the question is open is decided by the parent through removing
 * and onRemoving. Renaming and removing run through act under names that contain the phone's id,
 * so only the row concerned shows as busy, while its neighbours are merely disabled.
 */
import { useState } from 'react'
import type { PhoneView } from '../../../../shared/remoteAccess.ts'
import { Button } from '../../kit/Button.tsx'
import { Input } from '../../kit/Input.tsx'
import { cn } from '../../lib/cn.ts'
import { dateAndTime } from '../../lib/format.ts'
import { InPlaceConfirm } from './InPlaceConfirm.tsx'
import { box } from './parts.tsx'
import type { Act } from './useAction.ts'

interface PhoneRowProps {
  readonly phone: PhoneView
  readonly doing: string | null
  readonly act: Act
  /** It asks whether the phone may go. */
  readonly removing: boolean
  readonly onRemoving: (open: boolean) => void
}

export function PhoneRow({ phone, doing, act, removing, onRemoving }: PhoneRowProps) {
  const { id, name, online, otherRelay, pairedAt, lastSeenAt } = phone
  // The draft remembers in "of" which name it was typed against. While the phone is called A,
  // typing B gives { name: 'B', of: 'A' }; once the phone's name arrives as B, the two no longer
  // match and the draft restarts as B, which also hides Save. Setting state during render lets
  // React redo the row before the outdated draft is painted.
  const [edited, setEdited] = useState({ name, of: name })
  // Another window, or the core, may have named it meanwhile.
  if (edited.of !== name) setEdited({ name, of: name })
  const remove = async (): Promise<void> => {
    // Awaited first, so a failed removal leaves the question open for another try.
    await kivo.remoteAccess.removeDevice(id)
    onRemoving(false)
  }
  // While the question is open the Remove button turns invisible rather than being left out, so it
  // keeps its space and the name field doesn't change width.
  return (
    <li className={cn('grid grid-cols-[7px_minmax(0,1fr)] items-center gap-x-2 gap-y-1.5 py-2 pr-2 pl-3', box)}>
      <i
        role="img"
        aria-label={online ? 'Online' : 'Offline'}
        className={cn('size-[7px] rounded-full', online ? 'bg-running' : 'bg-faint')}
      />
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault()
          // Enter in the field submits even when no Save button is there to be disabled, so a
          // blank name has to be stopped here as well. Trimming serves the test only; the name is
          // sent as typed.
          if (edited.name.trim() !== '') act(`rename ${id}`, () => kivo.remoteAccess.renameDevice(id, edited.name))
        }}
      >
        <Input
          aria-label={`Phone name ${id.slice(0, 6)}`}
          maxLength={80}
          value={edited.name}
          onChange={(event) => setEdited({ name: event.target.value, of: name })}
          className="h-(--h-sm)"
        />
        {edited.name !== name && (
          <Button
            type="submit"
            size="sm"
            busy={doing === `rename ${id}`}
            disabled={doing !== null || edited.name.trim() === ''}
          >
            Save
          </Button>
        )}
        <Button
          size="sm"
          variant="danger"
          disabled={doing !== null}
          className={cn(removing && 'invisible')}
          onClick={() => onRemoving(true)}
        >
          Remove
        </Button>
      </form>
      <p className="col-start-2 text-cap/[15px] text-faint tabular-nums">
        {id.slice(0, 8)} · Paired {timeText(pairedAt)} · Last seen {timeText(lastSeenAt)}
        {otherRelay && <span className="block text-waiting">Paired on another relay</span>}
      </p>
      {removing && (
        <InPlaceConfirm
          label="Remove phone"
          confirm="Remove phone"
          busy={doing === `remove ${id}`}
          disabled={doing !== null}
          onConfirm={() => act(`remove ${id}`, remove)}
          onCancel={() => onRemoving(false)}
          className="col-start-2"
        >
          Remove {name}? Its access ends immediately, including after restarting Kivo.
        </InPlaceConfirm>
      )}
    </li>
  )
}

/**
 * Both null and 0 read as Never.
 */
function timeText(time: number | null): string {
  return time ? dateAndTime(time) : 'Never'
}
