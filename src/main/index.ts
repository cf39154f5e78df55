import { mkdirSync } from 'node:fs'
import { closeWindow, dialogs, onQuit, quit } from '../platform/shell.ts'
import { errorText } from '../shared/texts.ts'
import { operationsStopping, stopNewOperations } from './base/operationContext.ts'
import { forgetRepository, surviveStrayErrors } from './startup/guards.ts'
import { becomeInstance, hearLaterStarts, instanceSocket } from './startup/instance.ts'
import { clearLeftovers } from './startup/leftovers.ts'
import { createWindow } from './startup/window.ts'
import { userDataDir } from './base/userData.ts'

export { instanceSocket }

/** What has to be closed at the very end, the last opened first. */
const closers: (() => unknown)[] = []

surviveStrayErrors()
forgetRepository(process.env)
onQuit(async () => {
  // At once, for the code that stops the rest may not be loaded yet.
  stopNewOperations()
  for (const step of [stopEverything, closeWindow, ...closers.toReversed()]) {
    try {
      await step()
    } catch (error) {
      console.error('Quit cleanup failed', error)
    }
  }
})
start().catch(async (error: unknown) => {
  // Whoever quits during the start has no use for a message.
  if (operationsStopping()) return
  console.error('kIVO could not start', error)
  process.exitCode = 1
  await dialogs.errorBox(`kIVO could not start. ${errorText(error)}`).catch(() => undefined)
  quit()
})

async function start(): Promise<void> {
  const userData = userDataDir()
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  const instance = await becomeInstance(userData)
  if (!instance) {
    console.log('kIVO is already running. Its window has been brought forward.')
    quit()
    return
  }
  closers.push(instance.release)
  // A browser takes longer to start than all that follows, so it starts first, even before most of our code is loaded.
  let showPage = (): void => undefined
  const window = createWindow(new Promise((resolve) => (showPage = resolve)))
  window.catch(() => undefined)
  await clearLeftovers()
  let ready = false
  closers.push(
    hearLaterStarts(() => {
      if (ready) showWindow()
    }),
  )
  const { openCore } = await import('./startup/core.ts')
  if (operationsStopping()) return
  await openCore(userData, closers)
  if (operationsStopping()) return

  showPage()
  await window
  ready = true
}

async function stopEverything(): Promise<void> {
  const quitting = await import('./startup/quit.ts')
  await quitting.stopEverything()
}

function showWindow(): void {
  if (!operationsStopping()) createWindow().catch((error: unknown) => console.error('No window could be opened', error))
}
