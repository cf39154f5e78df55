/** What moves under a press makes it miss: while a mouse button is held down, the work waits for its release. */
export function afterPress(work: () => void): void {
  if (document.querySelector(':active') === null) work()
  else addEventListener('pointerup', () => setTimeout(work), { once: true })
}
