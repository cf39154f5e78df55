import { lstatSync, readdirSync, realpathSync, type Dirent } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../base/paths.ts'
import { ANY_NAME } from './shellTokens.ts'
import { type Reach, within } from './targets.ts'
import { refuse } from './verdict.ts'

const ANY_FOLDERS = ANY_NAME.repeat(2)
/** In some shells: any folders, also those that links lead to. */
const ANY_LINKED_FOLDERS = ANY_NAME.repeat(3)

/**
 * The places that a command reads from a folder on by way of links. What lies in the folder itself is left out: whoever may
 * read the folder may read that.
 */
export function linkedReads(folder: string, { names = '', search }: Reach, deadline: number): Iterable<string> {
  const segments = names.split('/').filter((name) => name !== '' && name !== '.')
  return findMatches(folder, segments, { search, isLinked: false, deadline })
}

interface Way {
  readonly search: Reach['search']
  /** It has led through a link. */
  readonly isLinked: boolean
  readonly deadline: number
}

function* findMatches(path: string, [name, ...rest]: readonly string[], way: Way): Generator<string> {
  if (name === undefined) {
    const place = placeOf(path)
    // Of a folder the others read no more than the names in it.
    if (place !== undefined && way.isLinked && (way.search || !isFolder(place))) yield place
    if (place !== undefined && way.search === 'links') yield* leadingOut(place, way.deadline)
  } else if (name.startsWith(ANY_LINKED_FOLDERS) && rest.length > 0) {
    yield* findMatches(path, [], { ...way, search: 'links' })
  } else if (!name.includes(ANY_NAME)) {
    const next = join(path, name)
    yield* findMatches(next, rest, { ...way, isLinked: way.isLinked || isLink(next) })
  } else {
    const isDeep = name === ANY_FOLDERS && rest.length > 0
    if (isDeep) yield* findMatches(path, rest, way)
    for (const entry of entriesOf(path, way.deadline)) {
      const link = entry.isSymbolicLink()
      const isLinked = way.isLinked || link
      if (!fits(entry.name, name) || !(isLinked || entry.isDirectory())) continue
      yield* findMatches(join(path, entry.name), isDeep && !link ? [name, ...rest] : rest, { ...way, isLinked })
    }
  }
}

/** Where the links below a folder lead, unless it is in there, and the links below those places. */
function* leadingOut(start: string, deadline: number): Generator<string> {
  const known = [start]
  const folders = [start]
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of entriesOf(folder, deadline)) {
      const path = join(folder, entry.name)
      if (entry.isDirectory()) folders.push(path)
      const place = entry.isSymbolicLink() ? placeOf(path) : undefined
      if (place === undefined || known.some((other) => within(other, place))) continue
      yield place
      known.push(place)
      folders.push(place)
    }
  }
}

/** Of a set of letters only the brackets are known, so all that counts is how the name begins and ends. */
function fits(name: string, pattern: string): boolean {
  const start = pattern.slice(0, pattern.indexOf(ANY_NAME)).toLowerCase()
  const end = pattern.slice(pattern.lastIndexOf(ANY_NAME) + 1).toLowerCase()
  const found = name.toLowerCase()
  return found.startsWith(start) && found.endsWith(end)
}

/** Undefined for a link that leads nowhere: there is nothing to read. */
function placeOf(path: string): string | undefined {
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}

function entriesOf(folder: string, deadline: number): readonly Dirent[] {
  if (Date.now() > deadline) refuse('Too many files to find the links among them')
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}
