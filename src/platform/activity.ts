import { SHELL_CHANNELS } from '../shared/wire.ts'
import { hasWindow, onSend } from './channels.ts'

let active = false

onSend(SHELL_CHANNELS.activity, (_sender, told: unknown) => (active = told === true))

/** Whether the user is at work in the window: it has the focus, and computer and user are awake. */
export function isUserActive(): boolean {
  return active && hasWindow()
}
