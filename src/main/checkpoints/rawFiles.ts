import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { isDiskFull } from '../../shared/texts.ts'
import { isFolder } from '../base/paths.ts'
import { lookInside } from '../git/checkoutFiles.ts'
import { filtersOf } from '../git/filters.ts'
import { commonGitDir, GitError, gitWithoutHooks, readGit, splitNul } from '../git/run.ts'
import { settingValues } from '../git/settings.ts'

// Git may keep other bytes of a file than the checkout has: it converts line ends, encodings and "$Id$". These files are
// stored raw. Only the filter for large files goes on: it gives back exactly what it was given.

/** For all commands that take files into a checkpoint or out of it. */
export const AS_STORED = [
  ['core.fileMode', 'true'],
  ['core.autocrlf', 'false'],
  ['core.safecrlf', 'false'],
  ['core.fsmonitor', 'false'],
  ['core.splitIndex', 'false'],
].flatMap(([name, value]) => ['-c', `${name}=${value}`])

/** Puts files into the index byte for byte as they are. One that has vanished since is none. */
export async function stageRaw(
  repo: string,
  paths: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<void> {
  await stageIds(repo, await storeRaw(repo, paths), env)
}

/** Puts files into the index by the ids of their contents. */
export async function stageIds(
  repo: string,
  ids: ReadonlyMap<string, string>,
  env: Readonly<Record<string, string>>,
): Promise<void> {
  const records = Array.from(ids, ([path, id]) => {
    const isProgram = ((lookInside(repo, path)?.mode ?? 0) & 0o100) !== 0
    return `${isProgram ? '100755' : '100644'} ${id}\t${path}\0`
  })
  if (records.length === 0) return
  await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { env, input: records.join('') })
}

const TRIES = 5

/** Stores files as git's objects, byte for byte. Gives the ids of those that are there. */
export async function storeRaw(repo: string, paths: readonly string[]): Promise<ReadonlyMap<string, string>> {
  const ids = new Map<string, string>()
  let left = paths
  for (let failures = 0; left.length > 0;) {
    // Git gives up when a file changes while it is read, as a log does all the time. "Big" files it reads only once, and so
    // notices no change; but it makes a pack of each.
    const next = failures === 0 ? left : left.slice(0, 1)
    const { stored, error } = await hashFiles(repo, next, failures === 0 ? [] : ['-c', 'core.bigFileThreshold=1'])
    for (const [at, id] of stored.entries()) ids.set(next[at]!, id)
    left = left.slice(stored.length)
    if (!error) failures = 0
    else if (!isFile(resolve(repo, left[0]!))) {
      left = left.slice(1)
      failures = 0
    } else if (failures === TRIES) throw error
    else failures += 1
  }
  return ids
}

function isFile(path: string): boolean {
  return existsSync(path) && !isFolder(path)
}

/** Git tells each file's id as soon as it has stored it, and ends at the first that it can't read. */
async function hashFiles(
  repo: string,
  paths: readonly string[],
  options: readonly string[],
): Promise<{ readonly stored: readonly string[]; readonly error?: GitError }> {
  const input = paths.map((path) => `${quoted(path)}\n`).join('')
  const args = [...options, 'hash-object', '-w', '--no-filters', '--stdin-paths']
  try {
    return { stored: (await gitWithoutHooks(repo, args, { input })).split('\n').slice(0, -1) }
  } catch (error) {
    if (!(error instanceof GitError) || isDiskFull(error)) throw error
    return { stored: error.stdout.split('\n').slice(0, -1), error }
  }
}

/** Files looked at in one go, before other work gets its turn. */
const BATCH = 2000

/**
 * Puts the raw bytes of every converted file of the tree into the index; the tree is what the index holds. Answers whether
 * there was any such file.
 */
export async function storeConvertedFiles(
  repo: string,
  tree: string,
  env: Readonly<Record<string, string>>,
  marked: ReadonlyMap<string, string>,
): Promise<boolean> {
  const listing = splitNul(await readGit(repo, ['ls-tree', '-r', '-l', '-z', tree]))
  const resized: string[] = []
  for (const [position, record] of listing.entries()) {
    if (position % BATCH === BATCH - 1) await new Promise(setImmediate)
    const tab = record.indexOf('\t')
    const path = record.slice(tab + 1)
    const size = Number(record.slice(record.lastIndexOf(' ', tab), tab))
    const entry = lookInside(repo, path)
    if (entry?.isFile() && entry.size !== size && !marked.has(path)) resized.push(path)
  }
  const filtered = await filtersOf(repo, resized, env)
  const converted = resized.filter((path) => !filtered.has(path))
  if (converted.length === 0) return false
  await stageRaw(repo, converted, env)
  return true
}

/** As git reads a name from a line: it may hold a line break itself. */
function quoted(path: string): string {
  return `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`
}

/** Whether rules outside the checkout make git convert files. If there are none in it either, nobody has to look at all. */
export async function mayConvert(repo: string): Promise<boolean> {
  const personal = join(process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'), 'git/attributes')
  if ([join(commonGitDir(repo), 'info/attributes'), personal].some((file) => existsSync(file))) return true
  const [files, ends] = await Promise.all([
    settingValues(repo, 'core.attributesFile'),
    settingValues(repo, 'core.autocrlf'),
  ])
  return files.length > 0 || ends.some((value) => value !== 'false')
}
