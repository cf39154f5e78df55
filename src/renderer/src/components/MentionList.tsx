import { useLayoutEffect, useRef, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { caretCoords, type CaretCoords } from '../lib/caretCoords.ts'
import { PathText } from '../kit/PathText.tsx'
import { cn } from '../lib/cn.ts'

const WIDTH = 420
const GAP = 4
const MARGIN = 8

interface MentionListProps {
  readonly id: string
  readonly paths: readonly string[]
  readonly query: string
  /** Index into the paths. */
  readonly active: number
  readonly field: RefObject<HTMLTextAreaElement | null>
  /** Where in the field's text the mention begins. */
  readonly start: number
  readonly onActive: (index: number) => void
  readonly onPick: (path: string) => void
}

/** The files that fit what is typed after an at sign, at that sign. The text field keeps the focus. */
export function MentionList({ id, paths, query, active, field, start, onActive, onPick }: MentionListProps) {
  const list = useRef<HTMLUListElement>(null)
  // Each time it is drawn: the field moves when pictures are attached above it.
  useLayoutEffect(() => {
    if (!list.current || !field.current) return
    Object.assign(list.current.style, placeAt(caretCoords(field.current, start), list.current.offsetHeight))
  })
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }, [active, paths])
  return createPortal(
    <ul
      ref={list}
      id={id}
      role="listbox"
      aria-label="Files"
      style={{ width: WIDTH }}
      className="machine fixed z-(--z-list) max-h-[232px] overflow-y-auto rounded-md bg-pop p-1 shadow-pop"
      onMouseDown={(event) => event.preventDefault()}
    >
      {paths.length === 0 && <li className="px-2 py-1 font-sans text-sm text-faint">No matching files</li>}
      {paths.map((path, index) => (
        <li
          key={path}
          id={`${id}-${index}`}
          role="option"
          aria-selected={index === active}
          className={cn('rounded-xs px-2 leading-[26px]', index === active && 'bg-selected')}
          onMouseMove={() => onActive(index)}
          onMouseDown={() => onPick(path)}
        >
          <PathText className="block">
            <Highlighted path={path} query={query} />
          </PathText>
        </li>
      ))}
    </ul>,
    document.body,
  )
}

/** Below the line, or above it where only there is room. */
function placeAt({ left, top, height }: CaretCoords, listHeight: number): { left: string; top: string } {
  const below = top + height + GAP
  const above = top - GAP - listHeight
  const lowest = innerHeight - MARGIN - listHeight
  const y = below > lowest && above > MARGIN ? above : Math.max(MARGIN, Math.min(below, lowest))
  const x = Math.max(MARGIN, Math.min(left, innerWidth - MARGIN - WIDTH))
  return { left: `${x}px`, top: `${y}px` }
}

function Highlighted({ path, query }: { readonly path: string; readonly query: string }) {
  // A folder ends in a slash, which belongs to its name.
  const name = path.lastIndexOf('/', path.length - 2) + 1
  const start = query === '' ? -1 : path.toLowerCase().indexOf(query.toLowerCase())
  const end = start < 0 ? -1 : start + query.length
  const piece = (from: number, to: number) => {
    const [first, last] = [Math.max(from, Math.min(start, to)), Math.max(from, Math.min(end, to))]
    return (
      <>
        {path.slice(from, first)}
        <mark className="bg-transparent text-accent">{path.slice(first, last)}</mark>
        {path.slice(last, to)}
      </>
    )
  }
  return (
    <>
      <span className="text-faint">{piece(0, name)}</span>
      <b className="font-[600] text-fg">{piece(name, path.length)}</b>
    </>
  )
}
