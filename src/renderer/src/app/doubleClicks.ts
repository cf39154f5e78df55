import { useEffect } from 'react'

const CONTROL = 'button, a, input, textarea, select, label, article'

/**
 * The second press of a double click was meant for what had the first. It does nothing to what has come in its place: Run
 * where there was Stop, say, or a card that a closing dialog has uncovered. In a list that moves up it counts on the next row.
 */
export function useDoubleClicks(): void {
  useEffect(() => {
    let name: string | undefined
    let meant: ReadonlySet<Element | null> = new Set()
    const onClick = (event: MouseEvent): void => {
      const control = event.target instanceof Element ? event.target.closest(CONTROL) : null
      if (event.detail === 1) {
        name = nameOf(control)
        meant = new Set([control, ...buttonsCalled(name)])
      } else if (event.detail > 1 && !(meant.has(control) && nameOf(control) === name)) {
        event.preventDefault()
        event.stopImmediatePropagation()
      }
    }
    addEventListener('click', onClick, true)
    return () => removeEventListener('click', onClick, true)
  }, [])
}

function buttonsCalled(name: string | undefined): readonly Element[] {
  return name === undefined ? [] : [...document.querySelectorAll('button')].filter((button) => nameOf(button) === name)
}

function nameOf(control: Element | null): string | undefined {
  return control?.ariaLabel ?? control?.textContent
}
