/*
 * Shows the pairing dialog: a QR code with a countdown while there is an offer, otherwise the
 * outcome or progress in words. Offer, result and the steps that change them come from the pairing
 * object; starting and cancelling go through act, while closing calls it directly. Only the clock
 * for the countdown is kept here.
 */
import { useEffect, useRef, useState } from 'react'
import type { PairingEvent, PairingOffer } from '../../../../shared/remoteAccess.ts'
import { Button } from '../../kit/Button.tsx'
import { openBox } from './parts.tsx'
import type { Act } from './useAction.ts'
import type { Pairing } from './usePairing.ts'

interface PairingBoxProps {
  readonly pairing: Pairing
  readonly connected: boolean
  readonly doing: string | null
  readonly act: Act
}

/** The code for a phone, and what came of it. */
export function PairingBox({ pairing, connected, doing, act }: PairingBoxProps) {
  const { offer, result, start, cancel, close } = pairing
  const box = useRef<HTMLElement>(null)
  // Reduced to a boolean so the effect scrolls on mount and when a code appears or goes, but not
  // when one offer replaces another.
  const readable = Boolean(offer)
  useEffect(() => {
    // No phone can read half a code.
    box.current?.scrollIntoView({ block: 'nearest' })
  }, [readable])
  // An offer takes precedence over a result. With neither, a running action reads as generating
  // and no action as a failure to get a code. After a successful pairing only Close is left.
  return (
    <section
      ref={box}
      role="dialog"
      aria-label="Pair phone"
      className={`mt-3 self-start px-[19px] pt-3.5 pb-4 text-sm text-muted tabular-nums ${openBox}`}
    >
      <h4 className="text-base font-title text-fg">Pair phone</h4>
      {offer ? (
        <>
          <Code offer={offer} />
          <Button
            size="sm"
            className="mt-2.5"
            busy={doing === 'cancel'}
            disabled={doing !== null}
            onClick={() => act('cancel', cancel)}
          >
            Cancel
          </Button>
        </>
      ) : (
        <>
          <p role="status" className="mt-1.5">
            {result ? resultText(result) : doing ? 'Generating secure code…' : 'Could not generate a code.'}
          </p>
          <div className="mt-2.5 flex gap-1.5">
            {result?.result !== 'paired' && (
              <Button
                size="sm"
                busy={doing === 'pair'}
                disabled={doing !== null || !connected}
                onClick={() => act('pair', start)}
              >
                Generate new code
              </Button>
            )}
            <Button size="sm" variant="ghost" className="first:-ml-[9px]" onClick={close}>
              Close
            </Button>
          </div>
        </>
      )}
    </section>
  )
}

function Code({ offer: { qrDataUrl, expiresAt } }: { readonly offer: PairingOffer }) {
  // Date.now is passed uncalled, so React calls it once for the first render.
  const [now, setNow] = useState(Date.now)
  // Ticks once a second and reads the clock anew each time, so late timers don't add up to a
  // drift. The cleanup stops it when the dialog closes or the offer goes.
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  // Time left is rounded up: 1200 ms reads 2 seconds, and at 0 this line takes over, so the
  // countdown never shows 0. Only the image is replaced; the Cancel button stays until the offer
  // itself goes.
  if (expiresAt <= now) return <p className="mt-1.5">Code expired.</p>
  return (
    <>
      <img src={qrDataUrl} alt="Scan to pair this desktop" className="my-2.5 size-[280px] rounded-sm" />
      <p>Expires in {Math.ceil((expiresAt - now) / 1000)} seconds. Keep this code private.</p>
    </>
  )
}

function resultText({ result, device }: PairingEvent): string {
  // There is no default, so under strict null checks a new result without a text here is a type
  // error.
  switch (result) {
    case 'paired':
      return `Paired ${device?.name ?? 'phone'} successfully.`
    case 'expired':
      return 'Code expired.'
    case 'cancelled':
      return 'Pairing cancelled.'
    case 'failed':
      return 'Pairing failed.'
    case 'connection_lost':
      return 'Connection lost. Generate a new code after reconnecting.'
  }
}
