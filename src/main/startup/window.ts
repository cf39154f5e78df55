import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { dialogs, hasWindow, openWindow, quit } from '../../platform/shell.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { userDataDir } from '../base/userData.ts'

/** What nobody would see the end of without a window. Named by those who load later than the window starts. */
let endWithWindow: () => void = () => undefined

export function onLastWindowClosed(end: () => void): void {
  endWithWindow = end
}

/** Opens the main window, or brings it forward. It shows its page as soon as the core is ready. */
export async function createWindow(ready = Promise.resolve()): Promise<void> {
  const { KIVO_DEBUG_PORT: debugPort, KIVO_RT_DEV_SERVER: devServer, KIVO_RT_HEADLESS: headless } = process.env
  await openWindow({
    profile: join(userDataDir(), 'browser'),
    size: { width: 1480, height: 940 },
    background: '#15151c',
    headless: headless === '1',
    ...(debugPort ? { debugPort } : {}),
    page: { folder: join(import.meta.dirname, 'page'), ...(devServer ? { devServer } : {}) },
    bridge: readFileSync(join(import.meta.dirname, 'bridge.js'), 'utf8'),
    ready,
    onClosed: afterLastWindow,
    onQuit: afterUserQuit,
    ...(process.platform === 'darwin' ? { onDockClick: showWindow } : {}),
    onGivenUp: () => offerWindow('The window of kIVO has crashed several times and stays closed for now.'),
  })
}

/** For a user who asks for the window, and must learn why none comes. */
export function showWindow(): void {
  if (operationsStopping()) return
  createWindow().catch((error: unknown) => {
    console.error('No window could be opened', error)
    offerWindow('The window of kIVO could not be opened.')
  })
}

/** The agents go on without a window, so only the user decides when to try again. */
function offerWindow(message: string): void {
  if (operationsStopping()) return
  console.error(`${message} The agents go on. Start kIVO again to open it, or press Ctrl+C to quit.`)
  const box = {
    message,
    detail:
      'Your agents go on working. Open the window again now, or later by starting kIVO once more. If that does not help, update the browser that draws it, or name another one in KIVO_BROWSER_EXECUTABLE_PATH.',
    confirm: 'Open the window',
    cancel: 'Not now',
  }
  dialogs
    .messageBox(box)
    .then((again) => again && showWindow())
    .catch((error: unknown) => console.error('The user could not be told', error))
}

function afterLastWindow(): void {
  endWithWindow()
  // Only on macOS the application goes on without a window. Who quits there closes the window first.
  const tell = (): void => {
    if (operationsStopping() || hasWindow()) return
    console.log('kIVO goes on without a window. Click on its browser in the Dock to open one, or press Ctrl+C to quit.')
  }
  if (process.platform === 'darwin') setTimeout(tell, 1000).unref()
}

function afterUserQuit(): void {
  // Whoever ends the application has closed the window, and may have something to say to the user before it is gone.
  if (!operationsStopping()) quit()
}
