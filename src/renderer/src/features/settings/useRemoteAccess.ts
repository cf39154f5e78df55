import { useEffect, useState } from 'react'
import type { PhoneView, RemoteAccessSettings, RemoteAccessStatus } from '../../../../shared/remoteAccess.ts'

interface RemoteAccess {
  readonly settings: RemoteAccessSettings | null
  readonly status: RemoteAccessStatus | null
  /** Null until they are known. */
  readonly phones: readonly PhoneView[] | null
  /** Why there is nothing to show; empty for none. */
  readonly failure: string
  /** Takes over the settings as the core has saved them. */
  readonly show: (settings: RemoteAccessSettings) => void
}

export function useRemoteAccess(): RemoteAccess {
  const [settings, setSettings] = useState<RemoteAccessSettings | null>(null)
  const [status, setStatus] = useState<RemoteAccessStatus | null>(null)
  const [phones, setPhones] = useState<readonly PhoneView[] | null>(null)
  const [failure, setFailure] = useState('')
  useEffect(() => {
    const { getSettings, getStatus, listDevices, onStatus, onDevices } = kivo.remoteAccess
    const unsubscribe = [onStatus(setStatus), onDevices(setPhones)]
    // Each shows when it comes: by the time the last is there, news may have overtaken the first.
    Promise.all([getSettings(), getStatus().then(setStatus), listDevices().then(setPhones)]).then(
      ([loaded]) => setSettings(loaded),
      () => setFailure('Could not load remote access settings.'),
    )
    return () => unsubscribe.forEach((end) => end())
  }, [])
  return { settings, status, phones, failure, show: setSettings }
}
