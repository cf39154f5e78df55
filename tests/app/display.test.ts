import { expect, test, vi } from 'vitest'
import { launch, startApp } from '../support/app.ts'
import { startDisplay } from '../support/display.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder } from '../support/repos.ts'

const display = process.platform === 'linux' ? await startDisplay() : undefined

test.runIf(display)('a second start brings the window forward, and closing it ends the application', async () => {
  const { name, xdotool } = display!
  const home = makeFolder()
  const env = { DISPLAY: name, KIVO_RT_HEADLESS: '' }
  const app = await startApp({ home, env })
  const window = await vi.waitUntil(() => xdotool('search', '--onlyvisible', '--class', 'kIVO'), PATIENCE)
  // Until the page has told its title, the window bears its address.
  await vi.waitFor(() => expect(xdotool('getwindowname', window)).toBe('kivo'), PATIENCE)

  xdotool('windowminimize', '--sync', window)
  launch(home, { env })
  await vi.waitUntil(() => xdotool('search', '--onlyvisible', '--class', 'kIVO') === window, PATIENCE)

  // While the window still comes forward, no window may have the keys.
  const close = (): void => void xdotool('windowactivate', window, 'key', 'alt+F4')
  await vi.waitFor(() => (close(), expect(app.process.exitCode).toBe(0)), { ...PATIENCE, interval: 1000 })
})
