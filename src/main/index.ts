import { mkdirSync } from 'node:fs'
import { closeWindow, dialogs, onQuit, quit } from '../platform/shell.ts'
import { forgetRelativeFolders, loadShellPath } from './base/env.ts'
import { operationsStopping, stopNewOperations } from './base/operationContext.ts'
import { forgetRepository, lastingNode, surviveStrayErrors } from './startup/guards.ts'
import { becomeInstance, hearLaterStarts, instanceSocket } from './startup/instance.ts'
import { clearLeftovers } from './startup/leftovers.ts'
import { endOnQuit, endParts } from './startup/lifecycle.ts'
import { isUnforeseen, startFailureText } from './startup/startFailure.ts'
import { createWindow, showWindow } from './startup/window.ts'
import { userDataDir } from './base/userData.ts'

export { instanceSocket }

surviveStrayErrors()
forgetRepository(process.env)
forgetRelativeFolders(process.env)
process.execPath = lastingNode(process.execPath)
onQuit(() => {
  stopNewOperations()
  return endParts()
})
start().catch(async (error: unknown) => {
  // Whoever quits during the start has no use for a message.
  if (operationsStopping()) return
  const message = startFailureText(error, userDataDir())
  console.error(message)
  if (isUnforeseen(error, userDataDir())) console.error(error)
  process.exitCode = 1
  // The user may mend it and start again while the message is still there.
  stopNewOperations()
  await endParts()
  await dialogs.errorBox(message).catch(() => undefined)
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
  endOnQuit('instance lock', 'instance', instance.release)
  endOnQuit('window', 'window', closeWindow)
  // A browser takes longer to start than all that follows, so it starts first, even before most of our code is loaded.
  let showPage = (): void => undefined
  const window = createWindow(new Promise((resolve) => (showPage = resolve)))
  window.catch(() => undefined)
  const shellPath = loadShellPath()
  await clearLeftovers()
  let ready = false
  const stopHearing = hearLaterStarts(() => {
    // A start that meets our end waits for it, and opens a window of its own.
    if (operationsStopping()) return false
    if (ready) showWindow()
    return true
  })
  endOnQuit('later starts', 'instance', stopHearing)
  const { openCore, startAssistant } = await import('./startup/core.ts')
  if (operationsStopping()) return
  await openCore(userData, shellPath)
  if (operationsStopping()) return

  showPage()
  await window
  ready = true
  if (!operationsStopping()) startAssistant()
}
