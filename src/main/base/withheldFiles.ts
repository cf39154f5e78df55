import { openSync } from 'node:fs'

// What Node opens is closed in every program that it starts. What native code has opened may not be.

const withheld = new Set<number>()
let nothing: number | undefined

/** Keeps an open file from the programs that are started from now on. Gives what ends that. */
export function withholdFile(descriptor: number): () => void {
  withheld.add(descriptor)
  return () => void withheld.delete(descriptor)
}

/** What a program finds from its fourth file on: an empty one in place of each that it may not have. */
export function furtherFiles(): readonly ('ignore' | number)[] {
  if (withheld.size === 0) return []
  const empty = (nothing ??= openSync('/dev/null', 'r+'))
  return Array.from({ length: Math.max(...withheld) - 2 }, (_, at) => (withheld.has(at + 3) ? empty : 'ignore'))
}
