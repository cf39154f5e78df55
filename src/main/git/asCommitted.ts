import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { lookInside } from './checkoutFiles.ts'
import { NOT_IN_SUBMODULES, readGit, splitNul } from './run.ts'

const AT_ONCE = 500

/**
 * Those of the paths whose files are byte for byte what the last commit holds. Git counts such a file as changed for ever
 * where a rule for line ends, or a filter like that of git-lfs, came after it: it compares what it would store now.
 */
export async function filesAsCommitted(checkout: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const files = paths.filter((path) => lookInside(checkout, path)?.isFile())
  const same = new Set<string>()
  for (let start = 0; start < files.length; start += AT_ONCE) {
    const listing = ['ls-tree', '-z', '--long', '--full-tree', 'HEAD', '--', ...files.slice(start, start + AT_ONCE)]
    for (const entry of splitNul(await readGit(checkout, listing).catch(() => ''))) {
      // "<mode> <type> <id> <size>\t<path>"
      const [, mode, id, size, path] = /^(\d+) blob (\S+) +(\d+)\t([^]*)$/.exec(entry) ?? []
      if (path !== undefined && isBlob(checkout, path, mode!, id!, Number(size))) same.add(path)
    }
  }
  return same
}

/**
 * Those of the changed files that git would store as the last commit has them, whatever else is in them: a filter may leave out
 * the results of a notebook. The status compares sizes first, and calls such a file changed.
 */
export async function filesStoredAlike(checkout: string, paths: readonly string[]): Promise<readonly string[]> {
  const files = paths.filter((path) => lookInside(checkout, path)?.isFile())
  if (files.length === 0) return []
  const diff = ['--literal-pathspecs', 'diff', '--name-only', '--no-renames', NOT_IN_SUBMODULES, '-z', '--']
  const changed = new Set(splitNul(await readGit(checkout, [...diff, ...(files.length > AT_ONCE ? [] : files)])))
  return files.filter((path) => !changed.has(path))
}

/** Those of the changed files in which nothing waits to be committed. */
export async function unchangedFiles(checkout: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const both = await Promise.all([filesAsCommitted(checkout, paths), filesStoredAlike(checkout, paths)])
  return new Set(both.flatMap((files) => [...files]))
}

function isBlob(checkout: string, path: string, mode: string, id: string, size: number): boolean {
  const found = lookInside(checkout, path)
  if (!found?.isFile() || found.size !== size || (mode === '100755') !== ((found.mode & 0o100) !== 0)) return false
  const hash = createHash(id.length === 64 ? 'sha256' : 'sha1').update(`blob ${size}\0`)
  return hash.update(readFileSync(join(checkout, path))).digest('hex') === id
}
