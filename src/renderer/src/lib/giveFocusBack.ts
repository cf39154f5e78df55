/** Hands the focus to whoever had it before, unless the user has put it outside of what goes away. */
export function giveFocusBack(before: Element | null, leaving?: Element): void {
  const now = document.activeElement
  if (now !== document.body && !leaving?.contains(now)) return
  if (before instanceof HTMLElement) before.focus({ preventScroll: true })
}
