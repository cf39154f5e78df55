/*
 * Shows the relay connection as a dot, a word and an address, with Retry and, for a revoked
 * identity, a reset that asks first. State and error come from the status prop, the actions run
 * through act, and only the open question is kept here. The problem texts are exported because
 * saving the settings needs one of them too.
 */
import { useState } from 'react'
import type { RemoteAccessStatus } from '../../../../shared/remoteAccess.ts'
import { Button } from '../../kit/Button.tsx'
import { cn } from '../../lib/cn.ts'
import { InPlaceConfirm } from './InPlaceConfirm.tsx'
import type { Act } from './useAction.ts'

/**
 * Keyed by each possible error code, so a new code without a text here fails type checking instead
 * of showing an empty message.
 */
export const REMOTE_PROBLEMS: Readonly<Record<NonNullable<RemoteAccessStatus['errorCode']>, string>> = {
  secure_storage_unavailable: 'System secure storage is unavailable. Unlock your keychain and retry.',
  identity_revoked: 'This desktop identity was revoked. Reset the identity and pair your phones again.',
  replaced: 'Another Kivo instance is using this identity. Close it before retrying.',
  invalid_url:
    'Use wss://host[:port]/v1/ws without credentials, query or fragment. Local development may use ws://localhost:port/v1/ws.',
  unknown: 'Could not connect securely. Please retry.',
}

interface RemoteStatusProps {
  readonly status: RemoteAccessStatus
  /** As saved. */
  readonly enabled: boolean
  readonly doing: string | null
  readonly act: Act
}

/** Whether phones can reach this computer now. */
export function RemoteStatus({ status: { state, relayUrl, errorCode }, enabled, doing, act }: RemoteStatusProps) {
  const [resetting, setResetting] = useState(false)
  // The question closes only once the reset has succeeded; if it fails, it stays open and can be
  // confirmed again.
  const reset = async (): Promise<void> => {
    await kivo.remoteAccess.resetIdentity()
    setResetting(false)
  }
  // A connection that reports disabled although remote access is saved as enabled is shown as
  // offline. With enabled false the same state reads disabled, and other states pass through as
  // they are.
  const name = state === 'disabled' && enabled ? 'offline' : state
  // Retry is offered in any state but connected, as long as access is enabled, which includes the
  // one shown as offline. The reset question depends on its own flag and not on the error code, so
  // it stays open if the error changes meanwhile; the button that opened it is hidden for that
  // time.
  return (
    <div className="grid grid-cols-[7px_minmax(0,1fr)_auto] items-center gap-x-2">
      <i
        aria-hidden
        className={cn(
          'size-[7px] rounded-full bg-faint',
          state === 'connected' && 'bg-running',
          state === 'error' && 'bg-failed',
        )}
      />
      <span role="status" className="capitalize">
        {name}
      </span>
      {enabled && state !== 'connected' && (
        <Button
          size="sm"
          className="-my-1"
          busy={doing === 'retry'}
          disabled={doing !== null}
          onClick={() => act('retry', kivo.remoteAccess.retry)}
        >
          Retry
        </Button>
      )}
      <span title={relayUrl} className="machine col-span-2 col-start-2 truncate text-cap/4 text-faint select-text">
        {relayUrl}
      </span>
      {errorCode && (
        <div className="col-span-2 col-start-2 mt-1.5 text-sm text-failed">
          <p className="wrap-anywhere">{REMOTE_PROBLEMS[errorCode]}</p>
          {errorCode === 'identity_revoked' && (
            <Button
              size="sm"
              variant="danger"
              hidden={resetting}
              disabled={doing !== null}
              className="mt-2"
              onClick={() => setResetting(true)}
            >
              Reset identity
            </Button>
          )}
        </div>
      )}
      {resetting && (
        <InPlaceConfirm
          label="Reset desktop identity"
          confirm="Reset identity"
          busy={doing === 'reset'}
          disabled={doing !== null}
          onConfirm={() => act('reset', reset)}
          onCancel={() => setResetting(false)}
          className="col-span-2 col-start-2 mt-2"
        >
          Reset this desktop identity? All phones will need to be paired again.
        </InPlaceConfirm>
      )}
    </div>
  )
}
