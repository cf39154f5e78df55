import { useEffect, useLayoutEffect, useRef, useState, type CSSProperties, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../lib/cn.ts'
import { rememberFocus } from '../lib/rememberFocus.ts'
import { useLatest } from '../lib/useLatest.ts'
import { useOverlay } from './overlays.ts'

const GAP = 4
const MARGIN = 8

interface PopupProps {
  readonly open: boolean
  readonly onClose: () => void
  /** The button or field that it belongs to; presses on it don't close it. */
  readonly anchor: RefObject<HTMLElement | null>
  /** Which edge of the anchor it keeps to. */
  readonly align?: 'start' | 'end'
  /** Opens there if there is room, else on the other side. */
  readonly side?: 'below' | 'above'
  /** A menu takes the focus and is walked with the arrow keys; a list of suggestions leaves it in the field. */
  readonly kind?: 'menu' | 'list'
  readonly label?: string
  readonly children: ReactNode
  readonly className?: string
}

/** A small panel beside what opened it. */
export function Popup({ open, ...panel }: PopupProps) {
  return open ? createPortal(<PopupPanel {...panel} />, document.body) : null
}

function PopupPanel({
  onClose,
  anchor,
  align = 'start',
  side = 'below',
  kind = 'menu',
  label,
  children,
  className,
}: Omit<PopupProps, 'open'>) {
  const panel = useRef<HTMLDivElement>(null)
  useOverlay(kind === 'menu', onClose)
  const place = usePlace(panel, anchor, align, side)
  usePressOutside(panel, anchor, onClose)
  useMenuFocus(panel, kind === 'menu')
  return (
    <div
      ref={panel}
      role={kind === 'menu' ? 'menu' : 'listbox'}
      aria-label={label}
      tabIndex={-1}
      style={place}
      className={cn(
        'fixed z-(--z-list) max-h-[min(420px,calc(100vh-16px))] max-w-[420px] overflow-y-auto rounded-md bg-pop p-1 shadow-pop outline-none',
        className,
      )}
    >
      {children}
    </div>
  )
}

/** Beside the anchor, wherever there is room. Unseen until it has been measured, but able to take the focus. */
function usePlace(
  panel: RefObject<HTMLElement | null>,
  anchor: RefObject<HTMLElement | null>,
  align: 'start' | 'end',
  side: 'below' | 'above',
): CSSProperties {
  const [place, setPlace] = useState<CSSProperties>({ opacity: 0 })
  useLayoutEffect(() => {
    const measure = (): void => {
      if (panel.current && anchor.current) setPlace(placeBeside(panel.current, anchor.current, align, side))
    }
    measure()
    const resized = new ResizeObserver(measure)
    if (panel.current) resized.observe(panel.current)
    addEventListener('resize', measure)
    addEventListener('scroll', measure, true)
    return () => {
      resized.disconnect()
      removeEventListener('resize', measure)
      removeEventListener('scroll', measure, true)
    }
  }, [panel, anchor, align, side])
  return place
}

function placeBeside(
  panel: HTMLElement,
  anchor: HTMLElement,
  align: 'start' | 'end',
  side: 'below' | 'above',
): CSSProperties {
  const { offsetWidth: width, offsetHeight: height } = panel
  const at = anchor.getBoundingClientRect()
  const roomBelow = innerHeight - at.bottom - GAP - MARGIN
  const roomAbove = at.top - GAP - MARGIN
  const below = side === 'below' ? roomBelow >= height || roomBelow >= roomAbove : roomAbove < height
  const left = align === 'start' ? at.left : at.right - width
  const top = below ? at.bottom + GAP : at.top - GAP - height
  return { left: within(left, innerWidth - width), top: within(top, innerHeight - height) }
}

function within(value: number, end: number): number {
  return Math.max(MARGIN, Math.min(value, end - MARGIN))
}

function usePressOutside(
  panel: RefObject<HTMLElement | null>,
  anchor: RefObject<HTMLElement | null>,
  onPress: () => void,
): void {
  const latest = useLatest(onPress)
  useEffect(() => {
    const onMouseDown = (event: MouseEvent): void => {
      const inside = [panel, anchor].some((part) => part.current?.contains(event.target as Node))
      if (!inside) latest.current()
    }
    document.addEventListener('mousedown', onMouseDown, true)
    return () => document.removeEventListener('mousedown', onMouseDown, true)
  }, [panel, anchor, latest])
}

function useMenuFocus(panel: RefObject<HTMLElement | null>, active: boolean): void {
  useEffect(() => {
    const element = panel.current
    if (!active || !element) return
    const giveFocusBack = rememberFocus()
    element.focus({ preventScroll: true })
    const onKeyDown = (event: KeyboardEvent): void => {
      const items = [...element.querySelectorAll<HTMLElement>('button:not(:disabled)')]
      const at = items.indexOf(document.activeElement as HTMLElement)
      const next = {
        ArrowDown: at + 1,
        ArrowUp: at < 0 ? -1 : at - 1,
        Tab: event.shiftKey ? at - 1 : at + 1,
        Home: 0,
        End: -1,
      }[event.key]
      if (next === undefined) return
      event.preventDefault()
      event.stopPropagation()
      items.at(next % items.length)?.focus()
    }
    element.addEventListener('keydown', onKeyDown)
    return () => {
      element.removeEventListener('keydown', onKeyDown)
      giveFocusBack(element)
    }
  }, [panel, active])
}
