import { execFile } from 'node:child_process'
import { SHELL_CHANNELS, type ShellNotice } from '../shared/wire.ts'
import { hasWindow, onSend, sendToWindows } from './channels.ts'

export interface Notice {
  readonly title: string
  readonly body: string
  readonly onClick: () => void
}

const KEPT = 50

let lastId = 0
const shown = new Map<number, Notice>()

onSend(SHELL_CHANNELS.notificationClicked, (_sender, id: number) => shown.get(id)?.onClick())

/** Raises a desktop notification, unless there is nothing that could show it. */
export function notify(notice: Notice): boolean {
  if (!hasWindow()) return notifyWithoutWindow(notice)
  const id = ++lastId
  shown.set(id, notice)
  shown.delete(id - KEPT)
  const shellNotice: ShellNotice = { id, title: notice.title, body: notice.body }
  sendToWindows(SHELL_CHANNELS.notify, shellNotice)
  return true
}

/** Only on macOS the application goes on without a window. A click on such a notification leads nowhere. */
function notifyWithoutWindow({ title, body }: Notice): boolean {
  if (process.platform !== 'darwin') return false
  const script = ['on run argv', 'display notification (item 2 of argv) with title (item 1 of argv)', 'end run']
  const args = [...script.flatMap((line) => ['-e', line]), title, body]
  execFile('osascript', args, (error) => {
    if (error) console.warn('Notification failed', error)
  })
  return true
}
