/*
 * Brings together the remote access settings: the switches, the relay, the connection status,
 * pairing and the list of paired phones. One useAction serves the whole page, so its children
 * share a single running action name and a single error line. Saves pass on complete settings and
 * show what the core returns, while other actions go through act with a general error text.
 * Pairing can be started here or from the dialog, and both need a connected relay.
 */
import { useState } from 'react'
import type { PhoneView, RemoteAccessSettings as Settings } from '../../../../shared/remoteAccess.ts'
import { Button } from '../../kit/Button.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { PairingBox } from './PairingBox.tsx'
import { ActionError } from './parts.tsx'
import { PhoneRow } from './PhoneRow.tsx'
import { RelayChoice } from './RelayChoice.tsx'
import { REMOTE_PROBLEMS, RemoteStatus } from './RemoteStatus.tsx'
import { type Act, useAction } from './useAction.ts'
import { usePairing } from './usePairing.ts'
import { useRemoteAccess } from './useRemoteAccess.ts'

/**
 * Leaves out the underlying message on purpose of a fixed text; only saving looks into the
 * message.
 */
const failed = (): string => 'Remote access action failed. Please retry.'
/**
 * Searches for the code inside the message, since it may be wrapped in other text. The wording is
 * shared with the status display, so a bad URL reads the same in both places.
 */
const notSaved = (message: string): string =>
  message.includes('invalid_url') ? REMOTE_PROBLEMS.invalid_url : 'Could not save remote access settings.'

/** Phones that follow and steer the board. */
export function RemoteAccessSettings() {
  const { settings, status, phones, failure, show } = useRemoteAccess()
  const { doing, error, run } = useAction()
  const pairing = usePairing()
  // False also while no status has arrived yet, which keeps pairing disabled until then.
  const connected = status?.state === 'connected'
  const act = (name: string, work: () => Promise<unknown>): boolean => run(name, work, failed)
  // Takes the complete settings, so callers spread the current ones and change one field. The page
  // then shows what setSettings resolved to, not what was sent; if it rejects, show is not reached
  // and the old settings stay.
  const save = (name: string, next: Settings): boolean =>
    run(name, async () => show(await kivo.remoteAccess.setSettings(next)), notSaved)
  // Each switch is disabled while another action runs, but not during its own save. The name
  // 'pair' is used both here and in the pairing dialog, so either button shows as busy whichever
  // one started it. An action's error takes precedence over the failure reported by
  // useRemoteAccess.
  return (
    <>
      <p className="text-sm text-muted">
        Connect your phone to Kivo. This desktop is available while Kivo is running and your Mac is awake. Agents
        continue working if your phone disconnects.
      </p>
      <div className="mt-3.5 grid grid-cols-[minmax(0,1fr)_320px] gap-x-6">
        <div className="grid content-start gap-3.5">
          {settings && (
            <>
              <SwitchRow
                label="Enable remote access"
                checked={settings.enabled}
                disabled={doing !== null && doing !== 'enabled'}
                onChange={(enabled) => save('enabled', { ...settings, enabled })}
              />
              <SwitchRow
                label="Allow terminal access from paired phones"
                hint="Gives a full shell as your user in the project folder."
                checked={settings.terminal}
                disabled={doing !== null && doing !== 'terminal'}
                onChange={(terminal) => save('terminal', { ...settings, terminal })}
              />
            </>
          )}
        </div>
        <div className="grid content-start gap-2">
          {settings && (
            // A save takes over what the core has made of the settings, and drops what was not saved.
            <RelayChoice
              key={JSON.stringify(settings)}
              settings={settings}
              doing={doing}
              onSave={(next) => save('relay', next)}
            />
          )}
          {status && <RemoteStatus status={status} enabled={settings?.enabled ?? false} doing={doing} act={act} />}
        </div>
      </div>
      <ActionError className="mt-3">{error || failure}</ActionError>
      <div className="mt-[18px] flex items-center justify-between border-t border-line pt-3.5">
        <h3 className="font-title">Paired phones</h3>
        <Button
          size="sm"
          variant="primary"
          busy={doing === 'pair'}
          disabled={doing !== null || !connected}
          onClick={() => act('pair', pairing.start)}
        >
          Pair phone
        </Button>
      </div>
      <div className="grid grid-cols-[minmax(0,1fr)_320px] gap-x-6">
        <div>
          <p className="text-sm text-faint">
            Scan the QR code in the Kivo mobile app. Your phone takes the relay address from the code.
          </p>
          {phones && <Phones phones={phones} doing={doing} act={act} />}
        </div>
        {pairing.open && <PairingBox pairing={pairing} connected={connected} doing={doing} act={act} />}
      </div>
    </>
  )
}

interface PhonesProps {
  readonly phones: readonly PhoneView[]
  readonly doing: string | null
  readonly act: Act
}

function Phones({ phones, doing, act }: PhonesProps) {
  // Holds one id rather than a flag in each row, so at most one phone asks for confirmation:
  // opening the question on a second phone closes the first.
  const [removing, setRemoving] = useState<string | null>(null)
  // Has to stay below the useState call, as React needs the same hooks to run on every render,
  // with or without phones.
  if (phones.length === 0) return <p className="mt-3 text-sm text-muted">No paired phones yet.</p>
  return (
    <ul className="mt-3 grid gap-2">
      {phones.map((phone) => (
        <PhoneRow
          key={phone.id}
          phone={phone}
          doing={doing}
          act={act}
          removing={removing === phone.id}
          onRemoving={(open) => setRemoving(open ? phone.id : null)}
        />
      ))}
    </ul>
  )
}

interface SwitchRowProps {
  readonly label: string
  readonly hint?: string
  readonly checked: boolean
  readonly disabled: boolean
  readonly onChange: (checked: boolean) => void
}

/**
 * Everything besides label and hint goes straight to Switch, so a prop added to SwitchRowProps
 * reaches it too unless it is taken out here. The surrounding label element makes the text
 * clickable as well.
 */
function SwitchRow({ label, hint, ...state }: SwitchRowProps) {
  return (
    <label className="grid w-fit grid-cols-[28px_auto] items-center gap-x-2.5">
      <Switch label={label} {...state} />
      {label}
      {hint !== undefined && <small className="col-start-2 text-sm text-faint">{hint}</small>}
    </label>
  )
}
