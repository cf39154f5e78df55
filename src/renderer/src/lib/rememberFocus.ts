/** Gives what hands the focus back to whoever has it now, unless the user has put it outside of what goes away. */
export function rememberFocus(): (leaving?: Element) => void {
  const before = document.activeElement
  // A card that moves to another column is drawn anew there, under the same id.
  const owner = before?.closest('[id]')?.id ?? ''
  return (leaving) => {
    const now = document.activeElement
    if (now !== document.body && !leaving?.contains(now)) return
    const heir = before?.isConnected ? before : document.getElementById(owner)
    if (heir instanceof HTMLElement) heir.focus({ preventScroll: true })
  }
}
