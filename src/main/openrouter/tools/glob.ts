/**
 * Folders that a search passes over: what isn't the user's own text. Below `.kivo` lies a whole copy of the project for
 * each task.
 */
export const PASSED_OVER: readonly string[] = ['.git', '.kivo', '.venv', 'node_modules']

/** The same, but for those that a pattern names. */
export function passedOver(pattern: string): readonly string[] {
  return PASSED_OVER.filter((name) => !pattern.includes(name))
}

/** The folders that a pattern names, from the first one on, before its first star or question mark. */
export function namedFolders(pattern: string): readonly string[] {
  const folders = plainPattern(pattern).split('/').slice(0, -1)
  const open = folders.findIndex((name) => /[*?]/.test(name))
  return open === -1 ? folders : folders.slice(0, open)
}

const plainPattern = (pattern: string): string => pattern.replaceAll('\\', '/').replace(/^\.\//, '')

/** Tells whether a path, with "/" between its folders, fits a pattern as a whole. */
type GlobMatcher = (path: string) => boolean

/**
 * A pattern of names: "*" is any run of characters in the name of a file or folder, "**" any run at all, "**" with a slash
 * any number of whole folders, "?" one character. Everything else stands for itself.
 *
 * It follows all ways through the pattern at once. A regular expression would try them one after the other, and a dozen
 * stars keep that busy for years.
 */
export function globMatcher(pattern: string): GlobMatcher {
  const tokens = (plainPattern(pattern).match(/\*\*\/?|[\s\S]/gu) ?? []).flatMap((token) =>
    token === '**/' ? [token, WITHIN_FOLDERS] : [token],
  )
  const leastLength = tokens.filter((token) => !SKIPPABLE.has(token)).length

  /** Adds a place in the pattern, and those behind it that are reached without another character. */
  const enter = (places: Set<number>, from: number): void => {
    let at = from
    while (!places.has(at)) {
      places.add(at)
      const token = tokens[at]
      if (token === '**/') places.add(at + 1)
      if (token === '**/') at += 2
      else if (token === '*' || token === '**') at += 1
    }
  }
  const step = (places: Set<number>, at: number, character: string): void => {
    const token = tokens[at]
    if (token === WITHIN_FOLDERS) {
      places.add(at)
      if (character === '/') enter(places, at + 1)
    } else if (token === '**' || (token === '*' && character !== '/')) {
      enter(places, at)
    } else if (token === character || (token === '?' && character !== '/')) {
      enter(places, at + 1)
    }
  }
  return (path) => {
    if (path.length < leastLength) return false
    let places = new Set<number>()
    enter(places, 0)
    for (const character of path) {
      const next = new Set<number>()
      for (const at of places) step(next, at, character)
      if (next.size === 0) return false
      places = next
    }
    return places.has(tokens.length)
  }
}

/** Stands behind each "**" with a slash: the folders that have begun there must end with a slash, too. */
const WITHIN_FOLDERS = '**/…'
const SKIPPABLE: ReadonlySet<string> = new Set(['*', '**', '**/', WITHIN_FOLDERS])
