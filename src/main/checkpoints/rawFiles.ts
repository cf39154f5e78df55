import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { lookInside } from '../git/checkoutFiles.ts'
import { commonGitDir, gitWithoutHooks, readGit, splitNul } from '../git/run.ts'
import { settingValues } from '../git/settings.ts'

// Git may keep other bytes of a file than the checkout has: it converts line ends, encodings and "$Id$", and runs filters.
// Only a filter gives back exactly what it was given, such as the one for large files. Everything else is stored raw.

/** For all commands that take files into a checkpoint or out of it. */
export const AS_STORED = [
  ['core.fileMode', 'true'],
  ['core.autocrlf', 'false'],
  ['core.safecrlf', 'false'],
  ['core.fsmonitor', 'false'],
  ['core.splitIndex', 'false'],
].flatMap(([name, value]) => ['-c', `${name}=${value}`])

const TRIES = 5

/** Git gives up when a file changes while it is read, as a log or a database does all the time. */
export async function despiteWriters<T>(run: (options: readonly string[]) => Promise<T>): Promise<T> {
  for (let left = TRIES - 1; ; left -= 1) {
    try {
      // Git reads "big" files only once, and so notices no change. It keeps them in packs, which are no gain for others.
      return await run(left === TRIES - 1 ? [] : ['-c', 'core.bigFileThreshold=1'])
    } catch (error) {
      if (left === 0) throw error
    }
  }
}

/** Files looked at in one go, before other work gets its turn. */
const BATCH = 2000

/**
 * Puts the raw bytes of every converted file of the tree into the index; the tree is what the index holds. `hasRules`
 * tells of a ".gitattributes" in it. Answers whether there was any such file.
 */
export async function storeConvertedFiles(
  repo: string,
  tree: string,
  { env, hasRules }: { readonly env: Readonly<Record<string, string>>; readonly hasRules: boolean },
): Promise<boolean> {
  if (!hasRules && !(await mayConvert(repo))) return false
  const listing = splitNul(await readGit(repo, ['ls-tree', '-r', '-l', '-z', tree]))
  const resized: string[] = []
  for (const [position, record] of listing.entries()) {
    if (position % BATCH === BATCH - 1) await new Promise(setImmediate)
    const tab = record.indexOf('\t')
    const path = record.slice(tab + 1)
    const size = Number(record.slice(record.lastIndexOf(' ', tab), tab))
    const entry = lookInside(repo, path)
    if (entry?.isFile() && entry.size !== size) resized.push(path)
  }
  const filtered = await filteredPaths(repo, resized, env)
  const converted = resized.filter((path) => !filtered.has(path))
  if (converted.length === 0) return false
  const input = converted.map((path) => `${quoted(path)}\n`).join('')
  const hash = ['hash-object', '-w', '--no-filters', '--stdin-paths']
  const ids = (await despiteWriters((options) => gitWithoutHooks(repo, [...options, ...hash], { input }))).split('\n')
  const records = converted.map((path, index) => {
    const isProgram = ((lookInside(repo, path)?.mode ?? 0) & 0o100) !== 0
    return `${isProgram ? '100755' : '100644'} ${ids[index]}\t${path}`
  })
  await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { env, input: `${records.join('\0')}\0` })
  return true
}

/** As git reads a name from a line: it may hold a line break itself. */
function quoted(path: string): string {
  return `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`
}

/** Those of the paths that a filter turns into something else, as the index of that environment has it. */
export async function filteredPaths(
  repo: string,
  paths: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<ReadonlySet<string>> {
  if (paths.length === 0) return new Set()
  const args = ['check-attr', '--cached', '-z', '--stdin', 'filter']
  const pieces = (await gitWithoutHooks(repo, args, { env, input: paths.join('\0') })).split('\0')
  // Path, "filter" and its value, three pieces each.
  return new Set(pieces.filter((_, at) => at % 3 === 0 && !/^(?:unspecified|unset|)$/.test(pieces[at + 2] ?? '')))
}

/** Whether rules outside the files themselves make git convert any. If not, nobody has to look at all of them. */
async function mayConvert(repo: string): Promise<boolean> {
  const personal = join(process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'), 'git/attributes')
  if ([join(commonGitDir(repo), 'info/attributes'), personal].some((file) => existsSync(file))) return true
  const [files, ends] = await Promise.all([
    settingValues(repo, 'core.attributesFile'),
    settingValues(repo, 'core.autocrlf'),
  ])
  return files.length > 0 || ends.some((value) => value !== 'false')
}
