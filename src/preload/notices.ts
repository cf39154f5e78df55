import { SHELL_CHANNELS, type ShellNotice } from '../shared/wire.ts'
import type { Connection } from './connection.ts'

/** Raises a notification for the core and tells it of a click. */
export function showNotices(connection: Connection): void {
  connection.listen(SHELL_CHANNELS.notify, (notice) => {
    const { id, title, body } = notice as ShellNotice
    new Notification(title, { body }).onclick = () => {
      window.focus()
      connection.send(SHELL_CHANNELS.notificationClicked, [id])
    }
  })
}
