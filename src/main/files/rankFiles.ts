const compareText = new Intl.Collator().compare

interface Match {
  readonly path: string
  /** How well the path fits, best first: name equal, name begins, name contains, path contains, characters in order. */
  readonly tier: 0 | 1 | 2 | 3 | 4
  readonly skipped: number
}

/** At most `limit` paths, best matches for the typed text first. */
export function rankFiles(files: readonly string[], query: string, limit = 50): readonly string[] {
  const wanted = query.toLowerCase()
  if (wanted === '') {
    const byDepth = files.map((path) => ({ path, depth: slashes(path) }))
    return best(byDepth, limit, (a, b) => a.depth - b.depth || compareLengthAndText(a.path, b.path))
  }
  const matches: Match[] = []
  for (const path of files) {
    const match = matchPath(path, wanted)
    if (match) matches.push(match)
  }
  return best(
    matches,
    limit,
    (a, b) => a.tier - b.tier || a.skipped - b.skipped || compareLengthAndText(a.path, b.path),
  )
}

/** The paths of the first `limit` entries in order. One letter can match every file, and comparing texts is slow: no full sort. */
function best<T extends { readonly path: string }>(
  entries: readonly T[],
  limit: number,
  compare: (a: T, b: T) => number,
): readonly string[] {
  const found: T[] = []
  for (const entry of entries) {
    const last = found.at(-1)
    if (last !== undefined && found.length === limit && compare(entry, last) >= 0) continue
    let low = 0
    let high = found.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (compare(entry, found[middle]!) < 0) high = middle
      else low = middle + 1
    }
    found.splice(low, 0, entry)
    if (found.length > limit) found.pop()
  }
  return found.map((entry) => entry.path)
}

function slashes(path: string): number {
  let count = 0
  for (let at = path.indexOf('/'); at >= 0; at = path.indexOf('/', at + 1)) count++
  return count
}

function compareLengthAndText(a: string, b: string): number {
  return a.length - b.length || compareText(a, b)
}

function matchPath(path: string, wanted: string): Match | null {
  let lower = path.toLowerCase()
  if (lower.endsWith('/')) lower = lower.slice(0, -1)
  if (!wanted.includes('/')) {
    const name = lower.slice(lower.lastIndexOf('/') + 1)
    const at = name.indexOf(wanted)
    if (at >= 0) return { path, tier: at > 0 ? 2 : name === wanted ? 0 : 1, skipped: 0 }
  }
  if (lower.includes(wanted)) return { path, tier: 3, skipped: 0 }
  const skipped = skippedCharacters(lower, wanted)
  return skipped === null ? null : { path, tier: 4, skipped }
}

/** How many characters lie between the query's characters, each taken as early as possible; null when one is missing. */
function skippedCharacters(path: string, wanted: string): number | null {
  let last = -1
  let skipped = 0
  for (const char of wanted) {
    const at = path.indexOf(char, last + 1)
    if (at < 0) return null
    if (last >= 0) skipped += at - last - 1
    last = at + char.length - 1
  }
  return skipped
}
