import { useCallback, useEffect, useRef, useState } from 'react'
import type { PairingEvent, PairingOffer } from '../../../../shared/remoteAccess.ts'

export interface Pairing {
  readonly open: boolean
  readonly offer: PairingOffer | null
  /** How the last offer has ended. */
  readonly result: PairingEvent | null
  /** Asks the core for a new code; an open one is cancelled first. */
  readonly start: () => Promise<void>
  readonly cancel: () => Promise<void>
  readonly close: () => void
}

const CLOSED = { open: false, offer: null, result: null }

/** One code at a time. It ends with the view: whoever has photographed it can't use it later. */
export function usePairing(): Pairing {
  const [shown, setShown] = useState<Pick<Pairing, 'open' | 'offer' | 'result'>>(CLOSED)
  const current = useRef<string | null>(null)
  const gone = useRef(false)
  const end = useCallback(async () => {
    const handle = current.current
    if (handle === null) return
    // That it is cancelled is no news.
    current.current = null
    try {
      await kivo.remoteAccess.cancelPairing(handle)
    } catch (error) {
      current.current = handle
      throw error
    }
  }, [])
  useEffect(() => {
    gone.current = false
    const unsubscribe = kivo.remoteAccess.onPairing((result) => {
      if (result.handle !== current.current) return
      current.current = null
      setShown((last) => ({ ...last, offer: null, result }))
    })
    const leave = (): void => {
      gone.current = true
      end().catch(() => undefined)
    }
    // A window that closes or loads anew doesn't take its views down, and later than this it reaches nobody.
    addEventListener('beforeunload', leave)
    return () => {
      removeEventListener('beforeunload', leave)
      unsubscribe()
      leave()
    }
  }, [end])

  return {
    ...shown,
    start: async () => {
      await end()
      setShown({ ...CLOSED, open: true })
      const offer = await kivo.remoteAccess.startPairing()
      if (gone.current) {
        await kivo.remoteAccess.cancelPairing(offer.handle)
        return
      }
      current.current = offer.handle
      setShown({ open: true, offer, result: null })
    },
    cancel: async () => {
      await end()
      setShown(CLOSED)
    },
    close: () => setShown(CLOSED),
  }
}
