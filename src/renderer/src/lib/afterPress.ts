/** What moves under a press makes it miss: while a mouse button is held down, the work waits for its release. */
export function afterPress(work: () => void): void {
  if (document.querySelector(':active') === null) {
    work()
    return
  }
  const press = new AbortController()
  const end = (): void => {
    press.abort()
    setTimeout(work)
  }
  addEventListener('pointerup', end, { signal: press.signal })
  // A press that drags a link or a picture away has no release.
  addEventListener('pointercancel', end, { signal: press.signal })
}
