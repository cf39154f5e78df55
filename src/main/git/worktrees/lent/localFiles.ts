import { readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isBinary } from '../../../base/files.ts'
import { canonicalPath, entryAt, inside, isFolder } from '../../../base/paths.ts'
import { alsoIgnoredIn, copyAsOld, ignoredIn, withinReach } from './ignored.ts'
import { beginLoan } from './loans.ts'

/** Larger ones are data or logs. */
const MOST_BYTES = 200_000
/** More are what a program keeps, such as sessions. */
const MOST_IN_A_FOLDER = 100

/**
 * Lends a worktree the single text files that git ignores and a project is built and run with, such as "local_settings.py" or
 * "local.properties". Gives what removes them again.
 */
export async function lendLocalFiles(
  worktree: string,
  source: string,
  forMs: number,
  withSecrets: boolean,
  except: readonly string[] = [],
): Promise<() => void> {
  const files = (await ignoredIn(source)).filter((name) => !name.endsWith('/') && !except.includes(name))
  const counts = new Map<string, number>()
  for (const folder of files.map((name) => dirname(name))) counts.set(folder, (counts.get(folder) ?? 0) + 1)
  const wanted: string[] = []
  for (const name of files) {
    const isAlone = counts.get(dirname(name))! <= MOST_IN_A_FOLDER
    if (isAlone && (await withinReach(() => isLent(worktree, source, name, withSecrets)))) wanted.push(name)
  }
  const lent = await alsoIgnoredIn(worktree, wanted)
  const giveBack = beginLoan(worktree, lent, forMs)
  for (const name of lent) await withinReach(() => copyAsOld(join(source, name), join(worktree, name)))
  return giveBack
}

function hasRoomFor(worktree: string, name: string): boolean {
  const folder = dirname(join(worktree, name))
  return isFolder(folder) && inside(canonicalPath(worktree), canonicalPath(folder))
}

function isLent(worktree: string, source: string, path: string, withSecrets: boolean): boolean {
  const [file, name] = [join(source, path), basename(path)]
  if ((!withSecrets && name.startsWith('.env')) || !hasRoomFor(worktree, path)) return false
  const present = readdirSync(dirname(join(worktree, path)))
  // What was made of another file is made again, and may only be true beside other things that were built. Hidden ones are settings,
  // such as ".env" beside ".env.example".
  const isMade = !name.startsWith('.') && present.some((other) => withoutEnding(other) === withoutEnding(name))
  const entry = entryAt(file)
  if (isMade || present.includes(name) || !entry?.isFile() || entry.size > MOST_BYTES || isBinary(file)) return false
  // Notes that a tool has made for that one folder.
  return !readFileSync(file, 'utf8').includes(source)
}

function withoutEnding(name: string): string {
  return name.replace(/(?<=.)\.[^.]*$/, '')
}
