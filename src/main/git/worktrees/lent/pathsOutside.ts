import { existsSync, readlinkSync, statSync } from 'node:fs'
import { basename, dirname, join, normalize, resolve } from 'node:path'
import { namesIn } from '../../../base/files.ts'
import { LINK, mayHold } from '../../indexFile.ts'
import { headCommit, pathOf, readGit, resolveGitDir, splitNul } from '../../run.ts'

/** Whatever begins like a path that leaves its folder, up to what no such path holds. */
const RELATIVE_PATH = String.raw`\.\.[/\\][^][:space:]"'\`<>(){};:,|*?$!=&#%]+`

/** Text for people: what it names is not needed to build anything. */
const FOR_PEOPLE = ['md', 'mdx', 'markdown', 'rst', 'adoc', 'org'].map((ending) => `:(exclude,icase)*.${ending}`)

/** Of some thousand files. */
const LARGE_INDEX = 300_000

/** A command line has no room for more. */
const MOST_PLACES = 500

/** What lies further up has no place around a worktree. */
const TOO_FAR = '../../../'

interface Mention {
  readonly folder: string
  readonly path: string
}

/**
 * What exists outside of a checkout and is named by its tracked text or links, as those stand in `state`: the checkout itself
 * or a worktree of it. Such a path begins in its file's folder, or else in the repository's.
 */
export async function pathsOutside(checkout: string, state = checkout): Promise<readonly string[]> {
  const standing = remember(standingAt)
  const namesAt = remember((folder: string) => new Set(namesIn(folder).flatMap(spellings)))
  const isInside = (path: string): boolean =>
    [state, checkout].some((root) => namesAt(join(root, dirname(path))).has(basename(path)))
  const outside = new Set<string>()
  for (const { folder, path } of await mentionsIn(checkout, state)) {
    for (const start of new Set([folder, '.'])) {
      const found = normalize(join(start, path))
      const leaves = found.startsWith('../')
      const there = leaves && !found.startsWith(TOO_FAR) ? standing(resolve(checkout, found)) : []
      if (leaves ? there.length === 0 : !isInside(found)) continue
      for (const each of there) outside.add(each)
      break
    }
  }
  return [...outside]
}

/** By commit and by what lies around the checkout. */
const known = new Map<string, Promise<readonly Mention[]>>()
const MAX_KNOWN = 50

/** The commit at which each checkout was looked through last. */
const latest = new Map<string, string>()

async function mentionsIn(checkout: string, state: string): Promise<readonly Mention[]> {
  const around = [dirname(checkout), dirname(dirname(checkout))].flatMap(namesIn)
  const keyOf = (commit: string): string => [commit, ...around].join('/')
  const [commit, last = ''] = [await headCommit(state), latest.get(state)]
  const find = async (): Promise<readonly Mention[]> => {
    const isLarge = statSync(join(resolveGitDir(state), 'index')).size > LARGE_INDEX
    // With few files git takes longer to start its threads than to search.
    const look = (places: readonly string[]): Promise<readonly Mention[]> =>
      search(state, new Set(around.flatMap(spellings)), places, isLarge ? [] : ['--threads=1'])
    const before = isLarge ? known.get(keyOf(last)) : undefined
    if (!before) return look(['--', '.'])
    const changed = splitNul(await readGit(state, ['diff', '--name-only', '-z', '--diff-filter=d', last, commit]))
    if (changed.length > MOST_PLACES) return look(['--', '.'])
    const found = changed.length > 0 ? await look(['--', ...changed.map((path) => `:(literal)${path}`)]) : []
    return [...(await before), ...found]
  }
  const key = keyOf(commit)
  const answer = known.get(key) ?? find()
  known.delete(key)
  known.set(key, answer)
  latest.set(state, commit)
  answer.catch(() => known.delete(key))
  for (const oldest of known.keys()) if (known.size > MAX_KNOWN) known.delete(oldest)
  return answer
}

async function search(
  state: string,
  around: ReadonlySet<string>,
  places: readonly string[],
  options: readonly string[],
): Promise<readonly Mention[]> {
  const args = ['grep', '-I', '-o', '--null', '--no-color', '-E', '-e', RELATIVE_PATH, ...options]
  const [texts, entries] = await Promise.all([
    // Git fails where it finds nothing.
    readGit(state, [...args, ...places, ...FOR_PEOPLE]).catch(() => ''),
    mayHold(join(resolveGitDir(state), 'index'), LINK) ? readGit(state, ['ls-files', '--stage', '-z', ...places]) : '',
  ])
  // It passes over links.
  const links = splitNul(entries).flatMap((entry) => (entry.startsWith(LINK) ? pathOf(entry) : []))
  const lines = [...texts.split('\n'), ...links.map((link) => `${link}\0${targetOf(state, link)}`)]
  const found = new Map<string, Mention>()
  for (const line of lines) {
    const [file = '', text = ''] = splitNul(line)
    const path = text.replaceAll(/[\\/]+/g, '/').replace(/[./]+$/, '')
    const [, name = ''] = /^(?:\.\.\/)+([^/]+)/.exec(path) ?? []
    if (around.has(name)) found.set(`${dirname(file)}\0${path}`, { folder: dirname(file), path })
  }
  return [...found.values()]
}

function targetOf(state: string, link: string): string {
  try {
    return readlinkSync(join(state, link))
  } catch {
    // Something else stands there now.
    return ''
  }
}

function remember<T>(ask: (path: string) => T): (path: string) => T {
  const answers = new Map<string, T>()
  return (path) => {
    const answer = answers.get(path) ?? ask(path)
    answers.set(path, answer)
    return answer
  }
}

/** What a path means, which may lack an ending. */
function standingAt(path: string): readonly string[] {
  if (existsSync(path)) return [path]
  const names = namesIn(dirname(path)).filter((name) => spellings(name).includes(basename(path)))
  return names.map((name) => join(dirname(path), name))
}

/** A name also without its endings: code names "utils.ts" as "utils", and a document "preamble.tex" as "preamble". */
function spellings(name: string): readonly string[] {
  return [name, name.replace(/(?<=.)\..*/, ''), name.replace(/(?<=.)\.[^.]*$/, '')]
}
