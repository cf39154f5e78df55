export interface CaretCoords {
  readonly left: number
  readonly top: number
  /** Of the line. */
  readonly height: number
}

// Everything that decides where a letter of a text field lands.
const MIRROR_PROPS = [
  'direction',
  'unicode-bidi',
  'box-sizing',
  'width',
  'border-top-width',
  'border-right-width',
  'border-bottom-width',
  'border-left-width',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'letter-spacing',
  'line-height',
  'text-transform',
  'word-spacing',
  'text-indent',
  'tab-size',
]

/** Where a character of a text field stands in the window. Browsers tell it only of ordinary text, so it is set again. */
export function caretCoords(field: HTMLTextAreaElement, index: number): CaretCoords {
  const style = getComputedStyle(field)
  const mirror = document.createElement('div')
  for (const property of MIRROR_PROPS) mirror.style.setProperty(property, style.getPropertyValue(property))
  Object.assign(mirror.style, {
    position: 'absolute',
    visibility: 'hidden',
    borderStyle: 'solid',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  })
  const marker = document.createElement('span')
  marker.textContent = '\u200b'
  mirror.append(field.value.slice(0, index), marker)
  document.body.append(mirror)
  const { offsetLeft, offsetTop } = marker
  mirror.remove()
  const { left, top } = field.getBoundingClientRect()
  return {
    left: left + offsetLeft - field.scrollLeft,
    top: top + offsetTop - field.scrollTop,
    height: Number.parseFloat(style.lineHeight) || Number.parseFloat(style.fontSize) * 1.4,
  }
}
