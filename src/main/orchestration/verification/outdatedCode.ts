import { basename, dirname, extname, join } from 'node:path'
import { namesIn, readIfExists } from '../../base/files.ts'
import { canonicalPath, entryAt, inside } from '../../base/paths.ts'
import { filesWith } from '../../git/filesWith.ts'
import { SKIP_DIRS } from '../../git/repos.ts'
import { ignoredBelow, ignoredIn } from '../../git/worktrees/lent/ignored.ts'
import { lentTo } from '../../git/worktrees/lent/loans.ts'
import { type Build, latestOf } from './outdated.ts'

// Git ignores code that is made of a schema, such as "user_pb2.py" or all in "src/generated", and what a task changes of the schema
// shows only once that is made anew. What it is made of, texts tell: its own, and those of the program or the settings that make it.
// Only the common ways to write them are known, and some code is overlooked.

interface Line {
  readonly file: string
  readonly text: string
}

/** What stands before the name of code that is used: in quotes, without them, and in Go's lists. */
const USES = [
  /(?<![-@\w])(?:import(?!\.meta)|from|include|mock|require\w*)\b[\s(]*["'<](?:[^"'>]*[./])?$/,
  /^\s*(?:import|from|use|using)\s(?:[^"']*[\s.:])?$/,
  /^\s*[\w.]*\s*"[^"]*\/$/,
]
/** Texts that name files of all kinds, and make nothing of them. */
const TALK = /(?:^|\/)\.|\.(?:md|rst)$|ignore|lock|lint|ocker|tsconfig/
/** They make much else. */
const SETTINGS = /(?:package|project|config)[^/]*$/
/** So many are looked for. */
const MOST = 200
/** So much is read of what names them: programs and settings that make something are small, and few. */
const [MOST_FILES, LARGEST] = [300, 100_000]

/** Code in a worktree, lent or its own, that is to be made anew after these files have changed. `folders` are those git ignores. */
export async function codeToMake(
  worktree: string,
  changedFiles: () => Promise<readonly string[]>,
  folders: readonly string[],
): Promise<readonly Build[]> {
  const files = (await ignoredIn(worktree)).filter((path) => /[^/]\.\w+$/.test(path))
  const used = await codeInUse(worktree, [...folders, ...files].filter(isOwnCode).slice(0, MOST))
  if (used.length === 0) return []
  const sources = (await changedFiles()).filter((file) => !TALK.test(file))
  const isCode = (file: string): boolean => used.some(({ kinds }) => kinds.has(kindOf(file)))
  const data = sources.filter((file) => !isCode(file)).slice(0, MOST)
  const names = new Map(
    data.map((file) => {
      const folder = basename(dirname(file))
      // Some programs are given a folder.
      const isOfData = folder !== '.' && !namesIn(join(worktree, dirname(file))).some(isCode)
      return [file, [basename(file), ...(isOfData ? [`/${folder}`, `${folder}/`, `'${folder}'`, `"${folder}"`] : [])]]
    }),
  )
  const words = [...names.values()].flat()
  const own = used.map(({ path }) => path)
  const told = [...(await linesWith(worktree, words)), ...(await linesWith(worktree, words, own))]
  const lent = lentTo(worktree)
  return used.flatMap(({ path, kinds, makers }) => {
    const texts = told.filter(({ file }) => makers.has(file) || file.startsWith(path)).map(({ text }) => text)
    const from = sources.filter((file) => {
      if (makers.has(file) && !SETTINGS.test(file)) return true
      // What is code itself runs as it is, unless it is compiled in place.
      if (kinds.has(kindOf(file))) return dirname(file) === dirname(path) && nameOf(file) === nameOf(path)
      return names.get(file)?.some((name) => texts.some((text) => text.includes(name)))
    })
    if (from.length === 0) return []
    return [{ path, places: [join(worktree, path)], changedAt: latestOf(worktree, from), isLent: lent.includes(path) }]
  })
}

/**
 * What Prisma has generated among the packages from another schema, unless its settings say where. To be asked when a check has ended,
 * which may have generated it, or installed packages: with pnpm it lies elsewhere then.
 */
export async function clientsToGenerate(
  worktree: string,
  changedFiles: () => Promise<readonly string[]>,
): Promise<() => readonly Build[]> {
  const settings = await filesWith(worktree, ['"prisma-client-js"'], '--', '*.prisma')
  if (!settings.some((file) => USUAL_CLIENT.test(readIfExists(join(worktree, file)) ?? ''))) return () => []
  const schemas = (await changedFiles()).filter((file) => file.endsWith('.prisma'))
  const folders = new Set(schemas.flatMap(foldersAbove))
  return () =>
    [...folders].flatMap((folder) => {
      const place = join(canonicalPath(join(worktree, folder, 'node_modules/@prisma/client')), '../../.prisma/client')
      const source = readIfExists(join(place, 'schema.prisma'))
      const isMadeOf = (schema: string): boolean =>
        withoutNotes(source!).includes(withoutNotes(readIfExists(join(worktree, schema)) ?? ''))
      if (source === null || schemas.every(isMadeOf)) return []
      const isLent = !inside(canonicalPath(worktree), place)
      return [{ path: join(folder, 'node_modules/.prisma/client/'), places: [place], changedAt: Infinity, isLent }]
    })
}

function withoutNotes(schema: string): string {
  return schema.replaceAll(/\/\/.*|\s+/g, '')
}

const USUAL_CLIENT = /^\s*generator\s+\w+\s*\{(?![^}]*^\s*output\b)[^}]*"prisma-client-js"/m

function foldersAbove(path: string): readonly string[] {
  const folder = dirname(path)
  return folder === '.' ? [folder] : [folder, ...foldersAbove(folder)]
}

interface Code {
  readonly path: string
  readonly kinds: ReadonlySet<string>
  /** The files that name it and don't use it. */
  readonly makers: ReadonlySet<string>
}

/** Those of the paths that hold code which the project uses. */
async function codeInUse(worktree: string, paths: readonly string[]): Promise<readonly Code[]> {
  if (paths.length === 0) return []
  const lines = await linesWith(worktree, paths.map(nameOf))
  const files = await ignoredBelow(worktree, paths)
  return paths.flatMap((path) => {
    const kinds = new Set(files.filter((file) => file.startsWith(path)).map(kindOf))
    const makers = new Set<string>()
    // Go's need no name.
    let isUsed = path.endsWith('.go')
    for (const { file, text } of lines.filter((line) => line.text.includes(nameOf(path)))) {
      const before = text.slice(0, text.indexOf(nameOf(path)))
      if (USES.some((use) => use.test(before))) isUsed ||= kinds.has(kindOf(file))
      else if (/["'`/=]$/.test(before)) makers.add(file)
    }
    return isUsed ? [{ path, kinds, makers }] : []
  })
}

/** Not what tools keep for themselves, in hidden folders and in those that they build. */
function isOwnCode(path: string): boolean {
  return !path.split('/').some((part) => part.startsWith('.') || SKIP_DIRS.has(part))
}

/** As others write it. */
function nameOf(path: string): string {
  return basename(path).replace(/(?<=.)(?:\.d)?\.\w+$/, '')
}

function kindOf(file: string): string {
  return extname(file).replace(/^\.(?:[cm]?[jt]sx?|vue|svelte)$/, '.js')
}

/** In all tracked files, or else in these places. */
async function linesWith(
  worktree: string,
  words: readonly string[],
  places?: readonly string[],
): Promise<readonly Line[]> {
  if (places?.length === 0) return []
  const naming = await filesWith(worktree, words, ...(places ? ['--no-index', '--', ...places] : []))
  const files = naming.filter((file) => !TALK.test(file) && sizeOf(join(worktree, file)) < LARGEST)
  return files.slice(0, MOST_FILES).flatMap((file) => {
    const lines = (readIfExists(join(worktree, file)) ?? '').split('\n')
    return lines.flatMap((text) => (words.some((word) => text.includes(word)) ? [{ file, text }] : []))
  })
}

function sizeOf(file: string): number {
  return entryAt(file)?.size ?? 0
}
