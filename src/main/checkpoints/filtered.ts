import { createHash, createHmac, randomBytes } from 'node:crypto'
import { constants, createReadStream, existsSync, lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { copyFile, link, mkdir, rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { lookInside } from '../git/checkoutFiles.ts'
import { filtersOf } from '../git/filters.ts'
import { readGit } from '../git/run.ts'
import { parseLsTreeZ } from './contents.ts'
import { storeRaw } from './rawFiles.ts'
import { ensurePrivateDir, resolveStorageRoot, writePrivateJson } from './storage.ts'
import type { GitCheckpoint } from './types.ts'

// A filter decides what git gets of a file: without its results perhaps, or encrypted and each time anew. To a checkpoint only
// the file itself counts. Git must not hold in plain text what a filter encrypts, so its bytes lie in the turn's private
// folder, and the tree has a mark in their place that changes with every byte.

/** Of all files that one turn keeps of a repository. */
const MAX_BYTES = 500 * 1024 * 1024
/** Times are not exact: what was written just now can be written again without a trace. */
const SETTLED_MS = 2000

const BYTES = 'bytes'

/** Those of the files that go through a filter of the user's. The one for large files gives back exactly what it was given. */
export async function filteredFiles(
  repo: string,
  paths: readonly string[],
  env: Readonly<Record<string, string>>,
): Promise<readonly string[]> {
  return Array.from(await filtersOf(repo, paths, env)).flatMap(([path, name]) => (name === 'lfs' ? [] : path))
}

export interface Marks {
  readonly marks: ReadonlyMap<string, string>
  /** Of what stands in the tree for each file. */
  readonly ids: ReadonlyMap<string, string>
  readonly tooLarge: readonly string[]
}

/** Marks files, and keeps their bytes if there is a folder for them. `since` and `marks` are of an earlier capture. */
export async function markFiles(
  repo: string,
  paths: readonly string[],
  {
    folder,
    since,
    marks: before,
  }: { readonly folder?: string; readonly since?: string; readonly marks?: ReadonlyMap<string, string> | undefined },
): Promise<Marks> {
  // The rule that names a filter can be newer than the capture.
  const newlyFiltered = since === undefined ? [] : paths.filter((path) => !before?.has(path))
  const unchanged = await unchangedSince(repo, newlyFiltered, since)
  const marks = new Map<string, string>()
  const tooLarge: string[] = []
  let left = folder === undefined ? Infinity : MAX_BYTES
  for (const path of paths.filter((each) => !unchanged.has(each))) {
    const size = lookInside(repo, path)?.size ?? 0
    if (size > left) {
      tooLarge.push(path)
      continue
    }
    left -= size
    try {
      const file = join(repo, path)
      marks.set(path, folder === undefined ? await markOf(file) : await keepBytes(file, join(folder, BYTES)))
    } catch (error) {
      // One that has vanished since is none.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
  }
  return { marks, ids: new Map([...unchanged, ...(await storeMarks(repo, marks))]), tooLarge }
}

/** The ids of those files whose bytes the tree has. */
async function unchangedSince(repo: string, paths: readonly string[], tree = ''): Promise<ReadonlyMap<string, string>> {
  const ids = new Map<string, string>()
  if (paths.length === 0) return ids
  const entries = parseLsTreeZ(await readGit(repo, ['ls-tree', '-r', '-z', tree]))
  for (const path of paths) {
    const { oid } = entries.get(path) ?? {}
    if (oid !== undefined && oid === (await blobId(join(repo, path), oid.length))) ids.set(path, oid)
  }
  return ids
}

async function blobId(file: string, length: number): Promise<string> {
  const hash = createHash(length === 40 ? 'sha1' : 'sha256').update(`blob ${lstatSync(file).size}\0`)
  for await (const piece of createReadStream(file) as AsyncIterable<Buffer>) hash.update(piece)
  return hash.digest('hex')
}

/** A file that has not changed since an earlier turn has one copy for both. */
async function keepBytes(file: string, folder: string): Promise<string> {
  const mark = await markOf(file)
  if (existsSync(join(folder, mark))) return mark
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const earlier = foldersOfTurns(folder).find((each) => existsSync(join(each, mark)))
  if (earlier !== undefined) {
    await link(join(earlier, mark), join(folder, mark))
    return mark
  }
  const copy = join(folder, 'new')
  await copyFile(file, copy, constants.COPYFILE_FICLONE)
  // The file may have changed in between.
  const copied = await digest(copy)
  await rename(copy, join(folder, copied))
  return copied
}

/** The newest first. */
function foldersOfTurns(own: string): readonly string[] {
  const root = dirname(dirname(own))
  const names = readdirSync(root).filter((name) => name.startsWith('turn-'))
  return names
    .toSorted()
    .map((name) => join(root, name, BYTES))
    .toReversed()
}

const known = new Map<string, { readonly state: string; readonly mark: string }>()

async function markOf(file: string): Promise<string> {
  const { ino, size, mtimeNs, ctimeNs, ctimeMs } = lstatSync(file, { bigint: true })
  const state = [ino, size, mtimeNs, ctimeNs].join(' ')
  const before = known.get(file)
  if (before?.state === state) return before.mark
  const isSettled = Number(ctimeMs) < Date.now() - SETTLED_MS
  const mark = await digest(file)
  if (isSettled) known.set(file, { state, mark })
  return mark
}

async function digest(file: string): Promise<string> {
  const hash = createHmac('sha256', secret())
  for await (const piece of createReadStream(file) as AsyncIterable<Buffer>) hash.update(piece)
  return hash.digest('hex')
}

/** Without it a mark would tell whoever guesses a file's content whether they are right. */
function secret(): Buffer {
  const file = join(ensurePrivateDir(resolveStorageRoot()), 'secret')
  if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600 })
  return readFileSync(file)
}

async function storeMarks(repo: string, marks: ReadonlyMap<string, string>): Promise<ReadonlyMap<string, string>> {
  if (marks.size === 0) return marks
  const folder = makePrivateTemp('marks')
  try {
    const files = new Map(Array.from(marks, ([path, mark]) => [path, join(folder, mark)]))
    for (const file of new Set(files.values())) writeFileSync(file, basename(file))
    const ids = await storeRaw(repo, [...new Set(files.values())])
    return new Map(Array.from(files, ([path, file]) => [path, ids.get(file) ?? '']))
  } finally {
    removePrivateTemp(folder)
  }
}

type Place = Pick<GitCheckpoint, 'id' | 'manifestPath'>

function notes({ id, manifestPath }: Place): string {
  return join(dirname(manifestPath), `marks-${id}.json`)
}

export function keepMarks(place: Place, { marks }: Marks): void {
  writePrivateJson(notes(place), [...marks])
}

/** Undefined for a checkpoint of a version that kept none. */
export function keptMarks(place: Place): ReadonlyMap<string, string> | undefined {
  if (!existsSync(notes(place))) return undefined
  return new Map(JSON.parse(readFileSync(notes(place), 'utf8')) as [string, string][])
}

/** Where the bytes lie that the marks of a checkpoint stand for, by the paths of the files. */
export function keptBytes(place: Place): ReadonlyMap<string, string> {
  const folder = join(dirname(place.manifestPath), BYTES)
  return new Map(Array.from(keptMarks(place) ?? [], ([path, mark]) => [path, join(folder, mark)]))
}
