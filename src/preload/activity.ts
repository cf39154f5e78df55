/** Long enough to read something on the screen. */
const IDLE_MS = 180_000

/** Chromium's own; the browser grants it to our page. */
interface IdleDetector extends EventTarget {
  readonly userState: 'active' | 'idle' | null
  readonly screenState: 'locked' | 'unlocked' | null
  readonly start: (options: { readonly threshold: number }) => Promise<void>
}

/** Tells whenever the user turns to the window, leaves it, or leaves the computer. */
export async function watchActivity(tell: (active: boolean) => void): Promise<void> {
  const { IdleDetector } = globalThis as unknown as { readonly IdleDetector: new () => IdleDetector }
  const detector = new IdleDetector()
  // The core may still hold what an earlier page has told it.
  let told: boolean | undefined
  const look = (): void => {
    const isHere = detector.userState === 'active' && detector.screenState === 'unlocked'
    const active = isHere && document.hasFocus() && document.visibilityState === 'visible'
    if (active !== told) tell((told = active))
  }
  detector.addEventListener('change', look)
  addEventListener('focus', look)
  addEventListener('blur', look)
  document.addEventListener('visibilitychange', look)
  await detector.start({ threshold: IDLE_MS })
  look()
}
