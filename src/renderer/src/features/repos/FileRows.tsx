/*
 * Cuts a list of files into blocks of 100 and fills a block with rows when it nears the visible
 * part; a filled block stays filled.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react'
import type { RepoFile } from '../../../../shared/types.ts'

const BLOCK = 100
/**
 * In pixels. The rows and the empty blocks both use it; if they differed, filling a block would
 * shift what lies below.
 */
export const ROW_HEIGHT = 26

interface FileRowsProps {
  readonly files: readonly RepoFile[]
  readonly row: (file: RepoFile) => ReactNode
}

/** A forgotten ignore rule brings thousands of files: rows are drawn as they come near the part in sight. */
export function FileRows({ files, row }: FileRowsProps) {
  // 250 files give the starts 0, 100 and 200, the last block holding 50.
  const starts = Array.from({ length: Math.ceil(files.length / BLOCK) }, (_, at) => at * BLOCK)
  return starts.map((start) => (
    <Block key={start} first={start === 0} files={files.slice(start, start + BLOCK)} row={row} />
  ))
}

function Block({ first, files, row }: FileRowsProps & { readonly first: boolean }) {
  const [drawn, setDrawn] = useState(first)
  const place = useRef<HTMLUListElement>(null)
  useEffect(() => {
    // A drawn block needs no observer any more.
    if (drawn || !place.current) return
    const observer = new IntersectionObserver((entries) => setDrawn(entries.some((entry) => entry.isIntersecting)), {
      scrollMargin: '600px',
    })
    observer.observe(place.current)
    return () => observer.disconnect()
  }, [drawn])
  return (
    <ul ref={place} style={{ height: files.length * ROW_HEIGHT }}>
      {drawn && files.map(row)}
    </ul>
  )
}
