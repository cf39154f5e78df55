import { sendToWindows } from '../../platform/shell.ts'
import { CHANNELS } from '../../shared/channels.ts'
import { subscribe } from '../events.ts'

let unsubscribe: (() => void) | undefined

/** Forwards bus events to every open window, each with its payload alone; also when called again, once each. */
export function registerWindowSink(): void {
  unsubscribe?.()
  unsubscribe = subscribe(({ type, payload }) => {
    // Windows know their projects from their own requests.
    if (type === 'projectChanged' || type === 'projectRemoved') return
    sendToWindows(CHANNELS[`on.${type}`], payload)
  })
}
