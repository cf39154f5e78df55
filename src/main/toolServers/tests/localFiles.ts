import { copyFileSync, lstatSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isBinary } from '../../base/files.ts'
import { canonicalPath, inside, isFolder } from '../../base/paths.ts'
import { readGit, runGit, splitNul } from '../../git/run.ts'

/** Larger ones are data or logs. */
const MOST_BYTES = 200_000

/** So that tools build anew what was built. */
const LONG_AGO = new Date('2000-01-01')

/**
 * Lends a worktree the single text files that git ignores and a project is built and run with, such as "local_settings.py" or
 * "local.properties". Gives what removes them again: the task could change what git ignores, and bring them along.
 */
export async function lendLocalFiles(worktree: string, source: string, withSecrets: boolean): Promise<() => void> {
  const list = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory']
  const names = splitNul(await readGit(source, list).catch(() => ''))
  const wanted = names.filter((name) => !name.endsWith('/') && isLent(worktree, source, name, withSecrets))
  if (wanted.length === 0) return () => undefined
  const { stdout } = await runGit(worktree, ['check-ignore', '-z', '--stdin'], { input: wanted.join('\0') })
  const lent = splitNul(stdout).map((name) => {
    const file = join(worktree, name)
    copyFileSync(join(source, name), file)
    utimesSync(file, LONG_AGO, LONG_AGO)
    return file
  })
  return () => {
    for (const file of lent) rmSync(file, { force: true })
  }
}

function isLent(worktree: string, source: string, name: string, withSecrets: boolean): boolean {
  const [file, folder] = [join(source, name), dirname(join(worktree, name))]
  if (!withSecrets && basename(name).startsWith('.env')) return false
  if (!isFolder(folder) || !inside(canonicalPath(worktree), canonicalPath(folder))) return false
  const present = readdirSync(folder)
  // What was made of another file is made again, and may only be true beside other things that were built.
  const isMade = present.some((other) => withoutEnding(other) === withoutEnding(basename(name)))
  const entry = lstatSync(file, { throwIfNoEntry: false })
  if (isMade || !entry?.isFile() || entry.size > MOST_BYTES || isBinary(file)) return false
  // Notes that a tool has made for that one folder.
  return !readFileSync(file, 'utf8').includes(source)
}

function withoutEnding(name: string): string {
  return name.replace(/(?<=.)\.[^.]*$/, '')
}
