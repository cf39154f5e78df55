import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { openWindow, quit } from '../../platform/shell.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { userDataDir } from '../base/userData.ts'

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
  })
}

/** On macOS an application goes on without a window. */
function afterLastWindow(): void {
  if (process.platform !== 'darwin') quit()
  else if (!operationsStopping())
    console.log('kIVO goes on without a window. Start it again to open one, or press Ctrl+C.')
}
