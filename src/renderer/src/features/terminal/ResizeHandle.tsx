import type { PointerEvent } from 'react'
import { useStore } from '../../store/useStore.ts'

/** The panel's upper edge, to drag it taller or lower. */
export function ResizeHandle() {
  const begin = (event: PointerEvent): void => {
    event.preventDefault()
    const { terminalHeight, setTerminalHeight } = useStore.getState()
    const from = event.clientY
    const move = ({ clientY }: globalThis.PointerEvent): void => setTerminalHeight(terminalHeight + from - clientY)
    const end = (): void => {
      removeEventListener('pointermove', move)
      removeEventListener('pointerup', end)
      removeEventListener('pointercancel', end)
      document.body.style.cursor = ''
    }
    document.body.style.cursor = 'row-resize'
    addEventListener('pointermove', move)
    addEventListener('pointerup', end)
    addEventListener('pointercancel', end)
  }
  return (
    <div
      title="Drag to resize"
      onPointerDown={begin}
      className="absolute inset-x-0 -top-1 z-1 h-2 cursor-row-resize after:absolute after:inset-x-0 after:top-[3px] after:h-px hover:after:bg-accent"
    />
  )
}
