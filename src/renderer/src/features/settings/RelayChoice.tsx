/*
 * Lets the user pick between the default relay and a custom one. Edits gather in a local draft and
 * reach the parent as complete settings only on submit, and only if the relay or its URL differs
 * from what is saved.
 */
import { useState } from 'react'
import type { RemoteAccessSettings } from '../../../../shared/remoteAccess.ts'
import { Button } from '../../kit/Button.tsx'
import { Input } from '../../kit/Input.tsx'
import { Label } from '../../kit/Label.tsx'
import { Select } from '../../kit/Select.tsx'

interface RelayChoiceProps {
  readonly settings: RemoteAccessSettings
  readonly doing: string | null
  readonly onSave: (settings: RemoteAccessSettings) => void
}

/** What stands between phone and desktop. */
export function RelayChoice({ settings, doing, onSave }: RelayChoiceProps) {
  // The settings are read on mount only; later ones don't reach the draft. The caller therefore
  // has to remount the form when they change, as RemoteAccessSettings does with a key.
  const [draft, setDraft] = useState(settings)
  // Only the two fields edited here count. The others travel along in the draft unchanged.
  // Switching to the default relay keeps the typed URL, so switching back shows it again.
  const changed = draft.relay !== settings.relay || draft.customUrl !== settings.customUrl
  return (
    <form
      className="grid gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        // Enter in the URL field can submit while the Save button is absent, so an unchanged draft
        // is dropped here.
        if (changed) onSave(draft)
      }}
    >
      <div>
        <Label htmlFor="relay-service">Relay service</Label>
        <Select
          id="relay-service"
          value={draft.relay}
          disabled={doing !== null}
          onChange={(relay) => setDraft({ ...draft, relay: relay === 'custom' ? 'custom' : 'default' })}
        >
          <option value="default">Kivo relay (default)</option>
          <option value="custom">Custom (self-hosted)</option>
        </Select>
      </div>
      {draft.relay === 'custom' && (
        <Input
          aria-label="Custom relay URL"
          placeholder="wss://relay.example.com/v1/ws"
          spellCheck={false}
          value={draft.customUrl ?? ''}
          onChange={(event) => setDraft({ ...draft, customUrl: event.target.value })}
        />
      )}
      {changed && (
        <Button
          type="submit"
          size="sm"
          className="justify-self-start"
          busy={doing === 'relay'}
          disabled={doing !== null}
        >
          Save relay
        </Button>
      )}
    </form>
  )
}
