import { useEffect, useRef, useState, type RefObject } from 'react'
import { rememberFocus } from '../../lib/rememberFocus.ts'

/** What opens in the place of a button has the focus until it closes. Then the button has it again. */
export function useBorrowedFocus<Field extends HTMLElement>(): RefObject<Field | null> {
  const [giveFocusBack] = useState(rememberFocus)
  const first = useRef<Field>(null)
  useEffect(() => {
    first.current?.focus()
    return () => giveFocusBack()
  }, [giveFocusBack])
  return first
}
