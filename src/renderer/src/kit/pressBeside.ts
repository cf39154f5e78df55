import type { MouseEvent } from 'react'

/** For what darkens the window around a panel: a press there closes the panel. */
export function pressBeside(onClose: () => void): (event: MouseEvent) => void {
  return (event) => {
    if (event.target !== event.currentTarget) return
    // The press would take the focus from whoever gets it back now.
    event.preventDefault()
    // The second press of a double click was meant for what has opened the panel.
    if (event.detail < 2) onClose()
  }
}
