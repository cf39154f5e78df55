const compareText = new Intl.Collator().compare

interface Ranked {
  readonly path: string
  readonly rank: number
}

/** At most `limit` paths, best matches for the typed text first; without a text the shallowest ones. */
export function rankFiles(files: readonly string[], query: string, limit = 50): readonly string[] {
  const wanted = query.toLowerCase()
  const found: Ranked[] = []
  // One letter can match every file, and this runs at every key: only what makes it into the list costs anything.
  for (const path of files) {
    const rank = wanted === '' ? slashes(path) : rankOf(path, wanted)
    const last = found.length < limit ? undefined : found.at(-1)
    if (rank === Infinity || (last && !comesBefore(path, rank, last))) continue
    let low = 0
    let high = found.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (comesBefore(path, rank, found[middle]!)) high = middle
      else low = middle + 1
    }
    found.splice(low, 0, { path, rank })
    if (found.length > limit) found.pop()
  }
  return found.map(({ path }) => path)
}

function comesBefore(path: string, rank: number, other: Ranked): boolean {
  if (rank !== other.rank) return rank < other.rank
  if (path.length !== other.path.length) return path.length < other.path.length
  return compareText(path, other.path) < 0
}

function slashes(path: string): number {
  let count = 0
  for (let at = path.indexOf('/'); at >= 0; at = path.indexOf('/', at + 1)) count++
  return count
}

/**
 * How well a path fits, best first: 0 when its name is the text, 1 when the name begins with it, 2 when the name has it,
 * 3 when the path has it, from 4 on when only the characters occur in order. Infinity when it does not fit.
 */
function rankOf(path: string, wanted: string): number {
  const lower = (path.endsWith('/') ? path.slice(0, -1) : path).toLowerCase()
  if (!wanted.includes('/')) {
    const name = lower.lastIndexOf('/') + 1
    const at = lower.indexOf(wanted, name)
    if (at > name) return 2
    if (at === name) return name + wanted.length === lower.length ? 0 : 1
  }
  return lower.includes(wanted) ? 3 : 4 + skippedCharacters(lower, wanted)
}

/** How many characters lie between the query's characters, each taken as early as possible. */
function skippedCharacters(path: string, wanted: string): number {
  let last = -1
  let skipped = 0
  for (const char of wanted) {
    const at = path.indexOf(char, last + 1)
    if (at < 0) return Infinity
    if (last >= 0) skipped += at - last - 1
    last = at + char.length - 1
  }
  return skipped
}
