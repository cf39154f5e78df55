import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'

const DELAY_MS = 350
const GAP = 6
const MARGIN = 8

interface Tip {
  readonly text: string
  readonly of: HTMLElement
}

/** Draws every `title` of the window in our style. Stands once in the window. */
export function Tooltips() {
  const [tip, setTip] = useState<Tip | null>(null)
  useEffect(() => followTitles(setTip), [])
  return tip && createPortal(<Bubble key={tip.text} {...tip} />, document.body)
}

function Bubble({ text, of }: Tip) {
  const bubble = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    if (!bubble.current) return
    const at = of.getBoundingClientRect()
    const { offsetWidth: width, offsetHeight: height } = bubble.current
    const left = at.left + at.width / 2 - width / 2
    const below = at.bottom + GAP + height + MARGIN <= innerHeight
    bubble.current.style.left = `${Math.max(MARGIN, Math.min(left, innerWidth - width - MARGIN))}px`
    bubble.current.style.top = `${below ? at.bottom + GAP : Math.max(MARGIN, at.top - GAP - height)}px`
  }, [of])
  return (
    <span
      ref={bubble}
      role="tooltip"
      className="pointer-events-none fixed z-(--z-tip) max-w-80 rounded-[5px] bg-raised px-2 py-1 text-cap/[15px] wrap-anywhere whitespace-pre-line text-fg shadow-[0_4px_14px_rgb(0_0_0/0.45)]"
    >
      {/* Beginning with the first line, as far as it leaves the window in sight. */}
      <span className="line-clamp-15">{text}</span>
    </span>
  )
}

/** Whether the element shows the very text, uncut: a bubble would only cover its neighbours. */
function isReadable(of: HTMLElement, text: string): boolean {
  if (of.textContent.trim() !== text.trim()) return false
  return [of, ...of.querySelectorAll('*')].every(
    ({ scrollWidth, clientWidth, scrollHeight, clientHeight }) =>
      clientWidth === 0 || (scrollWidth <= clientWidth && scrollHeight <= clientHeight),
  )
}

/**
 * The attribute is away for as long as the pointer or the focus rests on its element: else the browser would bring a
 * bubble of its own, also after ours has gone.
 */
function followTitles(show: (tip: Tip | null) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let held: Tip | null = null

  const hide = (): void => {
    clearTimeout(timer)
    show(null)
  }
  const release = (): void => {
    hide()
    if (held && !held.of.hasAttribute('title')) held.of.setAttribute('title', held.text)
    held = null
  }
  const onEnter = (event: Event): void => {
    const target = event.target instanceof Element ? event.target : null
    if (held?.of.contains(target)) return
    release()
    const of = target?.closest<HTMLElement>('[title]')
    const text = of?.getAttribute('title')
    // With the pointer every title shows, with the keyboard only that of the focused control.
    if (!of || !text || (event.type === 'focusin' && !(of === target && of.matches(':focus-visible')))) return
    const tip = { text, of }
    held = tip
    of.removeAttribute('title')
    timer = setTimeout(() => {
      if (of.isConnected && !isReadable(of, text)) show(tip)
    }, DELAY_MS)
  }
  const onFocusOut = ({ target }: FocusEvent): void => {
    if (held?.of === target) release()
  }
  const enters = ['pointerover', 'focusin'] as const
  const ends = ['pointerdown', 'keydown', 'scroll', 'wheel'] as const
  for (const name of enters) document.addEventListener(name, onEnter)
  for (const name of ends) document.addEventListener(name, hide, { capture: true, passive: true })
  document.addEventListener('focusout', onFocusOut)
  document.documentElement.addEventListener('pointerleave', release)
  return () => {
    release()
    for (const name of enters) document.removeEventListener(name, onEnter)
    for (const name of ends) document.removeEventListener(name, hide, { capture: true })
    document.removeEventListener('focusout', onFocusOut)
    document.documentElement.removeEventListener('pointerleave', release)
  }
}
