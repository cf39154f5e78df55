/*
 * Lets the user change the height of the panel it sits in, by pointer or by arrow keys. Both ways
 * start from the height measured on screen and write the new one to the store, from where it comes
 * back as the current value.
 */
import type { KeyboardEvent, PointerEvent, SyntheticEvent } from 'react'
import { useStore } from '../../store/useStore.ts'

const KEY_STEP = 20

/** The panel's upper edge, to drag it taller or lower. The arrow keys do the same. */
export function ResizeHandle() {
  const height = useStore((state) => state.terminalHeight)
  const setTerminalHeight = useStore((state) => state.setTerminalHeight)
  const begin = (event: PointerEvent<HTMLElement>): void => {
    event.preventDefault()
    // Measured once per drag, so each move is reckoned from the same start: 300 high, pressed at
    // 500 and moved to 460 gives 340.
    const shown = panelHeight(event)
    const from = event.clientY
    const move = ({ clientY }: globalThis.PointerEvent): void => setTerminalHeight(shown + from - clientY)
    const end = (): void => {
      removeEventListener('pointermove', move)
      removeEventListener('pointerup', end)
      removeEventListener('pointercancel', end)
      document.body.style.cursor = ''
    }
    document.body.style.cursor = 'row-resize'
    // On the window, because the pointer soon leaves the thin edge.
    addEventListener('pointermove', move)
    addEventListener('pointerup', end)
    addEventListener('pointercancel', end)
  }
  const step = (event: KeyboardEvent<HTMLElement>): void => {
    const by = { ArrowUp: KEY_STEP, ArrowDown: -KEY_STEP }[event.key]
    // Other keys keep their own effect, such as Tab.
    if (by === undefined) return
    event.preventDefault()
    setTerminalHeight(panelHeight(event) + by)
  }
  return (
    <div
      role="separator"
      aria-orientation="horizontal"
      aria-valuenow={height}
      tabIndex={0}
      title="Drag to resize"
      onPointerDown={begin}
      onKeyDown={step}
      className="absolute inset-x-0 -top-1 z-1 h-2 cursor-row-resize outline-none after:absolute after:inset-x-0 after:top-[3px] after:h-px hover:after:bg-accent focus-visible:after:h-0.5 focus-visible:after:bg-accent"
    />
  )
}

/** In a low window the panel is lower than it was made. */
function panelHeight({ currentTarget }: SyntheticEvent<HTMLElement>): number {
  // Needs the handle to be a direct child of the panel.
  return currentTarget.parentElement?.offsetHeight ?? 0
}
