import { DETAILS_ID, focusDetails } from './details.ts'

/** Gives what hands the focus back to whoever has it now, unless the user has put it outside of what goes away. */
export function rememberFocus(): (leaving?: Element) => void {
  const before = document.activeElement
  // A card that moves to another column is drawn anew there, under the same id.
  const owner = before?.closest('[id]')?.id ?? ''
  return (leaving) => {
    const now = document.activeElement
    if (now !== document.body && !leaving?.contains(now)) return
    const heir = before?.isConnected ? before : document.getElementById(owner)
    // A button of the drawer can be gone with its task's state: then the tab that shows what came of it goes on.
    if (heir?.id === DETAILS_ID) focusDetails()
    else if (heir instanceof HTMLElement) heir.focus({ preventScroll: true })
  }
}
